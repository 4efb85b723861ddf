/*
 * Maintains a graph of nodes and bars in which the bars round each node are ordered into fans,
 * either closed rings or open runs. Numbers start at 1; each end of a bar holds its neighbours in
 * the fan, and a node lists its fans by their first bars. The edits check their arguments, tell
 * the observers, and change the links through the step methods at the top. Larger changes copy a
 * node's links into a list, alter the list and write it back with SetLinks. Removed items leave an
 * emptied slot, so the other numbers stay valid.
 */
#include "QORPolyBarGraph.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

#include "PolyLargeArray.h"
#include "PolySmallVector.h"
#include "QORAssert.h"
#include "QORPolyBarGraphObserver.h"

using GraphObserver = QORPolyBarGraphObserver;

// ---- steps ----

void QORPolyBarGraph::AppendFan(int bar, int node) {
  // The bar becomes an open fan of its own. Negative numbers mark the open ends: the first bar's
  // `previous` is minus the last bar, and the last bar's `next` is minus the first, so a lone bar
  // 7 holds -7 in both. A closed fan has positive links all round.
  Node& at = _nodes[node - 1];
  *Find(bar, node) = {.node = node, .next = -bar, .previous = -bar, .previousFan = at.lastFan};
  (at.lastFan ? Find(at.lastFan, node)->nextFan : at.firstFan) = bar;
  at.lastFan = bar;
  ++at.nbBars;
}

/// In the node's list of fans, `heir` takes the place of `fan`; 0 takes the fan out.
void QORPolyBarGraph::ReplaceFan(int fan, int node, int heir) {
  Node& at = _nodes[node - 1];
  // Only the first bar of a fan carries links to other fans, so they are taken from the old start
  // before the heir gets them.
  const int previous = std::exchange(Find(fan, node)->previousFan, 0);
  const int next = std::exchange(Find(fan, node)->nextFan, 0);
  (previous ? Find(previous, node)->nextFan : at.firstFan) = heir ? heir : next;
  (next ? Find(next, node)->previousFan : at.lastFan) = heir ? heir : previous;
  if (!heir) return;
  Find(heir, node)->previousFan = previous;
  Find(heir, node)->nextFan = next;
}

// Makes `after` follow `bar`, which must be the last bar of its fan while `after` is the first of
// its own. With fans 1, 2 and 3, 4, joining 2 to 3 sets the previous of 1 to -4 and the next of 4
// to -1, and fan 3 leaves the list. If both are ends of the same fan, it closes instead.
void QORPolyBarGraph::Join(int bar, int node, int after) {
  End &before = *Find(bar, node), &behind = *Find(after, node);
  QOR_ASSERT(before.next < 0 && behind.previous < 0);
  const int first = -std::exchange(before.next, after), last = -std::exchange(behind.previous, bar);
  if (first == after) return;  // the fan is closed now and still starts there
  Find(first, node)->previous = -last;
  Find(last, node)->next = -first;
  ReplaceFan(after, node, 0);
}

void QORPolyBarGraph::Detach(int bar, int node) {
  const End end = *Find(bar, node);
  const int previous = std::abs(end.previous), next = std::abs(end.next);  // round an open fan as well
  // A bar that starts a fan hands its place in the list to the next bar; a lone bar takes its fan
  // out with it.
  if (end.previousFan || _nodes[node - 1].firstFan == bar) ReplaceFan(bar, node, next == bar ? 0 : next);
  --_nodes[node - 1].nbBars;
  if (next == bar) return;
  // The gap stays open if the bar was at an open end. A fan of two also becomes open, because the
  // one bar left must point to itself with a negative number. Otherwise the neighbours are linked
  // directly.
  const int sign = end.previous < 0 || end.next < 0 || previous == next ? -1 : 1;
  Find(previous, node)->next = sign * next;
  Find(next, node)->previous = sign * previous;
}

// Leaves the fans alone, so the caller has to detach the bar or rebuild the nodes round it. The
// slot is kept, as the other bars are found by their position.
void QORPolyBarGraph::Erase(int bar) {
  _bars[bar - 1] = {};
  --_nbBars;
}

