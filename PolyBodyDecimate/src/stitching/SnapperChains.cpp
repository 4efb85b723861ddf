// Closes the cracks between faces like a zip. Nodes of several boundaries that lie within the tolerance have
// been matched into *groups* before. The boundary is cut there into *chains*, and two chains between the same
// groups are the two sides of a crack.
//
// `MatchRims` walks along both sides at once, as one merges two sorted lists: of the two next points, the one
// nearer to the other side goes on, and meets a point or a place on a bar there. If no point is within the
// tolerance, the chains do not belong together. Afterwards the bars are split at the meetings and the nodes
// are merged. The walk is linear in the points of both chains, and each chain is compared with all others at
// its group.

#include <algorithm>
#include <array>
#include <cmath>
#include <iterator>
#include <utility>
#include <vector>

#include "QORPolyBodyBarGraphCollapser.h"
#include "QORPolyBodyBarGraphSnapper.h"

using namespace Poly::Decimate;
using Snapper = QORPolyBodyBarGraphSnapper;

namespace {

/// The points along a chain, and those along another one.
using Rim = std::vector<QORMathPoint>;

/// A point of a rim, or a place on the bar behind it.
struct Place {
  std::size_t point = 0;
  double share = 0;  ///< of the bar
  bool operator==(const Place&) const = default;
};

/// Where two rims are to meet. One of them may stand still from one meeting to the next: there the other has
/// points that are too close to each other.
using Meeting = std::array<Place, 2>;

/// Walks along two rims that have common ends, and returns where they meet, in order; nothing if they part by
/// more than the tolerance. A point that is within the tolerance of an end of the other rim's bar meets that
/// end, another one meets its foot on the bar.
std::vector<Meeting> MatchRims(const Rim& a, const Rim& b, double tolerance) {
  const Rim* const rims[] = {&a, &b};
  struct Step {
    double distance = HUGE_VAL;
    int side = 0;  ///< of the point that goes on
    Place other;   ///< where it meets the other rim
  };
  std::vector<Meeting> meetings(1);
  const auto getNext = [&](int side) { return meetings.back()[side].point + 1; };
  const auto isNextLast = [&](int side) { return getNext(side) + 1 == rims[side]->size(); };
  const auto isAtEnd = [&](int side) { return getNext(side) == rims[side]->size(); };
  const auto getPoint = [&](int side, const Place& place) {
    const QORMathPoint& point = (*rims[side])[place.point];
    return place.share == 0 ? point : point + ((*rims[side])[place.point + 1] - point) * place.share;
  };
  const auto findStep = [&](int side) {
    const int across = 1 - side;
    const QORMathPoint& point = (*rims[side])[getNext(side)];
    const Place before = meetings.back()[across];
    const QORMathPoint start = getPoint(across, before);
    const double toStart = point.DistanceTo(start);
    if (isAtEnd(across)) return Step{toStart, side, before};
    const Place after{getNext(across)};
    const QORMathPoint end = getPoint(across, after);
    const double toEnd = point.DistanceTo(end);
    if (std::min(toStart, toEnd) < tolerance)
      return toStart < toEnd ? Step{toStart, side, before} : Step{toEnd, side, after};
    const QORMathVector bar = end - start;
    const double share = (point - start) * bar / bar.SquareNorm();
    if (!(share > 0 && share < 1)) return Step{};
    return Step{point.DistanceTo(start + bar * share),
                side,
                {before.point, before.share + share * (1 - before.share)}};
  };

  while (!isAtEnd(0) || !isAtEnd(1)) {
    if (!isAtEnd(0) && !isAtEnd(1) && isNextLast(0) && isNextLast(1)) {
      meetings.push_back({Place{a.size() - 1}, Place{b.size() - 1}});
      break;
    }
    // An end waits for the other one.
    Step best;
    for (const int side : {0, 1})
      if (!isAtEnd(side) && (isAtEnd(1 - side) || !isNextLast(side)))
        if (const Step step = findStep(side); step.distance < best.distance) best = step;
    if (!(best.distance < tolerance)) return {};
    Meeting& meeting = meetings.emplace_back();
    meeting[best.side] = {meetings[meetings.size() - 2][best.side].point + 1};
    meeting[1 - best.side] = best.other;
  }
  return meetings;
}

}  // namespace

