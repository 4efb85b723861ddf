// Zipping the boundary between the groups of matched nodes.

#include <algorithm>
#include <map>
#include <utility>

#include "FaceOrientationGraph.h"
#include "QORPolyBodyBarGraphCollapser.h"
#include "QORPolyBodyBarGraphFaceFlip.h"
#include "QORPolyBodyBarGraphSnapper.h"

using namespace Poly::Decimate;
using Snapper = QORPolyBodyBarGraphSnapper;

/// Cuts the boundary into chains from group to group, pairs the bars of two chains that have the same ends,
/// and merges their nodes. Chains whose faces are turned against each other wait until all others are zipped.
class Snapper::ChainZipper : private QORPolyBodyBarGraphFaceFlip::Observer {
 public:
  ChainZipper(Snapper& snapper, SnapRegistry& registry, QORSetOfInt& zipped)
      : _snapper(snapper),
        _graph(*snapper._graph),
        _registry(registry),
        _zipped(zipped),
        _collapser(_graph, true, false) {}

  HRESULT Run() {
    BuildChains();
    ForEachPair(false, [&](const Pairing& pairing) { Zip(pairing); });
    if (!_snapper._flip) return _result;

    std::vector<Pairing> opposed;
    ForEachPair(true, [&](const Pairing& pairing) { opposed.push_back(pairing); });
    std::vector<int> seedBars;
    _orientations.DecideFaceFlips(seedBars);
    for (const int bar : seedBars)
      if (_graph.IsBarValid(bar) && _flipped.Insert(bar) == S_OK)
        QORPolyBodyBarGraphFaceFlip::Flip(_graph, bar, this);
    for (const Pairing& pairing : opposed)
      if (!_orientations.IsConflictingPair(pairing.relation) && IsWaiting(pairing.chains[0]) &&
          IsWaiting(pairing.chains[1]))
        Zip(pairing);
    return _result;
  }

 private:
  /// How far beyond the ends of a bar, as a share of its length, a node still falls onto it.
  static constexpr double Overhang = 0.001;

  struct Pairing {
    int chains[2];
    std::vector<int> bars[2] = {};  ///< those at the same place are to be one
    int relation = 0;               ///< its bar in the graph of orientations
  };
  /// The walk along one of two chains that are being paired.
  struct Walk {
    int chain, node;
    std::size_t next = 0;      ///< the bar of the chain that leaves `node`
    bool hasAdvanced = false;  ///< up to the far node of the other chain's bar, which has to follow now
  };
  enum class Step { Refused, Merged, Matched, Split };

  void ReactToFlipBar(int bar) override { _flipped.Insert(bar); }
  void Note(HRESULT code) { _result = FirstFailure(_result, FAILED(code) ? code : S_OK); }

  // ---- chains ----

  bool IsFree(int bar) const { return _graph.IsBoundaryBar(bar) && !_graph.IsWireBar(bar); }

  void BuildChains() {
    for (int group = 1; group <= _registry.GetNbGroups(); ++group)
      for (const int node : _registry.GetGroup(group).nodes)
        for (const int bar : BarsAt(_graph, node)) {
          if (!IsFree(bar) || _registry.GetChainOfBar(bar)) continue;
          const int chain = _registry.NewChain();
          if (WalkChain(chain, node, bar) != node) _registry.GetGroup(group).chains.push_back(chain);
        }
  }

  /// Returns the node at which the chain ends: in a group, at a branch, or where another face begins.
  int WalkChain(int number, int node, int bar) {
    BoundaryChain& chain = _registry.GetChain(number);
    chain.isFaceOnLeft = _graph.GetAdjacentFace(node, bar) != 0;
    const auto faceOf = [&](int from, int along) {
      return chain.isFaceOnLeft ? _graph.GetAdjacentFace(from, along) : _graph.GetAdjacentFaceCW(from, along);
    };
    chain.face = faceOf(node, bar);
    chain.isFirstForward = node == _graph.Node0(bar);
    for (;;) {
      _registry.AddChainBar(number, bar);
      node = _graph.GetMate(bar, node);
      chain.isLastForward = node == _graph.Node1(bar);
      if (_registry.GetGroupOfNode(node)) return node;
      int next = 0;
      for (const int other : BarsAt(_graph, node))
        if (other != bar && IsFree(other)) next = next ? 0 : other;
      if (!next || _registry.GetChainOfBar(next) || faceOf(node, next) != chain.face) return node;
      bar = next;
    }
  }

