#pragma once

#include <cmath>

#include "Deviation_Surface.h"

/// Turns the nearest place of a point into its signed distance and its projection.
struct PointToTriangleDistanceProcessor {
  bool matchesVertices;  ///< what coincides with a vertex has distance 0
  double snapTolerance;  ///< a projection this close to the border of its triangle moves there

  /// The projection is left in the place.
  double Process(const Deviation_Surface& surface, const QORMathPoint& p,
                 Deviation_Surface::Place& place) const {
    for (const QORMathPoint& corner : place.data.corners)
      if (matchesVertices && p == corner) {
        place.point = corner;
        return 0;
      }
    const double distance = std::sqrt(place.square);
    const bool isBehind = distance > 0 && surface.IsBehind(p, place);
    if (snapTolerance > 0)
      Deviation_Surface::Util::SqDistanceMin_PointTriangle(p, place.data, place.point, place.corners,
                                                           snapTolerance);
    return isBehind ? -distance : distance;
  }
};
