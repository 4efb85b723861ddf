#include "PolyOverlayContactTriangleRefiner.h"

#include <algorithm>
#include <map>
#include <vector>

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
#include "QORPolyOverlayFace.h"

namespace PolyOverlay {

namespace {

/// Twice as long, in squares.
constexpr double LargeRatio = 4;

/// Splits a bar in the middle and puts the contacts of the bar and of its triangles onto the halves.
///
/// The *balance* of a place is the weight of the bar's second end minus that of its first. Its sign tells the
/// half.
class BarSplit {
 public:
  explicit BarSplit(QORPolyOverlayBar* bar)
      : _overlay(*bar->GetOverlay()), _bar(bar), _ends{bar->GetTip(0), bar->GetTip(1)} {}

  /// Returns true if the cut divides the area of every patch around the bar in two at most.
  bool CanDividePatches() const {
    for (const OrientedTriangle& around : EdgeTriangles(_bar))
      if (QORPolyOverlayTriangle* const triangle = around.GetTriangle())
        for (const QORPolyCopatch* side : triangle->Patches())
          if (!CanDivide(triangle, *side->GetPatch())) return false;
    return true;
  }

  /// Appends the points that are new.
  HRESULT Run(std::vector<QORPolyOverlayPoint*>& added) {
    Save(_bar, nullptr);
    for (const OrientedTriangle& around : EdgeTriangles(_bar))
      if (QORPolyOverlayTriangle* const triangle = around.GetTriangle()) {
        QORPolyOverlayTip* const apex = around.face->GetOrAddTip(around.vertex[2]);
        Save(triangle, apex);
        SavePatches(triangle, apex);
      }
    for (const Saved& saved : _points) _overlay.RemovePoint(saved.point);
    for (const Stretch& stretch : _stretches) _overlay.RemoveSegment(stretch.stored);
    if (const HRESULT code = SplitBarAtMidpoint(_bar, _middle); FAILED(code)) return code;

    for (Saved& saved : _points) {
      if (FAILED(Place(saved))) return E_FAIL;
      added.push_back(saved.point);
    }
    for (Stretch& stretch : _stretches)
      if (FAILED(Restore(stretch, added))) return E_FAIL;
    for (const Area& area : _areas)
      if (FAILED(Restore(area))) return E_FAIL;
    return S_OK;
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
    QORPolyOverlaySegment* halves[2];  ///< the new records; the same twice unless the cut crosses it
    QORPolyOverlayPoint* crossing;
  };
  /// A patch. Its border is told by what is saved of it, or by segments that stay.
  struct Area {
    struct Side {
      int stretch;  ///< the place in `_stretches`, or -1 for a segment that stays
      QORPolyOverlaySegment* staying;
      double balance[2];  ///< at its beginning and end
    };
    QORPolyOverlayPatch copy;
    int side;
    QORPolyOverlayTip* apex;
    std::vector<Side> border;
  };

  double GetBalance(QORPolyOverlayElement* element, const QORPolyCopoint* side) const {
    double weights[3] = {}, balance = 0;
    GetCopointParametersOnElement(element, side, weights);
    for (int i = 0; i <= element->GetDimension(); ++i)
      balance += weights[i] * ((GetTip(element, i) == _ends[1]) - (GetTip(element, i) == _ends[0]));
    return balance;
  }

  void GetBalances(QORPolyOverlayTriangle* triangle, const QORPolyOverlaySegment* segment,
                   double balance[2]) const {
    const QORPolyCosegment& own =
        segment->side[segment->GetSupport(0)->GetOperand() == triangle->GetOperand() ? 0 : 1];
    balance[0] = GetBalance(triangle, own.GetBeginCopoint());
    balance[1] = GetBalance(triangle, own.GetEndCopoint());
  }

  /// The cut meets the border of a sound patch in two places, or leaves all of it on one side.
  bool CanDivide(QORPolyOverlayTriangle* triangle, const QORPolyOverlayPatch& patch) const {
    if (patch.GetSupport(0)->GetOperand() == patch.GetSupport(1)->GetOperand()) return false;
    std::map<unsigned, int> nbUses;  // of each point
    KeySet<unsigned> onCut;
    int nbCrossings = 0;
    bool isOnSide[2] = {false, false};
    for (const QORPolyOverlaySegment* segment : patch.border) {
      double balance[2];
      GetBalances(triangle, segment, balance);
      const QORPolyOverlayPoint* const ends[2] = {segment->begin, segment->end};
      for (const int i : {0, 1}) {
        ++nbUses[ends[i]->id];
        if (balance[i] == 0) onCut.Insert(ends[i]->id);
        if (balance[i] != 0) isOnSide[balance[i] > 0] = true;
      }
      nbCrossings += balance[0] * balance[1] < 0;
    }
    const bool isClosed =
        std::all_of(nbUses.begin(), nbUses.end(), [](const auto& point) { return point.second == 2; });
    return isClosed && (isOnSide[0] != isOnSide[1] || onCut.Size() + nbCrossings == 2);
  }

