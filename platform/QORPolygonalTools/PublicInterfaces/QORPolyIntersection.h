#pragma once

#include "QORMathPoint2D.h"

/// How two bars of a planar graph meet.
struct QORPolyIntersection {
  enum Type {
    None = 0,    ///< they are apart, or share a vertex and nothing else
    Point = 1,   ///< they have one point in common, which may be an end of either
    Overlap = 2  ///< they cover each other along a stretch
  };

  Type type = None;
  /// The rest is filled for a `Point` only.
  QORMathPoint2D position;
  /// For each of the two bars, the weights of its start and of its end. They are exactly 0 and 1 at an end.
  double weights[2][2] = {};
};
