#pragma once

#include <span>

#include "QORMathPoint.h"
#include "QORResult.h"

class QORIPolyMesh;
class QORPolyPointMeshDistanceAccelerator;

/// Finds the point of a mesh that is nearest to a given one. Of triangles that are equally near, the one with
/// the lowest number is taken.
class QOR_EXPORT QORPolyPointMeshDistance {
 public:
  struct Result {
    int triangle = 0;        ///< 0 when nothing was found
    double distance = -1;    ///< not squared
    QORMathPoint point;      ///< on that triangle
    double weights[3] = {};  ///< of its corners; their sum is 1
  };

  /// The search needs no tolerance: it is as accurate as doubles allow, whatever the two values.
  explicit QORPolyPointMeshDistance(double /*resolution*/ = 0, double /*epsilon*/ = 0) {}

  /// Both forms return E_FAIL when there is no triangle, and E_INVALIDARG when the point is not finite.
  HRESULT Run(const QORMathPoint& point, const QORPolyPointMeshDistanceAccelerator& accelerator,
              Result& result) const;
  /// Tries these triangles one by one, which is quicker for a few. E_INVALIDARG when one does not exist.
  HRESULT Run(const QORMathPoint& point, const QORIPolyMesh& mesh, std::span<const int> triangles,
              Result& result) const;
};
