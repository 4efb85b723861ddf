#pragma once

#include <vector>

#include "QORPolyBodyProjectedPoint.h"
#include "QORPolyCellId.h"

/// A place where a ray crosses a body, in the world.
struct QORPolyBodyRayHit {
  QORMathPoint point;
  QORMathVector normal;  ///< unit vector, out of the solid
  zul::SharedPtr<QORCellId> face;
  int object = -1;     ///< its number in the scene
  int faceIndex = -1;  ///< in the body
  int triangle = -1;   ///< its number in the face's mesh
  int projected = -1;  ///< position of its QORPolyBodyProjectedPoint; -1 without one
};

namespace Poly::Rays {

/// The hits of one ray after the other: one block of memory for many of them.
struct QORPolyBodyRayHits {
  std::vector<QORPolyBodyRayHit> hits;
  std::vector<QORPolyBodyProjectedPoint> projected;

  void Add(QORPolyBodyRayHit hit, const QORPolyBodyProjectedPoint* triangle) {
    hit.projected = triangle ? static_cast<int>(projected.size()) : -1;
    if (triangle) projected.push_back(*triangle);
    hits.push_back(std::move(hit));
  }
};

}  // namespace Poly::Rays
