#pragma once

#include <array>

#include "PolyWindingPair.h"
#include "QORMathPoint.h"
#include "QORMathTransformation.h"

namespace Poly::Boolean3D {

/// Where each operand stands that was read from a file; null: where the file has it.
using Positions = std::array<const QORMathTransformation*, 2>;

/// The operands to which something belongs, as bits.
enum Owners : int { Nobody = 0, First = 1, Second = 2, Both = 3 };

inline int OwnersOf(const WindingPair& multiplicity) {
  return (multiplicity.first != 0 ? First : Nobody) | (multiplicity.second != 0 ? Second : Nobody);
}

/// The coordinates of an operand as they were in its file. Their digits tell how coarse that was.
class FileCoordinates {
 public:
  /// Rounding moves two points by up to the root of 3 steps against each other.
  static constexpr double MostSteps = 2;

  explicit FileCoordinates(const QORMathTransformation* position);

  /// Returns how far the file may have moved a point, or 0 if it has kept it.
  double GetStep(const QORMathPoint& point) const;

 private:
  bool _isPlaced, _isKnown = true;
  QORMathTransformation _toFile;
  double _stretch = 1;
};

}  // namespace Poly::Boolean3D
