#include "FaceOrientationGraph.h"

namespace Poly::Decimate {

int FaceOrientationGraph::GetNode(const Lip& lip) {
  int node = 0;
  if (_nodeOfFace.Locate(lip.face, node)) return node;
  _graph.AddNode(node);
  _nodeOfFace.Insert(lip.face, node);
  _seedBars.push_back(lip.seedBar);
  return node;
}

int FaceOrientationGraph::AddFacePair(const Lip& a, const Lip& b) {
  const Relation relation = a.isOnLeft == b.isOnLeft ? Opposed : Alike;
  const int first = GetNode(a), second = GetNode(b);
  int bar = _graph.FindBar(first, second);
  if (!bar) {
    _graph.AddBar(first, second, bar);
    _relations.push_back(relation);
  }
  if (_relations[bar - 1] != relation) _relations[bar - 1] = Conflict;
  return bar;
}

HRESULT FaceOrientationGraph::DecideFaceFlips(std::vector<int>& seedBars) const {
  enum State : char { Undecided, Keep, Flip };
  std::vector<State> states(_graph.GetMaxNodeIndex() + 1, Undecided);
  HRESULT result = S_OK;
  std::vector<int> queue;
  for (const int seed : QORPolyBarGraphNodeIterator(_graph)) {
    if (states[seed] != Undecided) continue;
    states[seed] = Keep;
    queue = {seed};
    for (std::size_t next = 0; next < queue.size(); ++next) {
      const int node = queue[next];
      for (const int bar : QORPolyBarGraphNodeBarIterator(_graph, node)) {
        const int other = _graph.GetMate(bar, node);
        const State wanted = (states[node] == Flip) != (_relations[bar - 1] == Opposed) ? Flip : Keep;
        if (IsConflictingPair(bar) || (states[other] != Undecided && states[other] != wanted)) result = S_FALSE;
        if (IsConflictingPair(bar) || states[other] != Undecided) continue;
        states[other] = wanted;
        queue.push_back(other);
        if (wanted == Flip) seedBars.push_back(_seedBars[other - 1]);
      }
    }
  }
  return result;
}

}  // namespace Poly::Decimate
