// The blocks have been cut along each other, and what borders on free space has to be found. Free is what
// neither the solid nor a block holds, so every place has a pair of winding numbers, one for each. Triangles
// that hang together over plain bars form a patch, and a pair has to be found only for the side of a patch.
// At the bars where patches meet, the triangles are sorted around the bar (a *fan*), and each looks at the
// next one. So the pairs spread from patch to patch, starting from what lies below
// (`FPOffsetPropagation.cpp`).
//
// Where there were too many crossings, triangles inside of blocks still cross each other, and pairs cannot
// spread. Then a probe counts along lines what encloses a place, and the largest triangle of a region speaks
// for all of it. Such answers may be wrong for the tiniest patches, which are set afterwards so that the
// surface closes. The cost is n log n, and with a probe also a few lines through the body for each patch.

#include "FPOffsetExtractor.h"

#include <algorithm>
#include <array>
#include <set>

#include "PolyBarTriangles.h"
#include "PolyDisjointSets.h"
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

}  // namespace

Extractor::Extractor(const QORPolyBodyOverlay& overlay, QORPolyOverlayFace& face,
                     FPOffsetTriangleLabels& labels, WindingPair outside, const WindingProbe* probe)
    : _overlay(overlay),
      _face(face),
      _mesh(EditMesh(face)),
      _labels(labels),
      _outside(outside),
      _probe(probe),
      _patches(_mesh, labels) {}

