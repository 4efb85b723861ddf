// Snapping is a greedy descent on an energy of the curve. The energy of a piece is its length times the gaps
// of its ends, where a *gap* is the distance between the two sides of a point, plus a price for each piece,
// which is half as high along a bar of the other operand. The side of a point on that operand is its *mate*.
//
// A point has two moves: to the nearest place of the triangles around its mate, and to the nearest part of
// the border of its mate's support. Moves are tried for the two ends of a piece at once, on prototypes; the
// overlay changes last.
#include "PolyOverlayCurveSnapping.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <optional>
#include <vector>

#include "PolyExceptionHR.h"
#include "PolyOverlayCommonSupports.h"
#include "PolyOverlayCoordinates.h"
#include "PolyOverlayElementLookups.h"
#include "PolyOverlayElementQueries.h"
#include "PolyOverlayMarks.h"
#include "PolyOverlayOrderings.h"
#include "PolyOverlayPointChainCollector.h"
#include "PolyOverlayRouting.h"
#include "PolyOverlaySegmentChains.h"
#include "PolyOverlayTolerantPoints.h"
#include "PolyOverlayTrackers.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayOptions.h"
#include "QORPolyMathGeoDistanceUtil.h"
#include "QORPolyOverlayEdge.h"

namespace PolyOverlay {

namespace {

using Point = QORPolyOverlayPoint;

enum Move { SurfaceMove, LowerSupportMove, NoMove };

constexpr int MostPasses = 15;
constexpr double LeastGain = 1e-7;  ///< in squares of the resolution
constexpr double NoWay = std::numeric_limits<double>::infinity();

struct CurveSnapVertex {
  Point current;
  std::optional<Point> candidates[2] = {};  ///< by move; the ends of the curve have none
};

/// The piece from one vertex to the next.
struct CurveSnapEdge {
  Move move = NoMove;
  double gain = 0;  ///< negative when the move lowers the energy
  bool isDirty = true;
};

class CurveSnapper {
 public:
  explicit CurveSnapper(QORPolyIndexLinkedList& curve)
      : _curve(curve),
        _overlay(*curve.GetOverlay()),
        _options(_overlay.GetOptions()),
        _reclassifier(_options),
        _own(GetSideIndex(curve.owner)),
        _mate(1 - _own),
        _collector(_overlay, _own) {
    double length = 0;
    int nbOnTips = 0;
    for (int node = curve.GetHead(); node != 0; node = curve.GetNext(node)) {
      if (!_vertices.empty())
        length +=
            curve.Get(node)->GetPosition().DistanceTo(_vertices.back().current.side[_own].GetPosition());
      nbOnTips += curve.Get(node)->support->IsTip();
      _vertices.push_back({*curve.Get(node)->GetPoint()});
    }
    _edges.resize(_vertices.size() - 1);
    if (nbOnTips >= 2)
      _piecePrice = _options.GetGMResolution() / std::sqrt(3.0) * length / static_cast<double>(_edges.size());
  }

  void Relax() {
    for (std::size_t v = 1; v + 1 < _vertices.size(); ++v) UpdateCandidates(_vertices[v]);
    for (int pass = 0; pass < MostPasses && RunPass();) ++pass;
  }

  void CommitSnappedCurve();

 private:
  /// The point between the nearest places of an element of the edge and one of the other operand.
  Point MakeNearest(QORPolyOverlayElement* onEdge, QORPolyOverlayElement* other) const {
    Point point;
    point.side[_own].SetSupport(onEdge);
    point.side[_mate].SetSupport(other);
    point.UpdatePosition();
    _reclassifier.ReclassifyTipContact(point);
    return point;
  }

  /// The nearest of the triangles around an element of the other operand.
  std::optional<Point> FindNearestSurfacePoint(QORPolyOverlayElement* onEdge,
                                               QORPolyOverlayElement* around) const {
    QORPolyOverlayTriangle* nearest = nullptr;
    double least = NoWay;
    for (QORPolyOverlayTriangle* triangle : CollectElementTriangles(around)) {
      QORMathPoint a, b;
      double square = 0;
      GetElementsSquareDistance(onEdge, triangle, a, b, square);
      if (square >= least) continue;
      least = square;
      nearest = triangle;
    }
    return nearest ? std::optional(MakeNearest(onEdge, nearest)) : std::nullopt;
  }