std::vector<QORPolyBarGraph::Link> QORPolyBarGraph::GetLinks(int node) const {
  std::vector<Link> links;
  links.reserve(GetNbBars(node));
  for (const int bar : QORPolyBarGraphNodeBarIterator(*this, node))
    links.push_back({bar, NextBarInFan(node, bar)});
  return links;
}

/// The node gets exactly these bars, which all have an end there.
void QORPolyBarGraph::SetLinks(int node, const std::vector<Link>& links) {
  // Clearing the node also resets its bar count, which AppendFan builds up again. All bars must be
  // lone fans before the first Join, since Join needs open ends on both sides. A bar that would
  // follow itself is left as an open fan.
  _nodes[node - 1] = {};
  for (const Link& link : links) AppendFan(link.bar, node);
  for (const Link& link : links)
    if (link.next && link.next != link.bar) Join(link.bar, node, link.next);
}

/// The bar that is left follows what `first` followed, and is followed by what followed `second`.
void QORPolyBarGraph::MergeBarsAt(int node, int first, int second, int kept) {
  const int removed = first + second - kept;
  const int afterFirst = NextBarInFan(node, first), afterSecond = NextBarInFan(node, second);
  // The two bars are neighbours here, so taking one out already gives the right order.
  if (afterFirst == second) return Detach(removed, node);
  const auto resolve = [&](int next) {
    if (next == second) next = afterFirst;
    return next == first ? kept : next;
  };
  // In the fan 1, 2, 3, 4 closed, with first 1, second 3 and kept 1, bar 1 is now followed by 4
  // and 4 by 1. Bar 2 was followed by 3 and now gets what followed 1, which is 2 itself, so it
  // ends up as a lone fan.
  std::vector<Link> links = GetLinks(node);
  std::erase_if(links, [removed](const Link& link) { return link.bar == removed; });
  for (Link& link : links) link.next = resolve(link.bar == kept ? afterSecond : link.next);
  SetLinks(node, links);
}

// Opens the fan behind `bar`: a closed fan becomes one open fan, an open one falls into two. The
// bar must have an end at the node.
void QORPolyBarGraph::CutFan(int bar, int node) {
  std::vector<Link> links = GetLinks(node);
  std::ranges::find(links, bar, &Link::bar)->next = 0;
  SetLinks(node, links);
}

// The list must hold all bars of each fan it touches, at both of their nodes, or a fan would be
// left half turned. Swapping the links carries their signs along, so open ends stay marked as
// open.
void QORPolyBarGraph::ReverseFans(std::span<const int> bars) {
  // An open fan starts at its other end afterwards.
  for (const int bar : bars)
    for (const End& end : _bars[bar - 1].ends)
      if (end.previous < 0 && -end.previous != bar) ReplaceFan(bar, end.node, -end.previous);
  for (const int bar : bars)
    for (End& end : _bars[bar - 1].ends) std::swap(end.next, end.previous);
}

void QORPolyBarGraph::MoveFan(int node, int fan, int heir) {
  ReplaceFan(fan, node, 0);
  Node& to = _nodes[heir - 1];
  Find(fan, node)->previousFan = to.lastFan;
  (to.lastFan ? Find(to.lastFan, heir)->nextFan : to.firstFan) = fan;
  to.lastFan = fan;
  // The walk ends when it comes back to a bar whose end has already been moved, as Find no longer
  // sees it at `node`. The absolute value leads from the last bar of an open fan back to its
  // first. No bar of the fan may already end at `heir`.
  for (int bar = fan; End* const end = Find(bar, node); bar = std::abs(end->next)) {
    end->node = heir;
    --_nodes[node - 1].nbBars;
    ++to.nbBars;
  }
}

