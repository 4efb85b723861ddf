#pragma once

#include <optional>
#include <set>
#include <tuple>
#include <vector>

#include "PolyMap.h"
#include "PolyOverlayFactoredQuadric.h"
#include "QORPolyBarGraph.h"
#include "QORPolyOverlayBaseDecimator.h"
#include "QORPolyOverlayTip.h"

/// Takes the vertices out of a finished overlay that cutting has added and the shape does not need, such as
/// those where a cut passes over the diagonal of a flat face.
///
/// The groups of coinciding tips are the nodes of a graph, and the sides of the triangles in play are its
/// bars. Bars on edges of the bodies, and those where operands meet, are *constraints*. A node is *fixed*, or
/// slides along its two constraints, or is free. Each node sums the planes of its triangles in a quadric, and
/// a collapse costs the squared distances from those planes. The cheapest bar starts a cluster of nodes,
/// which then collapse onto one of them.
class QORPolyOverlayQMDecimator : public QORPolyOverlayBaseDecimator {
 public:
  /// A collapse must cost less than the square of `costTolerance`, and a node that slides must have been
  /// closer than `lineTolerance` to the new line.
  QORPolyOverlayQMDecimator(QORPolyBodyOverlay& overlay, double costTolerance, double lineTolerance);

  /// May be called once. After a failure the collapses that were done stay.
  HRESULT Run();

 private:
  class Cluster;

  /// The cost, the squared length, the number of bars at both ends, and the number of the bar or node.
  using Rank = std::tuple<double, double, int, int>;

  struct Node {
    std::vector<QORPolyOverlayTip*> tips;  ///< the first one stands for all
    PolyOverlay::FactoredQuadric quadric;
    bool isFixed = false;
    bool isOnLine = false;
  };
  struct GraphBar {
    bool isConstraint = false;
    std::optional<Rank> rank;  ///< while it is in the queue
    int survivor = 0;          ///< the node that stays in its cheapest collapse
  };

  /// What has been found out about a vertex of the face whose triangles are being added.
  struct FaceVertexInfo {
    std::optional<bool> mayMove;
    int node = 0;
  };

  void Decimate();
  void RemovePatches();
  void BuildBarGraph();
  void AddTriangleToGraph(QORPolyOverlayFace* face, int triangle, std::vector<FaceVertexInfo>& known);
  void AddIgnoredTriangleConstraint(QORPolyOverlayFace* face, int triangle);
  bool MayMove(QORPolyOverlayFace* face, int vertex) const;
  int GetOrAddNode(QORPolyOverlayTip* tip, bool mayMove);
  void AddPlaneToCorners(const QORPolyOverlayFace* face, const int vertices[3], const int nodes[3]);
  void ClassifyNodes();

  /// 0 when the vertex has no node.
  int GetNode(const QORPolyOverlayFace* face, int vertex) const;
  const QORMathPoint& GetPosition(int node) const { return _nodes[node].tips[0]->position; }
  int FindNextConstraintNode(int bar, int node) const;
  bool MayMoveAlong(int bar, int moving, int staying, int nextOnLine) const;
  void ComputeBarCost(int bar);
  void Dequeue(int bar);

  void Collapse(int bar);
  bool CheckCollapse(Cluster& cluster);
  bool IsAcceptable() const;
  void ApplyCollapse(const Cluster& cluster);
  void MergeNodes(int kept, int removed);

  void RemoveTip(QORPolyOverlayTip* tip) override;

  double _squareCostTolerance, _squareLineTolerance;
  double _resolution;
  QORPolyBarGraph _graph;
  std::vector<Node> _nodes{1};     ///< by number, from 1
  std::vector<GraphBar> _bars{1};  ///< by number, from 1
  Poly::Map<const QORPolyOverlayTip*, int> _nodeOfTip;
  std::set<Rank> _queue;
  std::vector<int> _emptiedNodes;  ///< have lost their last tip in the collapse at hand
};
