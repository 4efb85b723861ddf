/*
 * Moves the sides of a point to supports of lower dimension when it lies close enough: from a
 * triangle to a bar or tip, and from a bar to a tip. ReclassifyTipContact does so in rounds,
 * because a new support can shift the point and bring it near another one. The Find methods choose
 * the support, with one tolerance for elements carried by another cell than the present support,
 * and another for the rest. Both are kept squared, like the distances they limit.
 */
#include "QORPolyOverlayReclassifier.h"

#include <algorithm>
#include <span>

#include "PolyOverlayElementQueries.h"
#include "QORMathLine.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayOptions.h"
#include "QORPolyOverlayCell.h"

using namespace PolyOverlay;

namespace {

double Square(double value) { return value * value; }

/// Returns the first index of the smallest of the accepted values that do not exceed `limit`, or -1.
template <class Accept>
int FindNearest(std::span<const double> squares, double limit, const Accept& accept) {
  int nearest = -1;
  // The predicate is asked last, only for a value that would win. A refused one does not hide a
  // farther one that is accepted.
  for (int i = 0; i < std::ssize(squares); ++i)
    if (squares[i] <= limit && (nearest < 0 || squares[i] < squares[nearest]) && accept(i)) nearest = i;
  return nearest;
}

int FindNearest(std::span<const double> squares, double limit) {
  return FindNearest(squares, limit, [](int) { return true; });
}

/// The cell that carries vertex i of a bar or a triangle. No record is made.
const QORPolyOverlayCell* GetCellOfCorner(const QORPolyOverlayElement& element, int i) {
  if (element.IsImplicit()) return GetTip(&element, i)->cell;
  return element.GetOverlay()->GetCell(GetVertexKey(&element, i).cellId);
}

}  // namespace

// A limit of 0 accepts only a distance of exactly 0, and -1 accepts none, since no square is below
// 0.
QORPolyOverlayReclassifier::QORPolyOverlayReclassifier(const QORPolyBodyOverlayOptions& options, bool exact)
    : _squaredTolerance(exact && !options.DoTolerant() ? 0 : Square(options.GetReclassificationTolerance())),
      _squaredToleranceToCells(options.DoTolerant() ? Square(options.GetReclassificationToleranceDiffCell())
                                                    : -1) {
  if (!options.DoTolerant()) return;
  // The options hold what belongs to their tolerance object, or constants without one. Their overlaying
  // tolerance may be set to something else, and within that a point must not stay beside a vertex.
  const double squaredOverlayingTolerance = Square(options.GetOverlayingTolerance());
  if (options.GetGMTolerance()) {
    _squaredToleranceToCells = std::max(_squaredToleranceToCells, squaredOverlayingTolerance);
  } else {
    constexpr double ShareOfTolerance = 0.1;
    _squaredToleranceToCells = squaredOverlayingTolerance;
    // With an overlaying tolerance of 0.02, the limit to other cells is 0.0004 and the other at
    // most 0.000004, which is a distance of 0.002.
    _squaredTolerance = std::min(_squaredTolerance, Square(ShareOfTolerance) * _squaredToleranceToCells);
  }
}

HRESULT QORPolyOverlayReclassifier::ReclassifyTipContact(QORPolyOverlayPoint& point) const {
  // Giving a stored point a new support can end its being stored. The loop then returns at once
  // and leaves the other side alone.
  const bool isStored = point.IsStored();
  // Each round lowers the dimension of a side, so there are at most four.
  for (HRESULT result = S_FALSE;; result = S_OK) {
    // Taken anew in each round, as the place to return to if the new supports send the point away.
    const QORMathPoint before = point.GetPosition();
    bool hasMoved = false;
    for (QORPolyCopoint& side : point.side) {
      QORMathPoint position = side.GetPosition();
      // Only S_OK counts as a move, so a side without a support simply stays as it is.
      hasMoved |= ReclassifyCopoint(side, position) == S_OK;
      if (isStored && !point.IsStored()) return S_OK;
    }
    if (!hasMoved || (point.flags & QORPolyOverlayPoint::Pinch)) return result;
    HRESULT code = point.UpdatePosition();
    if (FAILED(code) && (point.flags & QORPolyOverlayPoint::FollowsSupports)) {
      // The new supports are parallel. They have no intersection, but nearest points.
      point.flags &= ~QORPolyOverlayPoint::FollowsSupports;
      code = point.UpdatePosition();
    } else if (SUCCEEDED(code) && (IsFar(before, point.GetPosition()) || IsBesideSupport(point))) {
      // They cross at a small angle, anywhere. The point was near both of them where it was.
      for (QORPolyCopoint& side : point.side) side.ProjectOnSupport(before);
      // The sides are now on their new supports, while the point itself keeps its place for the
      // next round.
      point.SetPosition(before);
    }
    if (FAILED(code)) return code;
  }
}

bool QORPolyOverlayReclassifier::IsFar(const QORMathPoint& before, const QORMathPoint& after) const {
  constexpr double Reach = 10;  // in tolerances
  const double squaredTolerance = std::max(_squaredTolerance, _squaredToleranceToCells);
  // With a tolerance of 0.01 the limit is 100 * 0.0001 = 0.01, so a point may move by 0.1. Without
  // a positive tolerance no move is too far.
  return squaredTolerance > 0 && before.SquareDistanceTo(after) > Square(Reach) * squaredTolerance;
}

bool QORPolyOverlayReclassifier::IsBesideSupport(const QORPolyOverlayPoint& point) const {
  const double squaredTolerance = std::max(_squaredTolerance, _squaredToleranceToCells);
  // A side whose position cannot be computed does not count as being beside its support.
  return squaredTolerance > 0 && std::ranges::any_of(point.side, [&](const QORPolyCopoint& side) {
           QORMathPoint nearest;
           return side.ComputePosition(nearest) == S_OK &&
                  nearest.SquareDistanceTo(side.GetPosition()) > squaredTolerance;
         });
}

