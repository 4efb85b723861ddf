// Seen along a segment, the triangles of both operands are *wings*: half-planes that leave it at some angle.
// A triangle through whose inside the segment runs has two. A wing is *forward* when it lies on the segment's
// left, so that its normal points towards growing angles and its solid lies at the smaller ones.
#include "PolyOverlayBooleanRulesClassifier.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "PolyOverlayCellQueries.h"
#include "PolyOverlayContactQueries.h"
#include "PolyOverlayEdgeTriangles.h"
#include "PolyOverlayElementQueries.h"
#include "PolyOverlayElementTriangleIterator.h"
#include "PolyOverlayFaintCrossings.h"
#include "PolyOverlayShapes.h"
#include "PolyOverlayTriangleTowardPoint.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayOptions.h"
#include "QORPolyBoolean.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayOperand.h"

namespace PolyOverlay {

namespace {

constexpr unsigned Inside = QORPolyOverlayFace::Inside, Outside = QORPolyOverlayFace::Outside;
constexpr double FullTurn = 2 * std::numbers::pi;
/// In radians, and far above the rounding of an angle. Of two wings of different solids that coincide, one is
/// moved by as much. Wings of one solid lie on each other if they differ by no more than two such moves.
constexpr double Hair = 1e-9;

struct Wing {
  QORPolyOverlayFace* face;
  int triangle;
  bool isForward;
  QORMathVector reach;  ///< square to the segment, as far as the triangle goes
  double angle = 0;
};
using Wings = Poly::SmallVector<Wing, 4>;

Wings GetWings(const QORPolyOverlayElement* element, const QORMathVector& axis) {
  Wings wings;
  if (const QORPolyOverlayTriangle* triangle = element->AsTriangle()) {
    const QORMathVector normal =
        (triangle->corner[1] - triangle->corner[0]) ^ (triangle->corner[2] - triangle->corner[0]);
    const QORMathVector left = (normal ^ axis).Normalized() * std::sqrt(normal.Norm());
    wings.push_back({triangle->GetFace(), triangle->index, true, left});
    wings.push_back({triangle->GetFace(), triangle->index, false, -left});
    return wings;
  }
  const QORPolyOverlayBar* const bar = element->AsBar();
  const QORMathVector along = (bar->end[1] - bar->end[0]).Normalized();
  for (const OrientedTriangle& around : EdgeTriangles(bar)) {
    const QORMathVector toApex = around.GetPosition(2) - bar->end[0];
    wings.push_back({around.face, around.triangle,
                     around.GetOrientation() * SignOfBarDirectionDot(bar, axis) > 0,
                     toApex - along * (toApex * along)});
  }
  return wings;
}

/// The direction of the segment. That of a bar is more accurate than what the ends of a short segment give.
QORMathVector GetAxis(const QORPolyOverlaySegment* segment) {
  const QORMathVector direction = segment->end->GetPosition() - segment->begin->GetPosition();
  for (const QORPolyCosegment& side : segment->side)
    if (const QORPolyOverlayBar* bar = side.support->AsBar())
      return (bar->end[1] - bar->end[0]).Normalized() * SignOfBarDirectionDot(bar, direction);
  return direction.Normalized();
}

bool AreCoincident(const Wing& a, const Wing& b, double tolerance) {
  // Of some 25 degrees. A narrow triangle lies within the tolerance even of one that stands square to it.
  constexpr double LeastCosine = 0.9;
  const double between = a.angle - b.angle;
  if (std::cos(between) < LeastCosine) return false;
  const QORPolyOverlayTriangle *const first = a.face->GetTriangle(a.triangle), *const second =
                                                                                   b.face->GetTriangle(
                                                                                       b.triangle);
  if (FindLinkingPatch(first, second)) return true;
  return std::fabs(std::sin(between)) * std::min(a.reach.Norm(), b.reach.Norm()) <= tolerance;
}

/// A wing lies inside a solid if the next wing of that solid, towards growing angles, is a forward one. Wings
/// at one angle that look different ways bound nothing together. So a slit in the solid that is narrower than
/// rounding is taken for a fin, and its surroundings for the outside. `HasMisplacedTriangle` finds that
/// later.
bool IsInside(const Wing& wing, const Wings& solid) {
  struct Step {
    double way;
    int sign;
  };
  Poly::SmallVector<Step, 4> steps;
  for (const Wing& other : solid)
    steps.push_back({std::fmod(other.angle - wing.angle + 2 * FullTurn, FullTurn), other.isForward ? 1 : -1});
  std::sort(steps.begin(), steps.end(), [](const Step& a, const Step& b) { return a.way < b.way; });
  for (const Step* first = steps.begin(); first != steps.end();) {
    int sum = 0;
    const Step* next = first;
    for (; next != steps.end() && next->way - first->way <= 2 * Hair; ++next) sum += next->sign;
    if (sum != 0) return sum > 0;
    first = next;
  }
  return false;
}

/// Writes the wings of the first and of the second operand, and returns true if each of these bounds material
/// around the segment.
bool CollectWings(const QORPolyOverlaySegment* segment, int type, double tolerance, Wings (&wings)[2]) {
  const int first = segment->GetSupport(0)->GetOperand()->index > 0;
  const QORMathVector axis = GetAxis(segment);
  for (const int k : {0, 1}) {
    wings[k] = GetWings(segment->GetSupport(k ^ first), axis);
    if (wings[k].empty() || wings[k].size() % 2 != 0) return false;
  }
  for (Wings& ofOperand : wings)
    for (Wing& wing : ofOperand) {
      const QORMathVector sideways = axis ^ wings[0][0].reach;
      wing.angle = std::atan2(wing.reach * sideways, wing.reach * (sideways ^ axis));
    }
  for (Wing& wing : wings[1])
    for (const Wing& under : wings[0])
      if (AreCoincident(wing, under, tolerance)) {
        wing.angle =
            under.angle + (under.isForward == (type == QORPolyBoolean::eBooleanUnion) ? -Hair : Hair);
        break;
      }
  return true;
}

/// The surface around an element of the given dimension, seen from afar, is made of sectors: the wedge
/// between the sides of a triangle at its first corner, or all that lies on its side of its first bar, or its
/// plane. Returns true if the target lies within the tolerance of that of the triangle.
bool IsNearSector(const OrientedTriangle& triangle, int dimension, const QORMathPoint& target,
                  double tolerance) {
  const QORMathPoint corner = triangle.GetPosition(0);
  const QORMathVector first = (triangle.GetPosition(1) - corner).Normalized();
  const QORMathVector last = (triangle.GetPosition(2) - corner).Normalized();
  const QORMathVector offset = target - corner;
  const QORMathVector normal = (first ^ last).Normalized();
  return std::fabs(offset * normal) <= tolerance &&
         (dimension > 1 || (first ^ offset) * normal >= -tolerance) &&
         (dimension > 0 || (offset ^ last) * normal >= -tolerance);
}

/// Returns on which side of the surface around `other` the end of `offset` lies, seen from the place of
/// `other`: the mark for it, or 0 when it lies within the tolerance of that surface.
unsigned GetMarkOfOffset(const QORPolyCopoint& other, const QORMathVector& offset, double tolerance) {
  const QORMathPoint target = other.GetPosition() + offset;
  QORPolyOverlayFace* face = nullptr;
  int triangle = 0, side = 0;
  if (FindTriangleTowardPoint(other.support, target, face, triangle, side) != S_OK) return 0;
  for (const OrientedTriangle& around : ElementTriangleIterator(other.support))
    if (IsNearSector(around, other.support->GetDimension(), target, 2 * tolerance)) return 0;
  return side > 0 ? Outside : Inside;
}

}  // namespace

BooleanRulesClassifier::BooleanRulesClassifier(const QORPolyBodyOverlay& overlay, int type)
    : _type(type), _tolerance(overlay.GetOptions().GetOverlayingTolerance()) {}

bool BooleanRulesClassifier::IsKept(const unsigned marks[2]) const {
  const unsigned ofFirst = _type == QORPolyBoolean::eBooleanIntersection ? Inside : Outside;
  const unsigned ofSecond = _type == QORPolyBoolean::eBooleanUnion ? Outside : Inside;
  return (marks[0] & ofFirst) && (marks[1] & ofSecond);
}

bool BooleanRulesClassifier::ClassifySegment(QORPolyOverlaySegment* segment, int& orientation) const {
  orientation = 0;
  const int first = segment->GetSupport(0)->GetOperand()->index > 0;
  const QORPolyOverlayElement *const a = segment->GetSupport(first), *const b =
                                                                         segment->GetSupport(1 - first);
  if (a->IsTip() || b->IsTip()) return false;
  const bool marksFaces = IsTelling(*segment, _tolerance);
  if (a->IsTriangle() && b->IsTriangle())
    return SignOfBarDihedral(segment, a->AsTriangle(), b->AsTriangle(), marksFaces, orientation);

  if (GetAxis(segment).SquareNorm() == 0) return false;
  Wings wings[2];
  if (!CollectWings(segment, _type, _tolerance, wings)) return true;
  const bool isPinched = wings[0].size() != 2 || wings[1].size() != 2;

  unsigned marks[2] = {};
  for (const int k : {0, 1})
    for (const Wing& wing : wings[k]) {
      const bool isInside = IsInside(wing, wings[1 - k]);
      marks[k] |= isInside ? Inside : Outside;
      if (marksFaces) wing.face->flags |= isInside ? Inside : Outside;
      if (k == 0 && isInside && !isPinched) orientation += wing.isForward ? 1 : -1;
    }
  return isPinched || IsKept(marks);
}

void BooleanRulesClassifier::ClassifyPatch(const QORPolyOverlayPatch* patch) const {
  const bool isOpposite = patch->flags & QORPolyOverlayPatch::Opposite;
  const bool isSecondInside = _type == QORPolyBoolean::eBooleanUnion;
  for (const QORPolyCopatch& side : patch->side) {
    const bool isInside =
        side.support->GetOperand()->index == 0 && !isOpposite ? !isSecondInside : isSecondInside;
    side.support->cell->flags |= isInside ? Inside : Outside;
  }
}

unsigned BooleanRulesClassifier::MarkFacesAround(const QORPolyCopoint& side) const {
  unsigned marks = 0;
  for (const OrientedTriangle& around : ElementTriangleIterator(side.support)) {
    // The corners of a bar's triangles begin with the bar, and those of a tip's with the tip.
    unsigned mark = 0;
    for (int k = 2; k >= 0 && mark == 0; --k)
      mark = GetMarkOfOffset(*side.GetMate(), around.GetPosition(k) - side.GetPosition(), _tolerance);
    around.face->flags |= mark;
    marks |= mark;
  }
  return marks;
}

bool BooleanRulesClassifier::ClassifyPoint(QORPolyOverlayPoint* point) const {
  if (point->ring) return true;
  const int first = point->GetSupport(0)->GetOperand()->index > 0;
  // A bar that pierces a triangle belongs to a curve, and tells nothing by itself.
  if (point->GetSupport(0)->GetDimension() + point->GetSupport(1)->GetDimension() > 2) return false;
  if (point->GetSupport(0)->IsBar() && FindLinkingContact(point->GetSupport(0), point->GetSupport(1)))
    return false;
  // Beside other contacts, the few triangles at this point are not all that decides about inside and outside.
  for (const QORPolyCopoint& side : point->side)
    for (const OrientedTriangle& around : ElementTriangleIterator(side.support))
      if (around.face->flags & (Inside | Outside)) return false;
  const unsigned marks[2] = {MarkFacesAround(point->side[first]), MarkFacesAround(point->side[1 - first])};
  return IsKept(marks);
}

}  // namespace PolyOverlay
