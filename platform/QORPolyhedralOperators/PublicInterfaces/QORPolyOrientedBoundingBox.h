#pragma once

#include <vector>

#include "QORMathOBB.h"

/// Finds a box of small surface that lies freely in space. It always holds all points; it is the smallest one
/// for blocks and near that for other shapes.
struct QOR_EXPORT QORPolyOrientedBoundingBox {
  /// The points are finite. Empty without any.
  static QORMathOBB Run(const std::vector<QORMathPoint>& points);
};