// Returns S_OK after a change, S_FALSE if nothing lower is near, and E_FAIL without a support. The
// position is changed only when the side goes to a tip.
HRESULT QORPolyOverlayReclassifier::ReclassifyCopoint(QORPolyCopoint& copoint, QORMathPoint& position) const {
  if (!copoint.support) return E_FAIL;
  QORPolyOverlayElement* lower = nullptr;
  // A support that is neither a bar nor a triangle leaves this null, which ends the descent at a
  // tip.
  if (const QORPolyOverlayBar* bar = copoint.support->AsBar()) lower = FindBarSupport(*bar, position);
  if (const QORPolyOverlayTriangle* triangle = copoint.support->AsTriangle())
    lower = FindTriangleSupport(*triangle, position);
  if (!lower) return S_FALSE;

  QORPolyOverlayPoint* const point = copoint.GetPoint();
  if (point->IsStored()) {
    lower->GetOverlay()->MoveSide(&copoint, lower);
  } else {
    // Put back after the change, so that the caller still finds the flags by which it chooses how
    // to update the point.
    const unsigned flags = point->flags;
    copoint.SetSupport(lower);
    if (lower->IsBar()) copoint.ProjectOnSupport(position);
    point->flags = flags;
  }
  if (lower->IsTip()) position = lower->AsTip()->position;
  return S_OK;
}

QORPolyOverlayTip* QORPolyOverlayReclassifier::FindBarSupport(const QORPolyOverlayBar& bar,
                                                              const QORMathPoint& position) const {
  const double toEnds[2] = {position.SquareDistanceTo(bar.end[0]), position.SquareDistanceTo(bar.end[1])};
  // With tolerances of 0.001 within the cell and 0.01 to others, a point 0.005 from an end goes
  // there only if another cell carries that end.
  int end = FindNearest(toEnds, _squaredToleranceToCells,
                        [&](int i) { return GetCellOfCorner(bar, i) != bar.cell; });
  if (end < 0) end = FindNearest(toEnds, _squaredTolerance);
  return end < 0 ? nullptr : bar.GetTip(end);
}

QORPolyOverlayElement* QORPolyOverlayReclassifier::FindTriangleSupport(const QORPolyOverlayTriangle& triangle,
                                                                       const QORMathPoint& position) const {
  double toEdges[3];
  ComputeSquareDistancesToEdges(triangle, position, toEdges);
  if (QORPolyOverlayElement* const border = FindCellBorder(triangle, position, toEdges)) return border;
  // Corners need no search of their own: a point near a corner is at least as near to the edges
  // that meet there, and GetEdgeOrEnd then finds the corner.
  const int edge = FindNearest(toEdges, _squaredTolerance);
  return edge < 0 ? nullptr : GetEdgeOrEnd(triangle, edge, position);
}

/// Looks among the corners and edges on the border of the face. A vertex of the body goes before a bar of one
/// of its edges, and that before any other corner.
QORPolyOverlayElement* QORPolyOverlayReclassifier::FindCellBorder(const QORPolyOverlayTriangle& triangle,
                                                                  const QORMathPoint& position,
                                                                  const double toEdges[3]) const {
  double toCorners[3];
  for (int i = 0; i < 3; ++i) toCorners[i] = position.SquareDistanceTo(triangle.corner[i]);
  const int corner = FindNearest(toCorners, _squaredToleranceToCells,
                                 [&](int i) { return GetCellOfCorner(triangle, i) != triangle.cell; });
  // A corner on an edge of the body has to wait, since the bar beside it may be the better
  // support.
  if (corner >= 0 && GetCellOfCorner(triangle, corner)->GetDimension() == 0) return GetTip(&triangle, corner);

  const int edge = FindNearest({toEdges, 3}, _squaredToleranceToCells, [&](int i) {
    // An edge with a vertex number 0 is refused before its owner is asked for.
    int a = triangle.vertex[i], b = triangle.vertex[(i + 1) % 3];
    return a != 0 && b != 0 && triangle.cell->GetOwnerOfBar(a, b) != triangle.cell;
  });
  if (edge >= 0) return GetEdgeOrEnd(triangle, edge, position);
  // What remains is a corner that another cell carries, but not a vertex of the body, and no
  // border bar was near enough.
  return corner < 0 ? nullptr : GetTip(&triangle, corner);
}

QORPolyOverlayElement* QORPolyOverlayReclassifier::GetEdgeOrEnd(const QORPolyOverlayTriangle& triangle,
                                                                int edge,
                                                                const QORMathPoint& position) const {
  const double toEnds[2] = {position.SquareDistanceTo(triangle.corner[edge]),
                            position.SquareDistanceTo(triangle.corner[(edge + 1) % 3])};
  const int end = FindNearest(toEnds, _squaredTolerance);
  if (end < 0) return GetBar(&triangle, edge);
  // End 1 of edge 2 is corner (2 + 1) % 3 = 0.
  return GetTip(&triangle, (edge + end) % 3);
}

void QORPolyOverlayReclassifier::ComputeSquareDistancesToEdges(const QORPolyOverlayTriangle& triangle,
                                                               const QORMathPoint& position,
                                                               double squares[3]) {
  // Edge i runs from corner i to the next one, the numbering that GetEdgeOrEnd and the owner test
  // rely on.
  for (int i = 0; i < 3; ++i)
    squares[i] = QORMathLine(triangle.corner[i], triangle.corner[(i + 1) % 3]).SquareDistanceTo(position);
}
