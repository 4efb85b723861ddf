/*
 * Decides whether two triangles come within a threshold of each other, and where. Cheap rejections
 * by boxes and then by the normals of both triangles come first, so that the full distance is
 * computed just for the pairs that remain. The outputs are written only on success.
 */
#include "QORPolyMathGeoUtil.h"

#include <algorithm>

#include "QORMathBox.h"
#include "QORPolyMathGeoDistanceUtil.h"

namespace {

/// True when the two lie farther apart than the threshold along the normal of a. That of a thin triangle may
/// point anywhere, so the corners of a are measured along it as well.
bool AreApartAlongNormal(const QORMathPoint a[3], const QORMathPoint b[3], double squareThreshold,
                         double noise) {
  const QORMathVector normal = (a[1] - a[0]) ^ (a[2] - a[0]);
  const auto height = [&](const QORMathPoint& p) { return normal * (p - a[0]); };
  // The 0 is the height of a[0]. Heights are scaled by the length of the normal, which the last
  // comparison makes up for: with length 2, a gap of 6 and a square threshold of 4, 36 > 4 * 4
  // means apart. A zero normal leaves no gap and rejects nothing.
  const auto [lowA, highA] = std::minmax({0.0, height(a[1]), height(a[2])});
  const auto [lowB, highB] = std::minmax({height(b[0]), height(b[1]), height(b[2])});
  const double gap = std::max(lowB - highA, lowA - highB) -
                     noise * (std::abs(normal.x) + std::abs(normal.y) + std::abs(normal.z));
  return gap > 0 && gap * gap > squareThreshold * normal.SquareNorm();
}

double LargestCoordinate(const QORMathBox& box) {
  // The largest absolute value is at a low or a high side: a range from -7 to 2 gives 7.
  const QORMathPoint &low = box.GetLow(), &high = box.GetHigh();
  return std::max({-low.x, -low.y, -low.z, high.x, high.y, high.z});
}

}  // namespace

bool QORPolyMathGeoUtil::FastTriangleToTriangleContact(const QORMathPoint first[3],
                                                       const QORMathPoint second[3], double squareThreshold,
                                                       double& square, QORMathPoint& onFirst,
                                                       QORMathPoint& onSecond) {
  const QORMathBox firstBox(first[0], first[1], first[2]), secondBox(second[0], second[1], second[2]);
  // The slack keeps rounding from rejecting a pair that is just at the threshold.
  if (firstBox.SquareDistanceTo(secondBox) > squareThreshold * (1 + 1e-9)) return false;
  const double noise = 1e-14 * std::max(LargestCoordinate(firstBox), LargestCoordinate(secondBox));
  if (AreApartAlongNormal(first, second, squareThreshold, noise) ||
      AreApartAlongNormal(second, first, squareThreshold, noise))
    return false;
  QORPolyMathGeoDistanceUtil::Points at;
  const double found = QORPolyMathGeoDistanceUtil::SqDistanceMin_TriangleTriangle(first, second, &at);
  // Written so that a distance that is not a number is refused too.
  if (!(found <= squareThreshold)) return false;
  square = found, onFirst = at.first, onSecond = at.second;
  return true;
}