  void SavePatches(QORPolyOverlayTriangle* triangle, QORPolyOverlayTip* apex) {
    for (const QORPolyCopatch* side : triangle->Patches()) {
      Area& area = _areas.emplace_back(Area{*side->GetPatch(), side->IsSecondSide(), apex, {}});
      for (QORPolyOverlaySegment* segment : side->GetPatch()->border) {
        Area::Side& part = area.border.emplace_back();
        const auto saved = std::find_if(_stretches.begin(), _stretches.end(),
                                        [&](const Stretch& stretch) { return stretch.stored == segment; });
        part.stretch = saved == _stretches.end() ? -1 : static_cast<int>(saved - _stretches.begin());
        part.staying = segment;
        GetBalances(triangle, segment, part.balance);
      }
    }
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
                            {endAt(side->GetBeginCopoint()), endAt(side->GetEndCopoint())},
                            {},
                            nullptr});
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

  HRESULT Place(Saved& saved) const {
    QORPolyCopoint& side = saved.copy.side[saved.side];
    const QORMathPoint position = side.GetPosition();
    side.SetSupport(FindHalf(saved.apex, saved.balance));
    return side.ProjectOnSupport(position) == S_OK ? _overlay.AddPoint(saved.copy, saved.point) : E_FAIL;
  }

  QORPolyOverlayPoint* PointAt(const End& end) const {
    return end.saved < 0 ? end.point : _points[end.saved].point;
  }

  HRESULT Restore(Stretch& stretch, std::vector<QORPolyOverlayPoint*>& added) const {
    const End &from = stretch.ends[0], &to = stretch.ends[1];
    if (from.balance * to.balance >= 0) {
      const HRESULT code = Join(PointAt(from), PointAt(to), &stretch.copy, stretch.halves[0]);
      stretch.halves[1] = stretch.halves[0];
      return code;
    }

    const double t = from.balance / (from.balance - to.balance);
    Saved crossing{nullptr, {}, stretch.side, stretch.apex, 0};
    QORPolyCopoint& other = crossing.copy.side[1 - stretch.side];
    other.SetSupport(stretch.copy.GetSupport(1 - stretch.side));
    other.ProjectOnSupport(from.other + (to.other - from.other) * t);
    other.GetMate()->SetPosition(from.own + (to.own - from.own) * t);
    crossing.copy.SetPosition(crossing.copy.side[0].GetPosition());
    if (FAILED(Place(crossing))) return E_FAIL;
    added.push_back(crossing.point);
    stretch.crossing = crossing.point;
    const HRESULT code = Join(PointAt(from), crossing.point, &stretch.copy, stretch.halves[from.balance > 0]);
    return FirstFailure(code,
                        Join(crossing.point, PointAt(to), &stretch.copy, stretch.halves[to.balance > 0]));
  }

  /// Puts the patch, or what the cut makes of it, onto the halves of its triangle.
  HRESULT Restore(const Area& area) const {
    std::vector<QORPolyOverlaySegment*> borders[2];
    KeySet<QORPolyOverlayPoint*> onCut;
    QORPolyOverlaySegment* cut = nullptr;
    for (const Area::Side& part : area.border) {
      const Stretch* const stretch = part.stretch < 0 ? nullptr : &_stretches[part.stretch];
      if (stretch && stretch->crossing) onCut.Insert(stretch->crossing);
      for (const int i : {0, 1})
        if (part.balance[i] == 0)
          onCut.Insert(stretch ? PointAt(stretch->ends[i]) : i ? part.staying->end : part.staying->begin);
      if (part.balance[0] == 0 && part.balance[1] == 0)
        cut = stretch ? stretch->halves[0] : part.staying;
      else
        for (const int half : {0, 1})
          if (half ? std::max(part.balance[0], part.balance[1]) > 0
                   : std::min(part.balance[0], part.balance[1]) < 0)
            borders[half].push_back(stretch ? stretch->halves[half] : part.staying);
    }
    if (!borders[0].empty() && !borders[1].empty() &&
        (onCut.Size() != 2 || FAILED(Join(onCut[0], onCut[1], nullptr, cut)) || !cut))
      return E_FAIL;

    for (const int half : {0, 1}) {
      if (borders[half].empty()) continue;
      QORPolyOverlayPatch part = area.copy;
      part.ClearSegments();
      for (QORPolyOverlaySegment* segment : borders[half])
        if (segment) part.InsertSegment(segment);
      if (cut) part.InsertSegment(cut);
      part.side[area.side].SetSupport(FindHalf(area.apex, half ? 1 : -1));
      QORPolyOverlayPatch* added = nullptr;
      if (const HRESULT code = _overlay.AddPatch(part, added); FAILED(code)) return code;
    }
    return S_OK;
  }