  bool IsWaiting(int number) const {
    const std::vector<int>& bars = _registry.GetChain(number).bars;
    return _registry.ChainExists(number) && _graph.IsBarValid(bars.front()) && _graph.IsBarValid(bars.back());
  }
  int GetStart(int number) const {
    const BoundaryChain& chain = _registry.GetChain(number);
    return chain.isFirstForward ? _graph.Node0(chain.bars.front()) : _graph.Node1(chain.bars.front());
  }
  int GetEndGroup(int number) const {
    const BoundaryChain& chain = _registry.GetChain(number);
    return _registry.GetGroupOfNode(chain.isLastForward ? _graph.Node1(chain.bars.back())
                                                        : _graph.Node0(chain.bars.back()));
  }

  double GetLength(const std::vector<int>& bars) const {
    double length = 0;
    for (const int bar : bars)
      if (_graph.IsBarValid(bar))
        length += (_graph.GetPosition(_graph.Node1(bar)) - _graph.GetPosition(_graph.Node0(bar))).Norm();
    return length;
  }

  // ---- pairing ----

  /// Calls `act` for the chains of two faces that can be paired, and that face the same way or not.
  template <class Act>
  void ForEachPair(bool areOpposed, const Act& act) {
    for (int group = 1; group <= _registry.GetNbGroups(); ++group) {
      const std::vector<int> chains = _registry.GetGroup(group).chains;
      for (std::size_t k = 1; k < chains.size(); ++k)
        for (std::size_t j = 0; j < k && SUCCEEDED(_result) && IsWaiting(chains[k]); ++j) {
          const BoundaryChain &a = _registry.GetChain(chains[k]), &b = _registry.GetChain(chains[j]);
          if (!IsWaiting(chains[j]) || a.face == b.face || (a.isFaceOnLeft == b.isFaceOnLeft) != areOpposed)
            continue;
          Pairing pairing{{chains[k], chains[j]}};
          if (!GetEndGroup(chains[k]) || GetEndGroup(chains[k]) != GetEndGroup(chains[j]) ||
              !PairChains(pairing))
            continue;
          if (_snapper._flip)
            pairing.relation = _orientations.AddFacePair({a.face, a.isFaceOnLeft, pairing.bars[0][0]},
                                                         {b.face, b.isFaceOnLeft, pairing.bars[1][0]},
                                                         GetLength(pairing.bars[0]));
          act(pairing);
        }
    }
  }

  /// The two walks take turns: each goes on as long as its next node falls onto the bar of the other.
  bool PairChains(Pairing& pairing) {
    Walk walks[2] = {{pairing.chains[0], GetStart(pairing.chains[0])},
                     {pairing.chains[1], GetStart(pairing.chains[1])}};
    const auto barsLeft = [&](const Walk& walk) {
      return _registry.GetChain(walk.chain).bars.size() - walk.next;
    };
    for (int side = 0, nbFailures = 0; nbFailures < 2 && barsLeft(walks[0]) > 0 && barsLeft(walks[1]) > 0;) {
      Walk &own = walks[side], &other = walks[1 - side];
      const int bar = _registry.GetChain(own.chain).bars[own.next],
                opposite = _registry.GetChain(other.chain).bars[other.next];
      const int far = _graph.GetMate(bar, own.node), otherFar = _graph.GetMate(opposite, other.node);
      if (!far || !otherFar) return false;
      other.hasAdvanced = false;
      const Step step = ZipStep(own.node, far, other);
      if (step == Step::Refused) {
        nbFailures = own.hasAdvanced ? 0 : nbFailures + 1;
        if (own.hasAdvanced) other = {other.chain, otherFar, other.next + 1};
        side = 1 - side;
        continue;
      }
      nbFailures = 0;
      if (step == Step::Merged) {
        DropBar(own);
        continue;
      }
      const int piece = _registry.GetChain(other.chain).bars[other.next];
      pairing.bars[side].push_back(bar);
      pairing.bars[1 - side].push_back(piece);
      own = {own.chain, far, own.next + 1, step == Step::Matched};
      if (step == Step::Split) other = {other.chain, _graph.GetMate(piece, other.node), other.next + 1};
    }
    return !pairing.bars[0].empty() && barsLeft(walks[0]) <= 1 && barsLeft(walks[1]) <= 1;
  }

