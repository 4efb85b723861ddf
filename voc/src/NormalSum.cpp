// An offset moves each vertex so that the planes around it all move by the same distance. For a distance of 1
// that is the vector x with n * x = 1 for all their normals n. Where many planes meet there may be none;
// `Improve` finds the one that comes nearest, in the sense of least squares, from the matrix of the products
// of all n, the quadric of Garland and Heckbert. Beside it stands the sum of the normals, with the angles of
// their triangles as weights, which makes it independent of how a flat place is cut into triangles (the
// angle-weighted pseudonormal).
//
// The normal of a thin triangle is mostly rounding, so thin triangles are set aside at first. A vertex that
// has no other triangles takes the sum of its nearest neighbour; these sums spread from the sound triangles
// until nothing changes. The cost is linear but for chains of thin triangles, which are followed step by
// step.

#include "NormalSum.h"

#include <array>
#include <cmath>
#include <limits>

#include "PolyExceptionHR.h"
#include "QORAssert.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyComputeTriangleNormal.h"

namespace Poly::Offsets {

namespace {

using Points = std::array<QORMathPoint, 3>;

/// Returns true if rounding of its points may turn the normal of a triangle, so that an offset would miss its
/// plane: that of doubles, or that of the floats in many files.
bool IsThin(const Points& p) {
  constexpr double MostTurn = 0.01;  // moves a point aside by no more than a hundredth of the distance
  double longest = 0, reach = 0;
  for (int k = 0; k < 3; ++k) {
    longest = std::max(longest, (p[(k + 1) % 3] - p[k]).Norm());
    for (int axis = 0; axis < 3; ++axis) reach = std::max(reach, std::fabs(p[k][axis]));
  }
  // A part may have been moved since its file was read, so that its own size counts, not its place.
  const double rounding = std::max(std::numeric_limits<float>::epsilon() * longest,
                                   std::numeric_limits<double>::epsilon() * reach);
  return ((p[1] - p[0]) ^ (p[2] - p[0])).Norm() * MostTurn <= rounding * longest;
}

/// One corner of a thin triangle.
struct ThinCorner {
  std::array<int, 3> corners;  ///< the vertex first
  Points points;
  QORMathVector normal;
  double angle;
};

/// Gives the vertex the sum of the nearer of the two other corners that has one, scaled to the weight of this
/// triangle. Returns false if neither has.
bool TakeOver(const ThinCorner& triangle, std::vector<NormalSum>& sums) {
  const auto& [vertex, b, c] = triangle.corners;
  const auto& p = triangle.points;
  const bool isNearC = (p[2] - p[0]).SquareNorm() < (p[1] - p[0]).SquareNorm();
  for (const int corner : {isNearC ? c : b, isNearC ? b : c}) {
    const NormalSum& sum = sums[corner];
    if (sum.weights == 0) continue;
    sums[vertex] = sum;
    sums[vertex].Scale(triangle.angle > 0 ? triangle.angle / sum.weights : 1);
    return true;
  }
  return false;
}

}  // namespace

void NormalSum::Add(const QORMathVector& normal, double weight) {
  normals += weight * normal, weights += weight;
  for (int row = 1; row <= 3; ++row)
    for (int column = row; column <= 3; ++column)
      products.SetCoef(row, column,
                       products.GetCoef(row, column) + weight * normal[row - 1] * normal[column - 1]);
}

void NormalSum::Add(const NormalSum& other) {
  normals += other.normals, weights += other.weights;
  for (int row = 1; row <= 3; ++row)
    for (int column = row; column <= 3; ++column)
      products.SetCoef(row, column, products.GetCoef(row, column) + other.products.GetCoef(row, column));
}

void NormalSum::Scale(double factor) {
  normals *= factor, weights *= factor;
  for (int row = 1; row <= 3; ++row)
    for (int column = row; column <= 3; ++column)
      products.SetCoef(row, column, factor * products.GetCoef(row, column));
}

QORMathVector NormalSum::Improve(const QORMathVector& way) const {
  // The mean square of the sines between the planes and the way. Where it is less, no more than a hundredth
  // of the distance is missing, and going aside for it could lead far away.
  constexpr double LeastLean = 0.01;
  constexpr double Rounding = 1e-12;
  QORMathVector along;  // the product of the matrix and the way
  for (int row = 1; row <= 3; ++row)
    for (int column = 1; column <= 3; ++column)
      along[row - 1] += products.GetCoef(row, column) * way[column - 1];
  const QORMathVector missing = normals - along;
  const double size = way.SquareNorm();
  if (missing.Norm() <= Rounding * weights || weights * size - along * way <= LeastLean * weights * size)
    return way;

  double values[3];
  bool isValid[3];
  QORMathVector vectors[3], improved = way;
  if (products.EigenVectors(values, isValid, vectors) != 3) return way;
  for (int i = 0; i < 3; ++i)
    if (values[i] > LeastLean * weights) improved += (vectors[i] * missing / values[i]) * vectors[i];
  return improved.Norm() * ToDivisor(0) <= 1 ? improved : way;
}

std::vector<NormalSum> SumNormals(const QORIPolyMesh& mesh,
                                  const std::function<void(int, QORMathVector[3])>& normals) {
  std::vector<NormalSum> sums(mesh.GetMaxVertexIndex() + 1);
  std::vector<ThinCorner> thin;
  for (const int triangle : QORIPolyMeshTriangleIterator(mesh)) {
    int corners[3];
    Points p;
    ThrowIfFailed(mesh.GetTriangle(triangle, corners));
    ThrowIfFailed(mesh.GetTrianglePoints(triangle, p[0], p[1], p[2]));
    QORMathVector own[3];
    if (normals)
      normals(triangle, own);
    else
      std::fill_n(own, 3, QORPolyComputeTriangleNormal(p[0], p[1], p[2]));
    const bool isThin = !normals && IsThin(p);
    for (int k = 0; k < 3; ++k) {
      const int next = (k + 1) % 3, last = (k + 2) % 3;
      const double angle = (p[next] - p[k]).GetAngleTo(p[last] - p[k]);
      if (isThin)
        thin.push_back({{corners[k], corners[next], corners[last]}, {p[k], p[next], p[last]}, own[k], angle});
      else if (own[k] != QORMathVector())
        sums[corners[k]].Add(own[k], angle);
    }
  }

  std::erase_if(thin, [&](const ThinCorner& corner) { return sums[corner.corners[0]].weights > 0; });
  for (std::size_t before = 0; before != thin.size();) {
    before = thin.size();
    std::erase_if(thin, [&](const ThinCorner& corner) {
      return sums[corner.corners[0]].weights > 0 || TakeOver(corner, sums);
    });
  }
  // A face that consists of thin triangles only has to go by their normals. Their weights are so small that
  // any sound face around the same point outweighs them when the caller adds up the faces.
  constexpr double UnreliableWeight = 1e-9;
  for (const ThinCorner& corner : thin)
    sums[corner.corners[0]].Add(corner.normal, UnreliableWeight * corner.angle);
  QOR_ASSERT(std::ranges::all_of(sums, [](const NormalSum& sum) { return sum.weights >= 0; }));
  return sums;
}

}  // namespace Poly::Offsets
