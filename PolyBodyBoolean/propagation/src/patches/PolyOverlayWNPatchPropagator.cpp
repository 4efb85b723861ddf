// The private steps throw `Poly::ExceptionHR` when they fail, and `ComputeSolidWN` returns its code.

#include "PolyOverlayWNPatchPropagator.h"

#include <algorithm>
#include <set>

#include "PolyExceptionHR.h"
#include "PolyForEachRange.h"
#include "PolyOverlayCoTipIterator.h"
#include "PolyOverlayEdgeOrbit.h"
#include "PolyOverlayFaceTrees.h"
#include "PolyOverlayPermanentTriangles.h"
#include "PolyOverlayTriangleState.h"
#include "PolyOverlayTrianglesAroundBarOrder.h"
#include "PolyOverlayWholeFaces.h"
#include "QORBVHTree.h"

namespace PolyOverlay {

WNPatchPropagator::WNPatchPropagator(QORPolyBodyOverlay& overlay) : _overlay(overlay) {
  _finder.SetFilter(
      [this](Face* face, int triangle) { return _patches->GetPatchOf(Triangle(face, triangle)) >= 0; });
  _finder.SetStopCondition([this](Face* face, int triangle) { return IsProcessed(face, triangle); });
}

WNPatchPropagator::~WNPatchPropagator() = default;

HRESULT WNPatchPropagator::ComputeSolidWN() try {
  PatchCPBMBuilder builder(_overlay);
  builder.trianglePairFilter = std::bind_front(&WNPatchPropagator::SameMultiplicity, this);
  builder.collectCutBars = true;
  Poly::ThrowIfFailed(builder.Run());
  _patches = builder.GetLayer();
  ReduceBar(builder.GetCutBars());
  PropagatePatches();
  ApplyOnOverlay();
  return S_OK;
} catch (const Poly::ExceptionHR& failure) {
  return failure.code;
}

bool WNPatchPropagator::SameMultiplicity(const Triangle& a, const Triangle& b) const {
  const Face *const first = _overlay.GetFace(a.cellId), *const second = _overlay.GetFace(b.cellId);
  for (int operand = 0; operand < _overlay.GetNbOperands(); ++operand)
    if (GetTriangleFirstWN(first, a.triangle, operand) != GetTriangleFirstWN(second, b.triangle, operand))
      return false;
  return true;
}

// ---- bars ----

std::vector<OrientedTriangle> WNPatchPropagator::CollectBarTriangles(const Bar& bar) const {
  std::vector<OrientedTriangle> around;
  Poly::ThrowIfFailed(
      IterateThroughRefPermanentTriangles(_overlay, bar, [&](const OrientedTriangle& triangle) {
        if (_patches->GetPatchOf(triangle.GetKey()) >= 0) around.push_back(triangle);
        return S_OK;
      }));
  return around;
}

/// Keeps the first bar for each set of patches, and sorts its triangles.
void WNPatchPropagator::ReduceBar(const std::vector<Bar>& bars) {
  _patchBars.assign(_patches->GetNbPatches(), {});
  std::set<std::set<int>> seen;
  std::vector<std::vector<OrientedTriangle>> reduced;
  for (const Bar& bar : bars) {
    std::vector<OrientedTriangle> around = CollectBarTriangles(bar);
    std::set<int> patches;
    for (const OrientedTriangle& triangle : around) patches.insert(GetPatchOfKey(triangle.GetKey()));
    if (around.empty() || !seen.insert(patches).second) continue;
    for (const int patch : patches) _patchBars[patch].push_back(static_cast<int>(reduced.size()));
    reduced.push_back(std::move(around));
  }

  _barTriangles.assign(reduced.size(), {});
  const auto sort = [&](std::size_t first, std::size_t end, unsigned) {
    for (std::size_t bar = first; bar < end; ++bar) {
      const TrianglesAroundBarOrder order(reduced[bar]);
      for (int i = 0; i < order.GetCount(); ++i)
        _barTriangles[bar].push_back({order[i].GetKey(), order[i].IsReversed()});
    }
  };
  constexpr std::size_t BarsPerTask = 64;
  Poly::ForEachRange(reduced.size(), BarsPerTask, sort, _overlay.GetThreadMode());
}

// ---- patches ----

int WNPatchPropagator::GetPatchOfKey(const Triangle& key) const {
  const int patch = _patches->GetPatchOf(key);
  if (patch < 0) Poly::ThrowExceptionHR(E_FAIL);
  return patch;
}

bool WNPatchPropagator::IsProcessed(const Face* face, int triangle) const {
  const int patch = _patches->GetPatchOf(Triangle(face, triangle));
  return patch >= 0 && _records[patch].isProcessed;
}

WNPatchPropagator::Region WNPatchPropagator::GetPatchSide(const Triangle& key, bool back) const {
  const PatchRecord& record = _records[GetPatchOfKey(key)];
  const bool isFront = back == (_patches->Lookup(key).orientation < 0);
  Region region = {record.backs, record.volumes[isFront]};
  for (std::size_t i = 0; i < record.jumps.size() && isFront; ++i) region.windings[i] += record.jumps[i];
  return region;
}

/// Returns true if the patch had no numbers before. Otherwise they have to agree.
bool WNPatchPropagator::SetPatchSide(const Triangle& key, const Region& region, bool back) {
  const int patch = GetPatchOfKey(key);
  PatchRecord& record = _records[patch];
  const bool isFront = back == (_patches->Lookup(key).orientation < 0);
  std::vector<int> backs = region.windings;
  for (std::size_t i = 0; i < backs.size() && isFront; ++i) backs[i] -= record.jumps[i];
  if (record.isProcessed) {
    if (backs != record.backs) Poly::ThrowExceptionHR(E_FAIL);
    _volumes.Unite(record.volumes[isFront], region.volume);
    return false;
  }
  const CPBMLayer::CPBMPatchRecord& shape = _patches->GetRecord(patch);
  record.backs = std::move(backs);
  record.volumes[isFront] = region.volume;
  record.volumes[!isFront] = shape.hasBorder || shape.hasOrientationConflict ? region.volume : _volumes.Add();
  record.isProcessed = true;
  ++_nbProcessed;
  return true;
}

void WNPatchPropagator::Resolve(const Triangle& key, const Region& region, bool back) {
  if (SetPatchSide(key, region, back)) PropagateFromPatch(GetPatchOfKey(key));
}

void WNPatchPropagator::PropagateFromPatch(int start) {
  for (std::vector<int> open = {start}; !open.empty();) {
    const int patch = open.back();
    open.pop_back();
    for (const int bar : _patchBars[patch]) {
      // A bar that has been walked around once has nothing more to tell.
      const std::vector<BarTriangle> around = std::exchange(_barTriangles[bar], {});
      const auto isOwn = [&](const BarTriangle& triangle) { return GetPatchOfKey(triangle.key) == patch; };
      const std::size_t first = std::find_if(around.begin(), around.end(), isOwn) - around.begin();
      for (std::size_t i = first; i < first + around.size(); ++i) {
        const BarTriangle &from = around[i % around.size()], &to = around[(i + 1) % around.size()];
        if (SetPatchSide(to.key, GetPatchSide(from.key, !from.isReversed), to.isReversed))
          open.push_back(GetPatchOfKey(to.key));
      }
    }
  }
}

void WNPatchPropagator::PropagatePatches() {
  _records.resize(_patches->GetNbPatches());
  if (_records.empty()) return;
  _faceTree = BuildOperandBVHTree(_overlay, 2, AllOperands);
  if (!_faceTree) Poly::ThrowExceptionHR(E_FAIL);
  for (int patch = 0; patch < std::ssize(_records); ++patch) {
    const CPBMLayer::CPBMPatchRecord& shape = _patches->GetRecord(patch);
    std::vector<int>& jumps = _records[patch].jumps;
    GetTriangleFirstWNs(shape.seedFace, shape.seedTriangle, jumps);
    if (std::all_of(jumps.begin(), jumps.end(), [](int jump) { return jump == 0; })) continue;
    // What bounds a solid has no border, and turns one way.
    const auto isTurned = [&](const Triangle& key) { return _patches->Lookup(key).orientation < 0; };
    if (shape.hasBorder || shape.hasOrientationConflict ||
        std::ranges::any_of(_patches->GetMembers(patch), isTurned))
      Poly::ThrowExceptionHR(E_FAIL);
  }

  // A triangle that finds no first value leaves it to the next one of its patch, or to a later patch.
  while (_nbProcessed < _records.size()) {
    const std::size_t nbBefore = _nbProcessed;
    for (int patch = 0; patch < std::ssize(_records); ++patch)
      for (const Triangle& member : _patches->GetMembers(patch)) {
        if (_records[patch].isProcessed) break;
        if (member.triangle != 0)
          ProcessPatches(member);
        else
          for (const int triangle : QORIPolyMeshTriangleIterator(*_overlay.GetFace(member.cellId)->mesh))
            if (!_records[patch].isProcessed) ProcessPatches(Triangle(member.cellId, triangle));
      }
    if (_nbProcessed == nbBefore) Poly::ThrowExceptionHR(E_FAIL);
  }
}

void WNPatchPropagator::ApplyOnOverlay() {
  std::vector<unsigned> numbers(_volumes.Size());
  unsigned nbNumbers = 0;
  for (int volume = 0; volume < _volumes.Size(); ++volume)
    numbers[volume] = _volumes.Find(volume) == volume ? nbNumbers++ : numbers[_volumes.Find(volume)];

  for (int patch = 0; patch < std::ssize(_records); ++patch) {
    const PatchRecord& record = _records[patch];
    for (const Triangle& key : _patches->GetMembers(patch)) {
      Face* const face = _overlay.GetFace(key.cellId);
      const bool isTurned = _patches->Lookup(key).orientation < 0;  // then it has no jump
      for (int operand = 0; operand < std::ssize(record.backs); ++operand)
        StoreBackWN(face, key.triangle, operand, record.backs[operand]);
      StoreSideVolumes(face, key.triangle, numbers[record.volumes[isTurned]],
                       numbers[record.volumes[!isTurned]]);
    }
  }
  for (int operand = 0; operand < _overlay.GetNbOperands(); ++operand) _overlay.SetOperandDone(operand, true);
  _overlay.SetState(QORPolyBodyOverlay::VolumesKnown, true);
}

// ---- first values ----

/// Resolves the patch of a triangle, after those below it. Gives up at a triangle where it cannot.
void WNPatchPropagator::ProcessPatches(const Triangle& start) {
  for (std::vector<Triangle> stack = {start}; !stack.empty();) {
    const Triangle key = stack.back();
    Face *face = _overlay.GetFace(key.cellId), *faceBelow = nullptr;
    if (IsProcessed(face, key.triangle)) {
      stack.pop_back();
      continue;
    }
    int triangle = key.triangle, seedVertex = 0, triangleBelow = 0, orientationBelow = 0;
    const HRESULT found =
        _finder.Run(*_faceTree, face, triangle, seedVertex, faceBelow, triangleBelow, orientationBelow);
    if (faceBelow && !IsProcessed(faceBelow, triangleBelow)) {
      stack.emplace_back(faceBelow, triangleBelow);  // its seed is lower, so this ends
      continue;
    }

    const std::size_t nbBefore = _nbProcessed;
    if (found == S_OK)
      SeedFromBelow(face, triangle, seedVertex,
                    faceBelow ? GetPatchSide(Triangle(faceBelow, triangleBelow), orientationBelow > 0)
                              : Region{std::vector<int>(_overlay.GetNbOperands())});
    else if (found == S_FALSE)
      SeedAroundVertex(face, seedVertex);
    if (_nbProcessed == nbBefore) SeedAlongRay(_overlay.GetFace(key.cellId), key.triangle);
    if (_nbProcessed == nbBefore) return;
  }
}

std::vector<OrientedTriangle> WNPatchPropagator::CollectFan(Face* face, int seedVertex) const {
  std::vector<OrientedTriangle> fan;
  for (const OrientedTriangle& around : CoTipIterator(face, seedVertex))
    if (_patches->GetPatchOf(around.GetKey()) >= 0) fan.push_back(around);
  return fan;
}

/// Returns the triangle that a turn around the bar meets first when it starts at the reference point.
WNPatchPropagator::BarTriangle WNPatchPropagator::GetFirstTriangleAroundBar(const SeedEdgeRecord& bar,
                                                                            const Point& seed,
                                                                            const Point& reference) const {
  std::vector<OrientedTriangle> around;
  for (const OrientedTriangle& triangle : EdgeOrbit(bar.face, bar.seedVertex, bar.otherVertex))
    if (_patches->GetPatchOf(triangle.GetKey()) >= 0) around.push_back(triangle);
  if (around.empty()) Poly::ThrowExceptionHR(E_FAIL);
  const OrientedTriangle first = TrianglesAroundBarOrder(around, seed, bar.otherEnd, reference)[0];
  return {first.GetKey(), first.IsReversed()};
}

void WNPatchPropagator::SeedFromBelow(Face* face, int triangle, int seedVertex, const Region& below) {
  const SeedView view(face, triangle, seedVertex);
  const std::optional<SeedEdgeRecord> bar = view.FindBarSeenFromBelow(CollectFan(face, seedVertex));
  if (!bar) return;
  const BarTriangle first = GetFirstTriangleAroundBar(*bar, view.seed, view.down);
  Resolve(first.key, below, first.isReversed);
  SeedAroundVertex(face, seedVertex);
}

void WNPatchPropagator::SeedAroundVertex(Face* face, int seedVertex) {
  const Point seed = GetVertexHandle(face, seedVertex);
  const auto isResolved = [&](const SeedEdgeRecord& bar) { return IsProcessed(bar.face, bar.triangle); };
  const auto carry = [&](const SeedEdgeRecord& known, const SeedEdgeRecord& unknown) {
    const BarTriangle from = GetFirstTriangleAroundBar(known, seed, unknown.otherEnd);
    const BarTriangle to = GetFirstTriangleAroundBar(unknown, seed, known.otherEnd);
    Resolve(to.key, GetPatchSide(from.key, from.isReversed), to.isReversed);
    return S_OK;
  };
  CarryThroughFan(CollectFan(face, seedVertex), seed, isResolved, carry);
}

/// The last resort, for an operand that touches itself at the seed without the records knowing.
void WNPatchPropagator::SeedAlongRay(Face* face, int triangle) {
  const auto search = [&](const QORMathPoint& top, std::vector<ProjectedTriangle>& candidates) {
    return _finder.FindCandidates(*_faceTree, top, FindTriangleBelow::NoFloor, candidates);
  };
  std::vector<ProjectedTriangle> met;
  const HRESULT code = ClimbToTriangle(face, triangle, search, met);
  Poly::ThrowIfFailed(code);
  if (code != S_OK) return;
  Region region = {std::vector<int>(_overlay.GetNbOperands())};
  for (const ProjectedTriangle& crossed : met) {
    const Triangle key(crossed.face, crossed.triangle);
    if (!IsProcessed(crossed.face, crossed.triangle)) Resolve(key, region, crossed.orientation < 0);
    region = GetPatchSide(key, crossed.orientation > 0);
  }
}

}  // namespace PolyOverlay
