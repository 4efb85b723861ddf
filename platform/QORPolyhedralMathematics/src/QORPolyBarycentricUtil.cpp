#include "QORPolyBarycentricUtil.h"

#include "QORPolyTriangleUtil.h"

QORMathPoint QORPolyBarycentricUtil::GetCoords(const QORMathPoint& a, const QORMathPoint& b,
                                               const QORMathPoint& c, const QORMathPoint& point) {
  // A height below this share of the base is rounding noise, and has no direction.
  constexpr double SmallestShare = 1e-14;

  // In the frame of the longest side and its height the weights reproduce the point, however thin the
  // triangle is.
  const QORMathPoint corners[3] = {a, b, c};
  int from;
  QORPolyTriangleUtil::GetTriangleSqThickness(a, b, c, from);
  const int to = (from + 1) % 3, apex = (from + 2) % 3;
  const QORMathVector base = corners[to] - corners[from];
  const double baseSquare = base.SquareNorm();
  if (baseSquare == 0.0) return {1.0, 0.0, 0.0};

  const QORMathVector toApex = corners[apex] - corners[from], toPoint = point - corners[from];
  const double apexAlong = toApex * base / baseSquare, pointAlong = toPoint * base / baseSquare;
  const QORMathVector height = toApex - base * apexAlong;
  QORMathPoint weights;
  if (height.SquareNorm() > SmallestShare * SmallestShare * baseSquare)
    weights[apex] = (toPoint - base * pointAlong) * height / height.SquareNorm();
  weights[to] = pointAlong - weights[apex] * apexAlong;
  weights[from] = 1.0 - weights[to] - weights[apex];
  return weights;
}
