/*
 * Welds points through the general Weld, hashing each with PointComparator.
 */
#include "PolyWeldPoints.h"

#include "PolyPointMap.h"
#include "PolyWeld.h"

std::vector<int> Poly::WeldPoints(std::vector<QORMathPoint>& points, ThreadMode mode) {
  return Weld(
      points, [](const QORMathPoint& point) { return PointComparator::Hash(point); }, mode);
}
