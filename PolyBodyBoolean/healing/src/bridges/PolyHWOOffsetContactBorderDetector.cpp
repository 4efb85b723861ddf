#include "PolyHWOOffsetContactBorderDetector.h"

#include <algorithm>
#include <set>
#include <tuple>

#include "PolyOverlayCellQueries.h"
#include "PolyOverlayElementParameters.h"
#include "PolyOverlayKeyQueries.h"
#include "PolyOverlaySheetTurns.h"
#include "PolyOverlayTipPoints.h"
#include "PolyOverlayTipTriangleIterator.h"
#include "PolyOverlayTrackers.h"
#include "QORExpRounding.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayTriangulatorN.h"
#include "QORTolerance.h"

namespace Poly::HWO {

using namespace PolyOverlay;
using PolyOverlay::Triangle;  // Poly has one, too

namespace {

/// The tip itself, and those that share a triangle with it.
std::set<Tip> GetNeighbours(const QORPolyBodyOverlay& overlay, const Tip& tip) {
  std::set<Tip> neighbours;
  Tip corners[3];
  for (const OrientedTriangle& around : TipTriangleIterator(overlay, tip))
    if (SUCCEEDED(GetTriangleTipHandles(overlay, around.GetKey(), corners)))
      neighbours.insert(corners, corners + 3);
  return neighbours;
}

/// The shells of neighbours meet in every hollow crease, where there is no gap. Where solids touch, making
/// the body manifold has parted their corners, but these still have one position.
bool AreNeighbours(const QORPolyBodyOverlay& overlay, const std::array<Triangle, 2>& triangles) {
  QORMathPoint a[3], b[3];
  return SUCCEEDED(GetTrianglePositions(overlay, triangles[0], a)) &&
         SUCCEEDED(GetTrianglePositions(overlay, triangles[1], b)) &&
         std::find_first_of(a, a + 3, b, b + 3) != a + 3;
}

/// Appends the tips on the shortest way over bars, without its end. Between the ends of a cut that is the
/// cut.
HRESULT AppendWay(const QORPolyBodyOverlay& overlay, const Tip& from, const Tip& to, std::vector<Tip>& tips) {
  struct Way {
    double length;  ///< from there to the end
    Tip next;
  };
  std::map<Tip, Way> ways{{to, {0, to}}};
  std::set<std::pair<double, Tip>> queue{{0, to}};  // by the length of the whole way at best
  for (std::set<Tip> visited; !visited.contains(from);) {
    if (queue.empty()) return E_FAIL;
    const Tip tip = queue.extract(queue.begin()).value().second;
    if (!visited.insert(tip).second) continue;
    const QORMathPoint position = GetTipHandlePosition(overlay, tip);
    for (const Tip& neighbour : GetNeighbours(overlay, tip)) {
      const QORMathPoint there = GetTipHandlePosition(overlay, neighbour);
      const double length = ways.at(tip).length + there.DistanceTo(position);
      const auto [way, isNew] = ways.try_emplace(neighbour, Way{length, tip});
      if (!isNew && way->second.length <= length) continue;
      way->second = {length, tip};
      queue.emplace(length + there.DistanceTo(GetTipHandlePosition(overlay, from)), neighbour);
    }
  }
  for (Tip tip = from; tip != to; tip = ways.at(tip).next) tips.push_back(tip);
  return S_OK;
}

}  // namespace

/// Keeps the tips of the curves true while others are merged into them.
class OffsetContactBorderDetector::CurveTipMergeObserver final : public ScopedObserver {
 public:
  CurveTipMergeObserver(QORPolyBodyOverlay& overlay, std::vector<std::vector<TipPair>>& chains)
      : ScopedObserver(overlay) {
    for (auto& chain : chains)
      for (TipPair& pair : chain)
        for (QORPolyOverlayTip*& tip : pair) _places.emplace(tip, &tip);
  }

  void PrepareMergeTip(QORPolyOverlayTip* kept, QORPolyOverlayTip* mergedAway) override {
    while (auto place = _places.extract(mergedAway)) {
      *place.mapped() = kept;
      place.key() = kept;
      _places.insert(std::move(place));
    }
  }
  void RemoveTip(QORPolyOverlayTip* tip) override {
    while (const auto place = _places.extract(tip)) *place.mapped() = nullptr;
  }

