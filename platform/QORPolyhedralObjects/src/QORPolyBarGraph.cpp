#include "QORPolyBarGraph.h"

QORPolyBarGraph::End* QORPolyBarGraph::Find(int bar, int node) {
  if (!IsBarValid(bar) || node < 1) return nullptr;
  for (End& end : _bars[bar - 1].ends)
    if (end.node == node) return &end;
  return nullptr;
}

HRESULT QORPolyBarGraph::AddNode(int& node) {
  _nodes.push_back(0);
  node = GetNbNodes();
  return S_OK;
}

HRESULT QORPolyBarGraph::AddBar(int node1, int node2, int& bar) {
  bar = 0;
  if (!IsNodeValid(node1) || !IsNodeValid(node2) || node1 == node2) return E_INVALIDARG;
  _bars.emplace_back();
  bar = GetNbBars();
  for (int i = 0; i < 2; ++i) {
    End& end = _bars.back().ends[i];
    end.node = i ? node2 : node1;
    end.next = end.previous = -bar;
    int& first = _nodes[end.node - 1];
    end.nextFan = first;
    if (first) Find(first, end.node)->previousFan = bar;
    first = bar;
  }
  return S_OK;
}

HRESULT QORPolyBarGraph::LinkBars(int bar, int node, int after) {
  End *const before = Find(bar, node), *const behind = Find(after, node);
  if (!before || !behind) return E_INVALIDARG;
  if (before->next == after) return S_OK;
  if (before->next > 0 || behind->previous > 0) return E_FAIL;
  const int first = -before->next, last = -behind->previous;
  before->next = after;
  behind->previous = bar;
  if (first == after) return S_OK;  // the fan is closed now and still starts there
  Find(first, node)->previous = -last;
  Find(last, node)->next = -first;
  // What follows is no fan of its own any more.
  (behind->previousFan ? Find(behind->previousFan, node)->nextFan : _nodes[node - 1]) = behind->nextFan;
  if (behind->nextFan) Find(behind->nextFan, node)->previousFan = behind->previousFan;
  behind->nextFan = behind->previousFan = 0;
  return S_OK;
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
