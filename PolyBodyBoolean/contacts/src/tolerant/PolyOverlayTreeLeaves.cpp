/*
 * Reads each leaf of a bounding volume tree once and keeps its triangles with their boxes, for the
 * face that GetFace finds for the node. The corners go to the hubs as well. Trees without an
 * overlay attribute may use other triangle numbers than the overlay mesh, and these are translated
 * while reading.
 */
#include "PolyOverlayTreeLeaves.h"

#include "PolyOverlayCellBVHAttribute.h"
#include "QORBVHTree.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayOperand.h"

namespace PolyOverlay {

QORPolyOverlayFace* TreeLeaves::GetFace(const QORBVHNodeConst& node) const {
  const QORPolyBVHAttribute* const attribute = QORPolyBVHAttribute::Get(node);
  if (!attribute) return nullptr;
  if (QORPolyOverlayFace* const face = CellBVHAttribute::GetOverlayFace(node)) return face;
  return _operand ? _operand->FindFace(attribute->GetOwnerFace()) : nullptr;
}

const TreeLeaves::Leaf& TreeLeaves::Read(const QORBVHNodeConst& node, const QORPolyOverlayFace& face) {
  // Leaves are kept by node address, so the nodes must stay in place while this object is used.
  const auto [place, isNew] = _leaves.try_emplace(&node);
  Leaf& leaf = place->second;
  if (!isNew) return leaf;
  const bool isRenumbered =
      !CellBVHAttribute::Get(node) && face.operand->GetFormerVertices(*face.GetPolyFace());
  std::vector<Poly::HubView::Triangle> triangles;
  for (const QORBVHItem& item : node.GetTree().GetItems(node)) {
    const int triangle = isRenumbered ? Renumber(face, item.number) : item.number;
    auto& [a, b, c] = triangles.emplace_back();
    if (FAILED(face.mesh->GetTrianglePoints(triangle, a, b, c))) {
      // Takes back the unused slot, so that triangles and items keep matching by index.
      triangles.pop_back();
      continue;
    }
    leaf.items.push_back({triangle, QORMathBox(a, b, c)});
    leaf.box.AddInside(leaf.items.back().box);
  }
  _hubs.Add(node, triangles);
  return leaf;
}

int TreeLeaves::Renumber(const QORPolyOverlayFace& face, int callersTriangle) {
  std::unordered_map<int, int>& numbers = _numbers[face.id];
  // Filled at the first request for a face. A number that no triangle came from yields 0.
  if (numbers.empty())
    for (const int triangle : QORIPolyMeshTriangleIterator(*face.mesh))
      numbers[face.GetOriginTriangle(triangle)] = triangle;
  return numbers[callersTriangle];
}

}  // namespace PolyOverlay
