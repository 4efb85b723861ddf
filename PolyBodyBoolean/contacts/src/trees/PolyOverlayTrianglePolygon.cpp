/*
 * Finds the box of the part of a triangle that lies inside another box, by cutting the triangle
 * with the planes of that box one after the other. This can be much tighter than the intersection
 * of the two boxes.
 */
#include "PolyOverlayTrianglePolygon.h"

#include <utility>

namespace PolyOverlay {

QORMathBox TrianglePolygon::GetBox() const {
  QORMathBox box;
  for (int k = 0; k < _count; ++k) box.AddInside(GetVertex(k));
  return box;
}

// Source and target must be different objects, since the target is emptied first.
void TrianglePolygon::ClipPolygon(const TrianglePolygon& source, int axis, double value, bool keepAbove,
                                  TrianglePolygon& target) {
  const double keptSide = keepAbove ? 1 : -1;
  target._count = 0;
  for (int k = 0, previous = source._count - 1; k < source._count; previous = k++) {
    const double from = source._vertices[previous][axis], to = source._vertices[k][axis];
    // Both comparisons are strict, so a corner on the plane is added once, below, and the divisor
    // is never 0.
    if ((from < value && to > value) || (from > value && to < value)) {
      const QORMathPoint start = source.GetVertex(previous);
      QORMathPoint crossing = start + (source.GetVertex(k) - start) * ((value - from) / (to - from));
      // Removes the rounding error of the interpolation, so that the point lies exactly on the
      // plane.
      crossing[axis] = value;
      target.PushVertex(crossing);
    }
    if (keptSide * (to - value) >= 0) target.PushVertex(source.GetVertex(k));
  }
}

QORMathBox TrianglePolygon::GetBoxOfPart(const QORMathPoint corners[3], const QORMathBox& box) {
  const QORMathBox whole(corners[0], corners[1], corners[2]);
  TrianglePolygon first(corners), second;
  TrianglePolygon *current = &first, *next = &second;
  const auto clip = [&](int axis, double value, bool keepAbove) {
    ClipPolygon(*current, axis, value, keepAbove, *next);
    std::swap(current, next);
  };
  // For corners (0,0), (4,0), (0,4) and a box with x from 3 to 4 and y from 0 to 4, only x = 3
  // cuts. The long side is met at (3 - 4) / (0 - 4) = 0.25, so y reaches just 1.
  for (int axis = 0; axis < 3; ++axis) {
    if (whole.GetLow()[axis] < box.GetLow()[axis]) clip(axis, box.GetLow()[axis], true);
    if (whole.GetHigh()[axis] > box.GetHigh()[axis]) clip(axis, box.GetHigh()[axis], false);
  }
  return current->GetBox();
}

}  // namespace PolyOverlay
