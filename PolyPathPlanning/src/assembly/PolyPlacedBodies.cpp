/*
 * Walks a tree breadth first and lists each topmost body with its placement; the children of a
 * node that carries a body are not visited.
 */
#include "PolyPlacedBodies.h"

#include "QORPolyBVHAttribute.h"

void Poly::Planning::CollectTreeBodies(const QORBVHTree& tree, PlacedBodies& bodies,
                                       const QORMathTransformation& outer) {
  if (!tree.GetRoot()) return;
  std::vector<const QORBVHNodeConst*> nodes{tree.GetRoot()};
  // The list grows while it is read, hence the index: push_back can invalidate iterators.
  for (size_t i = 0; i < nodes.size(); ++i) {
    const QORPolyBVHAttribute* attribute = QORPolyBVHAttribute::Get(*nodes[i]);
    if (attribute && attribute->GetPolyBody())
      bodies.emplace_back(attribute->GetPolyBody(),
                          attribute->GetPosition() ? outer * *attribute->GetPosition() : outer);
    else
      for (const QORBVHNodeConst& child : nodes[i]->GetChildren()) nodes.push_back(&child);
  }
}
