#include "QORPolyPathPlanningSearch.h"

#include <algorithm>

#include "QORPolyPathPlanningPortal.h"

namespace {

using Box = QORBIHContent::Box;

/// Of boxes that are apart on an axis, the lower limit comes out above the upper one.
Box Common(const Box& a, const Box& b) {
  Box common;
  for (int k = 0; k < 6; k += 2)
    common[k] = std::max(a[k], b[k]), common[k + 1] = std::min(a[k + 1], b[k + 1]);
  return common;
}

/// Whether the boxes overlap or share a piece of a side, and not only an edge.
bool Meet(const Box& a, const Box& b) {
  const Box common = Common(a, b);
  int nbFlat = 0;
  for (int k = 0; k < 6; k += 2) {
    if (common[k] > common[k + 1]) return false;
    nbFlat += common[k] == common[k + 1];
  }
  return nbFlat <= 1;
}

QORMathBox Portal(const Box& a, const Box& b) { return QORBIHContent::ToMathBox(Common(a, b)); }

}  // namespace

HRESULT QORPolyPathPlanningSearch::Run(QORPolyPathPlanningPath& path) {
  Node *const first = Locate(_start), *const last = Locate(_target);
  if (!first || !last) return E_FAIL;
  _open.push({0, _nbCandidates++, first, true, {nullptr, _start, 0}});
  while (!_open.empty() && !_tree.IsExhausted()) {
    const Candidate next = _open.top();
    _open.pop();
    if (!next.isCell) {
      next.node->Expand();
      OfferNeighbors(*next.way.predecessor, *next.node);
    } else if (_reached.emplace(next.node, next.way).second) {
      if (next.node == last) return TraceBack(last, path), S_OK;
      OfferNeighbors(*next.node, *_tree.GetRoot());
    }
  }
  return S_FALSE;
}

/// The node whose free cell holds the point. On a plane the point belongs to both sides.
QORPolyPathPlanningBIHNode* QORPolyPathPlanningSearch::Locate(const QORMathPoint& point) const {
  std::vector<Node*> open{_tree.GetRoot()};
  while (!open.empty()) {
    Node* node = open.back();
    open.pop_back();
    if (!node || !QORBIHContent::ToMathBox(node->GetBox()).IsContaining(point)) continue;
    if (node->HasCell() && QORBIHContent::ToMathBox(node->GetCell()).IsContaining(point)) return node;
    for (Node* child : node->GetChildren()) open.push_back(child);
  }
  return nullptr;
}

/// Offers the free cells and the nodes that are not yet expanded which lie in `within` beside the cell of
/// `from`.
void QORPolyPathPlanningSearch::OfferNeighbors(Node& from, Node& within) {
  const Box cell = from.GetCell();
  _stack.assign(1, &within);
  while (!_stack.empty()) {
    Node& node = *_stack.back();
    _stack.pop_back();
    if (!node.IsExpanded()) {
      Offer(from, node, false);
      continue;
    }
    if (node.HasCell() && Meet(node.GetCell(), cell) && !_reached.count(&node)) Offer(from, node, true);
    for (Node* child : node.GetChildren())
      if (child && Meet(child->GetBox(), cell)) _stack.push_back(child);
  }
}

void QORPolyPathPlanningSearch::Offer(Node& from, Node& node, bool isCell) {
  const QORPolyPathPlanningGraphNode& before = _reached.at(&from);
  const QORMathPoint entry =
      CrossPortal(before.entry, _target, Portal(from.GetCell(), isCell ? node.GetCell() : node.GetBox()));
  const double length = before.length + before.entry.DistanceTo(entry);
  _open.push({length + entry.DistanceTo(_target), _nbCandidates++, &node, isCell, {&from, entry, length}});
}

void QORPolyPathPlanningSearch::TraceBack(Node* last, QORPolyPathPlanningPath& path) const {
  std::vector<Node*> nodes;
  for (Node* node = last; node; node = _reached.at(node).predecessor) nodes.push_back(node);
  std::reverse(nodes.begin(), nodes.end());
  path.Append({QORBIHContent::ToMathBox(nodes[0]->GetCell()), _start});
  for (std::size_t i = 1; i < nodes.size(); ++i) {
    const QORMathPoint& entry = _reached.at(nodes[i]).entry;
    path.Append({Portal(nodes[i - 1]->GetCell(), nodes[i]->GetCell()), entry});
    if (nodes[i] != last) path.Append({QORBIHContent::ToMathBox(nodes[i]->GetCell()), entry});
  }
  path.Append({QORBIHContent::ToMathBox(last->GetCell()), _target});
}
