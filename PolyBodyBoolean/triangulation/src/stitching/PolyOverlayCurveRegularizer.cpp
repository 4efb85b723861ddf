// When sheets are joined within a tolerance, a tip may have contacts to several others, and can move to only
// one of them. This file decides which contacts of a pass are made good. The segments between borders are
// linked to *curves*, chains without a branch, and the curves are taken greedily, the longest first. One that
// is taken says of each contact which side stays and which one moves onto it. It dooms all contacts of other
// curves that would move what stays or that rest on what moves. What is left of these curves goes back into
// the queue as new, shorter ones, and the next pass finds the doomed contacts again between the elements as
// they then lie.
//
// The queue is a set in the order `ComesFirst`. Length comes first, measured by the sum of the squared
// lengths of the segments, then the width of the gap, and at last numbers, so that symmetric models give the
// same answer on every run. Each segment is built into a curve again whenever its curve has lost one, which
// makes the cost quadratic in the length of a curve at worst.

#include "PolyOverlayCurveRegularizer.h"

#include <algorithm>
#include <deque>
#include <limits>
#include <set>
#include <tuple>

#include "PolyExceptionHR.h"
#include "PolyGetLength.h"
#include "PolyOverlayCoordinates.h"
#include "PolyOverlayElementLookups.h"
#include "PolyOverlayElementQueries.h"
#include "PolyOverlayKeyQueries.h"
#include "PolyOverlayMateSides.h"
#include "PolyOverlayPermanentTriangles.h"
#include "PolyOverlayRecords.h"
#include "PolyOverlaySegmentChains.h"
#include "PolyOverlayTipBarMap.h"
#include "QORPolyBodyJoinOptions.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyFaceOrbitEdgeIterator.h"
#include "QORPolyOverlayEdge.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayOperand.h"
#include "QORPolyOverlayTipPolyOverlayBarIterator.h"

namespace PolyOverlay {

namespace {

bool IsTemporary(const QORPolyOverlayContact* contact) {
  return contact->IsStored() && !contact->IsPermanent() && !contact->IsExplicitLink() &&
         !contact->IsSingleSided();
}

QORPolyCopoint* GetCopointAt(const QORPolyCosegment* side, const QORPolyOverlayPoint* point) {
  return side->GetSegment()->begin == point ? side->GetBeginCopoint() : side->GetEndCopoint();
}

/// A chain of temporary segments, told by its side that stays.
struct OverlayCurveInfo {
  std::vector<QORPolyCopoint*> points;
  std::vector<QORPolyCosegment*> segments;
  double weight = 0;     ///< the sum of the squared lengths of the segments
  double squareGap = 0;  ///< the largest squared distance between the two sides
  unsigned minPriority = std::numeric_limits<unsigned>::max();
  int operands[2] = {0, 0};
  int sequence = 0;
  bool isTaken = false;

  auto GetOrder() const {
    return std::tuple(-weight, squareGap, operands[0], operands[1], points.size(), minPriority);
  }
};

/// Returns the number of stretches of a curve that lie on one element each.
int CountRuns(const OverlayCurveInfo& curve, bool ofMates) {
  const QORPolyOverlayElement* last = nullptr;
  int count = 0;
  for (const QORPolyCopoint* side : curve.points) {
    const QORPolyOverlayElement* const support = ofMates ? side->GetMate()->support : side->support;
    count += support != last;
    last = support;
  }
  return count;
}

/// The bars on which the end of a curve lay last, or null: of the side by which the curve is told, and of its
/// mate. Stretches on triangles do not count.
using LastBars = std::array<QORPolyOverlayBar*, 2>;

void FollowTo(const QORPolyCosegment* side, LastBars& last) {
  if (side->support->IsBar()) last[0] = side->support->AsBar();
  if (side->GetMate()->support->IsBar()) last[1] = side->GetMate()->support->AsBar();
}

/// Returns true if the element is a bar that is in contact with the last one, or is that bar.
bool TurnsBack(QORPolyOverlayBar* last, QORPolyOverlayElement* next) {
  if (!last || !next->IsBar()) return false;
  if (next == last) return true;
  KeySet<QORPolyOverlayBar*> bars;
  KeySet<QORPolyOverlayPoint*> points;
  CollectBarContactCluster(last, bars, points);
  return bars.Contains(next->AsBar());
}

class Curves {
 public:
  Curves(QORPolyBodyOverlay& overlay, const BarPriority& priority)
      : _overlay(overlay), _priority(priority), _queue(ComesFirst{priority}) {
    const QORPolyBodyOverlayOptions& options = overlay.GetOptions();
    _freesMovingElements = options.IsFromClassID(QORPolyBodyJoinOptions::GetClassID()) &&
                           static_cast<const QORPolyBodyJoinOptions&>(options).IsJoinChangeActive(
                               JoinLevel::JoinRemoveElementPoint);
  }

