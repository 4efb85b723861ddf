#pragma once

#include "QORMathConstants.h"
#include "QORMathPoint.h"

namespace Poly::Builders {

/// Where a point falls onto the line through the ends of a bar.
struct PolyProjection {
  double t = 0;                       ///< 0 at the bar's start, 1 at its end
  double distance = QORMathInfinite;  ///< infinite when the bar has no length
};

}  // namespace Poly::Builders

inline Poly::Builders::PolyProjection ProjectVertexOnBar(const QORMathPoint& point, const QORMathPoint& start,
                                                         const QORMathPoint& end) {
  const QORMathVector along = end - start;
  if (along.SquareNorm() <= 0) return {};
  const double t = (point - start) * along / along.SquareNorm();
  return {t, point.DistanceTo(start + along * t)};
}
