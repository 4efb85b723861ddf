#pragma once

#include <deque>
#include <vector>

#include "QORIPolyVertexLayer.h"
#include "QORPolyVertexKDTree.h"

namespace QORPolyHoleFillingUtils {

/// The loops of nodes between what is filled (on their left) and what is not. A vertex may have several
/// nodes. All operations work around a cursor, the current node.
class QORFront {
 public:
  struct Node {
    int id;      ///< from 0, in order of adding
    int vertex;  ///< of the mesh
    QORMathPoint position;
    Node *next, *prev;  ///< null once the node is removed
  };

  explicit QORFront(zul::SharedPtr<QORIPolySurfaceVertexPositionConstLayer> positions);

  int GetNbNodes() const { return _nbNodes; }
  /// Ids lie below this number.
  int GetNbIds() const { return static_cast<int>(_nodes.size()); }
  /// Null when the node was removed or the id never given.
  Node* NodeOfId(int id) { return id >= 0 && id < GetNbIds() && _nodes[id].next ? &_nodes[id] : nullptr; }

  /// Adds a node after the current one, or as a new loop when there is none, and makes it current.
  HRESULT AddNode(int vertex);
  /// Removes the successor of the current node. When that ends a loop, the node with the smallest id becomes
  /// current.
  HRESULT RemoveNext();

  /// From now on `NodesNear` finds the nodes. S_FALSE when there are none.
  HRESULT BuildTree();
  /// Gives the nodes within the radius of the current node or of its `nbSuccessors` successors, each once:
  /// first those near the current node, then those near the next one.
  void NodesNear(double radius, std::vector<Node*>& nodes, int nbSuccessors = 1);

  Node* current = nullptr;

 private:
  zul::SharedPtr<QORIPolySurfaceVertexPositionConstLayer> _positions;
  std::deque<Node> _nodes;  ///< by id
  int _nbNodes = 0;
  int _smallestId = 0;  ///< no node below it is left
  QORPolyVertexKDTree<Node*> _tree;
  std::vector<QORPolyVertexKDTree<Node*>::Found> _found;
};

}  // namespace QORPolyHoleFillingUtils
