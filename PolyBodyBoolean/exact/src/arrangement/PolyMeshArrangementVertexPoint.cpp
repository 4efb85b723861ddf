/*
 * Turns a vertex key, which only says which elements of the mesh define a point, into a point for
 * the exact predicates. One switch reads the key and gathers the corners the point is made from.
 * The functor passed in decides what is built from them: a value held inside a `VertexPoint`, or a
 * shared point on the heap. A point made either way can then be tested against the plane of a
 * triangle.
 */
#include "PolyMeshArrangementVertexPoint.h"

#include <type_traits>

#include "PolyExactPredicates.h"
#include "PolyMeshArrangementMeshAccess.h"

namespace Poly::MeshArrangement {

namespace {

/// `make<Kind>(arguments)` gets the uncached kind of the point and what it is made from.
template <class Result, class Make>
Result MakeFromKey(const MeshAccess& mesh, const VertexKey& key, const Make& make) {
  // An element is a point number for `point` but a triangle number for `corner` and `plane`, so
  // `key.kind` decides how each entry has to be read.
  const auto point = [&](int i) -> const QORMathPoint& { return mesh.points[key.elements[i]]; };
  const auto corner = [&](int i, int k) -> const QORMathPoint& { return mesh.Corner(key.elements[i], k); };
  const auto plane = [&](int i) { return std::array{corner(i, 0), corner(i, 1), corner(i, 2)}; };
  switch (key.kind) {
    case VertexKey::Input:
      return make.template operator()<Exact::UncachedExplicitPoint>(point(0));
    case VertexKey::TwoEdges:
      return make.template operator()<Exact::UncachedLineLinePoint>(point(0), point(1), point(2), point(3));
    case VertexKey::EdgeAndTriangle:
      // Elements 0 and 1 are the ends of the edge, element 2 is the triangle.
      return make.template operator()<Exact::UncachedLinePlanePoint>(point(0), point(1), corner(2, 0),
                                                                     corner(2, 1), corner(2, 2));
    case VertexKey::ThreeTriangles:
      break;
  }
  // Stands behind the switch so that the function returns on every path.
  return make.template operator()<Exact::UncachedThreePlanesPoint>(plane(0), plane(1), plane(2));
}

// An explicit point is just its given coordinates, so there is nothing computed that would be
// worth caching.
template <class Kind>
using WithCaches =
    std::conditional_t<std::is_same_v<Kind, Exact::UncachedExplicitPoint>, Kind, Exact::CachingPoint<Kind>>;

}  // namespace

VertexPoint::VertexPoint(const MeshAccess& mesh, const VertexKey& key)
    : _point(MakeFromKey<Kinds>(mesh, key, []<class Kind>(const auto&... arguments) {
        return Kinds(std::in_place_type<WithCaches<Kind>>, arguments...);
      })) {}

int GetSide(const MeshAccess& mesh, int triangle, const Exact::Point& point) {
  const Exact::UncachedExplicitPoint a(mesh.Corner(triangle, 0)), b(mesh.Corner(triangle, 1)),
      c(mesh.Corner(triangle, 2));
  // Zero means that the point lies in the plane of the triangle. Swapping two corners of the
  // triangle flips the sign.
  return -Exact::Orient3D(a, b, c, point);
}

zul::SharedPtr<Exact::Point> CreatePoint(const MeshAccess& mesh, const VertexKey& key) {
  return MakeFromKey<zul::SharedPtr<Exact::Point>>(
      mesh, key, []<class Kind>(const auto&... arguments) { return zul::MakeShared<Kind>(arguments...); });
}

}  // namespace Poly::MeshArrangement
