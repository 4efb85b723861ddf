#include "HealWithHoleFilling.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <functional>
#include <iterator>
#include <limits>
#include <utility>

#include "HolePatchFiller.h"
#include "PolyHWOFillHoles.h"
#include "PolyHWOSpacePartition.h"
#include "PolyOverlayCleanUps.h"
#include "PolyOverlayIterators.h"
#include "PolyOverlayKeyQueries.h"
#include "PolyOverlaySearchTrees.h"
#include "PolyOverlayTriangleState.h"
#include "PolyOverlayTriangleStateTable.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyMeshImpl.h"
#include "QORPolyOverlayFace.h"
#include "QORProgressCallback.h"

using namespace PolyOverlay;
using PolyOverlay::Triangle;  // Poly has one, too

namespace {

/// So many triangles beside a curve are looked at to judge it.
std::size_t GetSampleSize(const GapCurve& curve) {
  const auto count = static_cast<double>(curve.size());
  return static_cast<std::size_t>(count * std::log(count + 1));
}

void filterCurveLoops(const QORPolyBodyOverlay& overlay, std::vector<GapCurve>& curves,
                      const Barrier& barrier, double tolerance) {
  const auto isTiny = [&](const Region& region) {
    return !region.empty() && triangleSetArea(overlay, region) < tolerance * tolerance / 2;
  };
  const auto isParted = [&](const std::array<Region, 2>& sheet) {
    return !isTiny(sheet[0]) && !isTiny(sheet[1]) && !containsFirstElement(sheet[0], sheet[1]);
  };
  std::vector<GapCurve> kept;
  for (const GapCurve& curve : curves) {
    std::vector<GapCurve> loops;
    splitIntoSimpleLoops(curve, loops);
    for (GapCurve& loop : loops)
      if (SideRegions sides;
          SUCCEEDED(buildSideRegions(overlay, loop, barrier, sides, GetSampleSize(curve))) &&
          isParted(sides[0]) && isParted(sides[1]))
        kept.push_back(std::move(loop));
  }
  curves = std::move(kept);
}

/// Writes for each sheet on which side of the curve the gap lies: 0 forwards, 1 backwards.
HRESULT orientCurve(const QORPolyBodyOverlay& overlay, const GapCurve& curve, const Barrier& barrier,
                    std::array<int, 2>& ways, double tolerance) {
  SideRegions sides;
  if (const HRESULT code = buildSideRegions(overlay, curve, barrier, sides, GetSampleSize(curve));
      FAILED(code))
    return code;
  double best = tolerance;
  for (const int i : {0, 1})
    for (const int j : {0, 1}) {
      if (containsFirstElement(sides[0][i], sides[1][j])) {  // The sheets meet there already.
        ways = {1 - i, 1 - j};
        return S_OK;
      }
      if (sides[0][i].empty() || sides[1][j].empty()) continue;
      if (const double distance = triangleSetHausdorffDistance(overlay, sides[0][i], sides[1][j], best);
          distance < best) {
        best = distance;
        ways = {i, j};
      }
    }
  return best < tolerance ? S_OK : E_FAIL;
}

/// A gap: the loops around it, and the triangles that face each other across it.
class HoleGroup {
 public:
  /// The barrier holds the bars of all loops.
  HoleGroup(QORPolyBodyOverlay& overlay, const GapCurve& curve, const std::array<int, 2>& ways,
            const Barrier& barrier)
      : _overlay(overlay), _curves{curve}, _ways{ways} {
    _regions = GetRims();
    GrowRegions(barrier);
  }

  bool Overlaps(const HoleGroup& other) const {
    return std::ranges::any_of(_regions, [&](const Region& own) {
      return std::ranges::any_of(other._regions,
                                 [&](const Region& region) { return haveCommonElement(own, region); });
    });
  }

  void Absorb(HoleGroup&& other) {
    for (Region& region : other._regions) AddRegion(std::move(region));
    std::ranges::move(other._curves, std::back_inserter(_curves));
    std::ranges::move(other._ways, std::back_inserter(_ways));
  }

