#include "QORDynamicKDTree.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <limits>

QORDynamicKDTree::QORDynamicKDTree(int dimension, int nbTrees)
    : _dimension(std::max(dimension, 0)), _roots(std::max(nbTrees, 1)) {}

HRESULT QORDynamicKDTree::Insert(QORDynamicKDTreePoint& point) {
  if (_dimension == 0 || point.Dimension() != _dimension) return E_INVALIDARG;
  for (unsigned axis = 0; axis < _dimension; ++axis)
    if (std::isnan(point[static_cast<int>(axis)])) return E_INVALIDARG;
  Node*& root = _roots[_nodes.size() % _roots.size()];
  Node& added = _nodes.emplace_back();
  added._point = &point;

  Path path;
  Node** place = &root;
  while (Node* node = *place) {
    ++node->_size;
    const double split = node->Coordinate(), value = point[static_cast<int>(node->_axis)];
    const Node *low = node->_children[0], *high = node->_children[1];
    const bool goHigh = value != split ? value > split : low && (!high || high->_size < low->_size);
    path.push_back({node, goHigh});
    place = &node->_children[goHigh];
  }
  Place(added, path);
  *place = &added;

  // Too deep: then somewhere above, one child has far more than half of the points. Spread those evenly.
  if (path.size() <= 2u * std::bit_width(static_cast<unsigned>(root->_size))) return S_OK;
  while (path.back().node->_children[path.back().high]->_size * 10 <= path.back().node->_size * 7)
    path.pop_back();
  path.pop_back();
  Rebuild(path.empty() ? root : path.back().node->_children[path.back().high], path);
  return S_OK;
}

/// The axis follows the depth. So the last split along the same axis, which gives the cell, lies as many
/// steps above as there are axes.
void QORDynamicKDTree::Place(Node& node, const Path& above) const {
  node._axis = static_cast<unsigned>(above.size() % _dimension);
  node._low = -std::numeric_limits<double>::infinity();
  node._high = std::numeric_limits<double>::infinity();
  if (above.size() < _dimension) return;
  const auto [last, high] = above[above.size() - _dimension];
  node._low = high ? last->Coordinate() : last->_low;
  node._high = high ? last->_high : last->Coordinate();
}

void QORDynamicKDTree::Rebuild(Node*& top, Path& above) const {
  std::vector<Node*> nodes{top};
  for (std::size_t i = 0; i < nodes.size(); ++i)
    for (Node* child : {nodes[i]->_children[0], nodes[i]->_children[1]})
      if (child) nodes.push_back(child);
  top = Arrange(nodes, above);
}

QORDynamicKDTreeNode* QORDynamicKDTree::Arrange(std::span<Node*> nodes, Path& above) const {
  if (nodes.empty()) return nullptr;
  const int axis = static_cast<int>(above.size() % _dimension);
  const std::size_t half = nodes.size() / 2;
  std::nth_element(nodes.begin(), nodes.begin() + half, nodes.end(),
                   [axis](const Node* a, const Node* b) { return (*a->_point)[axis] < (*b->_point)[axis]; });
  Node* middle = nodes[half];
  middle->_size = static_cast<int>(nodes.size());
  Place(*middle, above);
  for (const bool high : {false, true}) {
    above.push_back({middle, high});
    middle->_children[high] = Arrange(high ? nodes.subspan(half + 1) : nodes.first(half), above);
    above.pop_back();
  }
  return middle;
}
