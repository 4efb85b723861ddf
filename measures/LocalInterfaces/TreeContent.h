#pragma once

#include "Placements.h"
#include "QORBVHTree.h"
#include "QORIPolyMesh.h"
#include "QORPolyBVHAttribute.h"

/// The position that a tree was built with: its boxes contain it, its body does not.
inline QORMathTransformation GetBodyPosition(const QORBVHTree& tree) {
  const QORPolyBVHAttribute* const body =
      tree.GetRoot() ? QORPolyBVHAttribute::Get(*tree.GetRoot()) : nullptr;
  return OrIdentity(body ? body->GetPosition() : nullptr);
}

/// The mesh of the whole face, for the node of a face and for its leaves; null for any other node.
inline const QORIPolyMesh* GetMesh(const QORBVHNodeConst& node) {
  const QORPolyBVHAttribute* const attribute = QORPolyBVHAttribute::Get(node);
  return attribute ? QORIPolyMesh::Cast(attribute->GetSurface(true)) : nullptr;
}
