/*
 * Works out which faces to flip so that faces on both sides of a crack are oriented alike.
 * AddFacePair makes one node for each face and one bar for each pair, and adds up the crack
 * lengths that speak for equal or for opposed orientation. Once the pairs are in, DecideFaceFlips
 * spreads a decision through each connected part, whose first face is kept.
 */
#include "FaceOrientationGraph.h"

#include <algorithm>

namespace Poly::Decimate {

namespace {

/// Beside a short bar or a thin triangle, two lips may be paired the wrong way round. Such cracks are
/// outvoted by others that are so many times longer.
constexpr double ClearMajority = 3;

}  // namespace

int FaceOrientationGraph::GetNode(const Lip& lip) {
  int node = 0;
  if (_nodeOfFace.Locate(lip.face, node)) return node;
  _graph.AddNode(node);
  _nodeOfFace.Insert(lip.face, node);
  // Nodes must be numbered from 1 without gaps, since the seed bar is found at the node number
  // minus 1. The same holds for bars and _relations.
  _seedBars.push_back(lip.seedBar);
  return node;
}

int FaceOrientationGraph::AddFacePair(const Lip& a, const Lip& b, double length) {
  const int first = GetNode(a), second = GetNode(b);
  int bar = _graph.FindBar(first, second);
  if (!bar) {
    _graph.AddBar(first, second, bar);
    _relations.emplace_back();
  }
  Relation& relation = _relations[bar - 1];
  (a.isOnLeft == b.isOnLeft ? relation.opposed : relation.alike) += length;
  return bar;
}

bool FaceOrientationGraph::IsConflictingPair(int bar) const {
  const auto [less, more] = std::minmax(_relations[bar - 1].alike, _relations[bar - 1].opposed);
  // Lengths of 1 and 2.5 conflict, as 2.5 < 3, but 1 and 3 do not. If one length is 0, there is no
  // conflict.
  return more < ClearMajority * less;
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
        // An opposed bar switches the decision: if A is kept, B opposed to A is flipped, and C
        // opposed to B is kept again.
        const State wanted = (states[node] == Flip) != _relations[bar - 1].IsOpposed() ? Flip : Keep;
        // A loop may ask for both states of one face. The first decision then stands, and S_FALSE
        // reports it.
        if (IsConflictingPair(bar) || (states[other] != Undecided && states[other] != wanted))
          result = S_FALSE;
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
