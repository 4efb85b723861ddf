#pragma once

#include <functional>

#include "QORIPolyMesh.h"
#include "QORPolyBVHAttribute.h"

/// Questions to the nodes of a body's tree.
namespace Poly::Interferences {

inline bool IsPolyBodyNode(const QORBVHNodeConst& node) {
  const QORPolyBVHAttribute* const attribute = QORPolyBVHAttribute::Get(node);
  return attribute && attribute->GetPolyBody();
}

/// The face that a leaf, or the node of a face, belongs to; null for other nodes.
inline QORPolyFace* GetOwnerFace(const QORBVHNodeConst& node) {
  const QORPolyBVHAttribute* const attribute = QORPolyBVHAttribute::Get(node);
  return attribute ? attribute->GetOwnerFace() : nullptr;
}

/// From the frame of the body under that node to the frame of the tree's boxes.
inline QORMathTransformation GetOwnPosition(const QORBVHNodeConst& bodyNode) {
  const QORPolyBVHAttribute* const attribute = QORPolyBVHAttribute::Get(bodyNode);
  return attribute && attribute->GetPosition() ? *attribute->GetPosition() : QORMathTransformation();
}

/// Calls `visit` for the leaves below the node, in the order of the tree, until it answers false. Returns
/// false when it did.
bool ForEachLeaf(const QORBVHNodeConst& node, const std::function<bool(const QORBVHNodeConst&)>& visit);

/// A triangle of a body that has a corner at some position.
struct TriangleAtPoint {
  const QORBVHNodeConst& leaf;
  int index;  ///< among the triangles of the leaf
  const QORIPolyMesh& mesh;
  int vertex;                   ///< of that mesh, at the position
  const QORMathPoint* corners;  ///< all three, in the body's frame
};

/// Visits all triangles of the body that have a corner exactly at a point of its own frame. Going by position
/// joins the faces, and also triangles that share no vertex numbers, and needs no table over the whole body.
void ForEachTriangleAt(const QORBVHNodeConst& bodyNode, const QORMathPoint& point,
                       const std::function<void(const TriangleAtPoint&)>& visit);

/// Whether a triangle of the body comes within the distance of a point. Both are in the frame of the tree's
/// boxes.
bool IsNearSurface(const QORBVHNodeConst& bodyNode, const QORMathPoint& point, double distance);

}  // namespace Poly::Interferences