/// Where a fan comes to a bar between the two nodes, it goes on behind that bar at the other node.
void QORPolyBarGraph::MergeFans(int kept, int removed, std::span<const int> between) {
  // The bars in `between` have to be sorted for this search.
  const auto isBetween = [&](int bar) { return std::binary_search(between.begin(), between.end(), bar); };
  std::vector<Link> links;
  for (const int node : {kept, removed})
    for (const int bar : QORPolyBarGraphNodeBarIterator(*this, node)) {
      if (isBetween(bar)) continue;
      int next = NextBarInFan(node, bar);
      // Each pass changes to the other node: with nodes 3 and 5, `at` goes from 3 to 8 - 3 = 5. If
      // bar 1 is followed by 9 at node 3, and 9 by 4 at node 5, then 1 is followed by 4. A fan
      // that stops gives 0, which ends the walk too.
      for (int at = node; isBetween(next); next = NextBarInFan(at, next)) at = kept + removed - at;
      links.push_back({bar, next});
    }
  // Nothing is changed before this point, because the links of both nodes were still being
  // followed. The ends have to move to `kept` before SetLinks looks them up there.
  for (const int bar : between) Erase(bar);
  for (const Link& link : links)
    if (End* const end = Find(link.bar, removed)) end->node = kept;
  SetLinks(kept, links);
}

/// The usual case of `MergeFans`, without any list. Returns false, and changes nothing, unless each of the
/// two nodes has one closed fan of several bars.
bool QORPolyBarGraph::SpliceClosedFans(int kept, int removed, int bar) {
  for (const int node : {kept, removed}) {
    const Node& at = _nodes[node - 1];
    // A first bar without a previous one means the fan is open.
    if (at.firstFan != at.lastFan || at.nbBars < 2 || !PreviousBarInFan(node, at.firstFan)) return false;
  }
  const End atKept = *Find(bar, kept), atRemoved = *Find(bar, removed);
  // Moves the ends of the removed node's other bars over, going once round from behind `bar`.
  for (int moved = atRemoved.next; moved != bar;) {
    End& end = *Find(moved, removed);
    end.node = kept;
    moved = end.next;
  }
  // If 9 lies between 1 and 2 at the kept node, and between 3 and 4 at the removed one, the ring
  // now runs from 1 to 4 and from 3 to 2.
  Find(atKept.previous, kept)->next = atRemoved.next;
  Find(atRemoved.next, kept)->previous = atKept.previous;
  Find(atRemoved.previous, kept)->next = atKept.next;
  Find(atKept.next, kept)->previous = atRemoved.previous;
  Node& at = _nodes[kept - 1];
  if (at.firstFan == bar) at.firstFan = at.lastFan = atKept.next;
  // The shared bar was counted at both nodes and is gone from both, hence the 2.
  at.nbBars += _nodes[removed - 1].nbBars - 2;
  Erase(bar);
  return true;
}

// ---- edits ----

void QORPolyBarGraph::Reserve(int nbNodes, int nbBars) {
  Poly::ReserveLarge(_nodes, nbNodes, Poly::CallingThread);
  Poly::ReserveLarge(_bars, nbBars, Poly::CallingThread);
}

HRESULT QORPolyBarGraph::AddNode(int& node) {
  _nodes.emplace_back();
  ++_nbNodes;
  node = ++_lastNode;
  // The data arrays grow before the observers are told, so that they can already use the new
  // number.
  GrowData();
  return _observers.Tell([&](GraphObserver& observer) { return observer.ReactToAddNode(*this, node); });
}

HRESULT QORPolyBarGraph::TellObserversOfMove(int node) {
  return _observers.Tell([&](GraphObserver& observer) { return observer.MoveNode(*this, node); });
}

HRESULT QORPolyBarGraph::AddBar(int node1, int node2, int& bar) {
  // A bar of 0 tells the caller that nothing was added; a failing observer leaves the new bar in
  // place.
  bar = 0;
  if (!IsNodeValid(node1) || !IsNodeValid(node2) || node1 == node2) return E_INVALIDARG;
  _bars.push_back({{{node1}, {node2}}});
  ++_nbBars;
  bar = ++_lastBar;
  GrowData();
  AppendFan(bar, node1);
  AppendFan(bar, node2);
  return _observers.Tell(
      [&](GraphObserver& observer) { return observer.ReactToAddBar(*this, node1, node2, bar); });
}

