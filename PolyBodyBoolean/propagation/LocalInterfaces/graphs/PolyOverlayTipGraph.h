#pragma once

#include <map>
#include <span>
#include <vector>

#include "PolyOverlayDijkstraSearch.h"
#include "PolyOverlayKeys.h"
#include "QORPolyOverlayGraphBarChains.h"

namespace PolyOverlay {

/// Finds closed cycles in a set of bars between tips. Some bars are *borders* of what the caller is
/// interested in; the others only help to close these. Call `AddBar` for all, then `AddShortestPathAsBorder`
/// if wanted, then `AdvancedBarLinker`, and at last `GetCycles`, once.
class TipGraph {
 public:
  explicit TipGraph(const QORPolyBodyOverlay& overlay) : _overlay(overlay) {}

  /// Returns the node of a tip, which is made when it has none.
  int GetNode(const Tip& tip);
  /// A bar that is there already stays as it is.
  HRESULT AddBar(const Tip& a, const Tip& b, bool isBorder);
  /// Returns false only if a bar that is no border joins the two tips.
  bool IsBorder(const Tip& a, const Tip& b) const;

  /// Joins the ends of each open chain of borders by the shortest path over the overlay's triangles, if that
  /// is clearly shorter than the chain. Its bars are no borders.
  HRESULT AddShortestPathAsBorder();
  /// Links the bars wherever there is no choice.
  HRESULT AdvancedBarLinker();
  /// Appends a cycle for each chain with a border, unless an earlier cycle has used it: the chain, closed by
  /// the shortest way through other chains. A cycle lists each of its tips once. A chain that cannot be
  /// closed gives none.
  HRESULT GetCycles(std::vector<std::vector<Tip>>& cycles);

 private:
  using BarChain = QORPolyOverlayGraph::BarChain;

  QORPolyOverlayGraph::NodePosition GetPositions() const;
  /// Builds the chains anew, and makes those with a border the seeds.
  HRESULT BuildChains();

  // The graph of chains has the nodes of the bar graph at which chains end. Its arcs are the chains, from 1.
  void BuildChainGraph();
  int GetMateNode(int arc, int node) const;
  void BuildCycle(int start, const DijkstraResult& ways, std::vector<Tip>& tips);
  void AppendChainTips(int node, int arc, std::vector<Tip>& tips);

  const QORPolyBodyOverlay& _overlay;
  QORPolyBarGraph _graph;
  Poly::Map<Tip, int> _nodes;   ///< node n stands at position n - 1
  std::vector<bool> _isBorder;  ///< of bar b at b - 1

  QORPolyOverlayGraph::BarChainSet _chains;
  QORPolyOverlayGraph::BarChainSet::Queue _seeds;
  std::vector<BarChain*> _arcs;  ///< arc a at a - 1
  std::map<int, std::set<int>> _arcsAtNode;
};

/// Returns the length of the closed polygon through the tips.
double GetCyclePerimeter(const QORPolyBodyOverlay& overlay, std::span<const Tip> tips);

}  // namespace PolyOverlay
