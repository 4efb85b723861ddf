/*
 * Puts a tree of bounding boxes over the triangles of a mesh and uses it to list the triangles
 * whose boxes a ray meets. Only boxes are compared, so the caller still has to intersect the
 * triangles it gets.
 */
#include "QORIPolyFastMesh.h"

#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBVHRay.h"

using namespace Poly::Rays;

QORIPolyFastMesh* QORIPolyFastMesh::New(const QORIPolyMesh* mesh) {
  if (!mesh) return nullptr;
  std::vector<QORBVHItem> items;
  for (const int triangle : QORIPolyMeshTriangleIterator(mesh)) {
    QORMathPoint a, b, c;
    // One corner that cannot be read or is not finite refuses the whole mesh; leaving out just its
    // triangle would let rays miss it unnoticed.
    if (FAILED(mesh->GetTrianglePoints(triangle, a, b, c)) || !a.IsFinite() || !b.IsFinite() || !c.IsFinite())
      return nullptr;
    items.push_back({QORPolyBoxf(QORMathBox(a, b, c)), triangle});
  }
  const auto tree = zul::SharedPtr<QORBVHTree>::Attach(QORBVHTree::New(std::move(items), 16));
  return tree ? new QORIPolyFastMesh(mesh, tree) : nullptr;
}

std::vector<int> QORIPolyFastMesh::FindTriangles(const QORMathPoint& origin, const QORMathVector& direction,
                                                 double tolerance) const {
  std::vector<int> triangles;
  if (!_tree->GetRoot()) return triangles;
  const QORPolyBVHRay way(origin, direction, 0.0, tolerance, _tree->GetRoot()->GetBox());
  way.Descend(
      *_tree, [](const QORBVHNodeConst&) { return true; },
      [&](const QORBVHNodeConst& leaf) {
        for (const QORBVHItem& item : _tree->GetItems(leaf))
          if (way.Meets(item.box)) triangles.push_back(item.number);
        return true;
      });
  return triangles;
}