HRESULT QORPolyBarGraph::LinkBars(int bar, int node, int after) {
  const End *const before = Find(bar, node), *const behind = Find(after, node);
  if (!before || !behind) return E_INVALIDARG;
  if (before->next == after) return S_OK;
  // Both places must be free; an existing link has to be undone with UnlinkBar first.
  if (before->next > 0 || behind->previous > 0) return E_FAIL;
  const HRESULT result = _observers.Tell(
      [&](GraphObserver& observer) { return observer.PrepareToLinkBar(*this, bar, node, after); });
  if (SUCCEEDED(result)) Join(bar, node, after);
  return result;
}

HRESULT QORPolyBarGraph::UnlinkBar(int bar, int node) {
  if (!Find(bar, node)) return E_INVALIDARG;
  const int after = NextBarInFan(node, bar);
  if (!after) return S_FALSE;
  CutFan(bar, node);
  return _observers.Tell(
      [&](GraphObserver& observer) { return observer.ReactToUnlinkBar(*this, bar, node, after); });
}

HRESULT QORPolyBarGraph::RemoveBar(int bar) {
  if (!IsBarValid(bar)) return E_INVALIDARG;
  // Observers are asked while the bar is still in place, and a failure leaves the graph unchanged.
  const HRESULT result =
      _observers.Tell([&](GraphObserver& observer) { return observer.PrepareToRemoveBar(*this, bar); });
  if (FAILED(result)) return result;
  Detach(bar, Node0(bar));
  Detach(bar, Node1(bar));
  Erase(bar);
  return S_OK;
}

HRESULT QORPolyBarGraph::RemoveNode(int node) {
  if (!IsNodeValid(node)) return E_INVALIDARG;
  HRESULT result =
      _observers.Tell([&](GraphObserver& observer) { return observer.PrepareToRemoveNode(*this, node); });
  if (FAILED(result)) return result;
  // The node can no longer be kept from going, so failures are only remembered. Detaching the
  // first bar brings another to the front until no fan is left.
  while (const int bar = GetFirstFan(node)) {
    result = FirstFailure(result, _observers.Tell([&](GraphObserver& observer) {
      return observer.PrepareToRemoveBar(*this, bar);
    }));
    Detach(bar, Node0(bar));
    Detach(bar, Node1(bar));
    Erase(bar);
  }
  _nodes[node - 1].nbBars = Removed;
  --_nbNodes;
  return result;
}

HRESULT QORPolyBarGraph::MergeNodes(int kept, int removed) {
  if (!IsNodeValid(kept) || !IsNodeValid(removed) || kept == removed) return E_INVALIDARG;
  HRESULT result = _observers.Tell(
      [&](GraphObserver& observer) { return observer.PrepareToMergeNodes(*this, kept, removed); });
  if (FAILED(result)) return result;
  Poly::SmallVector<int, 4> between;
  // The bars joining the two nodes are found from the node with fewer bars.
  const int smaller = GetNbBars(kept) < GetNbBars(removed) ? kept : removed;
  for (const int bar : QORPolyBarGraphNodeBarIterator(*this, smaller))
    if (GetMate(bar, smaller) == kept + removed - smaller) between.push_back(bar);
  std::sort(between.begin(), between.end());
  for (const int bar : between)
    result = FirstFailure(result, _observers.Tell([&](GraphObserver& observer) {
      return observer.PrepareToRemoveBar(*this, bar);
    }));

  // The data are merged while the fans of both nodes are intact, since the derived class walks
  // them to match corners.
  MergeNodeData(kept, removed);
  if (between.size() != 1 || !SpliceClosedFans(kept, removed, between[0]))
    MergeFans(kept, removed, {between.data(), between.size()});
  _nodes[removed - 1] = {0, 0, Removed};
  --_nbNodes;
  return FirstFailure(result, _observers.Tell([&](GraphObserver& observer) {
    return observer.ReactToMergeNodes(*this, kept, removed);
  }));
}

