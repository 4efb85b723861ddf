/*
 * Keeps nodes joined by bars, both numbered from 1, together with the order in which the bars
 * follow one another around each node. At a node the bars form fans, chains held in the ends of
 * the bars, and each fan is listed at the node through the one bar that heads it. Small changes go
 * through Join and Detach, while larger ones read the links with GetLinks, edit that list and
 * rebuild the node with SetLinks. Removed slots stay in place, so the other numbers remain valid.
 * The first Prepare call of an edit can stop it; later failures are only returned.
 */
#include "QORPolyBarGraph.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

#include "QORAssert.h"
#include "QORPolyBarGraphObserver.h"

using Observer = QORPolyBarGraphObserver;

QORPolyBarGraph::End* QORPolyBarGraph::Find(int bar, int node) {
  if (!IsBarValid(bar) || node < 1) return nullptr;
  for (End& end : _bars[bar - 1].ends)
    if (end.node == node) return &end;
  return nullptr;
}

// ---- steps ----

void QORPolyBarGraph::AppendFan(int bar, int node) {
  Node& at = _nodes[node - 1];
  *Find(bar, node) = {node, -bar, -bar, 0, at.lastFan};
  (at.lastFan ? Find(at.lastFan, node)->nextFan : at.firstFan) = bar;
  at.lastFan = bar;
  ++at.nbBars;
}

/// In the node's list of fans, `heir` takes the place of `fan`; 0 takes the fan out.
void QORPolyBarGraph::ReplaceFan(int fan, int node, int heir) {
  Node& at = _nodes[node - 1];
  // Both list fields are cleared on the way out, since a bar that heads no fan must have 0 there.
  // Detach and GetNextFan count on this.
  const int previous = std::exchange(Find(fan, node)->previousFan, 0);
  const int next = std::exchange(Find(fan, node)->nextFan, 0);
  (previous ? Find(previous, node)->nextFan : at.firstFan) = heir ? heir : next;
  (next ? Find(next, node)->previousFan : at.lastFan) = heir ? heir : previous;
  if (!heir) return;
  Find(heir, node)->previousFan = previous;
  Find(heir, node)->nextFan = next;
}

// The bar must be the last of its fan and `after` the first of its own. With the open fans 1, 2
// and 3, 4, joining 2 to 3 gives bar 1 the previous link -4 and bar 4 the next link -1, and 3
// leaves the list because 1 heads the whole.
void QORPolyBarGraph::Join(int bar, int node, int after) {
  End &before = *Find(bar, node), &behind = *Find(after, node);
  QOR_ASSERT(before.next < 0 && behind.previous < 0);
  // The negative links are the direct way to the far sides of both fans, so they are read in the
  // same step that overwrites them.
  const int first = -std::exchange(before.next, after), last = -std::exchange(behind.previous, bar);
  if (first == after) return;  // the fan is closed now and still starts there
  Find(first, node)->previous = -last;
  Find(last, node)->next = -first;
  ReplaceFan(after, node, 0);
}

void QORPolyBarGraph::Detach(int bar, int node) {
  const End end = *Find(bar, node);
  const int previous = std::abs(end.previous), next = std::abs(end.next);  // round an open fan as well
  // Only the head of a fan is in the node's list. It shows by a previous fan or by being the first
  // one.
  if (end.previousFan || _nodes[node - 1].firstFan == bar) ReplaceFan(bar, node, next == bar ? 0 : next);
  --_nodes[node - 1].nbBars;
  if (next == bar) return;
  // An open fan must stay open, and a closed pair leaves a single bar, which counts as open.
  // Taking 2 out of the closed fan 1, 2, 3 links 1 and 3 with positive numbers both ways, so that
  // fan stays closed.
  const int sign = end.previous < 0 || end.next < 0 || previous == next ? -1 : 1;
  Find(previous, node)->next = sign * next;
  Find(next, node)->previous = sign * previous;
}

// Neighbours are not touched here, so the bar must have been detached, or its nodes must be
// rebuilt or given up by the caller.
void QORPolyBarGraph::Erase(int bar) {
  _bars[bar - 1] = {};
  --_nbBars;
}

// The last bar of an open fan is listed with 0 as its next; in a closed fan every bar has a next.
std::vector<QORPolyBarGraph::Link> QORPolyBarGraph::GetLinks(int node) const {
  std::vector<Link> links;
  links.reserve(GetNbBars(node));
  for (const int bar : QORPolyBarGraphNodeBarIterator(*this, node))
    links.push_back({bar, NextBarInFan(node, bar)});
  return links;
}

/// The node gets exactly these bars, which all have an end there.
void QORPolyBarGraph::SetLinks(int node, const std::vector<Link>& links) {
  // All former links at the node are lost here, so callers read them first. Each bar may be
  // followed once and preceded once, or the assertion in Join fails.
  _nodes[node - 1] = {};
  for (const Link& link : links) AppendFan(link.bar, node);
  // A bar that names itself as next stays an open fan of one. Merging can lead to such links when
  // all other bars of a fan are gone.
  for (const Link& link : links)
    if (link.next && link.next != link.bar) Join(link.bar, node, link.next);
}

