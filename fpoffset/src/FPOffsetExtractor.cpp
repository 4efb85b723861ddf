#include "FPOffsetExtractor.h"

#include <algorithm>
#include <set>

#include "PolyExceptionHR.h"
#include "PolyForEachRange.h"
#include "PolyIndexLoops.h"
#include "PolyOverlayTrianglesAroundBarOrder.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayFace.h"

namespace Poly::FPOffset {

using PolyOverlay::OrientedTriangle;

namespace {

QORPolyMeshImpl& EditMesh(QORPolyOverlayFace& face) {
  QORPolyMeshImpl* const mesh = face.RebuildEditableMesh();
  if (!mesh) ThrowExceptionHR(E_FAIL);
  return *mesh;
}

/// Numbers below 0 are those of a solid that crosses itself, and of slivers between twisted walls.
bool IsFree(WindingPair pair) { return pair.solid <= 0 && pair.blocks <= 0; }

}  // namespace

Extractor::Extractor(const QORPolyBodyOverlay& overlay, QORPolyOverlayFace& face,
                     FPOffsetTriangleLabels& labels, WindingPair outside)
    : _overlay(overlay),
      _face(face),
      _mesh(EditMesh(face)),
      _labels(labels),
      _outside(outside),
      _patches(_mesh, labels) {}

void Extractor::Run() {
  _patches.Run(_overlay.GetThreadMode());
  _states.resize(_patches.GetPatches().size());
  AnalyseBars();
  ProcessAllPatches();
  KeepOffsetTriangles();
}

std::vector<OrientedTriangle> Extractor::GetTrianglesOnBar(int a, int b) const {
  QORRawCollint numbers;
  ThrowIfFailed(_mesh.GetTriangleNeighborsOfBar(a, b, numbers));
  std::vector<OrientedTriangle> triangles;
  for (const int triangle : numbers) triangles.emplace_back(&_face, a, b, &_face, triangle);
  return triangles;
}

void Extractor::AnalyseBars() {
  std::vector<Bar> kept;
  std::set<std::vector<int>> known;
  _fansOfPatch.resize(_states.size());
  QORRawCollint triangles;
  for (const Bar& bar : _patches.GetSingularBars()) {
    ThrowIfFailed(_mesh.GetTriangleNeighborsOfBar(bar.first, bar.second, triangles));
    std::vector<int> patches;
    for (const int triangle : triangles) patches.push_back(_patches.PatchOfTriangle(triangle));
    std::sort(patches.begin(), patches.end());
    patches.erase(std::unique(patches.begin(), patches.end()), patches.end());
    if (!known.insert(patches).second) continue;
    for (const int patch : patches) _fansOfPatch[patch].push_back(static_cast<int>(kept.size()));
    kept.push_back(bar);
  }

  _fans.resize(kept.size());
  const auto sortFans = [&](std::size_t begin, std::size_t end, unsigned) {
    for (std::size_t i = begin; i < end; ++i) {
      const std::vector<OrientedTriangle> around = GetTrianglesOnBar(kept[i].first, kept[i].second);
      const PolyOverlay::TrianglesAroundBarOrder order(around);
      for (int k = 0; k < order.GetCount(); ++k)
        _fans[i].push_back({order[k].triangle, order[k].IsReversed()});
    }
  };
  ForEachRange(kept.size(), IndexGrain / 16, sortFans, _overlay.GetThreadMode());
}

int Extractor::RelativeOrientation(int triangle) const {
  const WindingPair reference =
      _labels.Get(_patches.GetPatches()[_patches.PatchOfTriangle(triangle)].refTriangle);
  if (_labels.Get(triangle) == reference) return 1;
  if (_labels.Get(triangle) != reference * -1) ThrowExceptionHR(E_FAIL);
  return -1;
}

WindingPair Extractor::GetDifference(Side side) const {
  const int orientation = RelativeOrientation(side.triangle);
  return side.isFront == (orientation > 0) ? WindingPair() : _labels.Get(side.triangle) * orientation;
}

WindingPair Extractor::SideWN(Side side) const {
  const std::optional<WindingPair>& state = _states[_patches.PatchOfTriangle(side.triangle)];
  if (!state) ThrowExceptionHR(E_FAIL);
  return *state + GetDifference(side);
}

bool Extractor::SetSideWN(Side side, WindingPair pair) {
  std::optional<WindingPair>& state = _states[_patches.PatchOfTriangle(side.triangle)];
  const WindingPair inFront = pair + GetDifference(side) * -1;
  if (state && *state != inFront) ThrowExceptionHR(E_FAIL);
  return !std::exchange(state, inFront);
}

void Extractor::KeepOffsetTriangles() {
  std::vector<signed char> freeSides(_mesh.GetMaxTriangleIndex() + 1);  // +1 front, -1 back, 0 both or none
  ForEachIndex(freeSides.size(), _overlay.GetThreadMode(), [&](int triangle) {
    if (_patches.PatchOfTriangle(triangle) != SVPatchQuery::NoPatch)
      freeSides[triangle] =
          static_cast<signed char>(IsFree(SideWN({triangle, true})) - IsFree(SideWN({triangle, false})));
  });
  for (const int triangle : QORIPolyMeshTriangleIterator(_mesh))
    if (freeSides[triangle])
      _labels.SetLabel(triangle, {0, freeSides[triangle]});
    else
      ThrowIfFailed(_mesh.RemoveTriangle(triangle));
}

}  // namespace Poly::FPOffset
