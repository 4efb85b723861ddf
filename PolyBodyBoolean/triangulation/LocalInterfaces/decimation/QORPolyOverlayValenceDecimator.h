#pragma once

#include <set>
#include <span>
#include <tuple>
#include <vector>

#include "PolyMap.h"
#include "QORPolyBarGraph.h"
#include "QORPolyOverlayBaseDecimator.h"

/// Merges the tips that a pass has found close to each other, without letting chains of them grow.
///
/// The groups of tips that coincided before are the nodes of a graph, and the new points are its bars. The
/// node with the fewest bars pulls all its neighbours onto itself, and all of these leave the graph; so no
/// tip moves twice. A node whose collapse would make triangles cross waits until one of these changes, or
/// until nothing else is left.
class QORPolyOverlayValenceDecimator : public QORPolyOverlayBaseDecimator {
 public:
  /// The points must join tips; they are removed from the overlay. Only the nodes of `tips` pull their
  /// neighbours. Both must outlive the decimator.
  QORPolyOverlayValenceDecimator(QORPolyBodyOverlay& overlay, std::span<QORPolyOverlayPoint* const> points,
                                 const PolyOverlay::KeySet<PolyOverlay::Tip>& tips)
      : QORPolyOverlayBaseDecimator(overlay), _points(points), _tipKeys(tips) {}

  /// Ends by adding the permanent contacts that follow. After a failure the collapses that were done stay.
  HRESULT Run();

  /// If above 0, two tips that are nearer to each other than to all others make one node, so that the corners
  /// of two near copies stay together. Nodes then meet in the middle, where no tip has to move farther than
  /// this, and take those along that would be left without bars.
  double reach = 0;

 private:
  /// The class, which is the number of bars and is higher for a blocked node; the mean squared length of the
  /// bars; the node.
  using Rank = std::tuple<int, double, int>;

  struct Node {
    std::vector<QORPolyOverlayTip*> tips;  ///< the first one stands for all
    Rank rank;
    bool isQueued = false;
    bool isBlocked = false;
    TrianglePair obstacle;  ///< the triangles that would cross
  };

  struct Neighbour {
    double squareDistance;
    QORPolyOverlayTip* tip;
  };

  void BuildBarGraph();
  /// Fills `_nearest`.
  void FindNearestTips();
  /// Returns the tip that is the nearest one to this tip, if that holds the other way round as well, or null.
  QORPolyOverlayTip* FindPartner(const QORPolyOverlayTip* tip) const;
  int GetOrAddNode(QORPolyOverlayTip* tip);
  void AddToNode(int node, QORPolyOverlayTip* tip);
  const QORPolyOverlayTip* FindCentre(std::span<const int> nodes) const;
  void Enqueue(int node);
  void RemoveNode(int node);
  std::vector<int> FindAbandonedNodes(const std::vector<int>& nodes) const;
  QORMathPoint CollectCollapsingNodes(int node);
  void Collapse(int node);

  void ReleaseNodesBlockedBy(const PolyOverlay::Triangle& key);

  void RemoveTip(QORPolyOverlayTip* tip) override;
  void PrepareToRemoveTriangle(QORPolyOverlayFace* face, int triangle) override;
  void ReactToTriangleChange(QORPolyOverlayFace* face, int triangle) override;
  void ReactToUpdateTriangle(QORPolyOverlayFace* face, int formerTriangle, int triangle, int formerVertex,
                             int newVertex) override;

  std::span<QORPolyOverlayPoint* const> _points;
  const PolyOverlay::KeySet<PolyOverlay::Tip>& _tipKeys;
  QORPolyBarGraph _graph;
  std::vector<Node> _nodes{1};  ///< by number, from 1
  Poly::Map<const QORPolyOverlayTip*, int> _nodeOfTip;
  Poly::Map<const QORPolyOverlayTip*, Neighbour> _nearest;  ///< across the points
  std::set<Rank> _queue;
  Poly::Map<PolyOverlay::Triangle, std::vector<int>> _blockedBy;
  PolyOverlay::KeySet<int> _collapsingNodes, _nodesToUpdate;
};
