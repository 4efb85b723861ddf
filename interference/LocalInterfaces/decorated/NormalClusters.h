#pragma once

#include <vector>

#include "QORMathPoint.h"

namespace Poly::Interferences {

/// Of length 1, or zero for a triangle without area.
inline QORMathVector GetUnitNormal(const QORMathPoint corners[3]) {
  return ((corners[1] - corners[0]) ^ (corners[2] - corners[0])).Normalized();
}

/// Adds a unit normal to distinct ones. One that is there already adds nothing, nor does the zero vector; two
/// opposite ones cancel, since the two sides of a wall give no way out.
void AddToCluster(const QORMathVector& normal, std::vector<QORMathVector>& cluster);

/// The direction in the middle of these unit normals, lengthened by the inverse of their mean cosine to it.
QORMathVector Bisect(const std::vector<QORMathVector>& normals);

}  // namespace Poly::Interferences
