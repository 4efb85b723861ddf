// Where a fine mesh lies on a coarse one, cutting would divide a large triangle into a fan of slivers. So the
// coarse triangles are first halved until they are no more than about twice as long as those that touch them;
// a triangle is as long as its longest edge. This is Rivara's longest-edge bisection: before a triangle is
// halved at that edge, the neighbour there is, if that one has a longer edge, and so on. The angles stay
// bounded that way, however often it is repeated, and no hanging vertex arises.
//
// The triangles that touch others wait in a queue by their squared lengths. The shortest one asks which of
// its partners is too long, and leaves the queue when none is. `BarSplit` does the halving; all contacts on
// the triangles around the bar are taken out before and put back onto the halves.

#include "PolyOverlayContactTriangleRefiner.h"

#include <algorithm>
#include <map>
#include <vector>

#include "PolyExceptionHR.h"
#include "PolyOverlayContactQueries.h"
#include "PolyOverlayEdgeTriangles.h"
#include "PolyOverlayElementLookups.h"
#include "PolyOverlayElementParameters.h"
#include "PolyOverlayElementQueries.h"
#include "PolyOverlayElementWalks.h"
#include "PolyOverlayKeyQueries.h"
#include "PolyOverlayTipTriangleIterator.h"
#include "PolyOverlayTrianglePairOperators.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayDebug.h"
#include "QORPolyOverlayEdge.h"
#include "QORPolyOverlayFace.h"

namespace PolyOverlay {

using Poly::ThrowExceptionHR;
using Poly::ThrowIfFailed;

namespace {

/// The ratio of squared lengths from which a triangle is much larger than another: it is twice as long.
constexpr double LargeSquareRatio = 4;

/// Splits a bar in the middle and puts the contacts of the bar and of its triangles onto the halves.
///
/// The *balance* of a place is the weight of the bar's second end minus that of its first. Its sign tells the
/// half.
class BarSplit {
 public:
  explicit BarSplit(QORPolyOverlayBar* bar)
      : _overlay(*bar->GetOverlay()), _bar(bar), _ends{bar->GetTip(0), bar->GetTip(1)} {}

  /// Returns the points that are new.
  std::vector<QORPolyOverlayPoint*> Run() {
    Save(_bar, nullptr);
    for (const OrientedTriangle& around : EdgeTriangles(_bar))
      if (QORPolyOverlayTriangle* const triangle = around.GetTriangle()) {
        QORPolyOverlayTip* const apex = around.face->GetOrAddTip(around.vertex[2]);
        Save(triangle, apex);
        for (const QORPolyCopatch* side : triangle->Patches())
          if (QORPolyOverlayTriangle* const mate = GetTriangleOfSide(side->GetMate());
              mate && mate->GetOperand() != triangle->GetOperand())
            _flushPairs.push_back({apex, mate});
      }
    for (const Saved& saved : _points) _overlay.RemovePoint(saved.point);
    for (const Stretch& stretch : _stretches) _overlay.RemoveSegment(stretch.stored);
    ThrowIfFailed(SplitBarAtMidpoint(_bar, _middle));
    std::vector<QORPolyOverlayPoint*> added;
    for (Saved& saved : _points) {
      Place(saved);
      added.push_back(saved.point);
    }
    for (const Stretch& stretch : _stretches) Restore(stretch, added);
    for (const FlushPair& pair : _flushPairs) Restore(pair);
    return added;
  }

 private:
  struct Saved {
    QORPolyOverlayPoint* point;  ///< the former record, then the new one
    QORPolyOverlayPoint copy;
    int side;
    QORPolyOverlayTip* apex;  ///< of the triangle in which it lies; null on the bar
    double balance;
  };
  struct End {
    QORPolyOverlayPoint* point;
    int saved;  ///< the place in `_points`, or -1 for a point that stays
    double balance;
    QORMathPoint own, other;
  };
  struct Stretch {
    QORPolyOverlaySegment* stored;
    QORPolyOverlaySegment copy;
    int side;
    QORPolyOverlayTip* apex;
    End ends[2];
  };
  /// A triangle at the bar, named by its apex, and one of the other operand on which it lies.
  struct FlushPair {
    QORPolyOverlayTip* apex;
    QORPolyOverlayTriangle* mate;
  };

  double GetBalance(QORPolyOverlayElement* element, const QORPolyCopoint* side) const {
    double weights[3] = {}, balance = 0;
    GetCopointParametersOnElement(element, side, weights);
    for (int i = 0; i <= element->GetDimension(); ++i)
      balance += weights[i] * ((GetTip(element, i) == _ends[1]) - (GetTip(element, i) == _ends[0]));
    return balance;
  }

