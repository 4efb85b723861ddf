#pragma once

#include <vector>

#include "PolyOverlayRecords.h"

/// A curve of the overlay: the sides, on one operand, of points that segments join. Its nodes lie in one
/// array and are named by *handles* from 1, which stay valid while other nodes come and go. The handle 0 is
/// none.
class QORPolyIndexLinkedList {
 public:
  int GetCount() const { return _count; }
  int GetHead() const { return _nodes[0].next; }
  int GetTail() const { return _nodes[0].previous; }
  /// 0 beyond the ends, also when the curve is closed.
  int GetNext(int handle) const { return _nodes[handle].next; }
  int GetPrevious(int handle) const { return _nodes[handle].previous; }
  QORPolyCopoint* Get(int handle) const { return _nodes[handle].value; }

  /// Both return the handle of the new node. The handle that was removed last is used first.
  int Append(QORPolyCopoint* value) { return Insert(value, GetTail()); }
  int Insert(QORPolyCopoint* value, int after);
  /// E_FAIL when the handle names no node.
  HRESULT Remove(int handle);
  void Reserve(int capacity) { _nodes.reserve(capacity + 1); }

  /// Null for an empty curve without an owner.
  QORPolyBodyOverlay* GetOverlay() const;

  QORPolyOverlayCell* owner = nullptr;  ///< the cell on which the curve lies, if that is known
  bool isClosed = false;                ///< the first node follows the last one

 private:
  struct Node {
    QORPolyCopoint* value = nullptr;  ///< null in a free node
    int previous = 0, next = 0;
  };

  std::vector<Node> _nodes{1};  ///< node 0 stands between the tail and the head
  int _count = 0;
  int _firstFree = 0;  ///< free nodes are chained by `previous`
};