/// The bar that is left follows what `first` followed, and is followed by what followed `second`.
void QORPolyBarGraph::MergeBarsAt(int node, int first, int second, int kept) {
  const int removed = first + second - kept;
  const int afterFirst = NextBarInFan(node, first), afterSecond = NextBarInFan(node, second);
  // The two are neighbours already, so taking either one out leaves the wanted order.
  if (afterFirst == second) return Detach(removed, node);
  // With the fans a, first, b and c, second, d the result is a, kept, d and c, b: what led to
  // `second` now leads to what followed `first`.
  const auto resolve = [&](int next) {
    if (next == second) next = afterFirst;
    return next == first ? kept : next;
  };
  std::vector<Link> links = GetLinks(node);
  std::erase_if(links, [removed](const Link& link) { return link.bar == removed; });
  for (Link& link : links) link.next = resolve(link.bar == kept ? afterSecond : link.next);
  SetLinks(node, links);
}

// ---- edits ----

HRESULT QORPolyBarGraph::AddNode(int& node) {
  _nodes.emplace_back();
  ++_nbNodes;
  node = GetMaxNodeIndex();
  return _observers.Tell([&](Observer& observer) { return observer.ReactToAddNode(*this, node); });
}

HRESULT QORPolyBarGraph::AddBar(int node1, int node2, int& bar) {
  bar = 0;
  if (!IsNodeValid(node1) || !IsNodeValid(node2) || node1 == node2) return E_INVALIDARG;
  // The ends get their nodes before AppendFan runs, as it finds them by node.
  _bars.push_back({{{node1}, {node2}}});
  ++_nbBars;
  bar = GetMaxBarIndex();
  AppendFan(bar, node1);
  AppendFan(bar, node2);
  return _observers.Tell(
      [&](Observer& observer) { return observer.ReactToAddBar(*this, node1, node2, bar); });
}

HRESULT QORPolyBarGraph::LinkBars(int bar, int node, int after) {
  const End *const before = Find(bar, node), *const behind = Find(after, node);
  if (!before || !behind) return E_INVALIDARG;
  if (before->next == after) return S_OK;
  // Linking never cuts an existing link; a bar that is followed, or preceded, by another one must
  // be unlinked first.
  if (before->next > 0 || behind->previous > 0) return E_FAIL;
  const HRESULT result =
      _observers.Tell([&](Observer& observer) { return observer.PrepareToLinkBar(*this, bar, node, after); });
  if (SUCCEEDED(result)) Join(bar, node, after);
  return result;
}

HRESULT QORPolyBarGraph::UnlinkBar(int bar, int node) {
  if (!Find(bar, node)) return E_INVALIDARG;
  const int after = NextBarInFan(node, bar);
  if (!after) return S_FALSE;
  std::vector<Link> links = GetLinks(node);
  std::ranges::find(links, bar, &Link::bar)->next = 0;
  // Cut behind 1, the closed fan 1, 2, 3 becomes the open fan 2, 3, 1, while an open fan falls
  // into two.
  SetLinks(node, links);
  return _observers.Tell(
      [&](Observer& observer) { return observer.ReactToUnlinkBar(*this, bar, node, after); });
}

HRESULT QORPolyBarGraph::RemoveBar(int bar) {
  if (!IsBarValid(bar)) return E_INVALIDARG;
  const HRESULT result =
      _observers.Tell([&](Observer& observer) { return observer.PrepareToRemoveBar(*this, bar); });
  if (FAILED(result)) return result;
  Detach(bar, Node0(bar));
  Detach(bar, Node1(bar));
  Erase(bar);
  return S_OK;
}

