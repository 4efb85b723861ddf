/*
 * Keeps track of which patch a triangle belongs to, and lists a patch by flooding it again. For
 * each patch just one seed is stored; the map from triangle to patch then tells Visit how far the
 * flood may go. Patches are numbered from 0 by their place in the list, and inactive ones are
 * passed over when patches are visited.
 */
#include "PolyOverlayTrianglesPatches.h"

#include "PolyOverlayFloodScope.h"
#include "PolyOverlayPropagatorAroundBars.h"
#include "PolyOverlayTriangleState.h"
#include "QORPolyOverlayFace.h"

namespace PolyOverlay {

using TriangleCallback = Poly::FunctionRef<HRESULT(const Triangle&)>;

unsigned ITrianglesPatches::GetNbPatches() const {
  unsigned count = 0;
  VisitPatches([&count](int) {
    ++count;
    return S_OK;
  });
  return count;
}

int ConnexeTrianglesPatchLayerInfo::AddPatch() {
  _patches.emplace_back();
  return static_cast<int>(_patches.size()) - 1;
}

int ConnexeTrianglesPatchLayerInfo::AddPatch(QORPolyOverlayFace* face, int triangle) {
  const int patch = AddPatch();
  AddTriangleToPatch(face, triangle, patch);
  return patch;
}

HRESULT ConnexeTrianglesPatchLayerInfo::AddTriangleToPatch(QORPolyOverlayFace* face, int triangle,
                                                           int patch) {
  if (!Exists(patch)) return E_FAIL;
  _patchOfTriangle.Set(Triangle(face, triangle), patch);
  // The first triangle added becomes the seed, and later ones leave it alone; the active state is
  // carried over.
  if (PatchRecord& record = _patches[patch]; !record.seedFace) record = {face, triangle, record.isActive};
  return S_OK;
}

int ConnexeTrianglesPatchLayerInfo::GetPatchOf(const Triangle& triangle) const {
  const int patch = _patchOfTriangle.Find(triangle);
  // Triangle 0 holds the patch of a whole face. If it says 3, triangle 7 without an entry of its
  // own is in patch 3; with an entry 5 it is in 5.
  return patch != NoPatch ? patch : _patchOfTriangle.Find(Triangle(triangle.cellId, 0));
}

bool ConnexeTrianglesPatchLayerInfo::GetSeed(int patch, Triangle& seed) const {
  if (!Exists(patch) || !_patches[patch].isActive) return false;
  seed = Triangle(_patches[patch].seedFace, _patches[patch].seedTriangle);
  return true;
}

// Unlike GetSeed it also answers for an inactive patch.
std::pair<QORPolyOverlayFace*, int> ConnexeTrianglesPatchLayerInfo::GetSeedTriangle(int patch) const {
  if (!Exists(patch)) return {nullptr, -1};
  return {_patches[patch].seedFace, _patches[patch].seedTriangle};
}

HRESULT ConnexeTrianglesPatchLayerInfo::VisitPatches(Poly::FunctionRef<HRESULT(int patch)> callback) const {
  HRESULT code = S_OK;
  for (int patch = 0; Exists(patch) && SUCCEEDED(code); ++patch)
    if (_patches[patch].isActive) code = callback(patch);
  return code;
}

HRESULT ConnexeTrianglesPatchLayerInfo::Visit(int patch, TriangleCallback callback) const {
  const FreshFloodMarks marks(_overlay);
  if (!Exists(patch) || !_patches[patch].isActive || !_patches[patch].seedFace) return S_OK;

  // The flood starts at the seed, so triangles of the patch that can't be reached from it through
  // others of the patch aren't reported.
  const auto isInPatch = [&](QORPolyOverlayFace* face, int triangle) {
    return IsInPlay(face, triangle) && GetPatchOf(Triangle(face, triangle)) == patch;
  };
  const PropagatorAroundBars::Process process = PushCrossedTriangles;
  TrianglePropagator flood(
      zul::MakeShared<PropagatorAroundBars>(isInPatch, &process, nullptr, nullptr).get());
  flood.AddObserver(zul::MakeShared<TriangleVisitForwarder>(callback).get());
  // The flood takes an untouched face as a whole wherever it enters one, and so does its start.
  QORPolyOverlayFace* const face = _patches[patch].seedFace;
  return flood.RunFromTriangle(face, face->IsUntouched() ? 0 : _patches[patch].seedTriangle);
}

}  // namespace PolyOverlay
