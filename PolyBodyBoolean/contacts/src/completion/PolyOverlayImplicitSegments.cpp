/*
 * Derives further segments and points from contacts that an overlay already has.
 * AddImplicitSegments has two sources, chosen by the bits of `mode`: clusters of coincident bars,
 * whose members are joined to one another and to the cosegments beside them, and points between
 * two tips, where bars that also meet at their far ends are joined. Both passes walk a vector
 * taken beforehand, so they do not visit what they add themselves. Failures travel as exceptions,
 * which AddImplicitSegments turns into an HRESULT; the other functions let them through to their
 * caller.
 */
#include "PolyOverlayImplicitSegments.h"

#include "PolyExceptionHR.h"
#include "PolyOverlayCoincidentElements.h"
#include "PolyOverlayContactClusters.h"
#include "PolyOverlayContactQueries.h"
#include "PolyOverlayCoordinates.h"
#include "PolyOverlayElementLookups.h"
#include "PolyOverlayElementTests.h"
#include "PolyOverlayMarks.h"
#include "PolyOverlayOrderings.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayTipPolyOverlayBarIterator.h"

namespace PolyOverlay {

using Poly::ThrowExceptionHR;
using Poly::ThrowIfFailed;

namespace {

void CompleteBarCluster(QORPolyBodyOverlay& overlay, QORPolyOverlayBar* seed, Marks& visited) {
  const auto [bars, alongside] = CollectBarCluster(seed);
  // Marking comes before the size test, so that no member of a small cluster becomes a seed again.
  for (const QORPolyOverlayBar* bar : bars) visited.Set(bar);
  if (bars.Size() <= 2) return;

  QORPolyOverlaySegment* segment = nullptr;
  for (QORPolyOverlayBar* bar : bars) {
    // Each pair comes up in both orders; the lookup skips the second one once a contact links the
    // two bars.
    for (QORPolyOverlayBar* other : bars)
      if (other != bar && !FindLinkingContact(bar, other))
        ThrowIfFailed(AddConformalSegment(overlay, bar, other, segment));
    for (const QORPolyCosegment* side : alongside) AddSegmentAlongCosegment(overlay, bar, side);
  }
}

/// A bar at a tip, which need not have a record, and the tip at its other end.
struct Spoke {
  Bar bar;
  QORPolyOverlayTip* farTip;
};

/// A far end without a record is on no point, so its bar is left out unless `all` is set.
Poly::SmallVector<Spoke, 16> GetSpokes(QORPolyBodyOverlay& overlay, const QORPolyOverlayTip* tip, bool all) {
  Poly::SmallVector<Spoke, 16> spokes;
  for (const Bar& bar : QORPolyOverlayTipPolyOverlayBarIterator(overlay, Tip(tip), /*referenceMode=*/true)) {
    Tip first, second;
    if (FAILED(GetBarTipHandles(overlay, bar, first, second))) continue;
    const Tip& far = first == Tip(tip) ? second : first;
    // With `all` set, a missing far tip gets a record here; `farTip` is therefore not null in any
    // spoke returned.
    if (QORPolyOverlayTip* const farTip = all ? GetOrCreateTip(overlay, far) : FindTip(overlay, far))
      spokes.push_back({bar, farTip});
  }
  return spokes;
}

// Pairs each bar at one tip with each bar at the other. If tips A and B meet in `point`, and bars
// A-C and B-D have a point between C and D, the two bars coincide at both ends and get a segment
// from (A, B) to (C, D).
void JoinBarsAtPoint(QORPolyBodyOverlay& overlay, QORPolyOverlayPoint* point) {
  const std::array<QORPolyOverlayTip*, 2> tips = GetTipsOfPoint(point);
  if (!tips[0] || !tips[1] || tips[0]->IsImplicit() || tips[1]->IsImplicit()) return;
  // Only within one operand can two bars have the same far tip.
  const bool isOneOperand = tips[0]->GetOperand() == tips[1]->GetOperand();
  const auto firstSpokes = GetSpokes(overlay, tips[0], isOneOperand);
  for (const Spoke& second : GetSpokes(overlay, tips[1], isOneOperand))
    for (const Spoke& first : firstSpokes) {
      // Within one operand, the bar that connects the two tips is a spoke of both.
      if (first.bar == second.bar) continue;
      // Bars A-C and B-C share their far tip, so the point that joins C to itself is made on
      // demand. Different far tips count only if the overlay already has their point.
      QORPolyOverlayPoint* const farPoint = first.farTip == second.farTip
                                                ? FindOrCreateTipTipPoint(overlay, first.farTip, first.farTip)
                                                : overlay.FindPoint(first.farTip, second.farTip);
      if (!farPoint || farPoint == point) continue;
      // Bar records are made only now that a far point is known, so pairs that lead nowhere leave
      // none behind.
      QORPolyOverlayBar* const a = GetOrCreateBar(overlay, first.bar);
      QORPolyOverlayBar* const b = GetOrCreateBar(overlay, second.bar);
      if (!a || !b) ThrowExceptionHR(E_FAIL);
      if (IsBarDegenerated(a) || IsBarDegenerated(b)) continue;
      QORPolyOverlaySegment* segment = nullptr;
      ThrowIfFailed(overlay.AddSegmentBetweenPoints(point, farPoint, a, b, false, segment));
    }
}

}  // namespace

HRESULT AddImplicitSegments(QORPolyBodyOverlay& overlay, unsigned mode, bool allPoints) {
  return Poly::CodeOf([&] {
    if (mode & FromBarClusters) {
      Marks visited;
      // A seed needs at least two segments and must not belong to a cluster handled before.
      for (QORPolyOverlayBar* bar : overlay.Bars().ToVector())
        if (bar->segments && bar->segments->next && !visited.Has(bar))
          CompleteBarCluster(overlay, bar, visited);
    }
    if (mode & FromTipPoints) AddImplicitSegmentsWithGeometry(overlay, allPoints);
  });
}

void AddImplicitSegmentsWithGeometry(QORPolyBodyOverlay& overlay, bool allPoints) {
  for (QORPolyOverlayPoint* point : overlay.Points().ToVector())
    if (allPoints || !point->IsSingleSided()) JoinBarsAtPoint(overlay, point);
}

QORPolyOverlayPoint* FindOrCreateTipTipPoint(QORPolyBodyOverlay& overlay, QORPolyOverlayTip* a,
                                             QORPolyOverlayTip* b) {
  QORPolyOverlayPoint* point = nullptr;
  // The result code is not passed on, so callers have to test the pointer for null.
  overlay.AddPointOnElements(a, b, point);
  return point;
}

QORPolyOverlayPoint* FindOrCreatePoint(QORPolyBodyOverlay& overlay, QORPolyOverlayElement* a,
                                       QORPolyOverlayElement* b, const QORMathPoint& position) {
  if (!a || !b) return nullptr;
  QORMathPoint nearest[2] = {position, position};
  double square = 0;
  // The distance is not compared with a tolerance here; only the nearest places are used, to set
  // the coordinates on each support.
  GetElementsSquareDistance(a, b, nearest[0], nearest[1], square);
  QORPolyOverlayPoint prototype;
  for (const int i : {0, 1}) {
    prototype.side[i].SetSupport(i == 0 ? a : b);
    prototype.side[i].ProjectOnSupport(nearest[i]);
  }
  // The point keeps the caller's position, not one of the nearest places.
  prototype.SetPosition(position);
  QORPolyOverlayPoint* point = nullptr;
  overlay.AddPoint(prototype, point);
  return point;
}

void AddSegmentAlongCosegment(QORPolyBodyOverlay& overlay, QORPolyOverlayBar* bar,
                              const QORPolyCosegment* side) {
  QORPolyOverlayPoint* ends[2];
  for (const int i : {0, 1})
    if (!(ends[i] = FindOrCreatePoint(overlay, bar->GetTip(i), side->support, bar->end[i])))
      ThrowExceptionHR(E_FAIL);
  // The end with the smaller id goes first, whichever way the bar runs: ids 9 and 4 are passed as
  // 4 and 9.
  if (ends[1]->id < ends[0]->id) std::swap(ends[0], ends[1]);
  QORPolyOverlaySegment* segment = nullptr;
  ThrowIfFailed(overlay.AddSegmentOnElements(bar, side->support, ends[0], ends[1], segment));
}

}  // namespace PolyOverlay