  /// `former` may be null; otherwise the new segment takes over what was known of it.
  HRESULT Join(QORPolyOverlayPoint* from, QORPolyOverlayPoint* to, const QORPolyOverlaySegment* former,
               QORPolyOverlaySegment*& segment) const {
    const HRESULT code = _overlay.AddSegmentBetweenPoints(from, to, nullptr, nullptr, false, segment);
    if (!segment || !former) return code;
    segment->flags |= former->flags & QORPolyOverlaySegment::Detected;
    if (former->HasMultiplicity())
      segment->SetMultiplicity(segment->multiplicity +
                               (segment->begin == from ? former->multiplicity : -former->multiplicity));
    return S_OK;
  }

  QORPolyBodyOverlay& _overlay;
  QORPolyOverlayBar* _bar;
  QORPolyOverlayTip *_ends[2], *_middle = nullptr;
  std::vector<Saved> _points;
  std::map<unsigned, int> _placeOfPoint;  ///< by id
  std::vector<Stretch> _stretches;
  std::vector<Area> _areas;
};

}  // namespace

HRESULT ContactTriangleRefiner::Run(QORPolyBodyOverlay& overlay, QORPolyOverlayDebug* debug) {
  using namespace Poly::Overlay::Debug;
  if (debug) debug->BeginStage(eContact, eRefineContacts);
  _overlay = &overlay;
  for (const QORPolyOverlayPoint* point : overlay.Points()) Watch(point);

  HRESULT result = S_FALSE;
  while (!_queue.empty() && SUCCEEDED(result) &&
         _queue.rbegin()->first >= LargeRatio * _queue.begin()->first) {
    const auto [size, current] = *_queue.begin();
    const Triangle candidate =
        size > 0 && size == GetSize(current) ? FindCandidate(current, size) : Triangle();
    const HRESULT code = candidate.IsNull() ? S_FALSE : Bisect(candidate);
    if (code == S_FALSE)
      _queue.erase({size, current});
    else
      result = code;
  }
  _queue.clear();
  _overlay = nullptr;
  if (debug) debug->EndStage(eContact, eRefineContacts, &overlay, result);
  return result;
}

double ContactTriangleRefiner::GetSize(const Triangle& triangle, Bar* longest) const {
  int vertices[3];
  QORMathPoint corners[3];
  if (FAILED(GetTriangleVerticesAndPositions(*_overlay, triangle, vertices, corners))) return 0;
  double size = 0;
  for (int k = 0; k < 3; ++k) {
    const double square = corners[k].SquareDistanceTo(corners[(k + 1) % 3]);
    if (longest && square > size)
      *longest = MakeBarKey(_overlay->GetFace(triangle.cellId), vertices[k], vertices[(k + 1) % 3]);
    size = std::max(size, square);
  }
  return size;
}

void ContactTriangleRefiner::Watch(const QORPolyOverlayPoint* point) {
  for (const QORPolyCopoint& side : point->side)
    IterateOnElementTriangles(side.support, [this](const Triangle& triangle, int) {
      _queue.emplace(GetSize(triangle), triangle);
      return S_OK;
    });
}

Triangle ContactTriangleRefiner::FindCandidate(const Triangle& current, double size) const {
  Triangle candidate;
  for (const QORPolyCopoint* side :
       FaceTriangleElementIterator(_overlay->GetFace(current.cellId), current.triangle)) {
    if (side->GetMate()->support->GetOperand() == side->support->GetOperand()) continue;
    IterateOnElementTriangles(side->GetMate()->support, [&](const Triangle& other, int) {
      if (GetSize(other) >= LargeRatio * size && (candidate.IsNull() || GetSize(other) < GetSize(candidate)))
        candidate = other;
      return S_OK;
    });
    if (!candidate.IsNull()) break;
  }
  return candidate;
}

HRESULT ContactTriangleRefiner::Bisect(Triangle triangle) {
  Bar longest;
  double size = GetSize(triangle, &longest);
  if (size <= LargeRatio * _length * _length) return S_FALSE;
  // The longest edges grow along the way, so it ends.
  for (bool hasGrown = true; std::exchange(hasGrown, false);)
    for (const OrientedTriangle& around : EdgeTriangles(*_overlay, longest))
      if (GetSize(around.GetKey()) > size) {
        size = GetSize(around.GetKey(), &longest);
        hasGrown = true;
      }
  BarSplit split(GetOrCreateBar(*_overlay, longest));
  if (!split.CanDividePatches()) return S_FALSE;

  std::vector<QORPolyOverlayPoint*> added;
  if (const HRESULT code = split.Run(added); FAILED(code)) return code;
  for (const QORPolyOverlayPoint* point : added) Watch(point);
  return S_OK;
}

}  // namespace PolyOverlay
