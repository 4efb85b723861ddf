#pragma once

#include <algorithm>

#include "QORMathVector.h"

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

  void Add(const QORMathVector& normal, double weight) { normals += weight * normal, weights += weight; }
};

}  // namespace Poly::Offsets