  /// From the triangles along the loops to all that the barrier does not part from them.
  void GrowRegions(const Barrier& barrier) {
    for (Region& region : std::exchange(_regions, {})) {
      growRegion(_overlay, region, barrier, std::numeric_limits<std::size_t>::max());
      AddRegion(std::move(region));
    }
  }

  /// Has to come for all groups before any is filled, which renumbers triangles.
  void TakeRegionsOutOfPlay(double fillTolerance) {
    for (const Region& region : _regions) {
      _isOpen = _isOpen || isOpen(region);
      _queries.emplace_back(_overlay, region, fillTolerance);
    }
    for (const Region& region : _regions)
      for (const Triangle& triangle : region)
        SetTriangleForced(_overlay.GetFace(triangle.cellId), triangle.triangle);
  }

  /// Returns false if the bridges would not make up for what the gap takes from the sheets, or if none of
  /// these ends there and they do not part in two. Such sheets may cross, and are left to be cut.
  bool IsGap() const {
    Barrier rims;
    bool partsTwoSheets = true;
    for (const GapCurve& curve : _curves) {
      const OverlayHoleBoundary loop(_overlay, curve);
      for (int node = 0; node < loop.GetNbNodes(); ++node) {
        const Tip &from = loop.GetTip(node), &to = loop.GetTip(loop.GetNext(node));
        const bool isBridged = loop.IsBridged(node);
        const bool isNew = !isBridged || from == to || rims.insert(std::minmax(from, to)).second;
        partsTwoSheets = partsTwoSheets && isBridged && isNew;
      }
    }
    // Where a sheet ends in the gap, its bridges may end there too.
    return (_isOpen || partsTwoSheets) && std::ranges::all_of(_regions, [&](const Region& region) {
             return isOpen(region) || isEnclosed(_overlay, region, rims);
           });
  }

  /// Returns true if a triangle of one sheet has so many corners on another one. With three of them the
  /// sheets have an area in common.
  bool HasContact(int nbCorners, double rounding) const {
    const auto isOnSheet = [&](const Tip& tip, const MeshDistanceQuery& sheet) {
      const QORMathPoint position = GetTipHandlePosition(_overlay, tip);
      const auto closest = sheet.ClosestPoint(position);
      return closest && closest->DistanceTo(position) < rounding;
    };
    for (std::size_t i = 0; i < _regions.size(); ++i)
      for (std::size_t j = 0; j < _regions.size(); ++j)
        if (i != j && std::ranges::any_of(_regions[i], [&](const Triangle& triangle) {
              Tip tips[3];
              return SUCCEEDED(GetTriangleTipHandles(_overlay, triangle, tips)) &&
                     std::ranges::count_if(
                         tips, [&](const Tip& tip) { return isOnSheet(tip, _queries[j]); }) >= nbCorners;
            }))
          return true;
    return false;
  }

  void PutRegionsBack(const std::set<Triangle>& idle) {
    for (const Region& region : _regions)
      for (const Triangle& triangle : region)
        if (!idle.contains(triangle))
          _overlay.GetFace(triangle.cellId)->GetTriangleStateTable()->SetForced(triangle.triangle, false);
  }

  /// Returns S_FALSE if there is no fill. The sheets are whole then, but some bars of the loops are split,
  /// and the regions have to grow again.
  HRESULT Fill(SplitBars& splits, QORPolyHoleFilling::Observer* observer) {
    HRESULT code = refineBoundaries(splits);
    if (SUCCEEDED(code)) _regions = GetRims();
    const auto mesh = zul::SharedPtr<QORPolyMeshImpl>::Attach(QORPolyMeshImpl::New());
    if (SUCCEEDED(code)) code = mesh->AddVertexNormalLayer();
    if (FAILED(code)) return code;
    const QORPolyMeshOptimizer::Gradient gradient = [this](const QORMathPoint& point) {
      return Gradient(point);
    };
    HolePatchFiller filler;
    filler.SetObserver(observer);
    filler.AddGrad(&gradient);
    for (GapCurve& curve : _curves) filler.AddLoop(_overlay, curve);
    if (FAILED(filler.Run(/*withPatch=*/!_isOpen, *mesh))) return S_FALSE;
    QORPolyOverlayFace* face = nullptr;
    return Poly::HWO::AddFillingFace(_overlay, *mesh, face);
  }

