#pragma once

#include "QORPolyBodyVertexDistanceLayer.h"

/// How far a point is from a triangle, and where that is nearest.
struct PolyDistanceBBOper_Distance {
  double squareDistance = -1;
  QORMathPoint closestPoint;
  QORPolyBodyVertexDistanceLayer::Location location = QORPolyBodyVertexDistanceLayer::NotSet;
};
