/*
 * Computes closest points that are feet of perpendiculars or crossings, with signs decided
 * exactly. Each case supplies its weights as a generic formula, which ComputeShares runs first on
 * intervals and then on exact numbers. A case returns false when the point falls outside an
 * element or the input is degenerate, and its outputs are then untouched. A point on the border,
 * with a weight of 0, is accepted.
 */
#include "QORPolySqDistanceMinIn.h"

#include <array>

#include "QORExpSignOf.h"

// Each case gives the weights of its closest points as polynomials, up to a common factor for each element.

namespace Poly::SqDistanceMin::In {

namespace {

using Exact = QORExpFloatRingExtension;

// Generic so that the same formula serves the interval test and the exact computation.
template <class Number>
struct Vector {
  Number x, y, z;

  static Vector Between(const QORMathPoint& from, const QORMathPoint& to) {
    // The coordinates are converted before they are subtracted; a difference of doubles would
    // already be rounded.
    return {Number(to.x) - Number(from.x), Number(to.y) - Number(from.y), Number(to.z) - Number(from.z)};
  }
  Number operator*(const Vector& v) const { return x * v.x + y * v.y + z * v.z; }
  Vector operator^(const Vector& v) const {
    return {y * v.z - z * v.y, z * v.x - x * v.z, x * v.y - y * v.x};
  }
};

/// `terms<Number>()` gives an array. Returns true, and their shares of their sum, if they have one sign or
/// are 0, but not all of them.
template <class Terms, std::size_t Count>
bool ComputeShares(const Terms& terms, std::array<double, Count>& shares) {
  // Other results than 1 and -1 count for neither side, so a 0 does not cause a rejection.
  const auto haveBothSigns = [](const auto& numbers, const auto& signOf) {
    bool isPositive = false, isNegative = false;
    for (const auto& number : numbers) {
      isPositive |= signOf(number) == 1;
      isNegative |= signOf(number) == -1;
    }
    return isPositive && isNegative;
  };
  // A cheap way out: intervals that show both signs spare the exact evaluation.
  if (haveBothSigns(terms.template operator()<QORExpInterval>(), QORExpIntervalSign)) return false;
  const std::array<Exact, Count> exact = terms.template operator()<Exact>();
  Exact sum(0.0);
  for (const Exact& term : exact) sum = sum + term;
  // Terms of one sign add up to 0 only if all are 0, which is the degenerate case.
  if (sum.sign == 0 || haveBothSigns(exact, [](const Exact& term) { return term.sign; })) return false;
  // Rounding to double happens only here. Terms -2 and -6 have the sum -8 and give 0.25 and 0.75,
  // so a common negative factor does no harm.
  for (std::size_t k = 0; k < Count; ++k) shares[k] = Exact::Quotient(exact[k], sum);
  return true;
}

/// The weights of a triangle's corners where the line through p along a direction meets its plane.
template <class Number>
std::array<Number, 3> WeightsAlong(const Vector<Number>& direction, const QORMathPoint& p,
                                   const QORMathPoint& a, const QORMathPoint& b, const QORMathPoint& c) {
  const auto toA = Vector<Number>::Between(p, a), toB = Vector<Number>::Between(p, b),
             toC = Vector<Number>::Between(p, c);
  // Each corner gets the volume that the direction spans with the opposite edge as seen from p.
  // For a = (0, 0, 0), b = (4, 0, 0), c = (0, 4, 0), p = (1, 1, 5) and direction (0, 0, 1), these
  // are 8, 4 and 4, thus shares of 0.5, 0.25 and 0.25.
  return {(toB ^ toC) * direction, (toC ^ toA) * direction, (toA ^ toB) * direction};
}

/// The weights of p and q where their line meets the plane through `origin` with that normal.
template <class Number>
std::array<Number, 2> WeightsAcross(const Vector<Number>& normal, const QORMathPoint& origin,
                                    const QORMathPoint& p, const QORMathPoint& q) {
  // The weight of each end is the height of the other, with the sign of one reversed, so ends on
  // opposite sides get equal signs. Heights -1 of p and 3 of q give 3 and 1: the plane is met a
  // quarter of the way from p.
  return {Vector<Number>::Between(origin, q) * normal, Vector<Number>::Between(p, origin) * normal};
}

/// The cross product of the directions of two segments.
template <class Number>
Vector<Number> Across(const QORMathPoint& a0, const QORMathPoint& b0, const QORMathPoint& a1,
                      const QORMathPoint& b1) {
  return Vector<Number>::Between(a0, b0) ^ Vector<Number>::Between(a1, b1);
}

// The normal must not be 0. Callers make sure by computing their shares first, which fails for a
// zero normal.
double SquareHeight(const Vector<Exact>& normal, const QORMathPoint& origin, const QORMathPoint& p) {
  const Exact height = Vector<Exact>::Between(origin, p) * normal;
  return Exact::Quotient(height * height, normal * normal);
}

}  // namespace

bool PointSegment(const QORPolyExactArithmetic&, const QORMathPoint& p, const QORMathPoint& a,
                  const QORMathPoint& b, double& square, double& t) {
  std::array<double, 2> weights{};
  if (!ComputeShares([&]<class Number>() { return WeightsAcross(Vector<Number>::Between(a, b), p, a, b); },
                     weights))
    return false;
  const auto along = Vector<Exact>::Between(a, b), across = Across<Exact>(a, b, a, p);
  // The square of the parallelogram's area over that of its base. For a = (0, 0, 0), b = (4, 0, 0)
  // and p = (1, 2, 0) this is 64 / 16 = 4, and t is 4 / 16 = 0.25.
  square = Exact::Quotient(across * across, along * along);
  t = weights[1];
  return true;
}

bool PointTriangle(const QORPolyExactArithmetic&, const QORMathPoint& p, const QORMathPoint& a,
                   const QORMathPoint& b, const QORMathPoint& c, double& square, double& wa, double& wb,
                   double& wc, double maxSquare) {
  std::array<double, 3> weights{};
  // The direction is the triangle's own normal, so the weights are those of the foot of the
  // perpendicular from p.
  if (!ComputeShares([&]<class Number>() { return WeightsAlong(Across<Number>(a, b, a, c), p, a, b, c); },
                     weights))
    return false;
  const double found = SquareHeight(Across<Exact>(a, b, a, c), a, p);
  if (found > maxSquare) return false;
  square = found;
  wa = weights[0];
  wb = weights[1];
  wc = weights[2];
  return true;
}

bool SegmentSegment(const QORPolyExactArithmetic&, const QORMathPoint& a0, const QORMathPoint& b0,
                    const QORMathPoint& a1, const QORMathPoint& b1, double& square, double& t0, double& t1) {
  // Each segment is cut by the plane that holds the other one and the common perpendicular.
  const auto cut = [&](const QORMathPoint& p, const QORMathPoint& q, const QORMathPoint& r,
                       const QORMathPoint& s, std::array<double, 2>& weights) {
    return ComputeShares(
        [&]<class Number>() {
          // The inner product is the common perpendicular; crossed with r to s it gives the normal
          // of the cutting plane. Parallel segments make it 0, so they are refused.
          return WeightsAcross(Vector<Number>::Between(r, s) ^ Across<Number>(p, q, r, s), r, p, q);
        },
        weights);
  };
  std::array<double, 2> onFirst{}, onSecond{};
  if (!cut(a0, b0, a1, b1, onFirst) || !cut(a1, b1, a0, b0, onSecond)) return false;
  // The common perpendicular is normal to both segments, so any point of the second has the same
  // height over the first.
  square = SquareHeight(Across<Exact>(a0, b0, a1, b1), a0, a1);
  t0 = onFirst[1];
  t1 = onSecond[1];
  return true;
}

bool SegmentTriangle(const QORPolyExactArithmetic&, const QORMathPoint& p, const QORMathPoint& q,
                     const QORMathPoint& a, const QORMathPoint& b, const QORMathPoint& c, double& t,
                     double& wa, double& wb, double& wc) {
  std::array<double, 2> onSegment{};
  std::array<double, 3> weights{};
  // Both tests are needed: the first finds whether the segment reaches the plane, the second
  // whether its line passes through the triangle. A segment within the plane has only zero weights
  // and fails. No square is given, as the elements share the point.
  if (!ComputeShares([&]<class Number>() { return WeightsAcross(Across<Number>(a, b, a, c), a, p, q); },
                     onSegment) ||
      !ComputeShares([&]<class Number>() { return WeightsAlong(Vector<Number>::Between(p, q), p, a, b, c); },
                     weights))
    return false;
  t = onSegment[1];
  wa = weights[0];
  wb = weights[1];
  wc = weights[2];
  return true;
}

}  // namespace Poly::SqDistanceMin::In
