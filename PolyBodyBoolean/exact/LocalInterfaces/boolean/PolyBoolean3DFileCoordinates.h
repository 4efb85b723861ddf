#pragma once

#include <algorithm>
#include <array>
#include <cmath>

#include "PolyThreadMode.h"
#include "PolyWindingPair.h"
#include "QORMathPoint.h"
#include "QORMathTransformation.h"

class QORPolyMeshArrangement;

namespace Poly::Boolean3D {

/// Returns the size of the coordinate that is the farthest from 0.
inline double LargestOf(const QORMathVector& v) {
  return std::max({std::fabs(v.x), std::fabs(v.y), std::fabs(v.z)});
}

/// Where each operand stands that was read from a file; null: where the file has it.
using Positions = std::array<const QORMathTransformation*, 2>;

/// The operands to which something belongs, as bits.
enum Owners : int { Nobody = 0, First = 1, Second = 2, Both = 3 };

inline int OwnersOf(const WindingPair& multiplicity) {
  return (multiplicity.first != 0 ? First : Nobody) | (multiplicity.second != 0 ? Second : Nobody);
}

/// The coordinates of an operand as they were in its file. Their digits tell how coarse that was.
///
/// Single numbers do not, since 12.5 may stand for any number near it, or be meant. So a file counts as
/// coarse only if most of its points look rounded, and it is as fine as the finest of its numbers. A part
/// that was designed in round numbers is exact.
class FileCoordinates {
 public:
  /// Rounding moves two points by up to the root of 3 steps against each other.
  static constexpr double MostSteps = 2;

  explicit FileCoordinates(const QORMathTransformation* position);

  void Learn(const QORMathPoint& point);
  /// Returns how far the file may have moved a point, or 0 if it has kept it.
  double GetStep(const QORMathPoint& point) const;

 private:
  /// What the numbers of a point look like.
  struct Look {
    bool areFloats = true;
    bool areFullFloats = false;  ///< one of them needs nearly all bits of a float
    int digits = 0;              ///< decimal ones that all of them need
    double largest = 0;
  };
  Look LookAt(const QORMathPoint& point) const;

  bool _isPlaced, _isKnown = true;
  QORMathTransformation _toFile;
  double _stretch = 1;
  int _nbPoints = 0, _nbFullFloats = 0, _nbFullDecimals = 0;
  bool _hasDecimals = false;  ///< that are no floats
  int _digits = 0;
};

/// The coordinates of both operands, learnt from the corners of the triangles that were cut.
std::array<FileCoordinates, 2> LearnFileCoordinates(const QORPolyMeshArrangement& arrangement,
                                                    const Positions& positions, ThreadMode mode);

}  // namespace Poly::Boolean3D
