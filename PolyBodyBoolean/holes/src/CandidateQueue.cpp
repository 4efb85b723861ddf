/*
 * Hands out the candidate with the highest score first; overtaken heap entries stay until they are
 * popped.
 */
#include "CandidateQueue.h"

#include "QORFront.h"

namespace QORPolyHoleFillingUtils {

void CandidateQueue::Push(const Candidate& candidate) {
  _latest.resize(_front.GetNbIds());
  Candidate& latest = _latest[candidate.nodeId];
  const bool isQueued = latest.rule && latest.score == candidate.score;
  latest = candidate;
  if (!candidate.rule || isQueued) return;
  _heap.emplace_back(candidate.score, candidate.nodeId);
  std::push_heap(_heap.begin(), _heap.end());
}

bool CandidateQueue::Pop(Candidate& candidate) {
  while (!_heap.empty()) {
    std::pop_heap(_heap.begin(), _heap.end());
    const auto [score, id] = _heap.back();
    _heap.pop_back();
    // After pushes scored 2, 3 and 2 for one node, three entries are queued: 3 no longer matches,
    // the first 2 counts, and clearing the rule drops the other.
    if (!_latest[id].rule || _latest[id].score != score) continue;
    candidate = _latest[id];
    _latest[id].rule = nullptr;
    if (_front.NodeOfId(id) && (candidate.secondNodeId == -1 || _front.NodeOfId(candidate.secondNodeId)))
      return true;
  }
  return false;
}

}  // namespace QORPolyHoleFillingUtils
