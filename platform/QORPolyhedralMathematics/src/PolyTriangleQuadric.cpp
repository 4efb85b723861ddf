#include "PolyTriangleQuadric.h"

#include <array>
#include <cmath>
#include <numeric>

namespace {

/// A plane in n dimensions, by two directions at right angles and of length 1.
struct Frame {
  using Vector = Poly::QuadricCorner;

  Frame(const Vector corners[3], int dimension) : n(dimension), origin(corners[0]) {
    const Vector &p = corners[0], &q = corners[1], &r = corners[2];
    for (int i = 0; i < n; ++i) {
      e1[i] = q[i] - p[i];
      e2[i] = r[i] - p[i];
    }
    Normalize(e1);
    // On a nearly flat triangle, what the first pass leaves is mostly rounding, and not yet at a right angle.
    // The quadric would then be below 0 beside the plane, and let nodes go there for nothing.
    for (int pass = 0; pass < 2; ++pass) {
      const double along = Dot(e2, e1);
      for (int i = 0; i < n; ++i) e2[i] -= along * e1[i];
      Normalize(e2);
    }
    alpha = Dot(p, e1);
    beta = Dot(p, e2);
  }

  double Dot(const Vector& u, const Vector& v) const {
    return std::inner_product(u.begin(), u.begin() + n, v.begin(), 0.0);
  }
  void Normalize(Vector& v) const {
    const double length = std::sqrt(Dot(v, v));
    for (int i = 0; i < n; ++i) v[i] = length > 0 ? v[i] / length : 0.0;
  }

  /// The squared distance to the plane is x'Ax + 2b'x + c.
  double A(int i, int j) const { return (i == j) - e1[i] * e1[j] - e2[i] * e2[j]; }
  double B(int i) const { return alpha * e1[i] + beta * e2[i] - origin[i]; }
  double C() const { return Dot(origin, origin) - alpha * alpha - beta * beta; }

  /// Adds the lower triangle of A, then b, for the coordinates from `first` on.
  void AddBlock(int first, double* block) const {
    for (int i = first; i < n; ++i)
      for (int j = first; j <= i; ++j) *block++ += A(i, j);
    for (int i = first; i < n; ++i) *block++ += B(i);
  }

  int n;
  Vector origin, e1 = {}, e2 = {};
  double alpha, beta;  ///< the origin along e1 and e2
};

}  // namespace

bool Poly::OrderTriangleVertices(const QORMathPoint corners[3], const std::uint64_t keys[3], int order[3]) {
  const auto beats = [&](int side, int other) {
    const double own = corners[side].SquareDistanceTo(corners[(side + 1) % 3]);
    const double others = corners[other].SquareDistanceTo(corners[(other + 1) % 3]);
    return own > others || (own == others && keys[side] > keys[other]);
  };
  const int leader = beats(0, 1) ? 0 : 1, longest = beats(leader, 2) ? leader : 2;
  const int first = (longest + 2) % 3, next = longest, previous = (longest + 1) % 3;
  const bool nextIsFarther = beats(first, previous);  // side i leaves corner i
  order[0] = first;
  order[1] = nextIsFarther ? next : previous;
  order[2] = nextIsFarther ? previous : next;
  return ((corners[next] - corners[first]) ^ (corners[previous] - corners[first])).SquareNorm() > 0;
}

void Poly::ComputeTriangleQuadric(const QuadricCorner corners[3], int n, double* position) {
  const Frame frame(corners, n);
  frame.AddBlock(0, position);
  position[n * (n + 3) / 2] += frame.C();
}

void Poly::ComputeTriangleQuadric(const QuadricCorner corners[3], int n, int m, double* data, double* cross) {
  const Frame frame(corners, n + m);
  frame.AddBlock(n, data);
  for (int i = n; i < n + m; ++i)
    for (int j = 0; j < n; ++j) *cross++ += frame.A(i, j);
}

void Poly::ComputeTriangleQuadric(const QORMathPoint corners[3], double* position) {
  const auto at = [&](int i) { return QuadricCorner{corners[i].x, corners[i].y, corners[i].z}; };
  const QuadricCorner all[3] = {at(0), at(1), at(2)};
  ComputeTriangleQuadric(all, 3, position);
}

void Poly::ComputeTriangleQuadric(const QORMathPoint corners[3], const QORMathVector values[3], double* data,
                                  double* cross) {
  const auto at = [&](int i) {
    return QuadricCorner{corners[i].x, corners[i].y, corners[i].z, values[i].x, values[i].y, values[i].z};
  };
  const QuadricCorner all[3] = {at(0), at(1), at(2)};
  ComputeTriangleQuadric(all, 3, 3, data, cross);
}
