// Two bars within the tolerance of each other are tied at points. Candidates are ends that are close to each
// other, and ends that are close to the inside of the other bar; if there are none, the places where the two
// lines come nearest. All of them become points, with a segment between each two; at old behaviour levels
// only the closest two do.
//
// A parameter on a bar is 0 at the first end of its key and 1 at the other.

#include "PolyOverlayStitchBarPair.h"

#include <algorithm>
#include <vector>

#include "PolyExceptionHR.h"
#include "PolyOverlayCellQueries.h"
#include "PolyOverlayElementLookups.h"
#include "PolyOverlayElementQueries.h"
#include "PolyOverlayMateSides.h"
#include "PolyOverlayOrderings.h"
#include "PolyOverlayRecords.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayOptions.h"
#include "QORPolyOverlayCell.h"
#include "QORPolyOverlayReclassifier.h"

namespace PolyOverlay {

namespace {

// Holds one pair of bars while it is stitched. Candidates are gathered as loose records first, and
// only the chosen ones are added to the overlay. Index 0 stands for the first bar and 1 for the
// second throughout, in the supports of the candidates as well.
class BarPair {
 public:
  BarPair(QORPolyBodyOverlay& overlay, double tolerance, const QORPolyOverlayReclassifier& reclassifier,
          const Bar& a, const Bar& b)
      : _overlay(overlay), _tolerance(tolerance), _reclassifier(reclassifier), _bars{a, b} {
    for (int side = 0; side < 2; ++side) {
      Tip first, second;
      // The end positions are read once and serve all distance tests, so a bar whose ends cannot
      // be found stops the work here with an exception.
      Poly::ThrowIfFailed(
          GetBarTipHandlesAndPositions(overlay, _bars[side], first, second, _ends[side][0], _ends[side][1]));
    }
  }

  void StitchBarPairBestPoints() {
    // Matched ends are projected too, since the ranking sorts out the surplus.
    FindCandidates(false);
    std::sort(_candidates.begin(), _candidates.end(), IsBetter);
    if (_candidates.empty()) return;
    const QORPolyOverlayPoint& best = _candidates.front();
    // Two points on the same tip would give a segment with no length on that bar. A shared bar
    // does no harm, as the points can lie at different places along it.
    const auto sharesTip = [&](const QORPolyOverlayPoint& other, int side) {
      return other.GetSupport(side) == best.GetSupport(side) && other.GetSupport(side)->IsTip();
    };
    // The nearest candidate that shares no tip with the best one is preferred. With the best at
    // ends (0, 0), a candidate (0, 0.3) is passed over because it has the same tip on the first
    // bar, and (1, 0.9) is taken.
    auto second = std::find_if(
        _candidates.begin() + 1, _candidates.end(),
        [&](const QORPolyOverlayPoint& other) { return !sharesTip(other, 0) && !sharesTip(other, 1); });
    // If all the others share a tip, the next best has to do. With a single candidate this is
    // again the end of the list, and only a point is added.
    if (second == _candidates.end()) second = _candidates.begin() + 1;
    QORPolyOverlayPoint* const first = AddPoint(best);
    if (second != _candidates.end()) AddSegment(first, AddPoint(*second));
  }

  void StitchBarPairAllPoints() {
    FindCandidates(true);
    Poly::SmallVector<QORPolyOverlayPoint*, 8> points;
    // Different candidates can lead to the same point in the overlay, which must be listed once so
    // that it is not paired with itself.
    for (const QORPolyOverlayPoint& candidate : _candidates) points.AppendIfNew(AddPoint(candidate));
    // A bar whose ends coincide has no direction to lay a segment along, so only the points are
    // kept.
    if (_ends[0][0] == _ends[0][1] || _ends[1][0] == _ends[1][1]) return;
    for (std::size_t i = 0; i < points.size(); ++i)
      for (std::size_t j = i + 1; j < points.size(); ++j) AddSegment(points[i], points[j]);
  }

 private:
  // Orders by distance, then by the number of sides that lie on a bar, so that at equal distance
  // two tips (0) come before a tip and a bar (1) and before two bars (2). The supports settle what
  // is left, which keeps the result independent of the order of discovery.
  static bool IsBetter(const QORPolyOverlayPoint& a, const QORPolyOverlayPoint& b) {
    const auto rank = [](const QORPolyOverlayPoint& point) {
      return std::pair(point.GetCopointSquareDistance(),
                       point.GetSupport(0)->IsBar() + point.GetSupport(1)->IsBar());
    };
    return rank(a) != rank(b) ? rank(a) < rank(b) : CompareBySupports(&a, &b) < 0;
  }