  /// The nearest end of a bar or the nearest edge of a triangle; null for a tip.
  static QORPolyOverlayElement* FindNearestLowerElement(const QORPolyCopoint& side) {
    if (side.support->IsTip()) return nullptr;
    if (side.support->IsBar())
      return GetOrCreateTip(*side.support->GetOverlay(),
                            FindNearestVertexKey(side.support, side.GetPosition()));
    const QORMathPoint* const corner = side.support->AsTriangle()->corner;
    double squares[3];
    for (int k = 0; k < 3; ++k)
      squares[k] = QORPolyMathGeoDistanceUtil::SqDistanceMin_PointSegment(side.GetPosition(),
                                                                          {corner[k], corner[(k + 1) % 3]});
    return GetBar(side.support, static_cast<int>(std::min_element(squares, squares + 3) - squares));
  }

  bool IsElsewhere(const Point& candidate, const Point& current) const {
    const QORPolyCopoint &a = candidate.side[_mate], &b = current.side[_mate];
    return a.support != b.support ||
           a.GetPosition().DistanceTo(b.GetPosition()) >= _reclassifier.GetTolerance();
  }

  void UpdateCandidates(CurveSnapVertex& vertex) const {
    UpdateSurfaceCandidate(vertex);
    UpdateLowerSupportCandidate(vertex);
  }

  void UpdateSurfaceCandidate(CurveSnapVertex& vertex) const {
    QORPolyOverlayElement *const onEdge = vertex.current.GetSupport(_own), *const support =
                                                                               vertex.current.GetSupport(
                                                                                   _mate);
    std::optional<Point>& candidate = vertex.candidates[SurfaceMove];
    candidate.reset();
    if (onEdge->IsBar() && support->IsTriangle()) return;
    if (onEdge->IsBar() && support->IsBar()) candidate = MakeNearest(onEdge, support);
    if (!candidate || !IsElsewhere(*candidate, vertex.current))
      candidate = FindNearestSurfacePoint(onEdge, support);
    if (candidate && !IsElsewhere(*candidate, vertex.current)) candidate.reset();
  }

  void UpdateLowerSupportCandidate(CurveSnapVertex& vertex) const {
    std::optional<Point>& candidate = vertex.candidates[LowerSupportMove];
    candidate.reset();
    QORPolyOverlayElement* const lower = FindNearestLowerElement(vertex.current.side[_mate]);
    if (!lower) return;
    const Point moved = MakeNearest(vertex.current.GetSupport(_own), lower);
    const QORMathPoint& onEdge = moved.side[_own].GetPosition();
    QORMathPoint onSurface;
    if (!FindNearestTriangleAround(onEdge, moved.GetSupport(_mate), onSurface)) return;
    // Along a bar of the edge the point follows its mate, but a tip of the edge may be too far from that.
    const QORPolyCopoint& atTip = vertex.current.side[_own];
    if (lower->IsTip() && !atTip.support->IsBar() &&
        atTip.GetPosition().DistanceTo(lower->AsTip()->position) >= _options.GetOverlayingTolerance())
      return;
    // The step along the surface must be shorter than the gap that is there anyway.
    const double slack = _reclassifier.GetTolerance();
    if (onSurface.SquareDistanceTo(moved.side[_mate].GetPosition()) <
        onSurface.SquareDistanceTo(onEdge) + slack * slack)
      candidate = moved;
  }

  double EvaluateChainEnergy(Point from, Point to) {
    if (!GetFirstCommonSupport(from.GetSupport(_own), to.GetSupport(_own)) ||
        LinkCopoints(from.side[_mate], to.side[_mate], _collector, /*commit=*/false) != S_OK)
      return NoWay;
    const std::vector<Point> chain = _collector.GetUsefulPoints();
    double energy = 0;
    for (std::size_t i = 1; i < chain.size(); ++i) {
      const Point &p = chain[i - 1], &q = chain[i];
      if (HaveSameSupports(&p, &q)) continue;
      const QORPolyOverlayElement* const common =
          GetFirstCommonSupport(p.GetSupport(_mate), q.GetSupport(_mate));
      energy += _piecePrice * (common && common->IsBar() ? 1 : 2);
      energy += p.side[_mate].GetPosition().DistanceTo(q.side[_mate].GetPosition()) *
                (GetCopointDistance(&p) + GetCopointDistance(&q));
    }
    return energy;
  }

