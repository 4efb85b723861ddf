/*
 * Finds the point of a triangle closest to p, be it inside, on an edge or at a corner, and gives
 * its square distance and corner weights; beyond maxSquare, or for NaN, it returns false and
 * writes nothing.
 */
#include "QORPolySqDistanceMin.h"

#include "QORPolyMathGeoDistanceUtil.h"

bool Poly::SqDistanceMin::PointTriangle(const QORMathPoint& p, const QORMathPoint& a, const QORMathPoint& b,
                                        const QORMathPoint& c, double& square, double& wa, double& wb,
                                        double& wc, double maxSquare) {
  QORPolyMathGeoDistanceUtil::TriangleData triangle;
  triangle.Set(a, b, c);
  const auto closest = QORPolyMathGeoDistanceUtil::ClosestPoint(p, triangle);
  const double found = p.SquareDistanceTo(closest.point);
  if (!(found <= maxSquare)) return false;
  square = found;
  wa = closest.weights[0], wb = closest.weights[1], wc = closest.weights[2];
  return true;
}
