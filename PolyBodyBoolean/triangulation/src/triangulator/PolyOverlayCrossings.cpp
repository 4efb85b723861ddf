// Contacts are found pair by pair. Each leaves segments in a triangle, which become bars there, and bars that
// come from several partners may cross. Each crossing needs a tip that both bars carry. It is made on the
// mesh element under the bars: on a side of the triangle if one of the two runs along it, so that the
// neighbour gets it too, else inside.
//
// New tips are rounded, which may cause further crossings nearby, and those others. Two things end that
// chain. A crossing close to an end of a bar is put on this end, and from the second round on no tip is made
// at all: the nearest end is put on the other bar.

#include "PolyOverlayCrossings.h"

#include <limits>
#include <tuple>
#include <utility>
#include <vector>

#include "PolyExceptionHR.h"
#include "PolyOverlayCleanUps.h"
#include "PolyOverlayCoincidentTips.h"
#include "PolyOverlayCrossingSearch.h"
#include "PolyOverlayElementLookups.h"
#include "PolyOverlayElementParameters.h"
#include "PolyOverlayElementQueries.h"
#include "PolyOverlayElementTests.h"
#include "PolyOverlayLevels.h"
#include "PolyOverlayTipPoints.h"
#include "PolyOverlayTriangleChart.h"
#include "QORPolyBarDefaultIntersector2D.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayOptions.h"
#include "QORPolyIntersection.h"
#include "QORPolyOverlayReclassifier.h"
#include "QORPolyPolygon2D.h"

namespace PolyOverlay {

using Poly::ThrowExceptionHR;
using Poly::ThrowIfFailed;

namespace {

/// How near, in the chart, a crossing has to be to an end to be put there.
constexpr double ChartSnappingDistance = 1e-13;

QORPolyOverlayBar* BarOf(const QORPolyBar2D* bar) { return Poly::GetAttribute<QORPolyOverlayBar>(bar); }

const QORPolyVertex2D* EndOf(const QORPolyBar2D* bar, int end) {
  return end ? Poly::EndVertex(bar) : Poly::StartVertex(bar);
}

/// Puts the side on the bar, or on an end of it when the other end has no weight.
void PlaceOnBar(QORPolyCopoint& side, QORPolyOverlayBar* bar, const double barWeights[2]) {
  QORPolyOverlayElement* support = bar;
  double weights[3] = {barWeights[0], barWeights[1], 0};
  ReduceToSubElement(support, weights);
  side.SetSupportAndCoordinates(support, weights, true);
}

void PlaceOnTip(QORPolyCopoint& side, QORPolyOverlayTip* tip) {
  constexpr double OnTip[3] = {1, 0, 0};
  side.SetSupportAndCoordinates(tip, OnTip, true);
}

CrossingRecord MakeRecord(const QORPolyBar2D* first, const QORPolyBar2D* second,
                          const QORPolyIntersection& meeting) {
  CrossingRecord record;
  PlaceOnBar(record.side[0], BarOf(first), meeting.weights[0]);
  PlaceOnBar(record.side[1], BarOf(second), meeting.weights[1]);
  return record;
}

/// The end of one of the two bars that is nearest to their crossing.
struct NearestEnd {
  void Offer(int side_, QORPolyOverlayTip* tip_, double squareDistance_) {
    if (squareDistance_ < squareDistance) *this = {side_, tip_, squareDistance_};
  }
  void OfferEnds(int side_, const QORPolyOverlayBar* bar, const QORMathPoint& position) {
    for (const int end : {0, 1})
      Offer(side_, bar->FindTip(end), position.SquareDistanceTo(bar->FindTip(end)->position));
  }

