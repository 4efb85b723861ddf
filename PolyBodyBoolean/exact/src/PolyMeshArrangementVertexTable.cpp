/*
 * Keeps one exact point for each vertex name, shared by all triangles that are cut. Find creates
 * the point on first request, and MakePoint builds it straight from input coordinates, so no
 * rounding is carried over from an earlier result.
 */
#include "PolyMeshArrangementVertexTable.h"

#include "PolyExactExplicitPoint.h"
#include "PolyExactLineLinePoint.h"
#include "PolyExactLinePlanePoint.h"
#include "PolyExactThreePlanesPoint.h"
#include "PolyMeshArrangementMeshAccess.h"

namespace Poly::MeshArrangement {

VertexTable::Vertex& VertexTable::Find(const VertexName& name) {
  Shard& shard = _shards[name.GetHash() >> 24 & 0xff];  // the low bits choose the place in the map
  // The lock is held while the point is made, so a second thread asking for the same name waits
  // and finds the entry complete.
  const std::lock_guard lock(shard.mutex);
  const auto [entry, isNew] = shard.vertices.try_emplace(name);
  // Input points carry their number, constructed ones -1.
  if (isNew) entry->second = {name, MakePoint(name), name.kind == VertexName::Input ? name.elements[0] : -1};
  return entry->second;
}

zul::SharedPtr<const Exact::Point> VertexTable::MakePoint(const VertexName& name) const {
  const auto point = [&](int i) -> const QORMathPoint& { return _triangles.points[name.elements[i]]; };
  const auto corner = [&](int i, int k) -> const QORMathPoint& {
    return _triangles.Corner(name.elements[i], k);
  };
  const auto hold = [](const Exact::Point* made) { return zul::SharedPtr<const Exact::Point>::Attach(made); };
  switch (name.kind) {
    case VertexName::Input:
      return hold(new Exact::UncachedExplicitPoint(point(0)));
    case VertexName::TwoEdges:
      return hold(new Exact::LineLinePoint(point(0), point(1), point(2), point(3)));
    case VertexName::EdgeAndTriangle:
      // Elements 0 and 1 are the ends of the edge, element 2 is the triangle that gives the plane.
      return hold(new Exact::LinePlanePoint(point(0), point(1), corner(2, 0), corner(2, 1), corner(2, 2)));
    case VertexName::ThreeTriangles:
      break;
  }
  Exact::ThreePlanesPoint::Plane planes[3];
  for (int i = 0; i < 3; ++i)
    for (int k = 0; k < 3; ++k) planes[i][k] = corner(i, k);
  return hold(new Exact::ThreePlanesPoint(planes[0], planes[1], planes[2]));
}

}  // namespace Poly::MeshArrangement