bool Extractor::Run() {
  _patches.Run(_overlay.GetThreadMode());
  const double lowest = _patches.GetPatches().empty() ? 0 : _patches.GetPatches().front().lowest.z;
  if (_probe) RemoveInnerPatches();
  _states.resize(_patches.GetPatches().size());
  AnalyseBars();
  if (_probe) {
    FindFreeRegions();
    CloseGaps();
  } else {
    ProcessAllPatches();
  }
  KeepOffsetTriangles();
  return !_probe || (IsClosed() && (!HoldsNothing(_outside) || ReachesDownTo(lowest)));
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
    if (!_probe && !known.insert(patches).second) continue;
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

WindingPair Extractor::GetPair(Side side) const {
  const std::optional<WindingPair>& state = _states[_patches.PatchOfTriangle(side.triangle)];
  if (!state) ThrowExceptionHR(E_FAIL);
  return *state + GetDifference(side);
}

bool Extractor::SetPair(Side side, WindingPair pair) {
  std::optional<WindingPair>& state = _states[_patches.PatchOfTriangle(side.triangle)];
  const WindingPair inFront = pair + GetDifference(side) * -1;
  if (state && *state != inFront) ThrowExceptionHR(E_FAIL);
  return !std::exchange(state, inFront);
}

bool Extractor::IsFree(Side side) const {
  return _probe ? _isFree[GetSideOfPatch(side)] : HoldsNothing(GetPair(side));
}

std::vector<Extractor::Place> Extractor::FindPlaces() const {
  std::vector<Place> places(_patches.GetPatches().size());
  for (const int triangle : QORIPolyMeshTriangleIterator(_mesh)) {
    WindingProbe::Triangle p;
    ThrowIfFailed(_mesh.GetTrianglePoints(triangle, p[0], p[1], p[2]));
    Place& place = places[_patches.PatchOfTriangle(triangle)];
    if (const double size = ((p[1] - p[0]) ^ (p[2] - p[0])).Norm(); size > place.size || !place.triangle)
      place = {triangle, size};
  }
  return places;
}

WindingProbe::Answer Extractor::Ask(const Place& place) const {
  WindingProbe::Triangle p;
  ThrowIfFailed(_mesh.GetTrianglePoints(place.triangle, p[0], p[1], p[2]));
  return _probe->Ask(p, _labels.Get(place.triangle));
}

void Extractor::RemoveInnerPatches() {
  const std::vector<Place> places = FindPlaces();
  std::vector<char> isInner(places.size());
  const auto testPatches = [&](std::size_t begin, std::size_t end, unsigned) {
    for (std::size_t i = begin; i < end; ++i) isInner[i] = Ask(places[i]).isInner;
  };
  ForEachRange(places.size(), IndexGrain / 64, testPatches, _overlay.GetThreadMode());
  for (const int triangle : QORIPolyMeshTriangleIterator(_mesh))
    if (isInner[_patches.PatchOfTriangle(triangle)]) ThrowIfFailed(_mesh.RemoveTriangle(triangle));
  _patches.Run(_overlay.GetThreadMode());
}

void Extractor::FindFreeRegions() {
  const std::vector<Place> places = FindPlaces();
  DisjointSets regions(2 * static_cast<int>(places.size()));
  for (const std::vector<Side>& fan : _fans)
    for (std::size_t k = 0; fan.size() > 1 && k < fan.size(); ++k)
      regions.Unite(GetSideOfPatch(fan[k].GetOther()), GetSideOfPatch(fan[(k + 1) % fan.size()]));
  const std::vector<int>& regionOf = regions.FindAll();

  // The side that is seen best decides.
  std::vector<double> best(regionOf.size(), -1);
  std::vector<std::optional<WindingPair>> pairs(regionOf.size());
  std::vector<std::optional<bool>> seenFree(regionOf.size());  // by side of a patch
  std::vector<char> isTorn(regionOf.size());
  for (const Place& place : places) {
    const WindingProbe::Answer answer = Ask(place);
    if (!answer.isClear) continue;
    for (const bool isFront : {true, false}) {
      const int side = GetSideOfPatch({place.triangle, isFront}), region = regionOf[side];
      const WindingPair& pair = isFront ? answer.front : answer.back;
      seenFree[side] = HoldsNothing(pair);
      if (pairs[region] && HoldsNothing(*pairs[region]) != HoldsNothing(pair)) isTorn[region] = true;
      if (place.size <= best[region]) continue;
      best[region] = place.size;
      pairs[region] = pair;
    }
  }
  // Free space has one pair everywhere, so the regions beside it follow.
  for (bool hasChanged = true; hasChanged;) {
    hasChanged = false;
    for (const Place& place : places)
      for (const bool isFront : {true, false}) {
        const std::optional<WindingPair>& known = pairs[regionOf[GetSideOfPatch({place.triangle, isFront})]];
        std::optional<WindingPair>& other = pairs[regionOf[GetSideOfPatch({place.triangle, !isFront})]];
        if (!known || other || !HoldsNothing(*known)) continue;
        other = *known + _labels.Get(place.triangle) * (isFront ? 1 : -1);
        hasChanged = true;
      }
  }
  // A region with sides that are seen free and others that are not has joined free space to what is covered.
  // There each side counts as it is seen.
  _isFree.resize(regionOf.size());
  for (std::size_t side = 0; side < _isFree.size(); ++side) {
    const int region = regionOf[side];
    _isFree[side] =
        isTorn[region] && seenFree[side] ? *seenFree[side] : pairs[region] && HoldsNothing(*pairs[region]);
  }
}

bool Extractor::IsClosedAt(int fan) const {
  int sum = 0;
  for (const Side& side : _fans[fan]) sum += IsFree(side) - IsFree(side.GetOther());
  return sum == 0;
}

void Extractor::CloseGaps() {
  const auto isClosed = [this](int fan) { return IsClosedAt(fan); };
  std::vector<int> doubtful;
  for (int fan = 0; fan < std::ssize(_fans); ++fan)
    if (!IsClosedAt(fan))
      for (const Side& side : _fans[fan]) doubtful.push_back(_patches.PatchOfTriangle(side.triangle));
  std::ranges::sort(doubtful);
  doubtful.erase(std::unique(doubtful.begin(), doubtful.end()), doubtful.end());
  constexpr double MostOfSurface = 1e-9;  // does no harm on the wrong side
  double surface = 0;
  for (const PatchQuery::Patch& patch : _patches.GetPatches()) surface += patch.areaSum;
  std::erase_if(doubtful,
                [&](int patch) { return _patches.GetPatches()[patch].areaSum > MostOfSurface * surface; });
  // A gap can also be closed by taking away all that is around it.
  std::ranges::stable_sort(doubtful, {}, [this](int patch) { return _patches.GetPatches()[patch].areaSum; });
  for (const int patch : doubtful) {
    char* const sides = &_isFree[2 * patch];
    const std::array before{sides[0], sides[1]};
    for (const auto& [first, second] : {before, {0, 0}, {1, 0}, {0, 1}}) {
      sides[0] = first, sides[1] = second;
      if (std::ranges::all_of(_fansOfPatch[patch], isClosed)) break;
      sides[0] = before[0], sides[1] = before[1];
    }
  }
}

bool Extractor::ReachesDownTo(double z) const {
  for (const int triangle : QORIPolyMeshTriangleIterator(_mesh)) {
    QORMathPoint p[3];
    ThrowIfFailed(_mesh.GetTrianglePoints(triangle, p[0], p[1], p[2]));
    if (std::min({p[0].z, p[1].z, p[2].z}) <= z) return true;
  }
  return false;
}

bool Extractor::IsClosed() const {
  bool isClosed = true;
  const auto corners = ReadCorners(_mesh);
  BarTriangles(corners, _mesh.GetMaxVertexIndex()).ForEachBar([&](int, int, BarTriangles::Sides sides) {
    int sum = 0;
    for (const BarTriangles::Side& side : sides)
      sum += (side.isForward ? 1 : -1) * _labels.Get(side.triangle).blocks;
    isClosed = isClosed && sum == 0;
  });
  return isClosed;
}

void Extractor::KeepOffsetTriangles() {
  std::vector<signed char> freeSides(_mesh.GetMaxTriangleIndex() + 1);  // +1 front, -1 back, 0 both or none
  ForEachIndex(freeSides.size(), _overlay.GetThreadMode(), [&](int triangle) {
    if (_patches.PatchOfTriangle(triangle) != PatchQuery::NoPatch)
      freeSides[triangle] = static_cast<signed char>(IsFree({triangle, true}) - IsFree({triangle, false}));
  });
  for (const int triangle : QORIPolyMeshTriangleIterator(_mesh))
    if (freeSides[triangle])
      _labels.SetLabel(triangle, {0, freeSides[triangle]});
    else
      ThrowIfFailed(_mesh.RemoveTriangle(triangle));
}

}  // namespace Poly::FPOffset