  /// Takes the bar out of its chain that has just collapsed into the node of the walk.
  void DropBar(const Walk& walk) {
    BoundaryChain& chain = _registry.GetChain(walk.chain);
    chain.bars.erase(chain.bars.begin() + walk.next);
    if (chain.bars.empty()) return;
    if (walk.next == 0) chain.isFirstForward = _graph.Node0(chain.bars.front()) == walk.node;
    if (walk.next == chain.bars.size()) chain.isLastForward = _graph.Node1(chain.bars.back()) == walk.node;
  }

  /// Finds the partner of `far`, the node after `node`, on the next bar of the other chain.
  Step ZipStep(int node, int far, const Walk& other) {
    std::vector<int>& bars = _registry.GetChain(other.chain).bars;
    const int bar = bars[other.next], otherFar = _graph.GetMate(bar, other.node);
    const int farGroup = _registry.GetGroupOfNode(far), target = _registry.GetGroupOfNode(otherFar);
    if (!farGroup) {
      const auto [distance, t] = _snapper.ProjectNode(far, other.node, otherFar);
      if (!(t > -Overhang && t < 1 + Overhang && distance < _snapper._tolerance)) return Step::Refused;
      const double toEnd = (_graph.GetPosition(far) - _graph.GetPosition(otherFar)).Norm();
      if (t < 1 && !(t > 0.5 && toEnd < _snapper._tolerance)) {
        const bool isForward = other.node == _graph.Node0(bar);
        Split split;
        Note(_snapper.SplitBarAt(bar, std::clamp(isForward ? t : 1 - t, 0.0, 1.0), true, split));
        if (!split.bar) return Step::Refused;
        bars.insert(bars.begin() + other.next + isForward, split.bar);
        return Step::Split;
      }
    } else if (farGroup != target) {
      return Step::Refused;
    }
    if (target && target == _registry.GetGroupOfNode(node)) {
      Note(_collapser.Collapse(node, far));
      return _graph.IsNodeValid(far) ? Step::Refused : Step::Merged;
    }
    if (!farGroup) _registry.AddGroupNode(_registry.GetOrAddGroup(otherFar), far);
    return Step::Matched;
  }

  // ---- zipping ----

  void Zip(const Pairing& pairing) {
    int node = GetStart(pairing.chains[0]);
    const auto merge = [&](int other) {
      if (other != node) Note(_collapser.Collapse(node, other));
    };
    merge(GetStart(pairing.chains[1]));
    for (const int chain : pairing.chains) _registry.DeleteChain(chain);
    for (std::size_t k = 0; k < pairing.bars[0].size() && SUCCEEDED(_result); ++k) {
      const int first = pairing.bars[0][k], second = pairing.bars[1][k];
      _zipped.Insert(second);
      _zipped.Insert(first);
      const int far = _graph.GetMate(first, node), otherFar = _graph.GetMate(second, node);
      if (!far || !otherFar) continue;
      node = far;
      merge(otherFar);
    }
  }

  Snapper& _snapper;
  Graph& _graph;
  SnapRegistry& _registry;
  QORSetOfInt& _zipped;
  QORPolyBodyBarGraphCollapser _collapser;
  FaceOrientationGraph _orientations;
  QORSetOfInt _flipped;  ///< bars; faces that were stitched exactly are one sheet, which turns once
  HRESULT _result = S_OK;
};

HRESULT Snapper::ZipChains(SnapRegistry& registry, QORSetOfInt& bars) {
  return ChainZipper(*this, registry, bars).Run();
}