  int side = 0;
  QORPolyOverlayTip* tip = nullptr;
  double squareDistance = std::numeric_limits<double>::max();
};

CrossingRecord RecordSingleCrossing(const QORPolyBodyOverlayOptions& options, const QORPolyBar2D* first,
                                    const QORPolyBar2D* second, const QORPolyIntersection& meeting) {
  CrossingRecord record = MakeRecord(first, second, meeting);
  const QORPolyBar2D* const bars[2] = {first, second};
  double tolerance = options.GetReclassificationTolerance();
  NearestEnd nearest;
  if (!options.IsOverlayChangeActive(OverlayLevel::NaryCombineAllAtOnce)) {
    for (const int side : {0, 1}) nearest.OfferEnds(side, BarOf(bars[side]), record.GetPosition());
  } else if (options.IsOverlayChangeActive(OverlayLevel::HWOOnePassProcess)) {
    tolerance = ChartSnappingDistance;
    for (const int side : {0, 1})
      for (const int end : {0, 1})
        nearest.Offer(side, BarOf(bars[side])->FindTip(end),
                      (EndOf(bars[side], end)->position - meeting.position).SquareNorm());
  }
  if (nearest.squareDistance < tolerance * tolerance) PlaceOnTip(record.side[nearest.side], nearest.tip);
  return record;
}

/// Appends a record for each end of one of two overlapping bars that lies on the other.
void RecordOverlapEnds(const QORPolyBarDefaultIntersector2D& intersector, const QORPolyBar2D* first,
                       const QORPolyBar2D* second, std::vector<CrossingRecord>& records) {
  int count = 0;
  for (const auto& [bar, other] : {std::pair(first, second), std::pair(second, first)})
    for (const int end : {0, 1}) {
      const QORPolyVertex2D* vertex = EndOf(bar, end);
      double weights[2];
      if (vertex == EndOf(other, 0) || vertex == EndOf(other, 1) ||
          !intersector.IsPointOnBar(vertex->position, other, weights))
        continue;
      if (++count > 2) ThrowExceptionHR(E_FAIL);
      CrossingRecord& record = records.emplace_back();
      PlaceOnTip(record.side[0], Poly::GetAttribute<QORPolyOverlayTip>(vertex));
      PlaceOnBar(record.side[1], BarOf(other), weights);
    }
}

/// Gives the tip that the mesh element under a bar has at this place, which is made when there is none.
QORPolyOverlayTip* FindOrAddTip(QORPolyBodyOverlay& overlay, const QORPolyCopoint& onBar,
                                bool looksAmongNeighbors) {
  QORPolyOverlayElement* host = nullptr;
  double place[3];
  ThrowIfFailed(TransferParametersToExplicitElement(onBar.weight, onBar.support->AsBar(), host, place));
  if (!host) ThrowExceptionHR(E_FAIL);
  QORPolyOverlayTip* tip = host->AsTip();
  if (!tip) FindCoincidentMateTip(host, place, tip, GetSquareWeightTolerance(overlay));
  if (tip) return tip;

  overlay.AddTip(QORPolyOverlayTip(host->cell, onBar.GetPosition()), tip);
  if (!tip) ThrowExceptionHR(E_FAIL);
  if (looksAmongNeighbors) tip->flags |= QORPolyOverlayElement::LookAmongNeighbors;
  QORPolyOverlayPoint* link = nullptr;
  ThrowIfFailed(AddPointOnElement(overlay, tip, host, true, place, link));
  return tip;
}

/// Puts the tip on those bars of the record that do not end at it.
void AttachToBars(QORPolyBodyOverlay& overlay, QORPolyOverlayTip* tip, const CrossingRecord& record,
                  KeySet<QORPolyOverlayBar*>& bars) {
  for (const QORPolyCopoint& side : record.side) {
    QORPolyOverlayBar* bar = side.support->AsBar();
    if (!bar || bar->FindTip(0) == tip || bar->FindTip(1) == tip) continue;
    QORPolyOverlayPoint* point = nullptr;
    ThrowIfFailed(AddPointOnElement(overlay, tip, bar, false, side.weight, point));
    if (point) bars.Insert(bar);
  }
}

void JoinTips(QORPolyBodyOverlay& overlay, QORPolyOverlayTip* a, QORPolyOverlayTip* b,
              KeySet<QORPolyOverlayPoint*>& joinedTips) {
  if (a == b) ThrowExceptionHR(E_FAIL);
  QORPolyOverlayPoint* point = nullptr;
  ThrowIfFailed(overlay.AddPointOnElements(a, b, point));
  if (point) joinedTips.Insert(point);
}

/// Two tips can become one when they coincide within the overlay's tolerance, and one lies on the border of
/// the other's element or on that element itself.
bool CanBecomeOne(const QORPolyBodyOverlay& overlay, const QORPolyOverlayTip* a, const QORPolyOverlayTip* b) {
  const QORPolyOverlayElement *underA = GetExplicitElement(a), *underB = GetExplicitElement(b);
  const double tolerance = GetTolerance(overlay);
  return a->position.SquareDistanceTo(b->position) <= tolerance * tolerance &&
         (IsSameOrSubElement(underA, underB) || IsSameOrSubElement(underB, underA));
}

/// Moves the crossing to the nearest end of its bars, or to an end of each where these can become one tip.
void SnapToEnds(const QORPolyBodyOverlay& overlay, CrossingRecord& record) {
  NearestEnd nearest[2];
  for (const int side : {0, 1}) {
    QORPolyOverlayElement* support = record.side[side].support;
    if (support->IsTip())
      nearest[side].Offer(side, support->AsTip(), 0);
    else
      nearest[side].OfferEnds(side, support->AsBar(), record.GetPosition());
  }
  const int nearer = nearest[1].squareDistance < nearest[0].squareDistance;
  PlaceOnTip(record.side[nearer], nearest[nearer].tip);
  if (CanBecomeOne(overlay, nearest[0].tip, nearest[1].tip))
    PlaceOnTip(record.side[1 - nearer], nearest[1 - nearer].tip);
  else if (record.side[1 - nearer].support->IsBar())
    record.side[1 - nearer].ProjectOnSupport(nearest[nearer].tip->position);
}

/// Moves a crossing that is close to an end of its bars there, unless that joins two tips which cannot become
/// one.
void ReclassifyCrossing(const QORPolyBodyOverlay& overlay, CrossingRecord& record) {
  CrossingRecord moved = record;
  if (QORPolyOverlayReclassifier(overlay.GetOptions()).ReclassifyTipContact(moved) != S_OK) return;
  if (moved.IsBetweenTips()) {
    const QORPolyOverlayElement* first = GetExplicitElement(moved.side[0].support);
    const QORPolyOverlayElement* second = GetExplicitElement(moved.side[1].support);
    if (moved.IsSingleSided() || (!IsSameOrSubElement(first, second) && !IsSameOrSubElement(second, first)))
      return;
  }
  record = moved;
}

void ApplySingleCrossing(QORPolyBodyOverlay& overlay, const QORPolyBar2D* first, const QORPolyBar2D* second,
                         const QORPolyIntersection& meeting, KeySet<QORPolyOverlayBar*>& bars,
                         KeySet<QORPolyOverlayPoint*>& joinedTips, bool snapToEnds) {
  const QORPolyOverlayElement* const hosts[2] = {GetExplicitElement(BarOf(first)),
                                                 GetExplicitElement(BarOf(second))};
  if (!hosts[0] || !hosts[1]) ThrowExceptionHR(E_FAIL);
  CrossingRecord record = MakeRecord(first, second, meeting);
  if (snapToEnds)
    SnapToEnds(overlay, record);
  else if (overlay.GetOptions().DoTolerant())
    ReclassifyCrossing(overlay, record);

  QORPolyOverlayTip* const tips[2] = {record.side[0].support->AsTip(), record.side[1].support->AsTip()};
  if (tips[0] && tips[1]) return JoinTips(overlay, tips[0], tips[1], joinedTips);
  if (hosts[0] != hosts[1] && hosts[0]->GetDimension() == hosts[1]->GetDimension()) ThrowExceptionHR(E_FAIL);
  // Where a side of the triangle meets a bar inside, the tip is made on the side: neighbours need it there.
  const int owner =
      hosts[0] == hosts[1] ? tips[1] != nullptr : hosts[1]->GetDimension() < hosts[0]->GetDimension();
  QORPolyOverlayTip* tip = tips[owner];
  if (!tip) {
    const bool areBothOriginal = IsNotImplicitFlagged(BarOf(first)) && IsNotImplicitFlagged(BarOf(second));
    tip = FindOrAddTip(overlay, record.side[owner], areBothOriginal);
  }
  AttachToBars(overlay, tip, record, bars);
}

void ApplyOverlapEnds(QORPolyBodyOverlay& overlay, const CrossingSearch& search, const QORPolyBar2D* first,
                      const QORPolyBar2D* second, KeySet<QORPolyOverlayBar*>& bars,
                      KeySet<QORPolyOverlayPoint*>& joinedTips) {
  std::vector<CrossingRecord> records;
  RecordOverlapEnds(search.GetIntersector(), first, second, records);
  for (const CrossingRecord& record : records) {
    QORPolyOverlayTip *tip = record.side[0].support->AsTip(), *other = record.side[1].support->AsTip();
    if (other)
      JoinTips(overlay, tip, other, joinedTips);
    else
      AttachToBars(overlay, tip, record, bars);
  }
}

}  // namespace

void FindTriangleCrossings(const QORPolyBodyOverlay& overlay, CrossingSearch& search,
                           const QORPolyOverlayTriangle* triangle, std::vector<CrossingRecord>& records) {
  QORPolyPolygon2D polygon;
  if (!BuildTriangleSimplePolygon(triangle, polygon, true, nullptr, nullptr)) ThrowExceptionHR(E_FAIL);
  search.Run(polygon,
             [&](const QORPolyBar2D* first, const QORPolyBar2D* second, const QORPolyIntersection& meeting) {
               if (meeting.type == QORPolyIntersection::Overlap)
                 RecordOverlapEnds(search.GetIntersector(), first, second, records);
               else
                 records.push_back(RecordSingleCrossing(overlay.GetOptions(), first, second, meeting));
             });
}

bool CrossingRecordLess(const CrossingRecord& a, const CrossingRecord& b) {
  const auto keyOf = [](const CrossingRecord& record) {
    const bool isSwapped = record.side[1].support->id < record.side[0].support->id;
    const QORPolyCopoint &low = record.side[isSwapped], &high = record.side[!isSwapped];
    return std::tuple(low.support->id, high.support->id, low.weight[0], low.weight[1], high.weight[0],
                      high.weight[1]);
  };
  return keyOf(a) < keyOf(b);
}

void ApplyCrossingRecord(QORPolyBodyOverlay& overlay, const CrossingRecord& record,
                         KeySet<QORPolyOverlayBar*>& bars) {
  QORPolyOverlayTip* tip = record.side[record.side[0].support->IsTip() ? 0 : 1].support->AsTip();
  if (!tip) {
    const QORPolyCopoint& owner = record.side[record.side[1].support->id < record.side[0].support->id];
    tip = FindOrAddTip(overlay, owner, true);
  }
  AttachToBars(overlay, tip, record, bars);
}

void ResolveTriangleCrossings(QORPolyBodyOverlay& overlay, const QORPolyPolygon2D& polygon,
                              CrossingSearch& search, KeySet<QORPolyOverlayBar*>& bars,
                              KeySet<QORPolyOverlayPoint*>& joinedTips, bool snapToEnds) {
  search.Run(polygon,
             [&](const QORPolyBar2D* first, const QORPolyBar2D* second, const QORPolyIntersection& meeting) {
               if (meeting.type == QORPolyIntersection::Overlap)
                 ApplyOverlapEnds(overlay, search, first, second, bars, joinedTips);
               else
                 ApplySingleCrossing(overlay, first, second, meeting, bars, joinedTips, snapToEnds);
             });
}

}  // namespace PolyOverlay