  /// That of a piece and its two neighbours, after those of its ends that can make the move have made it.
  double ComputeEnergy(std::size_t edge, Move move) {
    const auto pointAt = [&](std::size_t v) -> const Point& {
      const bool moves = move != NoMove && (v == edge || v == edge + 1) && _vertices[v].candidates[move];
      return moves ? *_vertices[v].candidates[move] : _vertices[v].current;
    };
    double energy = 0;
    for (std::size_t e = edge > 0 ? edge - 1 : 0; e <= edge + 1 && e < _edges.size(); ++e)
      energy += EvaluateChainEnergy(pointAt(e), pointAt(e + 1));
    return energy;
  }

  void Evaluate(std::size_t e) {
    CurveSnapEdge& edge =
        _edges[e] = {NoMove, -LeastGain * _options.GetGMResolution() * _options.GetGMResolution(), false};
    std::optional<double> base;
    for (const Move move : {LowerSupportMove, SurfaceMove}) {
      if (!_vertices[e].candidates[move] && !_vertices[e + 1].candidates[move]) continue;
      if (!base) base = ComputeEnergy(e, NoMove);
      if (const double gain = ComputeEnergy(e, move) - *base; gain < edge.gain) edge = {move, gain, false};
    }
  }

  /// Returns false if no move pays.
  bool RunPass() {
    std::vector<std::pair<double, std::size_t>> order;
    for (std::size_t e = 0; e < _edges.size(); ++e) {
      if (_edges[e].isDirty) Evaluate(e);
      if (_edges[e].move != NoMove) order.emplace_back(_edges[e].gain, e);
    }
    std::sort(order.begin(), order.end());

    std::vector<bool> hasMoved(_vertices.size());
    for (const auto& [gain, e] : order) {
      const Move move = _edges[e].move;
      const auto isInTheWay = [&](std::size_t other) {
        return other < _edges.size() && _edges[other].isDirty && _edges[other].move != move;
      };
      if (isInTheWay(e - 1) || isInTheWay(e + 1)) continue;
      _edges[e].isDirty = true;
      for (const std::size_t v : {e, e + 1}) {
        if (hasMoved[v] || !_vertices[v].candidates[move]) continue;
        hasMoved[v] = true;
        _vertices[v].current = *_vertices[v].candidates[move];
        UpdateCandidates(_vertices[v]);
      }
    }
    for (std::size_t e = 0; e < _edges.size(); ++e) _edges[e].isDirty |= hasMoved[e] || hasMoved[e + 1];
    return !order.empty();
  }

  /// Appends the stored points of the new way. They all share elements with their neighbours if the answer is
  /// true.
  bool RouteSnappedCurve(std::vector<Point*>& points) {
    for (std::size_t v = 1; v < _vertices.size(); ++v) {
      Point* point = nullptr;
      if (FAILED(_overlay.AddPoint(_vertices[v].current, point))) return false;
      if (point == points.back()) continue;
      const HRESULT code =
          LinkCopoints(points.back()->side[_mate], point->side[_mate], _collector, /*commit=*/true);
      const std::vector<Point*>& committed = _collector.GetCommittedPoints();
      if (code != S_OK) return false;
      points.insert(points.end(), committed.begin() + 1, committed.end());
    }
    return true;
  }

  QORPolyIndexLinkedList& _curve;
  QORPolyBodyOverlay& _overlay;
  const QORPolyBodyOverlayOptions& _options;
  QORPolyOverlayReclassifier _reclassifier;
  int _own, _mate;  ///< the sides of a point on the edge and on the other operand
  PointChainCollector _collector;
  double _piecePrice = 0;
  std::vector<CurveSnapVertex> _vertices;
  std::vector<CurveSnapEdge> _edges;
};

/// Lists the points and segments that come into an overlay while it lives.
class NewContacts final : public ScopedObserver {
 public:
  using ScopedObserver::ScopedObserver;
  void AddPoint(Point* point) override { contacts.push_back(point); }
  void AddSegment(QORPolyOverlaySegment* segment) override { contacts.push_back(segment); }

