#pragma once

#include <deque>
#include <span>
#include <vector>

#include "QORDynamicKDTreeNode.h"
#include "QORDynamicKDTreePoint.h"
#include "QORResult.h"

/// Finds near points among many that are added one by one. Whoever searches walks the nodes; the depth grows
/// with the logarithm of the number of points, in whatever order they come. An insertion may rearrange nodes,
/// so no other thread may be at work in the tree meanwhile.
class QOR_EXPORT QORDynamicKDTree {
 public:
  /// Several trees share the points between them: each insertion then rearranges less.
  explicit QORDynamicKDTree(int dimension, int nbTrees = 5);

  int GetNbTrees() const { return static_cast<int>(_roots.size()); }
  const QORDynamicKDTreeNode* GetRoot(int tree) const { return _roots[tree]; }  ///< from 0; may be null

  /// The caller keeps the point, and keeps it alive. Fails on another dimension and on NaN.
  HRESULT Insert(QORDynamicKDTreePoint& point);

 private:
  using Node = QORDynamicKDTreeNode;
  /// A node on the way down from a root, and where the way goes on.
  struct Step {
    Node* node;
    bool high;
  };
  using Path = std::vector<Step>;

  void Place(Node& node, const Path& above) const;
  Node* Arrange(std::span<Node*> nodes, Path& above) const;
  void Rebuild(Node*& top, Path& above) const;

  unsigned _dimension;
  std::vector<Node*> _roots;
  std::deque<Node> _nodes;
};