HRESULT QORPolyBarGraph::MergeBars(int node1, int kept, int node2, int removed) {
  if (!node2 || kept == removed || GetMate(kept, node1) != node2 || GetMate(removed, node1) != node2)
    return E_INVALIDARG;
  HRESULT result = _observers.Tell([&](GraphObserver& observer) {
    return observer.PrepareToMergeBars(*this, node1, kept, node2, removed);
  });
  if (FAILED(result)) return result;
  result =
      _observers.Tell([&](GraphObserver& observer) { return observer.PrepareToRemoveBar(*this, removed); });
  MergeBarData(node1, kept, node2, removed);
  // A fan runs the opposite way round at the other end of a bar, so the two bars change roles at
  // `node2`.
  MergeBarsAt(node1, kept, removed, kept);
  MergeBarsAt(node2, removed, kept, kept);
  Erase(removed);
  return FirstFailure(result, _observers.Tell([&](GraphObserver& observer) {
    return observer.ReactToMergeBars(*this, node1, kept, node2, removed);
  }));
}

HRESULT QORPolyBarGraph::SplitBar(int bar, int& node, int& newBar) {
  node = newBar = 0;
  if (!IsBarValid(bar)) return E_INVALIDARG;
  const int second = Node1(bar);
  // The old order at the far node is read before the bar leaves it, and the new bar then takes its
  // place there. Splitting bar 4 from 1 to 2 with node 7 and new bar 9 gives 4 from 1 to 7 and 9
  // from 7 to 2.
  std::vector<Link> links = GetLinks(second);
  HRESULT result = AddNode(node);
  _bars.push_back({{{node}, {second}}});
  ++_nbBars;
  newBar = ++_lastBar;
  GrowData();

  for (Link& link : links)
    for (int* const number : {&link.bar, &link.next})
      if (*number == bar) *number = newBar;
  _bars[bar - 1].ends[1].node = node;
  SetLinks(second, links);
  // The new node starts with a closed fan of its two bars; SplitBarData may open it where a face
  // is absent.
  SetLinks(node, {{bar, newBar}, {newBar, bar}});
  SplitBarData(bar, node, newBar);
  result = FirstFailure(result, _observers.Tell([&](GraphObserver& observer) {
    return observer.ReactToAddBar(*this, node, second, newBar);
  }));
  return FirstFailure(result, _observers.Tell([&](GraphObserver& observer) {
    return observer.ReactToSplitBar(*this, bar, node, newBar);
  }));
}

// ---- reading ----

int QORPolyBarGraph::FindBar(int node1, int node2) const {
  if (GetNbBars(node2) < GetNbBars(node1)) std::swap(node1, node2);
  // Several bars may join the same nodes; the lowest number makes the answer independent of the
  // order in the fans. It is 0 if there is none.
  int lowest = 0;
  for (const int bar : QORPolyBarGraphNodeBarIterator(*this, node1))
    if (GetMate(bar, node1) == node2 && (!lowest || bar < lowest)) lowest = bar;
  return lowest;
}

void QORPolyBarGraph::FindBars(int node1, int node2, QORRawCollint& bars) const {
  bars.RemoveAll();
  if (GetNbBars(node2) < GetNbBars(node1)) std::swap(node1, node2);
  for (const int bar : QORPolyBarGraphNodeBarIterator(*this, node1))
    if (GetMate(bar, node1) == node2) bars.Append(bar);
  // Sorted, because the order found depends on the node walked and on its fans.
  std::sort(bars.begin(), bars.end());
}

HRESULT QORPolyBarGraph::GetBar(int bar, int& node1, int& node2) const {
  if (!IsBarValid(bar)) return E_FAIL;
  node1 = _bars[bar - 1].ends[0].node, node2 = _bars[bar - 1].ends[1].node;
  return S_OK;
}
