/*
 * Finds where the bars of an edge cross the triangles of a face, each node under its own
 * placement, and flattens the crossings into two plain arrays.
 */
#include "QORPolyBodyEdgeFaceClashOper.h"

#include "Placements.h"
#include "PolyEdgeCrossing.h"

using namespace Poly::Clashes;

QORPolyBodyEdgeFaceClashOper::QORPolyBodyEdgeFaceClashOper(const QORMathTransformation* placeEdge,
                                                           const QORMathTransformation* placeFaces,
                                                           const QORMathTransformation* /*relative*/)
    : _placeEdge(OrIdentity(placeEdge)), _placeFaces(OrIdentity(placeFaces)) {}

HRESULT QORPolyBodyEdgeFaceClashOper::ClashEdgeAgainstFace(const QORBVHNodeConst& edge,
                                                           const QORBVHNodeConst& face,
                                                           std::vector<double>& points,
                                                           std::vector<int>& indices, bool /*swap*/,
                                                           bool excludeExtremities) const {
  std::vector<PolyEdgeCrossing> crossings;
  const HRESULT result =
      PolyEdgeCrossing::Find({edge, _placeEdge}, {face, _placeFaces}, excludeExtremities, crossings);
  // Both arrays are appended to, not cleared, and crossings found before a failure are still
  // written. If both came in empty, crossing 2 fills points 6 to 8 and indices 4 and 5, bar before
  // triangle.
  for (const PolyEdgeCrossing& crossing : crossings) {
    points.insert(points.end(), {crossing.point.x, crossing.point.y, crossing.point.z});
    indices.insert(indices.end(), {crossing.bar, crossing.triangle});
  }
  return result;
}
