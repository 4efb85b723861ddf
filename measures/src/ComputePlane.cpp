/*
 * Fits a plane to a placed mesh in two passes: the first sums up a normal, the second measures the
 * thickness along it.
 */
#include "ComputePlane.h"

#include <algorithm>

#include "ForEachTriangle.h"
#include "QORMathTransformation.h"
#include "TreeSlabs.h"

std::optional<QORMathPlane> ComputePlane(const QORIPolyMesh& mesh, const QORMathTransformation& placement,
                                         double flatness) {
  QORMathVector normal;
  QORMathPoint origin;
  const auto addNormal = [&](int, const QORMathPoint& a, const QORMathPoint& b, const QORMathPoint& c) {
    origin = a;
    // The cross product grows with the triangle's area, so slivers hardly tilt the sum.
    AddNormal(placement * (b - a) ^ placement * (c - a), normal);
  };
  if (FAILED(ForEachTriangle(mesh, addNormal)) || normal == QORMathVector()) return {};
  normal.Normalize();

  double low = 0, high = 0;
  ForEachTriangle(mesh, [&](int, const auto&... corners) {
    for (const double height : {normal * (placement * (corners - origin))...})
      low = std::min(low, height), high = std::max(high, height);
  });
  if (!(high - low < flatness)) return {};
  // Halfway through the thickness: heights from -1 to 3 over the origin shift the plane by 1.
  return QORMathPlane(placement * origin + normal * ((low + high) / 2), normal);
}