  std::vector<QORPolyOverlayContact*> contacts;
};

/// The new way is added beside the old one; then one of the two goes.
void CurveSnapper::CommitSnappedCurve() {
  std::vector<Point*> oldWay, routed{_curve.Get(_curve.GetHead())->GetPoint()};
  for (int node = _curve.GetHead(); node != 0; node = _curve.GetNext(node))
    oldWay.push_back(_curve.Get(node)->GetPoint());
  NewContacts added(_overlay);
  bool isWritten = RouteSnappedCurve(routed);

  // Points that only make a spike are left out.
  std::vector<Point*> way;
  for (std::size_t i = 0; i < routed.size() && isWritten; ++i) {
    while (way.size() >= 2 &&
           (way[way.size() - 2] == routed[i] ||
            !IsChainPointUseful(&way.back()->side[_mate], &way[way.size() - 2]->side[_mate],
                                &routed[i]->side[_mate])))
      way.pop_back();
    if (way.empty() || way.back() != routed[i]) way.push_back(routed[i]);
  }
  Marks kept;
  for (std::size_t i = 1; i < way.size() && isWritten; ++i) {
    QORPolyOverlaySegment* segment = nullptr;
    _overlay.AddSegmentBetweenPoints(way[i - 1], way[i], nullptr, nullptr, false, segment);
    isWritten = segment && kept.Set(segment);
    kept.Set(way[i]);
  }
  isWritten &= way.size() >= 2;

  std::vector<QORPolyOverlayContact*> unused = added.contacts;
  for (std::size_t i = 1; i < oldWay.size() && isWritten; ++i) {
    unused.push_back(FindSegmentBetweenPoints(oldWay[i - 1], oldWay[i]));
    if (i + 1 < oldWay.size()) unused.push_back(oldWay[i]);
  }
  for (QORPolyOverlayContact* contact : unused)
    if (contact && contact->IsStored() && !(isWritten && kept.Has(contact))) _overlay.RemoveContact(contact);
  if (!isWritten) return;
  while (_curve.GetCount() > 0) _curve.Remove(_curve.GetHead());
  for (Point* point : way) _curve.Append(&point->side[_own]);
}

void TrimCurveEnd(QORPolyIndexLinkedList& curve, int node) {
  const QORPolyCopoint& side = *curve.Get(node);
  Point* const point = side.GetPoint();
  if (!point->IsStored() || point->GetValence() != 1) return;
  const Point* const other = point->ring->GetOtherPoint(point);
  const QORPolyCopoint& otherSide = other->side[side.IsSecondSide()];
  const double squareGap = point->GetCopointSquareDistance();
  bool isUseless = false;
  if (side.support->IsTip())
    isUseless = other->GetValence() == 1 && side.support->cell == curve.owner &&
                !(point->flags & Point::FollowsSupports) && (other->flags & Point::FollowsSupports);
  else if (!HaveSameSupportsAsSegment(point, point->ring))
    isUseless = squareGap > side.GetPosition().SquareDistanceTo(otherSide.GetPosition());
  else
    isUseless = otherSide.support != side.support || !otherSide.GetMate()->support->cell->AsFace() ||
                squareGap > other->GetCopointSquareDistance();
  if (!isUseless) return;
  QORPolyBodyOverlay& overlay = *side.support->GetOverlay();
  curve.Remove(node);
  Poly::ThrowIfFailed(overlay.RemovePoint(point));
}

}  // namespace

void TrimCurveEnds(QORPolyIndexLinkedList& curve) {
  if (curve.GetCount() < 2) return;
  TrimCurveEnd(curve, curve.GetHead());
  TrimCurveEnd(curve, curve.GetTail());
}

void SnapCurve(QORPolyIndexLinkedList& curve) {
  if (!curve.owner || !curve.owner->AsEdge()) Poly::ThrowExceptionHR(E_FAIL);
  if (curve.GetCount() < 2) return;
  if (curve.GetCount() > 2) {
    CurveSnapper snapper(curve);
    snapper.Relax();
    snapper.CommitSnappedCurve();
  }
  TrimCurveEnds(curve);
}

}  // namespace PolyOverlay
