#pragma once

#include "QORDynamicKDTreePoint.h"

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
