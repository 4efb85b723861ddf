#pragma once

#include "QORMathPoint2D.h"
#include "QORPolyElement2D.h"

/// A vertex of a planar graph. Its position may be unused, when the caller answers all geometric questions.
class QORPolyVertex2D : public QORPolyElement2D {
 public:
  int end = 0;    ///< first bar end of the ring around the vertex; 0: no bar
  int rank = 0;   ///< place in sweep order (x, then y), from 1; written by a sweep
  int below = 0;  ///< bar directly under a vertex that no bar reaches from the left; written by a sweep
  QORMathPoint2D position;
};
