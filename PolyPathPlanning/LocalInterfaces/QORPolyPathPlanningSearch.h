#pragma once

#include <functional>
#include <queue>
#include <vector>

#include "QORPolyPathPlanningBIHTree.h"
#include "QORPolyPathPlanningPath.h"

namespace Poly::Planning {

/// One search through the free cells of a tree, best first: by the length of the way into a cell and from
/// there straight to the target. A node waits in the queue with its whole box and is only expanded when it is
/// its turn, so space is explored where a short way might lead.
class QORPolyPathPlanningSearch {
 public:
  QORPolyPathPlanningSearch(const QORPolyPathPlanningBIHTree& tree, const QORMathPoint& start,
                            const QORMathPoint& target)
      : _tree(tree), _start(start), _target(target) {}

  /// After so many steps, each to a free cell or into an unknown box, the search asks whether there can be no
  /// way, and ends if so.
  void AskAfter(std::size_t nbSteps, std::function<bool()> isHopeless) {
    _nbStepsBeforeAsking = nbSteps;
    _isHopeless = std::move(isHopeless);
  }
  /// Writes the way. Returns S_FALSE if there is none, and E_FAIL if one of the points lies in no free cell.
  HRESULT Run(QORPolyPathPlanningPath& path);

 private:
  using Node = QORPolyPathPlanningBIHNode;
  using Box = QORBIHContent::Box;
  /// The best way that the search knows into the free cell of a node.
  struct QORPolyPathPlanningGraphNode {
    Node* node;
    unsigned predecessor;  ///< its record; the cell of the start has record 0
    bool isReached;        ///< it has had its turn, and the way is settled
    QORMathPoint entry;
    double length;  ///< of the way to the entry
    double estimate;
  };
  /// The cell of a record, or all that lies beside it in a node that was not expanded.
  struct Candidate {
    double estimate;
    Node* beside;  ///< null for the cell itself
    unsigned record;
    bool operator<(const Candidate& other) const {
      return estimate != other.estimate ? estimate > other.estimate : record < other.record;
    }
  };

  Node* Locate(const QORMathPoint& point) const;
  QORPolyPathPlanningGraphNode* FindRecord(const Node& node);
  QORPolyPathPlanningGraphNode Enter(Node& node, unsigned from, const Box& portal) const;
  void OfferNeighbors(unsigned from, Node& within, double turn);
  void OfferCell(Node& node, unsigned from, const Box& portal);
  void TraceBack(unsigned last, QORPolyPathPlanningPath& path) const;

  const QORPolyPathPlanningBIHTree& _tree;
  QORMathPoint _start, _target;
  std::vector<QORPolyPathPlanningGraphNode> _records;
  std::priority_queue<Candidate> _open;
  std::vector<Node*> _stack;
  std::size_t _nbStepsBeforeAsking = 0;
  std::function<bool()> _isHopeless;  ///< null once it has been asked
};

}  // namespace Poly::Planning
