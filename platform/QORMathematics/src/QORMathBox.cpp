/*
 * Scales axis-parallel boxes, reads their limits and tests them against lines and other boxes. The
 * line test works with centre and half extents, the box distance with the limits themselves.
 */
#include "QORMathBox.h"

#include "QORMathLine.h"

void QORMathBox::LocalScale(double factor) {
  if (IsEmpty()) return;
  const QORMathPoint center = GetBoxCenter();
  const QORMathVector half = GetDiagonal() * (0.5 * factor);
  *this = QORMathBox(center - half, center + half);
}

HRESULT QORMathBox::GetLimits(double& xmin, double& xmax, double& ymin, double& ymax, double& zmin,
                              double& zmax) const {
  // The six outputs stay untouched on failure.
  if (IsEmpty()) return E_FAIL;
  xmin = _low.x, ymin = _low.y, zmin = _low.z;
  xmax = _high.x, ymax = _high.y, zmax = _high.z;
  return S_OK;
}

bool QORMathBox::IsIntersecting(const QORMathLine& line) const {
  if (IsEmpty()) return false;
  // A line misses a box exactly when a plane along the line and one of the axes parts them.
  const QORMathVector half = GetDiagonal() * 0.5, direction = line.GetDirection();
  const QORMathVector offset = GetBoxCenter() - line.GetOrigin();
  for (int axis = 0; axis < 3; ++axis) {
    const int j = (axis + 1) % 3, k = (axis + 2) % 3;
    const double a = std::abs(direction[j]), b = std::abs(direction[k]);
    // Neither side of the test is divided by the length of the plane's normal, so a line parallel
    // to the axis gives 0 > 0 and no division by zero. With half extents 1, a line along z and an
    // offset of 3 in x, axis 1 compares 3 with 1: a miss.
    const double gap = std::abs(offset[j] * direction[k] - offset[k] * direction[j]);
    // Rounding grows with the coordinates; this margin lets a line that just grazes the box count
    // as a hit.
    const double noise = 1e-14 * (std::abs(offset[j]) + std::abs(offset[k]) + std::abs(line.GetOrigin()[j]) +
                                  std::abs(line.GetOrigin()[k]) + half[j] + half[k]);
    if (gap > half[j] * b + half[k] * a + noise) return false;
  }
  return true;
}

double QORMathBox::SquareDistanceTo(const QORMathBox& box) const {
  QORMathVector gap;
  // At most one difference is positive per axis: for 0 to 1 against 3 to 5 they are 2 and -5, so
  // the gap is 2. Overlap gives 0.
  for (int axis = 0; axis < 3; ++axis)
    gap[axis] = std::max({0.0, box._low[axis] - _high[axis], _low[axis] - box._high[axis]});
  return gap.SquareNorm();
}
