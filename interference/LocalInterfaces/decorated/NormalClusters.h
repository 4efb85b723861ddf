#pragma once

#include <vector>

#include "QORMathPoint.h"

namespace Poly::Interferences {

/// Of length 1, or zero for a triangle without area.
inline QORMathVector GetUnitNormal(const QORMathPoint corners[3]) {
  return ((corners[1] - corners[0]) ^ (corners[2] - corners[0])).Normalized();
}

/// Adds a unit normal to distinct ones. One that is there already adds nothing, nor does the zero vector.
void AddToCluster(const QORMathVector& normal, std::vector<QORMathVector>& cluster);

/// The direction in the middle of these unit normals, lengthened by the inverse of their mean cosine to it.
/// Zero where no direction leaves all of the faces behind, as at the corner of a winding step.
QORMathVector Bisect(const std::vector<QORMathVector>& normals);

}  // namespace Poly::Interferences
