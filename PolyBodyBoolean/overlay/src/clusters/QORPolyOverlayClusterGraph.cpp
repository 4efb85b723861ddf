/*
 * Builds a graph whose nodes are clusters of coinciding tips and whose edges are the bars between
 * them. Initialisation provides a tracking manager if there is none, then enters each bar through
 * the nodes of its two ends.
 */
#include "QORPolyOverlayClusterGraph.h"

#include <algorithm>
#include <utility>

#include "PolyOverlayElementQueries.h"
#include "PolyOverlayLevels.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayOptions.h"

using namespace PolyOverlay;

HRESULT QORPolyOverlayClusterGraph::Initialisation() {
  if (!_manager) {
    _manager = std::make_shared<QORPolyOverlayClusterManager>(_overlay, true);
    _manager->ActivateTipClusters();
  }
  const bool skipsSplitBars =
      _overlay.GetOptions().IsOverlayChangeActive(OverlayLevel::BarGraphClusterNoParent);
  for (const QORPolyOverlayBar* bar : _overlay.Bars()) {
    // Under this option, bars with an implicit counterpart add no edge.
    if (skipsSplitBars && HasImplicitCounterpart(bar)) continue;
    const int first = GetNode(bar->GetTip(0)), second = GetNode(bar->GetTip(1));
    if (first < 0 || second < 0) return E_FAIL;
    AddEdge(first, second);
  }
  return S_OK;
}

int QORPolyOverlayClusterGraph::GetNode(QORPolyOverlayTip* tip) {
  if (!tip) return -1;
  if (const int* node = _nodes.Find(tip)) return *node;
  _neighbours.emplace_back();
  // Nodes count from 1: the first has its neighbours at index 0. All coinciding tips get the
  // number at once, so later lookups of any of them find it.
  const int node = static_cast<int>(_neighbours.size());
  for (const QORPolyOverlayTip* member : _manager->GetCoincidingTips(tip)) _nodes.Insert(member, node);
  return node;
}

void QORPolyOverlayClusterGraph::AddEdge(int a, int b) {
  // The corner of a large triangle can have thousands of neighbours, so the shorter list is searched.
  if (GetNeighbours(b).size() < GetNeighbours(a).size()) std::swap(a, b);
  std::vector<int>& ofA = _neighbours[a - 1];
  if (std::find(ofA.begin(), ofA.end(), b) != ofA.end()) return;
  ofA.push_back(b);
  // A bar with both ends in one cluster enters its node once in its own list.
  if (a != b) _neighbours[b - 1].push_back(a);
}