/// Cuts the boundary into chains from group to group, finds where two chains that have the same ends meet,
/// and merges them there. Chains whose faces are turned against each other come last.
class Snapper::ChainZipper {
 public:
  ChainZipper(Snapper& snapper, SnapRegistry& registry, QORSetOfInt& zipped)
      : _snapper(snapper),
        _graph(*snapper._graph),
        _registry(registry),
        _zipped(zipped),
        _collapser(_graph, true, false) {}

  HRESULT Run() {
    BuildChains();
    for (const bool areOpposed : {false, true})
      ForEachPair(areOpposed, [&](const Pairing& pairing) { Zip(pairing); });
    return _result;
  }

 private:
  struct Pairing {
    int chains[2];
  };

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
          const Pairing pairing{{chains[k], chains[j]}};
          if (!GetEndGroup(chains[k]) || GetEndGroup(chains[k]) != GetEndGroup(chains[j]) ||
              FindMeetings(pairing).empty())
            continue;
          act(pairing);
        }
    }
  }

  /// The nodes along a chain.
  std::vector<int> GetNodes(int chain) const {
    std::vector<int> nodes{GetStart(chain)};
    for (const int bar : _registry.GetChain(chain).bars) nodes.push_back(_graph.GetMate(bar, nodes.back()));
    return nodes;
  }

  std::vector<Meeting> FindMeetings(const Pairing& pairing) const {
    Rim rims[2];
    for (const int side : {0, 1})
      for (const int node : GetNodes(pairing.chains[side])) {
        if (!node) return {};
        rims[side].push_back(_graph.GetPosition(node));
      }
    return MatchRims(rims[0], rims[1], _snapper._tolerance);
  }

  // ---- zipping ----

  /// Returns the node of a chain at each meeting. Bars are cut from their far ends on, so that the shares of
  /// the cuts before still count from the same point.
  std::vector<int> CutChain(int chain, int side, const std::vector<Meeting>& meetings) {
    const std::vector<int> nodes = GetNodes(chain);
    std::vector<int> bars = _registry.GetChain(chain).bars, result(meetings.size());
    double rest = 1;  // of the bar under way
    for (std::size_t i = meetings.size(); i-- > 0;) {
      const Place& place = meetings[i][side];
      if (i + 1 < meetings.size() && place == meetings[i + 1][side]) {
        result[i] = result[i + 1];
        continue;
      }
      if (i + 1 == meetings.size() || place.point != meetings[i + 1][side].point) rest = 1;
      if (place.share == 0) {
        result[i] = nodes[place.point];
        continue;
      }
      int& bar = bars[place.point];
      const bool isForward = _graph.Node0(bar) == nodes[place.point];
      const double share = place.share / std::exchange(rest, place.share);
      Split split;
      Note(_snapper.SplitBarAt(bar, isForward ? share : 1 - share, true, split));
      if (!split.node) return {};
      result[i] = split.node;
      if (!isForward) bar = split.bar;
    }
    return result;
  }

  void Zip(const Pairing& pairing) {
    // Anew, since nodes may have merged in the meantime.
    const std::vector<Meeting> meetings = FindMeetings(pairing);
    if (meetings.empty()) return;
    const std::vector<int> own = CutChain(pairing.chains[0], 0, meetings);
    const std::vector<int> other = CutChain(pairing.chains[1], 1, meetings);
    for (const int chain : pairing.chains) _registry.DeleteChain(chain);
    if (own.empty() || other.empty()) return;
    int node = 0;
    const auto merge = [&](int merged) {
      if (merged != node && _graph.IsNodeValid(node) && _graph.IsNodeValid(merged))
        Note(_collapser.Collapse(node, merged));
    };
    for (std::size_t i = 0; i < meetings.size() && SUCCEEDED(_result); ++i) {
      const bool stays = i > 0 && (own[i] == own[i - 1] || other[i] == other[i - 1]);
      const int before = node;
      // The end, where other chains may begin, keeps its place.
      if (!stays || (i + 1 == meetings.size() && _graph.IsNodeValid(own[i]))) node = own[i];
      if (stays) merge(before);
      merge(own[i]);
      merge(other[i]);
      if (!before || stays) continue;
      QORRawCollint bars;
      _graph.FindBars(before, node, bars);
      for (const int bar : bars) _zipped.Insert(bar);
    }
  }

  Snapper& _snapper;
  Graph& _graph;
  SnapRegistry& _registry;
  QORSetOfInt& _zipped;
  QORPolyBodyBarGraphCollapser _collapser;
  HRESULT _result = S_OK;
};

HRESULT Snapper::ZipChains(SnapRegistry& registry, QORSetOfInt& bars) {
  return ChainZipper(*this, registry, bars).Run();
}