  void Run(QORMapOfPtrToInt& ranks) {
    for (QORPolyOverlaySegment* segment : _overlay.Segments()) BuildCurve(segment);
    while (!_queue.empty()) {
      OverlayCurveInfo& curve = *_queue.extract(_queue.begin()).value();
      curve.isTaken = true;
      for (const QORPolyCopoint* side : curve.points) ranks.Insert(side, static_cast<int>(ranks.Size()));
      if (curve.squareGap == 0)
        continue;  // It moves nothing, and would hold up the same contacts in every pass.
      GetContactsToRemove(curve);
      RemoveAndRebuild();
    }
  }

 private:
  struct Place {
    OverlayCurveInfo* curve;
    const QORPolyCosegment* staying;
  };
  struct ComesFirst {
    const BarPriority& priority;

    /// Tells curves apart that are equally long and far from each other, as in a model with symmetries.
    auto GetTieBreak(const OverlayCurveInfo& curve) const {
      std::set<int> priorities;
      std::set<unsigned> ids;
      for (const QORPolyCopoint* side : curve.points) {
        priorities.insert(GetPriorityIdOfElement(priority, side->support));
        ids.insert(side->GetPoint()->id);
      }
      return std::tuple(CountRuns(curve, false), CountRuns(curve, true), std::move(priorities), *ids.begin(),
                        *ids.rbegin(), curve.sequence);
    }

    bool operator()(const OverlayCurveInfo* a, const OverlayCurveInfo* b) const {
      if (a->GetOrder() != b->GetOrder()) return a->GetOrder() < b->GetOrder();
      return a != b && GetTieBreak(*a) < GetTieBreak(*b);
    }
  };

  void BuildCurve(QORPolyOverlaySegment* seed) {
    if (!IsTemporary(seed) || _places.Contains(seed)) return;
    OverlayCurveInfo& curve = _curves.emplace_back();
    curve.sequence = static_cast<int>(_curves.size());
    curve.segments = {&seed->side[0]};
    curve.points = {seed->side[0].GetBeginCopoint(), seed->side[0].GetEndCopoint()};
    _places.Insert(seed, {&curve, nullptr});
    for (int end = 0; end < 2; ++end) {
      LastBars last = {};
      for (const QORPolyCosegment* side : curve.segments) FollowTo(side, last);
      while (Extend(curve, last)) continue;
      std::reverse(curve.points.begin(), curve.points.end());
      std::reverse(curve.segments.begin(), curve.segments.end());
    }
    MeasureAndChooseSide(curve);
    for (const QORPolyCosegment* side : curve.segments) _places.Find(side->GetSegment())->staying = side;
    _queue.insert(&curve);
  }

  /// A curve ends where it would run back along the bars that it comes from.
  bool Extend(OverlayCurveInfo& curve, LastBars& last) {
    const QORPolyOverlayPoint* const point = curve.points.back()->GetPoint();
    QORPolyOverlaySegment* const next =
        IsTemporary(point) ? GetNextSegmentOfChain(point, curve.segments.back()->GetSegment(), IsTemporary)
                           : nullptr;
    if (!next || _places.Contains(next)) return false;
    QORPolyCosegment* const side = &next->side[GetCopointAt(&next->side[0], point) != curve.points.back()];
    if (TurnsBack(last[0], side->support) || TurnsBack(last[1], side->GetMate()->support)) return false;
    FollowTo(side, last);
    _places.Insert(next, {&curve, nullptr});
    curve.segments.push_back(side);
    curve.points.push_back(GetCopointAt(side, next->GetOtherPoint(point)));
    return true;
  }

