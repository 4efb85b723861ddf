#pragma once

#include "QORListValQORMathPoint.h"

class QORPolyFace;

/// Two triangles of a body that intersect, each named by its number in the mesh of its face.
class QOR_EXPORT QORPolyBodyIntersectionAnomaly {
 public:
  QORPolyBodyIntersectionAnomaly(int triangle1_, QORPolyFace* face1_, int triangle2_, QORPolyFace* face2_,
                                 const QORListValQORMathPoint& points_ = {})
      : triangle1(triangle1_), face1(face1_), triangle2(triangle2_), face2(face2_), points(points_) {}

  int triangle1;
  QORPolyFace* face1;
  int triangle2;
  QORPolyFace* face2;
  QORListValQORMathPoint points;  ///< where they meet; empty when that is not known
};