 private:
  std::multimap<const QORPolyOverlayTip*, QORPolyOverlayTip**> _places;  ///< in the chains
};

HRESULT OffsetContactBorderDetector::Run(QORPolyBodyOverlay& overlay, double distance,
                                         const QORTolerance& tolerance,
                                         std::shared_ptr<QORPolyOverlayClusterManager> clusterManager,
                                         std::vector<QORPolyIndexLinkedList>& curves) {
  const QORExpRounding nearest;
  HRESULT code = UnifyTurns(overlay, FindSheets(overlay));
  if (SUCCEEDED(code)) code = BuildOffsetShells(overlay, distance);
  if (FAILED(code)) return code;
  std::vector<GapChain> chains = GetClosedChains();
  // A ring that is no wider than a thickened sheet goes round a place where sheets touch, not round a gap.
  const auto getStart = [&](const GapSegment& segment) {
    return GetPosition(overlay, segment.triangles[0], segment.ends[0][0]);
  };
  std::erase_if(chains, [&](const GapChain& chain) {
    return std::ranges::any_of(
               chain, [&](const GapSegment& segment) { return AreNeighbours(overlay, segment.triangles); }) ||
           std::ranges::all_of(chain, [&](const GapSegment& segment) {
             return getStart(chain[0]).DistanceTo(getStart(segment)) < 2 * distance;
           });
  });
  // Around a gap, few curves pass each triangle. Many come from triangles that cross each other.
  constexpr int MostCurvesPerTriangle = 4;
  if (std::ssize(chains) > MostCurvesPerTriangle * CountFaceTriangles(overlay)) return S_OK;
  // Curves that nearly meet would be cut into slivers.
  constexpr double Rounding = 1e-2;  // in distances
  const double noise = tolerance.GetRelativeFactor() * overlay.GetBox().GetDiagonal().Norm();
  RoundGapChains(overlay, std::max(Rounding * distance, noise), chains);
  if (code = GetConformalCurves(overlay, chains); FAILED(code) || chains.empty()) return code;

  QORPolyOverlayTriangulatorN triangulator(overlay, std::move(clusterManager));
  triangulator.options.triangleContactMode = QORPolyOverlayTriangulatorN::IntersectionsWithCompletion;
  constexpr unsigned TipsPerNode = 8;  // There are hardly any crossings left.
  triangulator.options.newTipLimit = 0;
  for (const std::vector<TipPair>& chain : _conformalChains)
    triangulator.options.newTipLimit += TipsPerNode * static_cast<unsigned>(chain.size());
  {
    const CurveTipMergeObserver observer(overlay, _conformalChains);
    code = triangulator.ProcessContacts(nullptr, nullptr, /*skipSubstitution=*/true);
    if (SUCCEEDED(code)) code = triangulator.Triangulate(nullptr, nullptr, nullptr);
  }
  return FAILED(code) ? code : BuildBorderCurves(overlay, curves);
}

std::vector<GapChain> OffsetContactBorderDetector::GetClosedChains() const {
  std::vector<GapChain> chains;
  std::set<PointId> visited;
  for (const auto& start : _segments) {
    GapChain chain;
    PointId point = start.first, previous = start.second.begin()->first;
    while (_segments.at(point).size() == 2 &&
           visited.insert(std::min(point, PointId{point[1], point[0]})).second) {
      auto next = _segments.at(point).begin();
      if (next->first == previous) ++next;
      chain.push_back(next->second);
      previous = std::exchange(point, next->first);
    }
    if (!chain.empty() && point == start.first) chains.push_back(std::move(chain));
  }
  return chains;
}

/// Cuts the chains into their sheets. What is cut on one sheet is tied to what is cut on the other, as a
/// contact between them.
HRESULT OffsetContactBorderDetector::GetConformalCurves(QORPolyBodyOverlay& overlay,
                                                        const std::vector<GapChain>& chains) {
  std::map<std::tuple<const QORPolyOverlayElement*, double, double>, QORPolyOverlayTip*> tipAt;
  const auto getTip = [&](const Triangle& triangle, const Place& place, QORPolyOverlayTip*& tip) {
    QORPolyOverlayElement* element = GetOrCreateTriangle(overlay, triangle);
    double weights[3] = {place[0], place[1], place[2]};
    ReduceToSubElement(element, weights);
    if (tip = element->AsTip(); tip) return S_OK;
    QORPolyOverlayTip*& known = tipAt[{element, weights[0], weights[1]}];
    if (!known) {
      const QORPolyOverlayTip prototype(element->cell, GetPosition(overlay, triangle, place));
      HRESULT code = overlay.AddTip(prototype, known);
      QORPolyOverlayPoint* link = nullptr;
      if (SUCCEEDED(code))
        code = AddPointOnElement(overlay, known, element, /*isExplicitLink=*/true, weights, link);
      if (FAILED(code)) return code;
    }
    tip = known;
    return S_OK;
  };
  for (const GapChain& chain : chains) {
    std::vector<TipPair>& conformal = _conformalChains.emplace_back();
    for (const GapSegment& segment : chain) {
      TipPair ends[2];
      QORPolyOverlayPoint* points[2];
      for (const int end : {0, 1}) {
        HRESULT code = S_OK;
        for (const int sheet : {0, 1})
          if (SUCCEEDED(code))
            code = getTip(segment.triangles[sheet], segment.ends[end][sheet], ends[end][sheet]);
        if (SUCCEEDED(code)) code = overlay.AddPointOnElements(ends[end][0], ends[end][1], points[end]);
        if (FAILED(code)) return code;
      }
      conformal.push_back(ends[0]);

      QORPolyOverlayBar* bars[2] = {};
      for (const int sheet : {0, 1}) {
        if (ends[0][sheet] == ends[1][sheet]) continue;
        const HRESULT code = AddSegmentBetweenTips(overlay, ends[0][sheet], ends[1][sheet], bars[sheet],
                                                   overlay.GetFace(segment.triangles[sheet].cellId),
                                                   /*addLink=*/true);
        if (FAILED(code)) return code;
      }
      QORPolyOverlaySegment* contact = nullptr;
      if (bars[0] && bars[1])
        if (const HRESULT code =
                overlay.AddSegmentOnElements(bars[0], bars[1], points[0], points[1], contact);
            FAILED(code))
          return code;
    }
  }
  return S_OK;
}

/// Where the cut has put more tips between two nodes of a chain, the curve gets nodes there, too. These are
/// looked for along the bars of each sheet: where one sheet waits at a tip there is no contact to follow.
HRESULT OffsetContactBorderDetector::BuildBorderCurves(QORPolyBodyOverlay& overlay,
                                                       std::vector<QORPolyIndexLinkedList>& curves) {
  for (std::vector<TipPair>& chain : _conformalChains) {
    std::erase_if(chain, [](const TipPair& pair) { return !pair[0] || !pair[1]; });
    QORPolyIndexLinkedList& curve = curves.emplace_back();
    curve.isClosed = true;
    for (std::size_t i = 0; i < chain.size(); ++i) {
      std::vector<Tip> ways[2];
      for (const int sheet : {0, 1}) {
        const Tip from(chain[i][sheet]), to(chain[(i + 1) % chain.size()][sheet]);
        if (const HRESULT code = AppendWay(overlay, from, to, ways[sheet]); FAILED(code)) return code;
        ways[sheet].push_back(to);
      }
      const std::size_t nbNodes = std::max(ways[0].size(), ways[1].size()) - 1;
      for (std::size_t node = 0; node < nbNodes; ++node) {
        const auto getTip = [&](int sheet) { return ways[sheet][std::min(node, ways[sheet].size() - 1)]; };
        QORPolyOverlayPoint* point = nullptr;
        if (const HRESULT code = overlay.AddPointBetweenTips(getTip(0), getTip(1), point); FAILED(code))
          return code;
        curve.Append(&point->side[Tip(point->side[0].support->AsTip()) == getTip(0) ? 0 : 1]);
      }
    }
  }
  return S_OK;
}

}  // namespace Poly::HWO