  /// The side with the smallest priority stays, unless it is a free border and the other is not.
  void MeasureAndChooseSide(OverlayCurveInfo& curve) const {
    int staying = 0;
    bool isBorder[2] = {false, false};
    for (const QORPolyCosegment* side : curve.segments) {
      curve.weight += std::min(GetCosegmentSquareLength(side), GetCosegmentSquareLength(side->GetMate()));
      for (int i = 0; i < 2; ++i) {
        QORPolyOverlayElement* const support = i == 0 ? side->support : side->GetMate()->support;
        curve.operands[i] = support->GetOperand()->index;
        isBorder[i] = isBorder[i] || (support->IsBar() && IsBorderPermanentContact(support->AsBar()));
        const auto priority = static_cast<unsigned>(GetPriorityIdOfElement(_priority, support));
        if (priority < curve.minPriority) staying = i;
        curve.minPriority = std::min(curve.minPriority, priority);
      }
    }
    for (const QORPolyCopoint* side : curve.points)
      curve.squareGap = std::max(curve.squareGap, side->GetPoint()->GetCopointSquareDistance());
    if (isBorder[staying] && !isBorder[1 - staying]) staying = 1 - staying;
    if (staying == 0) return;
    for (QORPolyCopoint*& side : curve.points) side = side->GetMate();
    for (QORPolyCosegment*& side : curve.segments) side = side->GetMate();
  }

  bool IsTaken(const QORPolyOverlaySegment* segment) const {
    const Place* const place = _places.Find(segment);
    return place && place->curve->isTaken;
  }

  void DoomSegment(QORPolyOverlaySegment* segment) {
    if (IsTemporary(segment) && !IsTaken(segment)) _doomedSegments.Insert(segment);
  }

  void DoomPoint(QORPolyOverlayPoint* point) {
    if (!IsTemporary(point)) return;
    for (const QORPolyOverlaySegment* segment : SegmentsAround(point))
      if (IsTaken(segment)) return;
    _doomedPoints.Insert(point);
    for (QORPolyOverlaySegment* segment : SegmentsAround(point)) DoomSegment(segment);
  }

  /// Dooms the other curves' contacts that would move a tip. At the later levels it also dooms those that
  /// would be drawn to one of the `moving` elements.
  void ExamineConflictingPoints(const QORPolyOverlayTip* tip,
                                const KeySet<const QORPolyOverlayElement*>& moving) {
    for (const QORPolyCopoint* side : tip->Points()) {
      QORPolyOverlayPoint* const point = side->GetPoint();
      if (!IsTemporary(point)) continue;
      bool stays = false;
      for (QORPolyOverlaySegment* segment : SegmentsAround(point)) {
        const Place* const place = _places.Find(segment);
        if (!place) continue;
        const bool agrees = GetCopointAt(place->staying, point) == side &&
                            !(_freesMovingElements && moving.Contains(place->staying->GetMate()->support));
        if (place->curve->isTaken || agrees)
          stays = true;
        else
          DoomSegment(segment);
      }
      if (!stays) DoomPoint(point);
    }
  }

  /// Inserts a tip with the bars that move with it. While bars are being split, those are the new pieces that
  /// lie on no bar of the operand; otherwise they are all bars at the tip.
  void InsertWithSurroundings(const QORPolyOverlayTip* tip, KeySet<const QORPolyOverlayElement*>& moving) {
    moving.Insert(tip);
    if (const TipBarMap* const pieces = _overlay.GetTipBarMap()) {
      for (const QORPolyOverlayBar* bar : pieces->GetBars(tip))
        if (!GetExplicitBar(bar)) moving.Insert(bar);
      return;
    }
    for (const Bar& key : QORPolyOverlayTipPolyOverlayBarIterator(_overlay, Tip(tip), /*referenceMode=*/true))
      if (const QORPolyOverlayBar* const bar = FindBar(_overlay, key)) moving.Insert(bar);
  }

  /// Dooms what other curves would do to a bar that stays.
  void FreeStayingBar(const QORPolyCosegment* staying) {
    for (const QORPolyOverlayBar* bar : GetPermanentCluster(staying->support->AsBar()))
      for (const QORPolyCosegment* side : bar->Segments()) {
        const Place* const place = _places.Find(side->GetSegment());
        if (side != staying && place && place->staying != side) DoomSegment(side->GetSegment());
      }
  }

  void GetContactsToRemove(const OverlayCurveInfo& curve) {
    KeySet<const QORPolyOverlayElement*> moving;
    for (const QORPolyCopoint* side : curve.points) {
      if (IsTemporary(side->GetPoint()))
        for (const QORPolyOverlayTip* tip : GetPermanentCluster(side->GetMate()->support->AsTip()))
          InsertWithSurroundings(tip, moving);
      for (const QORPolyOverlayTip* tip : GetPermanentCluster(side->support->AsTip()))
        ExamineConflictingPoints(tip, moving);
    }
    for (const QORPolyCosegment* side : curve.segments) {
      for (const QORPolyOverlayBar* bar : GetPermanentCluster(side->GetMate()->support->AsBar()))
        moving.Insert(bar);
      FreeStayingBar(side);
    }
    for (const QORPolyOverlayElement* element : moving) {
      for (const QORPolyCosegment* side : element->Segments()) DoomSegment(side->GetSegment());
      if (element->IsTip())
        for (const QORPolyCopoint* side : element->Points()) DoomPoint(side->GetPoint());
    }
  }

