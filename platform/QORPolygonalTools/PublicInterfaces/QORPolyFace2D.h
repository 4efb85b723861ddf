#pragma once

#include "QORPolyElement2D.h"

/// A region between the bars of a planar graph. A hole face is one that is not covered with material.
class QORPolyFace2D : public QORPolyElement2D {
 public:
  bool isHole = false;
  bool isUnbounded = false;
  int firstLoop = 0;        ///< the outer loop, counter-clockwise; holes follow it, clockwise
  int winding[2] = {0, 0};  ///< for each operand
};
