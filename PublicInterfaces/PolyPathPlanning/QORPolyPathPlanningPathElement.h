#pragma once

#include "QORMathBox.h"

/// A point of a way, and the box in which it may lie.
struct QORPolyPathPlanningPathElement {
  QORMathBox box;
  QORMathPoint point;
};
