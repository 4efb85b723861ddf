// An A* search through the free cells of a bounding interval hierarchy. The hierarchy cuts space into boxes
// that are free, boxes that are occupied, and boxes of which nobody knows yet. Finding out is what costs, so
// a box of the last kind waits in the queue as if it were free, and is only divided when the shortest way
// might lead through it.
//
// A cell is a free box, a portal the piece of a side that two cells share, and a record what the search knows
// of a cell: the shortest way into it, which enters at `entry`, and the record of the cell before.

#include "QORPolyPathPlanningSearch.h"

#include <algorithm>
#include <utility>

#include "QORAssert.h"
#include "QORPolyPathPlanningPortal.h"

using namespace Poly::Planning;

namespace {

using Box = QORBIHContent::Box;

QORMathBox ToMathBox(const Box& box) { return QORBIHContent::ToMathBox(box.data()); }

/// Returns what two boxes have in common. If they are apart on an axis, the lower limit comes out above the
/// upper one.
Box Common(const Box& a, const Box& b) {
  Box common;
  for (int k = 0; k < 6; k += 2)
    common[k] = std::max(a[k], b[k]), common[k + 1] = std::min(a[k + 1], b[k + 1]);
  return common;
}

/// Returns true if what two boxes have in common is more than an edge.
bool IsOpening(const Box& common) {
  const double x = common[1] - common[0], y = common[3] - common[2], z = common[5] - common[4];
  return std::min({x, y, z}) >= 0 && (x == 0) + (y == 0) + (z == 0) <= 1;
}

/// Returns the lowest node above a cell that holds all its neighbours.
QORPolyPathPlanningBIHNode& FindSurroundings(QORPolyPathPlanningBIHNode& owner) {
  const Box cell = owner.GetCell();
  const auto surrounds = [&](const Box& box) {
    return box[0] < cell[0] && cell[1] < box[1] && box[2] < cell[2] && cell[3] < box[3] && box[4] < cell[4] &&
           cell[5] < box[5];
  };
  QORPolyPathPlanningBIHNode* node = &owner;
  while (node->GetFather() && !surrounds(node->GetBox())) node = node->GetFather();
  return *node;
}

}  // namespace

HRESULT QORPolyPathPlanningSearch::Run(QORPolyPathPlanningPath& path) {
  Node *const first = Locate(_start), *const last = Locate(_target);
  if (!first || !last) return E_FAIL;
  first->record = 0;
  _records.push_back(
      {.node = first, .predecessor = 0, .isReached = false, .entry = _start, .length = 0, .estimate = 0});
  _open.push({.estimate = 0, .beside = nullptr, .record = 0});
  for (std::size_t step = 0; !_open.empty() && !_tree.IsExhausted(); ++step) {
    if (_isHopeless && step > _nbStepsBeforeAsking && std::exchange(_isHopeless, nullptr)()) break;
    const Candidate next = _open.top();
    _open.pop();
    if (next.beside) {
      next.beside->Expand();
      OfferNeighbors(next.record, *next.beside, next.estimate);
    } else if (!std::exchange(_records[next.record].isReached, true)) {
      Node& node = *_records[next.record].node;
      if (&node == last) return TraceBack(next.record, path), S_OK;
      OfferNeighbors(next.record, FindSurroundings(node), next.estimate);
    }
  }
  return S_FALSE;
}

/// Returns the node whose free cell holds the point. On a plane the point belongs to both sides.
QORPolyPathPlanningBIHNode* QORPolyPathPlanningSearch::Locate(const QORMathPoint& point) const {
  std::vector<Node*> open{_tree.GetRoot()};
  while (!open.empty()) {
    Node* node = open.back();
    open.pop_back();
    if (!node || !ToMathBox(node->GetBox()).IsContaining(point)) continue;
    if (node->HasCell() && ToMathBox(node->GetCell()).IsContaining(point)) return node;
    for (Node* child : node->GetChildren()) open.push_back(child);
  }
  return nullptr;
}

/// Returns the record of a node, or null. What earlier searches have left in the node leads to no record, or
/// to that of another node.
auto QORPolyPathPlanningSearch::FindRecord(const Node& node) -> QORPolyPathPlanningGraphNode* {
  return node.record < _records.size() && _records[node.record].node == &node ? &_records[node.record]
                                                                              : nullptr;
}

auto QORPolyPathPlanningSearch::Enter(Node& node, unsigned from, const Box& portal) const
    -> QORPolyPathPlanningGraphNode {
  const QORPolyPathPlanningGraphNode& before = _records[from];
  const QORMathPoint entry = CrossPortal(before.entry, _target, ToMathBox(portal));
  const double length = before.length + before.entry.DistanceTo(entry);
  return {.node = &node,
          .predecessor = from,
          .isReached = false,
          .entry = entry,
          .length = length,
          .estimate = length + entry.DistanceTo(_target)};
}

/// Offers the free cells and the nodes that are not yet expanded which lie in `within` beside a cell. Nodes
/// whose estimate is not above `turn` would be the next to leave the queue, and are expanded at once.
void QORPolyPathPlanningSearch::OfferNeighbors(unsigned from, Node& within, double turn) {
  const Box cell = _records[from].node->GetCell();
  _stack.assign(1, &within);
  while (!_stack.empty()) {
    Node& node = *_stack.back();
    _stack.pop_back();
    if (!node.IsExpanded()) {
      const Box portal = Common(node.GetBox(), cell);
      if (node.IsShut(portal)) continue;
      if (const double estimate = Enter(node, from, portal).estimate; estimate > turn) {
        _open.push({estimate, &node, from});
        continue;
      }
    }
    if (node.HasCell()) OfferCell(node, from, Common(node.GetCell(), cell));
    if (node.IsLeaf()) continue;
    const auto [left, right] = node.GetChildren();
    const int lower = 2 * node.GetDirection();
    const auto visit = [&](Node* child) {
      if (child && IsOpening(Common(child->GetBox(), cell))) _stack.push_back(child);
    };
    if (cell[lower] <= node.GetLeftPlane()) visit(left);
    if (cell[lower + 1] >= node.GetRightPlane()) visit(right);
  }
}

void QORPolyPathPlanningSearch::OfferCell(Node& node, unsigned from, const Box& portal) {
  if (!IsOpening(portal)) return;
  QORPolyPathPlanningGraphNode* const known = FindRecord(node);
  if (known && known->isReached) return;
  const QORPolyPathPlanningGraphNode way = Enter(node, from, portal);
  if (!known) {
    node.record = static_cast<unsigned>(_records.size());
    _records.push_back(way);
  } else if (way.estimate < known->estimate) {
    *known = way;
  } else {
    return;
  }
  _open.push({way.estimate, nullptr, node.record});
}

void QORPolyPathPlanningSearch::TraceBack(unsigned last, QORPolyPathPlanningPath& path) const {
  std::vector<unsigned> chain;
  for (unsigned record = last; record != 0; record = _records[record].predecessor) chain.push_back(record);
  std::reverse(chain.begin(), chain.end());
  Box before = _records[0].node->GetCell();
  path.Append({ToMathBox(before), _start});
  for (const unsigned record : chain) {
    const Box cell = _records[record].node->GetCell();
    QOR_ASSERT(IsOpening(Common(before, cell)));
    path.Append({ToMathBox(Common(before, cell)), _records[record].entry});
    if (record != last) path.Append({ToMathBox(cell), _records[record].entry});
    before = cell;
  }
  path.Append({ToMathBox(before), _target});
}
