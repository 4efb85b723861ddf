#pragma once

#include <algorithm>
#include <functional>
#include <vector>

#include "QORMath3x3SymMatrix.h"

class QORIPolyMesh;

namespace Poly::Offsets {

/// A point that moves along the mean of the normals around it goes farther than its faces do, by one over
/// their cosine. At a sharp tip it stops at five times their distance.
inline double ToDivisor(double cosine) {
  constexpr double SmallestCosine = 0.2;
  return std::max(SmallestCosine, cosine);
}

/// The normals around a point, each as long as its weight.
struct NormalSum {
  QORMathVector normals;
  double weights = 0;
  QORMath3x3SymMatrix products;  ///< of each normal with itself

  void Add(const QORMathVector& normal, double weight);
  void Add(const NormalSum& other);
  /// Multiplies all weights.
  void Scale(double factor);
  /// Returns how far the point has to move for a distance of 1. Along the mean normal, the way given, it
  /// keeps all planes at the distance only where they lean evenly, and not where an inner bend ends at an
  /// outer one. So it also goes aside, until the squares of what the planes miss are least.
  QORMathVector Improve(const QORMathVector& way) const;
};

/// Sums up the normals of the triangles around each vertex of a mesh, weighted by their angles there.
/// Triangles without a normal are left out, and so are those so thin that the rounding of their points turns
/// their normal. A vertex that has only such triangles gets the sum of its nearest neighbour.
///
/// `normals`, when given, writes the normals of a triangle at its three corners, in place of its own.
std::vector<NormalSum> SumNormals(
    const QORIPolyMesh& mesh,
    const std::function<void(int triangle, QORMathVector normals[3])>& normals = nullptr);

}  // namespace Poly::Offsets
