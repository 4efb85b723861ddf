#pragma once

#include <deque>
#include <span>
#include <vector>

#include "QORDynamicKDTreePoint.h"
#include "QORResult.h"

/// A node of a QORDynamicKDTree: one point, and the cell that it splits in two along one axis. Points that
/// have the node's own coordinate may lie on either side.
class QORDynamicKDTreeNode {
 public:
  QORDynamicKDTreePoint* GetPoint() const { return _point; }
  unsigned GetAxis() const { return _axis; }
  // The cell along that axis; infinite where nothing limits it.
  double GetLow() const { return _low; }
  double GetHigh() const { return _high; }
  const QORDynamicKDTreeNode* GetLowChild() const { return _children[0]; }
  const QORDynamicKDTreeNode* GetHighChild() const { return _children[1]; }

 private:
  friend class QORDynamicKDTree;
  double Coordinate() const { return (*_point)[static_cast<int>(_axis)]; }

  QORDynamicKDTreePoint* _point;
  unsigned _axis = 0;
  double _low = 0, _high = 0;
  QORDynamicKDTreeNode* _children[2] = {};
  int _size = 1;  ///< points in this node and below
};

/// Finds near points among many that are added one by one. Whoever searches walks the nodes; the depth grows
/// with the logarithm of the number of points, in whatever order they come. An insertion may rearrange nodes,
/// so no other thread may be at work in the tree meanwhile.
class QOR_EXPORT QORDynamicKDTree {
 public:
  /// Several trees share the points between them: each insertion then rearranges less.
  explicit QORDynamicKDTree(int dimension, int nbTrees = 5);

  int GetNbTrees() const { return static_cast<int>(_roots.size()); }
  const QORDynamicKDTreeNode* GetRoot(int tree) const { return _roots[tree]; }  ///< from 0; may be null

  /// The caller keeps the point, and keeps it alive. Fails on another dimension.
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
