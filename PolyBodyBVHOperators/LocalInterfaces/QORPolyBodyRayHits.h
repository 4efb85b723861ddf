#pragma once

#include <vector>

#include "QORMathPoint.h"
#include "QORPolyCellId.h"

/// A place where a ray crosses a body, in the world.
struct QORPolyBodyRayHit {
  QORMathPoint point;
  QORMathVector normal;  ///< unit vector, out of the solid
  double distance = 0;   ///< from the ray's origin
  zul::SharedPtr<QORCellId> face;
  int object = -1;     ///< its number in the scene
  int triangle = -1;   ///< its number in the face's mesh
  int projected = -1;  ///< position of its QORPolyBodyProjectedPoint; -1 without one
  bool isWayOut = false;
};

/// The triangle that a ray hit, in the world, with the weights of its corners at the hit.
struct QORPolyBodyProjectedPoint {
  QORMathPoint points[3];
  QORMathVector normals[3];
  double weights[3];
};

/// The hits of one ray after the other: one block of memory for many of them.
struct QORPolyBodyRayHits {
  std::vector<QORPolyBodyRayHit> hits;
  std::vector<QORPolyBodyProjectedPoint> projected;

  /// Puts the hits of the last ray, which begin at `first`, in order and drops those that count as one with
  /// another.
  void Arrange(std::size_t first, double resolution);
};
