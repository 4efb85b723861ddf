#pragma once

#include <vector>

#include "QORMathPoint.h"

namespace QORPolyHoleFillingUtils {

class QORFront;
class QORFrontRule;

/// A step that a rule could make at a node of the front.
struct Candidate {
  double score = 0.0;   ///< greater is better
  double radius = 0.0;  ///< the candidates of nodes within it are made anew after the step
  int nodeId = -1;
  QORMathPoint point;            ///< the new point, or the position of the distant node
  int secondNodeId = -1;         ///< the distant node, if the rule has one
  QORFrontRule* rule = nullptr;  ///< null: no step is possible
};

/// Keeps the latest candidate of each node and hands out the best one: the greatest score and, among equal
/// scores, the youngest node. Earlier candidates stay in the heap and are passed over when they come up.
class CandidateQueue {
 public:
  explicit CandidateQueue(QORFront& front) : _front(front) {}

  void Push(const Candidate& candidate);
  /// Returns false when no candidate is left whose nodes are still on the front.
  bool Pop(Candidate& candidate);

 private:
  QORFront& _front;
  std::vector<std::pair<double, int>> _heap;  ///< score and node id
  std::vector<Candidate> _latest;             ///< by node id; without a rule once it is handed out
};

}  // namespace QORPolyHoleFillingUtils
