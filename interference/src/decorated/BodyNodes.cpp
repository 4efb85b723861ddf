/*
 * Walks the box tree of a body to reach its leaves, the triangles that have a corner at a point,
 * or any triangle within a distance of a point. Boxes are in the frame of the tree and mesh
 * corners in that of the body, so each search brings one into the frame of the other by the body's
 * own position.
 */
#include "BodyNodes.h"

#include <algorithm>

#include "QORMathBox.h"
#include "QORPolyMathGeoDistanceUtil.h"

namespace Poly::Interferences {

namespace {

bool Contains(const QORPolyBoxf& box, const QORMathPoint& point) {
  for (int axis = 0; axis < 3; ++axis)
    if (point[axis] < box.low[axis] || point[axis] > box.high[axis]) return false;
  return true;
}

// The point comes in both frames: inTree is for the boxes, inBody for the corners, which are
// compared with == and not within a distance.
void VisitTrianglesAt(const QORBVHNodeConst& node, const QORMathPoint& inTree, const QORMathPoint& inBody,
                      const std::function<void(const TriangleAtPoint&)>& visit) {
  if (!Contains(node.GetBox(), inTree)) return;
  for (const QORBVHNodeConst& child : node.GetChildren()) VisitTrianglesAt(child, inTree, inBody, visit);
  const QORPolyFace* const face = node.IsLeaf() ? GetOwnerFace(node) : nullptr;
  const QORIPolyMesh* const mesh = face ? face->GetMesh() : nullptr;
  if (!mesh) return;
  const std::span<const QORBVHItem> items = node.GetTree().GetItems(node);
  for (std::size_t i = 0; i < items.size(); ++i) {
    int vertices[3];
    QORMathPoint corners[3];
    if (!Contains(items[i].box, inTree) || FAILED(mesh->GetTriangle(items[i].number, vertices))) continue;
    mesh->GetTrianglePoints(items[i].number, corners[0], corners[1], corners[2]);
    const auto corner = std::find(corners, corners + 3, inBody) - corners;
    // The visitor gets the place of the triangle among the items of the leaf, not its number in
    // the mesh.
    if (corner < 3) visit({node, static_cast<int>(i), *mesh, vertices[corner], corners});
  }
}

bool HasTriangleNear(const QORBVHNodeConst& node, const QORMathTransformation& toTree,
                     const QORMathPoint& point, double distance) {
  // The box is widened by the distance, so a point outside it can still be near a triangle inside.
  if (!QORMathBox(node.GetBox()).IsContaining(point, distance)) return false;
  for (const QORBVHNodeConst& child : node.GetChildren())
    if (HasTriangleNear(child, toTree, point, distance)) return true;
  const QORPolyFace* const face = node.IsLeaf() ? GetOwnerFace(node) : nullptr;
  const QORIPolyMesh* const mesh = face ? face->GetMesh() : nullptr;
  if (!mesh) return false;
  for (const QORBVHItem& item : node.GetTree().GetItems(node)) {
    QORMathPoint corners[3];
    if (!QORMathBox(item.box).IsContaining(point, distance) ||
        FAILED(mesh->GetTrianglePoints(item.number, corners[0], corners[1], corners[2])))
      continue;
    // The point is in the frame of the tree, so the corners have to follow before the distance is
    // measured.
    for (QORMathPoint& corner : corners) corner = toTree * corner;
    if (QORPolyMathGeoDistanceUtil::SqDistanceMin_PointTriangle(point, corners) <= distance * distance)
      return true;
  }
  return false;
}

}  // namespace

// Returns false as soon as a visit does, and the remaining leaves are then skipped.
bool ForEachLeaf(const QORBVHNodeConst& node, const std::function<bool(const QORBVHNodeConst&)>& visit) {
  if (node.IsLeaf()) return visit(node);
  for (const QORBVHNodeConst& child : node.GetChildren())
    if (!ForEachLeaf(child, visit)) return false;
  return true;
}

void ForEachTriangleAt(const QORBVHNodeConst& bodyNode, const QORMathPoint& point,
                       const std::function<void(const TriangleAtPoint&)>& visit) {
  VisitTrianglesAt(bodyNode, GetOwnPosition(bodyNode) * point, point, visit);
}

// Here the point and the distance are in the frame of the tree, while ForEachTriangleAt takes its
// point in that of the body.
bool IsNearSurface(const QORBVHNodeConst& bodyNode, const QORMathPoint& point, double distance) {
  return HasTriangleNear(bodyNode, GetOwnPosition(bodyNode), point, distance);
}

}  // namespace Poly::Interferences