  /// With `skipsMatchedEnds` an end that is near an end of the other bar is not projected onto that bar.
  void FindCandidates(bool skipsMatchedEnds) {
    // The first index is an end of the first bar, the second an end of the other, so the ends of
    // the second bar are looked up by column.
    bool near[2][2];
    for (int i = 0; i < 2; ++i)
      for (int j = 0; j < 2; ++j) {
        near[i][j] = _ends[0][i].SquareDistanceTo(_ends[1][j]) <= _tolerance * _tolerance;
        if (near[i][j]) AddCandidate(i, j);
      }
    // Before that level, both ends of bar m are judged by end m of the first bar.
    const bool judgesEachEnd =
        _overlay.GetOptions().IsOverlayChangeActive(OverlayLevel::JoinSnap_Extremities);
    for (int side = 0; side < 2; ++side)
      for (int end = 0; end < 2; ++end) {
        // Suppose only end 1 of the first bar is near end 0 of the second. Judged singly, these
        // two ends are matched and the other two are projected. By the older rule row 0 is empty,
        // so both ends of the first bar are projected, and row 1 is not, so both ends of the
        // second are skipped.
        const int row = judgesEachEnd ? end : side;
        const bool isMatched =
            judgesEachEnd && side == 1 ? near[0][end] || near[1][end] : near[row][0] || near[row][1];
        double t;
        if ((skipsMatchedEnds && isMatched) ||
            !ProjectPointOnBar(_tolerance, _ends[side][end], _ends[1 - side][0], _ends[1 - side][1], t))
          continue;
        // The index of an end is also its parameter, 0 or 1, while t is strictly between them.
        side == 0 ? AddCandidate(end, t) : AddCandidate(t, end);
      }
    double onA, onB;
    // Lines that cross inside both bars matter only if no end is involved, otherwise the ends
    // already tie the bars.
    if (_candidates.empty() && GetBarBarClosestParameters(_tolerance, _ends[0], _ends[1], onA, onB))
      AddCandidate(onA, onB);
  }

  void AddCandidate(double onA, double onB) {
    // Building the record also creates the tips or bars it rests on, even if the candidate is not
    // chosen later.
    const QORPolyOverlayPoint point = MakeBarContactPoint(_overlay, _reclassifier, _bars, {onA, onB});
    const auto isSame = [&](const QORPolyOverlayPoint& other) { return HaveSameSupports(&other, &point); };
    // One candidate is kept for each pair of supports, and it is the first found. The comparison
    // follows the reclassification, which can bring different parameters to the same supports.
    if (std::none_of(_candidates.begin(), _candidates.end(), isSame)) _candidates.push_back(point);
  }

  QORPolyOverlayPoint* AddPoint(const QORPolyOverlayPoint& candidate) {
    QORPolyOverlayPoint* point = nullptr;
    Poly::ThrowIfFailed(_overlay.AddPoint(candidate, point));
    return point;
  }

  void AddSegment(QORPolyOverlayPoint* begin, QORPolyOverlayPoint* end) {
    QORPolyOverlaySegment* segment = nullptr;
    // Candidates that ended in one point leave nothing to connect.
    if (begin == end) return;
    Poly::ThrowIfFailed(_overlay.AddSegmentBetweenPoints(begin, end, GetOrCreateBar(_overlay, _bars[0]),
                                                         GetOrCreateBar(_overlay, _bars[1]), false, segment));
  }