  /// What is left of the curves that lose segments enters the queue as new curves.
  void RemoveAndRebuild() {
    std::vector<QORPolyOverlaySegment*> seeds;
    for (const QORPolyOverlaySegment* segment : _doomedSegments) {
      const Place* const place = _places.Find(segment);
      if (!place) continue;
      OverlayCurveInfo* const impacted = place->curve;
      _queue.erase(impacted);
      for (const QORPolyCosegment* side : impacted->segments) {
        seeds.push_back(side->GetSegment());
        _places.Remove(side->GetSegment());
      }
    }
    for (QORPolyOverlaySegment* segment : _doomedSegments)
      Poly::ThrowIfFailed(_overlay.RemoveSegment(segment));
    for (QORPolyOverlayPoint* point : _doomedPoints) Poly::ThrowIfFailed(_overlay.RemovePoint(point));
    _doomedSegments.RemoveAll();
    _doomedPoints.RemoveAll();
    for (QORPolyOverlaySegment* seed : seeds) BuildCurve(seed);
  }

  QORPolyBodyOverlay& _overlay;
  const BarPriority& _priority;
  std::deque<OverlayCurveInfo> _curves;
  std::set<OverlayCurveInfo*, ComesFirst> _queue;
  bool _freesMovingElements;
  Poly::Map<const QORPolyOverlaySegment*, Place> _places;
  KeySet<QORPolyOverlaySegment*> _doomedSegments;
  KeySet<QORPolyOverlayPoint*> _doomedPoints;
};

/// The edges of one loop of a face's border.
struct EdgeLoopInfo {
  unsigned faceId;
  double length = 0;
  std::vector<const QORPolyOverlayEdge*> edges;
};

void AppendLoops(const QORPolyOverlayFace* face, std::vector<EdgeLoopInfo>& loops) {
  int orbit = 0;
  for (QORPolyFaceOrbitEdgeIterator step(face->GetPolyFace()); !step.End(); ++step) {
    const QORPolyOverlayEdge* const edge = GetOrCreateEdgeCell(face->operand, step.GetEdge());
    if (!edge) continue;
    if (step.GetOrbit() != orbit) loops.push_back({face->id, 0, {}});
    orbit = step.GetOrbit();
    loops.back().edges.push_back(edge);
    if (double length = 0; SUCCEEDED(Poly::GetLength(*step.GetEdge(), length))) loops.back().length += length;
  }
}

}  // namespace

std::vector<std::pair<int, QORMathPoint>> GetEdgePoints(const QORPolyOverlayEdge* edge) {
  std::vector<std::pair<int, QORMathPoint>> points;
  if (edge->curve)
    for (const int vertex : QORPolyCurveVertexIterator(*edge->curve))
      points.emplace_back(vertex, GetCellVertexPosition(edge, vertex));
  return points;
}

void ComputeDefaultPriorityEdgeId(const QORPolyBodyOverlay& overlay, QORMapOfPtrToInt& numbers) {
  numbers.RemoveAll();
  const auto number = [&](const QORPolyOverlayEdge* edge) {
    numbers.Insert(edge, static_cast<int>(numbers.Size()));
  };
  for (const QORPolyOverlayOperand* operand : overlay.GetOperands()) {
    std::vector<EdgeLoopInfo> loops;
    for (const QORPolyOverlayFace* face : operand->faces) AppendLoops(face, loops);
    // Of two loops that are equally long, as on a tube, both get their numbers.
    std::stable_sort(loops.begin(), loops.end(), [](const EdgeLoopInfo& a, const EdgeLoopInfo& b) {
      return std::tuple(-a.length, a.faceId) < std::tuple(-b.length, b.faceId);
    });
    for (const EdgeLoopInfo& loop : loops)
      for (const QORPolyOverlayEdge* edge : loop.edges) number(edge);
    for (const QORPolyOverlayEdge* edge : operand->edges) number(edge);
  }
}

void CurveRegularizer::Run(QORMapOfPtrToInt& ranks) { Curves(_overlay, _priority).Run(ranks); }

}  // namespace PolyOverlay
