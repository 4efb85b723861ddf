/*
 * Builds a box tree over points, each a box without extent, then stores the points in the tree's
 * item order.
 */
#include "QOR3DPointSetKDTree.h"

QOR3DPointSetKDTree::QOR3DPointSetKDTree(std::span<const QORMathPoint> points, int leafSize,
                                         Poly::ThreadMode mode) {
  std::vector<QORBVHItem> items(points.size());
  for (std::size_t i = 0; i < points.size(); ++i)
    items[i] = {points[i].IsFinite() ? QORPolyBoxf(QORMathBox(points[i], points[i])) : QORPolyBoxf(),
                static_cast<int>(i)};
  _tree = zul::SharedPtr<QORBVHTree>::Attach(QORBVHTree::New(std::move(items), leafSize, 0.0, mode));
  // Without a tree or a root, no points are stored.
  if (!_tree || !_tree->GetRoot()) return;
  _points.reserve(points.size());
  for (const QORBVHItem& item : _tree->GetItems(*_tree->GetRoot())) _points.push_back(points[item.number]);
}
