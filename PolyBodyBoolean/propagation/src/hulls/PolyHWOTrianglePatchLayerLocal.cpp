/*
 * Stores the patch id of a triangle in a table by face and triangle, and answers questions about a
 * patch, such as its seed or its triangles. SetPatchId grows the table on demand, and the layer's
 * methods read it. Visit keeps no list of members but walks from the seed through the triangles
 * with the same id.
 */
#include "PolyHWOTrianglePatchLayerLocal.h"

#include "PolyOverlayFloodScope.h"
#include "PolyOverlayPropagatorAroundBars.h"
#include "PolyOverlayTriangleState.h"
#include "QORPolyOverlayFace.h"

namespace Poly::HWO {

using namespace PolyOverlay;

HRESULT SetPatchId(QORMapFaceToMapIdTToIdPatch& map, const Triangle& triangle, int patch) {
  // A triangle gets its patch once. A second call fails and leaves the first value in place.
  if (GetPatchId(map, triangle) >= 0) return E_FAIL;
  if (map.ofFaces.empty()) map.firstFace = triangle.cellId;
  if (triangle.cellId < map.firstFace) {
    // The table starts at the smallest face id seen. With firstFace 10, a triangle of face 7 puts
    // 3 empty rows in front, and face 7 takes place 0.
    map.ofFaces.insert(map.ofFaces.begin(), map.firstFace - triangle.cellId, {});
    map.firstFace = triangle.cellId;
  }
  const unsigned place = triangle.cellId - map.firstFace;
  if (place >= map.ofFaces.size()) map.ofFaces.resize(place + 1);
  std::vector<int>& ofFace = map.ofFaces[place];
  // Skipped triangles are filled with -1, which reads as no patch.
  if (triangle.triangle >= std::ssize(ofFace)) ofFace.resize(triangle.triangle + 1, -1);
  ofFace[triangle.triangle] = patch;
  return S_OK;
}

int TrianglePatchLayerLocal::GetActivePatchOf(const Triangle& triangle) const {
  const int patch = GetPatchOf(triangle);
  return IsActive(patch) ? patch : NoPatch;
}

bool TrianglePatchLayerLocal::GetSeed(int patch, Triangle& seed) const {
  if (!IsActive(patch)) return false;
  seed = Triangle(patches[patch].face, patches[patch].triangle);
  return true;
}

HRESULT TrianglePatchLayerLocal::VisitPatches(FunctionRef<HRESULT(int patch)> callback) const {
  HRESULT code = S_OK;
  for (int patch = 0; patch < std::ssize(patches) && SUCCEEDED(code); ++patch)
    if (patches[patch].active) code = callback(patch);
  return code;
}

// Answers for inactive patches too, unlike GetSeed.
std::pair<QORPolyOverlayFace*, int> TrianglePatchLayerLocal::GetSeedTriangle(int patch) const {
  if (patch < 0 || patch >= std::ssize(patches)) return {nullptr, -1};
  return {patches[patch].face, patches[patch].triangle};
}

HRESULT TrianglePatchLayerLocal::Visit(int patch, FunctionRef<HRESULT(const Triangle&)> callback) const {
  const FreshFloodMarks marks(_overlay);
  if (!IsActive(patch)) return S_OK;
  const auto isInPatch = [&](QORPolyOverlayFace* face, int triangle) {
    return IsInPlay(face, triangle) && GetPatchOf(Triangle(face, triangle)) == patch;
  };
  const PropagatorAroundBars::Process process = PushEachCrossedTriangle;
  TrianglePropagator flood(
      zul::MakeShared<PropagatorAroundBars>(isInPatch, &process, nullptr, nullptr).get());
  flood.AddObserver(zul::MakeShared<TriangleVisitForwarder>(callback).get());
  return flood.RunFromTriangle(patches[patch].face, patches[patch].triangle);
}

}  // namespace Poly::HWO
