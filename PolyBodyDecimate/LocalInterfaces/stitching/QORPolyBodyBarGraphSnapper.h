#pragma once

#include <span>
#include <vector>

#include "PolyDecimateGraph.h"
#include "QORPolyBarGraphSpatialPartitionOper.h"
#include "SnapRegistry.h"

/// Closes the cracks of a body bar graph within a tolerance: it merges boundary nodes that lie near each
/// other, and splits boundary bars where a node of the other side falls onto them.
///
/// Cracks **inside** a face are found node by node and closed as holes. Cracks **between** faces are closed
/// at the end, chain by chain. An object serves one call; all answer E_FAIL unless the graph has one frame.
class QORPolyBodyBarGraphSnapper {
 public:
  using Graph = QORPolyBodyBarGraph;
  using SnapRegistry = Poly::Decimate::SnapRegistry;

  /// Finds the holes, and changes nothing.
  HRESULT Initialize(Graph& graph, double tolerance, double insideTolerance, SnapRegistry& registry);
  /// Closes one of them. The data of `face`, unless it is 0, are averaged where nodes merge.
  HRESULT StitchHole(Graph& graph, double tolerance, double insideTolerance, const SnapRegistry& registry,
                     int hole, int face);
  /// Joins what is exactly equal, and closes the cracks between faces.
  HRESULT Finalize(Graph& graph, double tolerance, double insideTolerance, bool flip);
  /// All in one call. An inside tolerance below 0 leaves the cracks inside faces; an angle below 0 makes no
  /// edges of bent bars.
  HRESULT Stitch(Graph& graph, double tolerance, double insideTolerance, bool flip, double edgeAngle,
                 bool notFullEdges);
  /// Where the calls above have left borders, or lost triangles: stitches the graph that they were given
  /// again, in smaller steps and at first only where cracks are narrow. Takes the result in place of theirs
  /// if less of it is open, or as much with more triangles, and no sheet was swallowed for that.
  static void StitchInSteps(const Graph& given, double tolerance, bool flip, Graph& stitched);

 private:
  class BoundaryMatcher;
  class ChainZipper;
  using Partition = QORPolyBarGraphSpatialPartitionOper;

  struct Projection {
    double distance;   ///< from the line; `QORMathInfinite` when it has no length
    double parameter;  ///< of the foot: 0 at the first node, 1 at the second
  };
  struct Split {
    int node = 0, bar = 0;  ///< the new ones; the bar runs on to the second node of the old one
  };
  /// Where a node goes within one of its faces: onto a bar, else to a node, else nowhere.
  struct Snap {
    int node = 0, bar = 0, face = 0;
    double parameter = 0;
  };

  /// Collapsing joins all within a face that is near, also the ends of short bars.
  enum StepKind { BetweenFaces, HoleByHole, Collapse };

  static HRESULT StitchStep(Graph& graph, StepKind kind, double tolerance, bool flip);
  HRESULT Begin(Graph& graph, double tolerance, double insideTolerance);
  HRESULT CloseBetweenFaces(double edgeAngle, bool notFullEdges);

  // ---- steps ----
  Projection ProjectNode(int node, int a, int b) const;
  HRESULT SplitBarAt(int bar, double t, bool makeEdge, Split& split);
  HRESULT MergeNodes(std::span<const int> nodes, int face);
  void AverageSurfaceData(std::span<const int> nodes, int face);
  Partition MakePartition() const;
  /// The faces around a node, in ascending number.
  std::vector<int> GetFaces(int node) const;

  // ---- inside faces: SnapperHoles.cpp ----
  Snap FindSnap(int node, const Partition& partition, const SnapRegistry& registry) const;
  void SnapNodes(SnapRegistry& registry) const;
  void BuildHoles(SnapRegistry& registry) const;
  HRESULT SnapInsideFaces();

  // ---- between faces: SnapperMatching.cpp, SnapperChains.cpp ----
  /// Without `ontoBars`, nodes meet only nodes, and no bar is split.
  HRESULT MatchBoundaryNodes(SnapRegistry& registry, bool ontoBars);
  /// Adds the bars that now lie between the same nodes to the set.
  HRESULT ZipChains(SnapRegistry& registry, QORSetOfInt& bars);

  Graph* _graph = nullptr;
  double _tolerance = 0, _insideTolerance = -1;
  bool _flip = false;
  bool _turnsOutwards = true;  ///< closed shells, in the end
};
