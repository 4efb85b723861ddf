#include "PolyTriangleQuadric.h"

#include <array>
#include <cmath>
#include <numeric>

namespace {

/// A plane in N dimensions, by two directions at right angles and of length 1.
template <int N>
struct Frame {
  using Vector = std::array<double, N>;

  Frame(const Vector& p, const Vector& q, const Vector& r) : origin(p) {
    for (int i = 0; i < N; ++i) {
      e1[i] = q[i] - p[i];
      e2[i] = r[i] - p[i];
    }
    Normalize(e1);
    const double along = Dot(e2, e1);
    for (int i = 0; i < N; ++i) e2[i] -= along * e1[i];
    Normalize(e2);
    alpha = Dot(p, e1);
    beta = Dot(p, e2);
  }

  static double Dot(const Vector& u, const Vector& v) {
    return std::inner_product(u.begin(), u.end(), v.begin(), 0.0);
  }
  static void Normalize(Vector& v) {
    const double length = std::sqrt(Dot(v, v));
    for (double& coordinate : v) coordinate = length > 0 ? coordinate / length : 0.0;
  }

  /// The squared distance to the plane is x'Ax + 2b'x + c.
  double A(int i, int j) const { return (i == j) - e1[i] * e1[j] - e2[i] * e2[j]; }
  double B(int i) const { return alpha * e1[i] + beta * e2[i] - origin[i]; }
  double C() const { return Dot(origin, origin) - alpha * alpha - beta * beta; }

  /// Adds the lower triangle of A, then b, for three coordinates from `first` on.
  void AddBlock(int first, double* block) const {
    for (int i = first; i < first + 3; ++i)
      for (int j = first; j <= i; ++j) *block++ += A(i, j);
    for (int i = first; i < first + 3; ++i) *block++ += B(i);
  }

  Vector origin, e1, e2;
  double alpha, beta;  ///< the origin along e1 and e2
};

}  // namespace

bool Poly::OrderTriangleCorners(const QORMathPoint corners[3], const std::uint64_t keys[3], int order[3]) {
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

void Poly::AddTriangleQuadric(const QORMathPoint corners[3], double* position) {
  const auto corner = [&](int i) { return Frame<3>::Vector{corners[i].x, corners[i].y, corners[i].z}; };
  const Frame<3> frame(corner(0), corner(1), corner(2));
  frame.AddBlock(0, position);
  position[9] += frame.C();
}

void Poly::AddTriangleQuadric(const QORMathPoint corners[3], const QORMathVector values[3], double* data,
                              double* cross) {
  const auto corner = [&](int i) {
    return Frame<6>::Vector{corners[i].x, corners[i].y, corners[i].z, values[i].x, values[i].y, values[i].z};
  };
  const Frame<6> frame(corner(0), corner(1), corner(2));
  frame.AddBlock(3, data);
  for (int i = 3; i < 6; ++i)
    for (int j = 0; j < 3; ++j) *cross++ += frame.A(i, j);
}
