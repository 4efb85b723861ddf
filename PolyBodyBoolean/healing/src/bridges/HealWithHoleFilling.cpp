#include "HealWithHoleFilling.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>
#include <utility>

#include "HolePatchFiller.h"
#include "PolyHWOFillHoles.h"
#include "PolyOverlayTriangleState.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyMeshImpl.h"
#include "QORProgressCallback.h"

using namespace PolyOverlay;

namespace {

/// So many triangles beside a curve are looked at to judge it.
std::size_t GetSampleSize(const GapCurve& curve) {
  const auto count = static_cast<double>(curve.size());
  return static_cast<std::size_t>(count * std::log(count + 1));
}

void filterCurveLoops(const QORPolyBodyOverlay& overlay, std::vector<GapCurve>& curves, double tolerance) {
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
      if (SideRegions sides; SUCCEEDED(buildSideRegions(overlay, loop, sides, GetSampleSize(curve))) &&
                             isParted(sides[0]) && isParted(sides[1]))
        kept.push_back(std::move(loop));
  }
  curves = std::move(kept);
}

/// Writes for each sheet on which side of the curve the gap lies: 0 forwards, 1 backwards.
HRESULT orientCurve(const QORPolyBodyOverlay& overlay, const GapCurve& curve, std::array<int, 2>& ways,
                    double tolerance) {
  SideRegions sides;
  if (const HRESULT code = buildSideRegions(overlay, curve, sides, GetSampleSize(curve)); FAILED(code))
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

/// A gap: its rim, and the triangles of the two sheets that face each other across it.
class HoleGroup {
 public:
  HoleGroup(QORPolyBodyOverlay& overlay, const GapCurve& curve, const std::array<int, 2>& ways)
      : _overlay(overlay), _boundary(curve) {
    const SideRegions sides = collectSideTriangles(overlay, curve);
    const Barrier bars = collectCurveBars(overlay, curve);
    for (const int sheet : {0, 1})
      growRegion(overlay, _regions[sheet] = sides[sheet][ways[sheet]], bars,
                 std::numeric_limits<std::size_t>::max());
  }

  bool Overlaps(const HoleGroup& other) const {
    for (const Region& own : _regions)
      if (haveCommonElement(own, other._regions[0]) || haveCommonElement(own, other._regions[1])) return true;
    return false;
  }

  /// Has to come for all groups before any is filled, which renumbers triangles.
  void TakeRegionsOutOfPlay() {
    for (const Region& region : _regions) {
      _queries.emplace_back(_overlay, region);
      for (const Triangle& triangle : region)
        SetTriangleForced(_overlay.GetFace(triangle.cellId), triangle.triangle);
    }
  }

  HRESULT Fill(QORPolyHoleFilling::Observer* observer) {
    HRESULT code = refineBoundary();
    const auto mesh = zul::SharedPtr<QORPolyMeshImpl>::Attach(QORPolyMeshImpl::New());
    if (SUCCEEDED(code)) code = mesh->AddVertexNormalLayer();
    if (FAILED(code)) return code;
    OverlayHoleBoundary boundary(_overlay, _boundary);
    const QORPolyMeshOptimizer::Gradient gradient = [this](const QORMathPoint& point) {
      return Gradient(point);
    };
    HolePatchFiller filler;
    filler.SetObserver(observer);
    filler.AddGrad(&gradient);
    code = filler.Run(boundary, *mesh);
    QORPolyOverlayFace* face = nullptr;
    return FAILED(code) ? code : Poly::HWO::AddFillingFace(_overlay, *mesh, face);
  }

 private:
  HRESULT refineBoundary() {
    constexpr double LongestSegment = 1.5;  // in mean lengths
    const double limit = LongestSegment * meanSegmentLength(_overlay, _boundary);
    for (std::size_t node = 0; node < _boundary.size(); ++node)
      while (segmentLength(_overlay, _boundary, node) > limit)
        if (const HRESULT code = splitSegment(_overlay, _boundary, node); FAILED(code)) return code;
    return S_OK;
  }

  /// Pulls a point that has left the gap back to the nearer sheet.
  QORMathVector Gradient(const QORMathPoint& point) const {
    const auto first = _queries[0].ClosestPoint(point), second = _queries[1].ClosestPoint(point);
    if (!first || !second || (*first - point) * (*second - point) <= 0) return {};
    return (first->SquareDistanceTo(point) < second->SquareDistanceTo(point) ? *first : *second) - point;
  }

  QORPolyBodyOverlay& _overlay;
  GapCurve _boundary;
  std::array<Region, 2> _regions;
  std::vector<MeshDistanceQuery> _queries;
};

}  // namespace

HRESULT HealWithHoleFilling::Run(std::vector<GapCurve>& curves, QORPolyBodyOverlay& overlay,
                                 double overlayingTolerance, QORPolyHoleFilling::Observer* observer,
                                 QORProgressCallback* progress) {
  filterCurveLoops(overlay, curves, overlayingTolerance);
  std::vector<HoleGroup> groups;
  for (const GapCurve& curve : curves) {
    std::array<int, 2> ways{};
    if (FAILED(orientCurve(overlay, curve, ways, overlayingTolerance))) continue;
    HoleGroup group(overlay, curve, ways);
    if (std::any_of(groups.begin(), groups.end(),
                    [&](const HoleGroup& other) { return group.Overlaps(other); }))
      return E_NOTIMPL;
    groups.push_back(std::move(group));
  }

  for (QORPolyOverlayPoint* point : overlay.Points().ToVector()) overlay.RemovePoint(point);
  for (HoleGroup& group : groups) group.TakeRegionsOutOfPlay();
  for (std::size_t done = 0; done < groups.size(); ++done) {
    if (progress && !progress->SetProgress(static_cast<double>(done), static_cast<double>(groups.size())))
      return E_ABORT;
    if (const HRESULT code = groups[done].Fill(observer); FAILED(code)) return code;
  }
  return S_OK;
}
