#pragma once

#include <queue>
#include <unordered_map>

#include "QORPolyPathPlanningBIHTree.h"
#include "QORPolyPathPlanningPath.h"

/// One search through the free cells of a tree, best first: by the length of the way into a cell and from
/// there straight to the target. A node waits in the queue with its whole box and is only expanded when it is
/// its turn, so space is explored where a short way might lead.
class QORPolyPathPlanningSearch {
 public:
  QORPolyPathPlanningSearch(const QORPolyPathPlanningBIHTree& tree, const QORMathPoint& start,
                            const QORMathPoint& target)
      : _tree(tree), _start(start), _target(target) {}

  /// S_FALSE when there is no way, E_FAIL when one of the points lies in no free cell.
  HRESULT Run(QORPolyPathPlanningPath& path);

 private:
  using Node = QORPolyPathPlanningBIHNode;
  /// How the search has come to the free cell of a node.
  struct QORPolyPathPlanningGraphNode {
    Node* predecessor;  ///< null for the cell of the start
    QORMathPoint entry;
    double length;  ///< of the way to the entry
  };
  struct Candidate {
    double estimate;
    std::size_t number;  ///< in the order of their coming
    Node* node;
    bool isCell;  ///< stands for the node's free cell, and not for all that lies in its box
    QORPolyPathPlanningGraphNode way;
    bool operator<(const Candidate& other) const {
      return estimate != other.estimate ? estimate > other.estimate : number < other.number;
    }
  };

  Node* Locate(const QORMathPoint& point) const;
  void OfferNeighbors(Node& from, Node& within);
  void Offer(Node& from, Node& node, bool isCell);
  void TraceBack(Node* last, QORPolyPathPlanningPath& path) const;

  const QORPolyPathPlanningBIHTree& _tree;
  QORMathPoint _start, _target;
  std::unordered_map<const Node*, QORPolyPathPlanningGraphNode> _reached;
  std::priority_queue<Candidate> _open;
  std::size_t _nbCandidates = 0;
  std::vector<Node*> _stack;
};