 private:
  /// The triangles of the gap beside each loop, on the first sheet and on the second.
  std::vector<Region> GetRims() const {
    std::vector<Region> rims;
    for (std::size_t i = 0; i < _curves.size(); ++i) {
      const SideRegions sides = collectSideTriangles(_overlay, _curves[i]);
      for (const int sheet : {0, 1}) rims.push_back(sides[sheet][_ways[i][sheet]]);
    }
    return rims;
  }

  bool isOpen(const Region& region) const {
    return std::ranges::any_of(region,
                               [&](const Triangle& triangle) { return HasFreeBar(_overlay, triangle); });
  }

  /// Joins the region to those that it meets.
  void AddRegion(Region region) {
    for (Region& own : _regions)
      if (haveCommonElement(own, region)) region.merge(std::exchange(own, {}));
    std::erase_if(_regions, std::mem_fn(&Region::empty));
    _regions.push_back(std::move(region));
  }

  /// Long bars around a gap would make the bridge coarse. A curve that runs along the bars of another one is
  /// split with it.
  HRESULT refineBoundaries(SplitBars& splits) {
    constexpr double LongestSegment = 1.5;  // in mean lengths
    std::vector<double> limits;
    for (const GapCurve& curve : _curves)
      limits.push_back(LongestSegment * meanSegmentLength(_overlay, curve));
    for (std::size_t nbSplits = splits.size() + 1; nbSplits != splits.size();) {
      nbSplits = splits.size();
      for (std::size_t i = 0; i < _curves.size(); ++i)
        for (std::size_t node = 0; node < _curves[i].size(); ++node)
          while (isSegmentSplit(splits, _curves[i], node) ||
                 segmentLength(_overlay, _curves[i], node) > limits[i])
            if (const HRESULT code = splitSegment(_overlay, _curves[i], node, splits); FAILED(code))
              return code;
    }
    return S_OK;
  }

  /// Pulls a point that has left the gap back to the nearest sheet.
  QORMathVector Gradient(const QORMathPoint& point) const {
    std::vector<QORMathVector> ways;
    for (const MeshDistanceQuery& query : _queries)
      if (const auto closest = query.ClosestPoint(point)) ways.push_back(*closest - point);
    std::ranges::stable_sort(ways, {}, [](const QORMathVector& way) { return way.SquareNorm(); });
    return ways.size() < 2 || ways[0] * ways[1] <= 0 ? QORMathVector() : ways[0];
  }

  QORPolyBodyOverlay& _overlay;
  std::vector<GapCurve> _curves;
  std::vector<std::array<int, 2>> _ways;  ///< for each curve, on which side of it the gap lies in each sheet
  std::vector<Region> _regions;           ///< without common triangles
  bool _isOpen = false;                   ///< a sheet ends within the gap
  std::vector<MeshDistanceQuery> _queries;
};

std::set<Triangle> GetIdleTriangles(const QORPolyBodyOverlay& overlay) {
  std::set<Triangle> idle;
  for (const Triangle& triangle : OverlayFaceIterator(overlay))
    if (IsTriangleForced(overlay, triangle)) idle.insert(triangle);
  return idle;
}

/// The barrier, with the halves of a bar that was split in its place.
Barrier GetSplitBarrier(const Barrier& barrier, const SplitBars& splits) {
  Barrier whole;
  for (std::vector<Barrier::value_type> bars(barrier.begin(), barrier.end()); !bars.empty();) {
    const auto [a, b] = bars.back();
    bars.pop_back();
    if (const auto split = splits.find({a, b}); split == splits.end())
      whole.emplace(a, b);
    else
      for (const Tip& end : {a, b}) bars.emplace_back(std::minmax(end, split->second));
  }
  return whole;
}

/// The search for holes would take the rims of these triangles for borders.
HRESULT RemoveIdleTriangles(QORPolyBodyOverlay& overlay, const std::set<Triangle>& kept) {
  for (const Triangle& triangle : GetIdleTriangles(overlay)) {
    if (kept.contains(triangle)) continue;
    QORPolyMeshImpl* const mesh = overlay.GetFace(triangle.cellId)->RebuildEditableMesh();
    if (const HRESULT code = mesh ? mesh->RemoveTriangle(triangle.triangle) : E_FAIL; FAILED(code))
      return code;
  }
  return RemoveIsolatedVertex(overlay);
}

}  // namespace

