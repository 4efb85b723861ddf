#include "QORPolyMathGeoUtil.h"

#include <algorithm>

#include "QORMathBox.h"
#include "QORPolyMathGeoDistanceUtil.h"

namespace {

/// True when all of b lies on one side of a's plane, farther away than the threshold.
bool IsFarFromPlane(const QORMathPoint a[3], const QORMathPoint b[3], double squareThreshold) {
  const QORMathVector normal = (a[1] - a[0]) ^ (a[2] - a[0]);
  const double h0 = normal * (b[0] - a[0]), h1 = normal * (b[1] - a[0]), h2 = normal * (b[2] - a[0]);
  const double nearest = std::max(std::min({h0, h1, h2}), -std::max({h0, h1, h2}));
  return nearest > 0 && nearest * nearest > squareThreshold * normal.SquareNorm() * (1 + 1e-9);
}

}  // namespace

bool QORPolyMathGeoUtil::FastTriangleToTriangleContact(const QORMathPoint first[3],
                                                       const QORMathPoint second[3], double squareThreshold,
                                                       double& square, QORMathPoint& onFirst,
                                                       QORMathPoint& onSecond) {
  const QORMathBox firstBox(first[0], first[1], first[2]), secondBox(second[0], second[1], second[2]);
  if (firstBox.SquareDistanceTo(secondBox) > squareThreshold * (1 + 1e-9) ||
      IsFarFromPlane(first, second, squareThreshold) || IsFarFromPlane(second, first, squareThreshold))
    return false;

  QORPolyMathGeoDistanceUtil::Points at;
  const double found = QORPolyMathGeoDistanceUtil::SqDistanceMin_TriangleTriangle(first, second, &at);
  if (!(found <= squareThreshold)) return false;
  square = found, onFirst = at.first, onSecond = at.second;
  return true;
}