  void Save(QORPolyOverlayElement* element, QORPolyOverlayTip* apex) {
    for (const QORPolyCopoint* side : element->Points()) {
      _placeOfPoint[side->owner->id] = static_cast<int>(_points.size());
      _points.push_back(
          {side->GetPoint(), *side->GetPoint(), side->IsSecondSide(), apex, GetBalance(element, side)});
    }
    for (const QORPolyCosegment* side : element->Segments()) {
      const auto endAt = [&](const QORPolyCopoint* end) {
        const auto found = _placeOfPoint.find(end->owner->id);
        return End{end->GetPoint(), found == _placeOfPoint.end() ? -1 : found->second,
                   GetBalance(element, end), end->GetPosition(), end->GetMate()->GetPosition()};
      };
      _stretches.push_back({side->GetSegment(),
                            *side->GetSegment(),
                            side->IsSecondSide(),
                            apex,
                            {endAt(side->GetBeginCopoint()), endAt(side->GetEndCopoint())}});
    }
  }

  QORPolyOverlayElement* FindHalf(QORPolyOverlayTip* apex, double balance) const {
    QORPolyOverlayTip* const end = balance == 0 ? nullptr : _ends[balance > 0];
    if (!end && !apex) return _middle;
    if (!end || !apex) return FindBarBetweenTips(_middle, end ? end : apex);
    for (const OrientedTriangle& around : TipTriangleIterator(_middle))
      if (const QORPolyOverlayTip* p = around.face->GetTip(around.vertex[1]),
          *q = around.face->GetTip(around.vertex[2]);
          (p == end && q == apex) || (p == apex && q == end))
        return around.GetOrAddTriangle();
    return nullptr;
  }

  void Place(Saved& saved) const {
    QORPolyCopoint& side = saved.copy.side[saved.side];
    const QORMathPoint position = side.GetPosition();
    side.SetSupport(FindHalf(saved.apex, saved.balance));
    if (side.ProjectOnSupport(position) != S_OK) ThrowExceptionHR(E_FAIL);
    ThrowIfFailed(_overlay.AddPoint(saved.copy, saved.point));
  }

  QORPolyOverlayPoint* PointAt(const End& end) const {
    return end.saved < 0 ? end.point : _points[end.saved].point;
  }

  void Restore(const Stretch& stretch, std::vector<QORPolyOverlayPoint*>& added) const {
    const End &from = stretch.ends[0], &to = stretch.ends[1];
    if (from.balance * to.balance >= 0) return Join(PointAt(from), PointAt(to), stretch.copy);

    const double t = from.balance / (from.balance - to.balance);
    Saved crossing{nullptr, {}, stretch.side, stretch.apex, 0};
    QORPolyCopoint& other = crossing.copy.side[1 - stretch.side];
    other.SetSupport(stretch.copy.GetSupport(1 - stretch.side));
    other.ProjectOnSupport(from.other + (to.other - from.other) * t);
    other.GetMate()->SetPosition(from.own + (to.own - from.own) * t);
    crossing.copy.SetPosition(crossing.copy.side[0].GetPosition());
    Place(crossing);
    added.push_back(crossing.point);
    Join(PointAt(from), crossing.point, stretch.copy);
    Join(crossing.point, PointAt(to), stretch.copy);
  }

  /// Patches have no outline yet, so each half is asked anew whether it lies on the other triangle.
  void Restore(const FlushPair& pair) const {
    CoplanarPatchOperator tie(_overlay.GetOptions());
    for (const double balance : {-1.0, 1.0}) {
      const QORPolyOverlayElement* const half = FindHalf(pair.apex, balance);
      if (!half) ThrowExceptionHR(E_FAIL);
      QORPolyOverlayFace* const faces[2] = {half->AsTriangle()->GetFace(), pair.mate->GetFace()};
      const int triangles[2] = {static_cast<int>(half->index), static_cast<int>(pair.mate->index)};
      ThrowIfFailed(IntersectFaceTriangles(tie, faces, triangles));
    }
  }

  /// The new segment takes over what was known of the former one.
  void Join(QORPolyOverlayPoint* from, QORPolyOverlayPoint* to, const QORPolyOverlaySegment& former) const {
    QORPolyOverlaySegment* segment = nullptr;
    const HRESULT code = _overlay.AddSegmentBetweenPoints(from, to, nullptr, nullptr, false, segment);
    if (!segment) return ThrowIfFailed(code);
    segment->flags |= former.flags & QORPolyOverlaySegment::Detected;
    if (former.HasMultiplicity())
      segment->SetMultiplicity(segment->multiplicity +
                               (segment->begin == from ? former.multiplicity : -former.multiplicity));
  }