HRESULT HealWithHoleFilling::Run(std::span<const QORPolyIndexLinkedList> borders, QORPolyBodyOverlay& overlay,
                                 double fillTolerance, double overlayingTolerance, double resolution,
                                 QORPolyHoleFilling::Observer* observer, QORProgressCallback* progress) {
  if (const HRESULT code = BuildTriangleKDTree(overlay, resolution); FAILED(code)) return code;
  std::vector<GapCurve> curves;
  for (const QORPolyIndexLinkedList& border : borders) curves.push_back(MakeGapCurve(border));
  // A gap ends at each of its loops, so none of them may be crossed on the way from another.
  Barrier barrier;
  for (const GapCurve& curve : curves) barrier.merge(collectCurveBars(overlay, curve));
  filterCurveLoops(overlay, curves, barrier, overlayingTolerance);
  std::vector<std::array<int, 2>> ways;
  std::erase_if(curves, [&](const GapCurve& curve) {
    std::array<int, 2> way{};
    const bool faces = SUCCEEDED(orientCurve(overlay, curve, barrier, way, overlayingTolerance));
    if (faces) ways.push_back(way);
    return !faces;
  });

  std::vector<HoleGroup> groups;
  for (std::size_t i = 0; i < curves.size(); ++i) {
    HoleGroup group(overlay, curves[i], ways[i], barrier);
    std::vector<HoleGroup> apart;
    for (HoleGroup& other : groups)
      if (group.Overlaps(other))
        group.Absorb(std::move(other));
      else
        apart.push_back(std::move(other));
    groups = std::move(apart);
    groups.push_back(std::move(group));
  }

  const bool hasRims = !Poly::HWO::IsOverlayClosed(overlay);
  for (QORPolyOverlayPoint* point : overlay.Points().ToVector()) overlay.RemovePoint(point);
  const std::set<Triangle> idle = GetIdleTriangles(overlay);
  for (HoleGroup& group : groups) group.TakeRegionsOutOfPlay(fillTolerance);
  // Solids with common walls are cut, and so is whatever else touches there.
  constexpr double WidthOfContact = 1e-6;  // in tolerances: nobody asks for a bridge over so little
  const double rounding = WidthOfContact * overlayingTolerance;
  const bool hasCommonWalls = !hasRims && std::ranges::any_of(groups, [&](const HoleGroup& group) {
    return group.HasContact(3, rounding);
  });
  std::vector<HoleGroup> gaps;
  for (HoleGroup& group : groups)
    if (group.IsGap() && !(hasCommonWalls && group.HasContact(1, rounding)))
      gaps.push_back(std::move(group));
    else
      group.PutRegionsBack(idle);
  SplitBars splits;
  std::vector<HoleGroup*> unfilled;
  for (std::size_t done = 0; done < gaps.size(); ++done) {
    if (progress && !progress->SetProgress(static_cast<double>(done), static_cast<double>(gaps.size())))
      return E_ABORT;
    const HRESULT code = gaps[done].Fill(splits, observer);
    if (FAILED(code)) return code;
    if (code == S_FALSE) unfilled.push_back(&gaps[done]);
  }
  leavesGap = !unfilled.empty();
  if (leavesGap && unfilled.size() == gaps.size()) return E_FAIL;
  if (leavesGap) barrier = GetSplitBarrier(barrier, splits);
  for (HoleGroup* const gap : unfilled) {
    gap->GrowRegions(barrier);
    gap->PutRegionsBack(idle);
  }
  const HRESULT code = RemoveIdleTriangles(overlay, idle);
  return FAILED(code) ? code : gaps.empty() ? S_FALSE : S_OK;
}
