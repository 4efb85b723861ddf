/*
 * Keeps the loops as circular doubly linked lists threaded through a deque, which grows without
 * moving its nodes. So the links, the cursor and the tree can hold plain pointers, and a removed
 * node keeps its place and id, marked by null links.
 */
#include "QORFront.h"

#include "QORMathBox.h"

namespace QORPolyHoleFillingUtils {

QORFront::QORFront(zul::SharedPtr<QORIPolySurfaceVertexPositionConstLayer> positions)
    : _positions(std::move(positions)), _tree([](const Node* node, QORMathPoint& position) {
        position = node->position;
        return S_OK;
      }) {}

HRESULT QORFront::AddNode(int vertex) {
  QORMathPoint position;
  if (const HRESULT result = _positions->Get(vertex, position); FAILED(result)) return result;
  Node& node = _nodes.emplace_back(Node{GetNbIds(), vertex, position, nullptr, nullptr});
  // A first node links to itself, so walks along a loop never meet null.
  node.prev = current ? current : &node;
  node.next = current ? current->next : &node;
  node.prev->next = &node;
  node.next->prev = &node;
  current = &node;
  ++_nbNodes;
  return FirstFailure(_tree.Insert({&node, position}), S_OK);
}

HRESULT QORFront::RemoveNext() {
  if (!current) return E_FAIL;
  Node& removed = *current->next;
  current->next = removed.next;
  removed.next->prev = current;
  removed.next = removed.prev = nullptr;
  --_nbNodes;
  // A node that was its own successor ended its loop. The cursor becomes null once no loop is
  // left.
  if (&removed == current) {
    while (_smallestId < GetNbIds() && !NodeOfId(_smallestId)) ++_smallestId;
    current = NodeOfId(_smallestId);
  }
  return FirstFailure(_tree.Remove(&removed, removed.position), S_OK);
}

HRESULT QORFront::BuildTree() {
  std::vector<Node*> nodes;
  for (Node& node : _nodes)
    if (node.next) nodes.push_back(&node);
  return _tree.Build(nodes);
}

void QORFront::NodesNear(double radius, std::vector<Node*>& nodes, int nbSuccessors) {
  // One search around all of them is quicker than one for each.
  QORMathBox box;
  const Node* node = current;
  for (int i = 0; i <= nbSuccessors; ++i, node = node->next) box.AddInside(node->position);
  constexpr double Rounding = 1e-9;
  _found.clear();
  // No node lies farther from the centre than half the diagonal: for two nodes 6 apart and radius
  // 2, searching within 5 covers both balls.
  _tree.FindInRadius(box.GetBoxCenter(), (radius + box.GetDiagonal().Norm() / 2) * (1 + Rounding), _found);

  nodes.clear();
  node = current;
  // Taken entries become null, so overlapping balls, or a short loop walked round twice, give no
  // node twice.
  for (int i = 0; i <= nbSuccessors; ++i, node = node->next)
    for (auto& [found, square] : _found)
      if (found && found->position.SquareDistanceTo(node->position) <= radius * radius)
        nodes.push_back(std::exchange(found, nullptr));
}

}  // namespace QORPolyHoleFillingUtils
