/*
 * Names a point of a contact by an input corner if it is one, and otherwise by the two supports
 * that cross there.
 */
#include "PolyMeshArrangementContact.h"

#include <algorithm>

#include "PolyMeshArrangementMeshAccess.h"

namespace Poly::MeshArrangement {

VertexKey Contact::MakePointKey(const MeshAccess& mesh, int i) const {
  using Point = QORPolyIntersectionPoint;
  const Point& point = points[i];
  const int triangles[2] = {first, second};
  const auto corner = [&](int side) { return mesh.corners[triangles[side]][point.GetNumber(side)]; };
  // A point that is not on an edge of this side is named by the triangle as a whole.
  const auto support = [&](int side) {
    return point.GetKind(side) == Point::Edge ? mesh.GetEdge(triangles[side], point.GetNumber(side))
                                              : BarSupport::OfTriangle(triangles[side]);
  };
  // If corners 12 and 7 meet, the name is 7, whichever triangle comes first.
  if (point.GetKind(0) == Point::Corner)
    return VertexKey::OfInput(point.GetKind(1) == Point::Corner ? std::min(corner(0), corner(1)) : corner(0));
  if (point.GetKind(1) == Point::Corner) return VertexKey::OfInput(corner(1));
  return VertexKey::OfCrossing(-1, support(0), support(1));  // one of them is an edge
}

}  // namespace Poly::MeshArrangement
