#pragma once

#include <memory>
#include <vector>

#include "PolyMap.h"
#include "PolyOverlayKeySet.h"
#include "QORPolyOverlayClusterManager.h"

/// The graph of the overlay's bars, with one node for each cluster of tips. It tells a triangle that is being
/// cut which of its tips are joined elsewhere. It does not follow later changes of the overlay.
class QORPolyOverlayClusterGraph {
 public:
  /// Without a manager the graph makes its own.
  QORPolyOverlayClusterGraph(QORPolyBodyOverlay& overlay,
                             std::shared_ptr<QORPolyOverlayClusterManager> manager)
      : _overlay(overlay), _manager(std::move(manager)) {}

  /// Adds an edge for each bar that has a record. Fails when an end of one has none.
  HRESULT Initialisation();

  /// Returns the node of the tip's cluster, which is made on demand. Nodes count from 1; null gives -1.
  int GetNode(QORPolyOverlayTip* tip);
  /// A bar between two tips of one cluster makes that node its own neighbour.
  const std::vector<int>& GetNeighbours(int node) const { return _neighbours[node - 1]; }
  void AddEdge(int a, int b);

 private:
  QORPolyBodyOverlay& _overlay;
  std::shared_ptr<QORPolyOverlayClusterManager> _manager;
  Poly::Map<const QORPolyOverlayTip*, int> _nodes;
  std::vector<std::vector<int>> _neighbours;  ///< of node n at n - 1
};
