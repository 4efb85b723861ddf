/*
 * Judges from the coordinates alone how large a point set is, how coarsely its numbers were
 * rounded, and whether so few different numbers occur that it counts as designed.
 */
#include "PolyAccuracy.h"

#include <algorithm>
#include <cmath>
#include <set>

#include "QORMathBox.h"

using namespace Poly::Builders;

namespace {

constexpr std::size_t MostDesigned = 32;

template <class Test>
bool AllCoordinates(std::span<const QORMathPoint> points, Test test) {
  return std::ranges::all_of(points,
                             [&](const QORMathPoint& p) { return test(p.x) && test(p.y) && test(p.z); });
}

/// The value of the last decimal that the coordinates have, or 0.
double FindLastDecimal(std::span<const QORMathPoint> points, double size) {
  // Tries 1, 0.1, 0.01 and so on: with 1.25 and 3.5 the first two fail, as 12.5 is no whole
  // number, and 0.01 is returned.
  for (double unit = 1; unit > 1e-7 * size && size > 0; unit /= 10)
    if (AllCoordinates(points, [&](double x) { return std::abs(x / unit - std::round(x / unit)) < 0.01; }))
      return unit;
  return 0;
}

}  // namespace

PolyAccuracy::PolyAccuracy(std::span<const QORMathPoint> points) {
  QORMathBox box;
  double largest = 0;
  for (const QORMathPoint& p : points) {
    box.AddInside(p);
    largest = std::max({largest, std::abs(p.x), std::abs(p.y), std::abs(p.z)});
  }
  _size = box.GetDiagonal().Norm();
  const bool isSingle = AllCoordinates(points, [](double x) { return x == static_cast<float>(x); });
  // The coarser of two estimates counts, each capped by a share of the size.
  _rounding = std::max(isSingle ? std::min(std::ldexp(largest, -20), 4e-3 * _size) : 0,
                       std::min(16 * FindLastDecimal(points, _size), 5e-4 * _size));
  std::set<double> numbers;
  // The search ends at the 33rd different number, so the set stays small.
  _isDesigned = AllCoordinates(points, [&](double x) {
    numbers.insert(x);
    return numbers.size() <= MostDesigned;
  });
}