  QORPolyBodyOverlay& _overlay;
  double _tolerance;
  const QORPolyOverlayReclassifier& _reclassifier;
  Bar _bars[2];
  QORMathPoint _ends[2][2];  ///< by bar, in the order of its key
  std::vector<QORPolyOverlayPoint> _candidates;
};

// Lists the edge of the bar and the edges of its permanent mates, each once. If the bar's own cell
// is missing or is not an edge, the list is empty.
Poly::SmallVector<QORPolyOverlayCell*, 4> GetEdgesOfCluster(const QORPolyBodyOverlay& overlay,
                                                            const Bar& key) {
  Poly::SmallVector<QORPolyOverlayCell*, 4> edges;
  QORPolyOverlayCell* const cell = overlay.GetCell(key.cellId);
  if (!cell || !cell->AsEdge()) return edges;
  edges.push_back(cell);
  for (const QORPolyOverlayBar* member : GetPermanentCluster(FindBar(overlay, key)))
    if (member->cell->AsEdge()) edges.AppendIfNew(member->cell);
  return edges;
}

}  // namespace

void StitchBarPair(QORPolyBodyOverlay& overlay, double tolerance,
                   const QORPolyOverlayReclassifier& reclassifier, const BarPairFilter& filter, const Bar& a,
                   const Bar& b) {
  // The filter comes first, so a rejected pair leaves the overlay untouched.
  if (!filter(a, b)) return;
  BarPair pair(overlay, tolerance, reclassifier, a, b);
  if (overlay.GetOptions().IsOverlayChangeActive(OverlayLevel::NewJoin_ContactSnap))
    pair.StitchBarPairAllPoints();
  else
    pair.StitchBarPairBestPoints();
}

QORPolyOverlayPoint MakeBarContactPoint(QORPolyBodyOverlay& overlay,
                                        const QORPolyOverlayReclassifier& reclassifier, const Bar (&bars)[2],
                                        const double (&t)[2]) {
  QORPolyOverlayPoint point;
  for (int i = 0; i < 2; ++i) {
    QORPolyOverlayCell* const cell = overlay.GetCell(bars[i].cellId);
    QORPolyCopoint& side = point.side[i];
    // The test is exact. Callers pass the literal 0 or 1 for an end, and any other value, however
    // close, is placed on the bar.
    if (t[i] == 0 || t[i] == 1) {
      QORPolyOverlayTip* const tip = cell ? cell->GetOrAddTip(bars[i].vertex[t[i] == 1]) : nullptr;
      if (!tip) Poly::ThrowExceptionHR(E_FAIL);
      side.SetSupport(tip);
      side.SetPosition(tip->position);
      continue;
    }
    QORPolyOverlayBar* const bar = GetOrCreateBar(overlay, bars[i]);
    if (!bar) Poly::ThrowExceptionHR(E_FAIL);
    // The record of an edge's bar runs along the edge, its key from the smaller number.
    double weights[3] = {1 - t[i], t[i], 0};
    // With key (3, 7), t = 0.25 gives the weights 0.75 for vertex 3 and 0.25 for vertex 7. If the
    // record runs from 7 to 3 they have to change places, or the point would land at 0.75.
    if (bar->vertex[0] != bars[i].vertex[0]) std::swap(weights[0], weights[1]);
    side.SetSupportAndCoordinates(bar, weights, true);
  }
  // This needs both sides in place, and it may change the supports chosen above.
  Poly::ThrowIfFailed(reclassifier.ReclassifyTipContact(point));
  return point;
}

// Finds the foot of the perpendicular and accepts it only strictly inside the bar. For a bar from
// (0, 0, 0) to (10, 0, 0) and the point (4, 0.1, 0), t is 0.4 and the distance 0.1. A bar without
// length makes t not a number, which fails the comparisons. The value of t is meaningful only when
// true is returned.
bool ProjectPointOnBar(double tolerance, const QORMathPoint& point, const QORMathPoint& start,
                       const QORMathPoint& end, double& t) {
  const QORMathVector along = end - start, offset = point - start;
  t = (offset * along) / along.SquareNorm();
  return t > 0 && t < 1 && (offset - along * t).SquareNorm() <= tolerance * tolerance;
}

bool GetBarBarClosestParameters(double tolerance, const QORMathPoint a[2], const QORMathPoint b[2],
                                double& onA, double& onB) {
  // The limit is on the sine of the angle, so that it means the same at every scale.
  constexpr double LeastSquareSine = 1e-12;
  const QORMathVector u = a[1] - a[0], v = b[1] - b[0], w = b[0] - a[0], normal = u ^ v;
  const double determinant = normal.SquareNorm();
  // Squared sines are compared, so the limit for the sine itself is 1e-6. The negated form also
  // turns away bars without length, where both sides are 0.
  if (!(determinant > LeastSquareSine * u.SquareNorm() * v.SquareNorm())) return false;
  // The common normal of both lines gives the two parameters directly. For a from (0, 0, 0) to (4,
  // 0, 0) and b from (1, -1, 0) to (1, 1, 0), the normal is (0, 0, 8) and the determinant 64, so
  // onA = 16 / 64 = 0.25 and onB = 32 / 64 = 0.5.
  onA = ((w ^ v) * normal) / determinant;
  onB = ((w ^ u) * normal) / determinant;
  return onA > 0 && onA < 1 && onB > 0 && onB < 1 &&
         (w + v * onB - u * onA).SquareNorm() <= tolerance * tolerance;
}

// Cells of different operands have no face in common by definition here. The set is optional, and
// faces are added to what it already holds.
bool FindCommonFaces(QORPolyOverlayCell* a, QORPolyOverlayCell* b, KeySet<QORPolyOverlayFace*>* faces) {
  if (!a || !b || a->operand != b->operand) return false;
  std::vector<QORPolyOverlayFace*> common;
  CollectCommonFaceCells(a, b, common);
  for (QORPolyOverlayFace* face : common)
    if (faces) faces->Insert(face);
  return !common.empty();
}

// True if no edge of one cluster shares a face with an edge of the other. A bar that yields no
// edges is therefore disjoint from everything.
bool AreBarClustersFaceDisjoint(const QORPolyBodyOverlay& overlay, const Bar& a, const Bar& b) {
  const auto edgesOfB = GetEdgesOfCluster(overlay, b);
  for (QORPolyOverlayCell* edgeOfA : GetEdgesOfCluster(overlay, a))
    for (QORPolyOverlayCell* edgeOfB : edgesOfB)
      if (FindCommonFaces(edgeOfA, edgeOfB)) return false;
  return true;
}

}  // namespace PolyOverlay