  QORPolyBodyOverlay& _overlay;
  QORPolyOverlayBar* _bar;
  QORPolyOverlayTip *_ends[2], *_middle = nullptr;
  std::vector<Saved> _points;
  std::map<unsigned, int> _placeOfPoint;  ///< by id
  std::vector<Stretch> _stretches;
  std::vector<FlushPair> _flushPairs;
};

}  // namespace

HRESULT SplitBarAtMidpoint(QORPolyOverlayBar* bar, QORPolyOverlayTip*& tip) {
  tip = nullptr;
  const EdgeTriangles triangles(bar);
  if (triangles.empty()) return E_FAIL;
  const OrientedTriangle& first = triangles[0];
  QORPolyOverlayEdge* const edge = bar->cell->AsEdge();
  QORPolyMeshImpl* const mesh = edge && !edge->MakeEditable() ? nullptr : first.face->RebuildEditableMesh();
  if (!mesh) return E_FAIL;

  int middle = 0;
  const HRESULT result = mesh->SplitBar(first.vertex[0], first.vertex[1], middle);
  if (FAILED(result)) return result;
  tip = first.face->GetOrAddTip(middle);
  return tip ? S_OK : E_FAIL;
}

HRESULT ContactTriangleRefiner::Run(QORPolyBodyOverlay& overlay, QORPolyOverlayDebug* debug) {
  using namespace Poly::Overlay::Debug;
  if (debug) debug->BeginStage(eContact, eRefineContacts);
  _overlay = &overlay;
  for (const QORPolyOverlayPoint* point : overlay.Points()) Watch(point);

  bool isAnySplit = false;
  const HRESULT code = Poly::CodeOf([&] {
    while (!_queue.empty() && _queue.rbegin()->first >= LargeSquareRatio * _queue.begin()->first) {
      const auto [squareLength, current] = *_queue.begin();
      const Triangle candidate = squareLength > 0 && squareLength == GetSquareLength(current)
                                     ? FindCandidate(current, squareLength)
                                     : Triangle();
      if (!candidate.IsNull() && Bisect(candidate))
        isAnySplit = true;
      else
        _queue.erase({squareLength, current});
    }
  });
  const HRESULT result = SUCCEEDED(code) && !isAnySplit ? S_FALSE : code;
  _queue.clear();
  _overlay = nullptr;
  if (debug) debug->EndStage(eContact, eRefineContacts, &overlay, result);
  return result;
}

double ContactTriangleRefiner::GetSquareLength(const Triangle& triangle, Bar* longest) const {
  int vertices[3];
  QORMathPoint corners[3];
  if (FAILED(GetTriangleVerticesAndPositions(*_overlay, triangle, vertices, corners))) return 0;
  double squareLength = 0;
  for (int k = 0; k < 3; ++k) {
    const double square = corners[k].SquareDistanceTo(corners[(k + 1) % 3]);
    if (longest && square > squareLength)
      *longest = MakeBarKey(_overlay->GetFace(triangle.cellId), vertices[k], vertices[(k + 1) % 3]);
    squareLength = std::max(squareLength, square);
  }
  return squareLength;
}

void ContactTriangleRefiner::Watch(const QORPolyOverlayPoint* point) {
  for (const QORPolyCopoint& side : point->side)
    IterateOnElementTriangles(side.support, [this](const Triangle& triangle, int) {
      _queue.emplace(GetSquareLength(triangle), triangle);
      return S_OK;
    });
}

Triangle ContactTriangleRefiner::FindCandidate(const Triangle& current, double squareLength) const {
  Triangle candidate;
  for (const QORPolyCopoint* side :
       FaceTriangleElementIterator(_overlay->GetFace(current.cellId), current.triangle)) {
    if (side->GetMate()->support->GetOperand() == side->support->GetOperand()) continue;
    IterateOnElementTriangles(side->GetMate()->support, [&](const Triangle& other, int) {
      if (GetSquareLength(other) >= LargeSquareRatio * squareLength &&
          (candidate.IsNull() || GetSquareLength(other) < GetSquareLength(candidate)))
        candidate = other;
      return S_OK;
    });
    if (!candidate.IsNull()) break;
  }
  return candidate;
}

bool ContactTriangleRefiner::Bisect(Triangle triangle) {
  Bar longest;
  double squareLength = GetSquareLength(triangle, &longest);
  if (squareLength <= LargeSquareRatio * _length * _length) return false;
  // The longest edges grow along the way, so it ends.
  for (bool hasGrown = true; std::exchange(hasGrown, false);)
    for (const OrientedTriangle& around : EdgeTriangles(*_overlay, longest))
      if (GetSquareLength(around.GetKey()) > squareLength) {
        squareLength = GetSquareLength(around.GetKey(), &longest);
        hasGrown = true;
      }
  for (const QORPolyOverlayPoint* point : BarSplit(GetOrCreateBar(*_overlay, longest)).Run()) Watch(point);
  return true;
}

}  // namespace PolyOverlay