HRESULT QORPolyBarGraph::RemoveNode(int node) {
  if (!IsNodeValid(node)) return E_INVALIDARG;
  HRESULT result =
      _observers.Tell([&](Observer& observer) { return observer.PrepareToRemoveNode(*this, node); });
  if (FAILED(result)) return result;
  // Detach puts another bar at the head or drops the fan, so asking for the first fan again
  // reaches all bars. A failure of an observer no longer stops the removal here.
  while (const int bar = GetFirstFan(node)) {
    result = FirstFailure(
        result, _observers.Tell([&](Observer& observer) { return observer.PrepareToRemoveBar(*this, bar); }));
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
  HRESULT result =
      _observers.Tell([&](Observer& observer) { return observer.PrepareToMergeNodes(*this, kept, removed); });
  if (FAILED(result)) return result;
  QORRawCollint between;
  FindBars(kept, removed, between);
  for (const int bar : between)
    result = FirstFailure(
        result, _observers.Tell([&](Observer& observer) { return observer.PrepareToRemoveBar(*this, bar); }));

  // Where a fan comes to a bar between the two, it goes on behind that bar at the other node.
  std::vector<Link> links;
  for (const int node : {kept, removed})
    for (const int bar : QORPolyBarGraphNodeBarIterator(*this, node)) {
      if (between.Locate(bar)) continue;
      int next = NextBarInFan(node, bar);
      // The sum of both nodes less the present one gives the other. The walk ends because each bar
      // has one predecessor per node, so it cannot circle among the bars between without coming
      // back to where it started.
      for (int at = node; between.Locate(next); next = NextBarInFan(at, next)) at = kept + removed - at;
      links.push_back({bar, next});
    }
  // No Detach is needed, since one node is rebuilt from the collected links and the other is given
  // up.
  for (const int bar : between) Erase(bar);
  // Bars that were at the kept node have no end at the removed one, so they are passed over.
  for (const Link& link : links)
    if (End* const end = Find(link.bar, removed)) end->node = kept;
  SetLinks(kept, links);
  _nodes[removed - 1] = {0, 0, Removed};
  --_nbNodes;
  return FirstFailure(result, _observers.Tell([&](Observer& observer) {
    return observer.ReactToMergeNodes(*this, kept, removed);
  }));
}

HRESULT QORPolyBarGraph::MergeBars(int node1, int kept, int node2, int removed) {
  // GetMate answers 0 for a bar that does not end at node1, so a node2 of 0 has to be refused
  // before the comparison.
  if (!node2 || kept == removed || GetMate(kept, node1) != node2 || GetMate(removed, node1) != node2)
    return E_INVALIDARG;
  HRESULT result = _observers.Tell(
      [&](Observer& observer) { return observer.PrepareToMergeBars(*this, node1, kept, node2, removed); });
  if (FAILED(result)) return result;
  result = _observers.Tell([&](Observer& observer) { return observer.PrepareToRemoveBar(*this, removed); });
  CopySide(node2, removed, node2, kept);
  MergeBarsAt(node1, kept, removed, kept);
  // The two bars change places against the call for node1: there the remaining bar goes on to what
  // followed `removed`, here to what followed itself.
  MergeBarsAt(node2, removed, kept, kept);
  Erase(removed);
  return FirstFailure(result, _observers.Tell([&](Observer& observer) {
    return observer.ReactToMergeBars(*this, node1, kept, node2, removed);
  }));
}

HRESULT QORPolyBarGraph::SplitBar(int bar, int& node, int& newBar) {
  node = newBar = 0;
  if (!IsBarValid(bar)) return E_INVALIDARG;
  const int first = Node0(bar), second = Node1(bar);
  // Read while `bar` still ends at `second`, for its place there passes to the new bar.
  std::vector<Link> links = GetLinks(second);
  HRESULT result = AddNode(node);
  _bars.push_back({{{node}, {second}}});
  ++_nbBars;
  newBar = GetMaxBarIndex();
  // Both calls name `bar` by its old nodes, so they come before its second end moves.
  CopySide(first, bar, node, newBar);
  CopySide(second, bar, second, newBar);

  for (Link& link : links)
    for (int* const number : {&link.bar, &link.next})
      if (*number == bar) *number = newBar;
  _bars[bar - 1].ends[1].node = node;
  SetLinks(second, links);
  // At the new node the two halves follow each other in a closed fan.
  SetLinks(node, {{bar, newBar}, {newBar, bar}});
  result = FirstFailure(result, _observers.Tell([&](Observer& observer) {
    return observer.ReactToAddBar(*this, node, second, newBar);
  }));
  return FirstFailure(result, _observers.Tell([&](Observer& observer) {
    return observer.ReactToSplitBar(*this, bar, node, newBar);
  }));
}

// ---- reading ----

int QORPolyBarGraph::FindBar(int node1, int node2) const {
  // Walks around the node with fewer bars, which gives the same answer at less cost.
  if (GetNbBars(node2) < GetNbBars(node1)) std::swap(node1, node2);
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
  std::sort(bars.begin(), bars.end());
}

HRESULT QORPolyBarGraph::GetBar(int bar, int& node1, int& node2) const {
  if (!IsBarValid(bar)) return E_FAIL;
  node1 = _bars[bar - 1].ends[0].node, node2 = _bars[bar - 1].ends[1].node;
  return S_OK;
}

int QORPolyBarGraph::GetMate(int bar, int node) const {
  if (!Find(bar, node)) return 0;
  const End(&ends)[2] = _bars[bar - 1].ends;
  return ends[0].node == node ? ends[1].node : ends[0].node;
}

// Gives 0 behind the last bar of an open fan, where the stored link is negative, and also for a
// bar that does not end at the node.
int QORPolyBarGraph::NextBarInFan(int node, int bar) const {
  const End* const end = Find(bar, node);
  return end && end->next > 0 ? end->next : 0;
}

int QORPolyBarGraph::PreviousBarInFan(int node, int bar) const {
  const End* const end = Find(bar, node);
  return end && end->previous > 0 ? end->previous : 0;
}

int QORPolyBarGraph::GetNextFan(int node, int fan) const {
  const End* const end = Find(fan, node);
  return end ? end->nextFan : 0;
}
