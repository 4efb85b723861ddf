#pragma once

#include <cmath>

#include "QORMathBox.h"
#include "QORMathConstants.h"
#include "QORMathTransformation.h"
#include "QORPolyBoundingVolume.h"

namespace Poly::Volumes {

/// A volume of any kind where a transformation puts it, as one shape: a box that lies freely in space,
/// thickened by a radius. It contains the volume, with room for rounding.
class QORPlacedVolume {
 public:
  /// An endless cylinder gets a half height of QORMathInfinite.
  explicit QORPlacedVolume(const QORPolyBoundingVolume& volume,
                           const QORMathTransformation* placement = nullptr);

  /// How far the box reaches from its centre along a vector, times the vector's length.
  double Reach(const QORMathVector& v) const {
    return std::abs(directions[0] * v) * half.x + std::abs(directions[1] * v) * half.y +
           std::abs(directions[2] * v) * half.z;
  }
  QORMathBox GetEnclosingBox() const;
  bool IsEndless() const { return half.x >= QORMathInfinite; }

  QORMathPoint center;
  QORMathVector directions[3];  ///< orthonormal
  QORMathVector half;           ///< along these
  double radius = 0.0;
  bool empty = false;

 private:
  void Place(const QORMathTransformation& placement);
  double SizeOfCoordinates() const { return center.ToVector().Norm() + (IsEndless() ? 0.0 : half.Norm()); }
};

}  // namespace Poly::Volumes
