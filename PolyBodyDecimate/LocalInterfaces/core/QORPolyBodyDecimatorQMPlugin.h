#pragma once

#include <array>
#include <memory>
#include <optional>
#include <vector>

#include "PolyDecimateGraph.h"
#include "PolySmallVector.h"
#include "QORMathConstants.h"
#include "QORPolyBodyBarDecimatorPlugin.h"
#include "QORPolyBodyBarGraphCollapser.h"
#include "QORPolyBodyBarGraphNodeQMDataLayer.h"
#include "QORPolyBodyDecimatorBarChecker.h"
#include "QORPolyQMBarHeap.h"
#include "QORPolyQMSolver.h"

class QORPolyBodyBarGraphTargetPercentageObserver;

/// Collapses the cheapest bar first, by the error quadrics of Garland and Heckbert.
///
/// Each node holds the sum of the squared distances to the planes of all triangles that it stands for, and to
/// the lines that these planes alone would not hold: free borders, knife edges, and the lines at which a
/// texture has a seam or bends. So a shift of the texture counts like one of the surface. The **cost** of a
/// bar is that sum for both its nodes, at the **placement** of the node that is left. Edges of the body, and
/// cuts where there is no texture, add nothing to the cost: they restrict the placement, or refuse the bar,
/// as boundaries do as well. The weighted values of up to two **constraint** layers count as further
/// coordinates; they do not bind a node to any place, as a `Restriction` does.
class QORPolyBodyDecimatorQMPlugin final : public QORPolyBodyBarDecimatorPlugin {
 public:
  /// Read by `Initialize` and by each step.
  struct Settings {
    bool freezeBoundaryBars = false;
    double freezeAngleTolerance = -1;
    double edgeBarCosLimit = 1;  ///< minus the cosine of the largest turn of an edge; 1 is no limit
    unsigned constraintCount = 0;
    std::vector<double> constraintWeights;
    bool avoidDuplicateTriangles = false;
    bool mergeEdgeBars = false;      ///< edges do not hold a collapse back, only folds and the boundary do
    bool ensureOneTriangle = false;  ///< of each piece of surface that hangs together
    bool detectOutputSmoothEdges = false;
    bool allowVertexMerge = false;
    QORPolyBodyBarGraphTargetPercentageObserver* target = nullptr;  ///< not owned
  };
  Settings settings;

  QORPolyBodyDecimatorQMPlugin() = default;
  ~QORPolyBodyDecimatorQMPlugin() override { Release(); }
  QORPolyBodyDecimatorQMPlugin(const QORPolyBodyDecimatorQMPlugin&) = delete;
  QORPolyBodyDecimatorQMPlugin& operator=(const QORPolyBodyDecimatorQMPlugin&) = delete;

  /// Only bars that cost less than the square of `deviation` collapse. An edge deviation below 0 means the
  /// same value. During a run, the bars are queued anew.
  void SetChordalDeviation(double deviation, double edgeDeviation);

  /// E_INVALIDARG with more than two constraints; E_FAIL when the graph has normals and no size.
  HRESULT Initialize(QORPolyBodyBarGraph& graph) override;
  HRESULT GetBarsToCollapse(QORRawCollint& bars) override;
  HRESULT SelectBar(int& bar) override;
  HRESULT CollapseBar(int bar) override;
  HRESULT Release() override;
  HRESULT GetMergeNodes(int bar, int& kept, int& removed) override;
  /// Moves the kept node to its placement. The graph calls this, through the observer below, while
  /// `CollapseBar` runs and before it joins the two nodes.
  HRESULT PrepareToMergeNodes(int kept, int removed) override;
  HRESULT ReactToMergeNodes(int, int) override { return S_OK; }
  HRESULT PrepareToRemoveBar(int bar) override;

  double GetQueuedCost(int bar) const { return _heap ? _heap->GetCost(bar) : 0.0; }
  double GetQueuedKey(int bar) const { return _heap ? _heap->GetKey(bar) : 0.0; }
  /// Adds the edge bars that are still sharp: bent by more than 20 degrees, or near the line on which they
  /// lay at first. S_FALSE unless the settings ask for it.
  HRESULT PostProcessSharpEdges(QORSetOfInt& sharpBars) const;

 private:
  using Graph = QORPolyBodyBarGraph;
  using QuadricLayer = QORPolyBodyBarGraphNodeQMDataLayer;
  /// A position, as seen from `_origin`, and the constraint coordinates behind it.
  using Point = std::array<double, QORPolyQMSolver::MaxDimension>;

  static constexpr double Refusal = QORdoubleMax;  ///< as a cost
  enum Choice { Solved = 0, KeptNode = 1, RemovedNode = 2, Midpoint = 3 };

  /// A bar in one frame.
  struct Collapse {
    int bar = 0, kept = 0, removed = 0, frame = 0;
    double squareLength = 0;
  };
  struct Placement {
    double cost = Refusal;
    Choice choice = Solved;
    Point solution = {};  ///< when it is solved
    /// What the choices `KeptNode` to `Midpoint` cost, where they are allowed beside the one that was made.
    std::array<double, 3> candidates = {Refusal, Refusal, Refusal};
    /// Takes the cheapest of them; of equal ones the midpoint, then the removed node.
    void ChooseCandidate();
  };
  /// All that is kept for one frame.
  struct Frame {
    QuadricLayer positionQuadrics;
    std::vector<QuadricLayer> dataQuadrics;  ///< by data layer
    Placement placement = {};                ///< of the selected bar
    std::vector<double> solvedData = {};     ///< three values for each layer, when the placement is solved
  };

  /// A surface vertex, and the one whose texture coordinates it takes.
  struct ChartVertex {
    int vertex, source;
    bool operator==(const ChartVertex&) const = default;
  };
  using ChartVertices = Poly::SmallVector<ChartVertex, 16>;

  /// Passes the events of the graph on to the plugin.
  class GraphObserver final : public QORPolyBodyBarGraphObserver {
   public:
    explicit GraphObserver(QORPolyBodyDecimatorQMPlugin& plugin) : _plugin(plugin) {}
    HRESULT PrepareToMergeNodes(QORPolyBarGraph&, int kept, int removed) override {
      return _plugin.PrepareToMergeNodes(kept, removed);
    }
    HRESULT ReactToMergeNodes(QORPolyBarGraph&, int kept, int removed) override {
      return _plugin.ReactToMergeNodes(kept, removed);
    }
    HRESULT PrepareToRemoveBar(QORPolyBarGraph&, int bar) override { return _plugin.PrepareToRemoveBar(bar); }

   private:
    QORPolyBodyDecimatorQMPlugin& _plugin;
  };

  // ---- quadrics: QMPluginQuadrics.cpp ----
  HRESULT PrepareLayers();
  QORMathVector ComputePrincipalExtents() const;
  void ComputeNodeQuadrics();
  void HoldLine(int bar, int frame);
  double GetTextureBend(int bar, int frame) const;
  void ForgetMixedData(int frame);
  void AccumulateNodeQuadric(const Graph::Triangle& triangle, int frame, Frame& scratch);
  Point GetPoint(int node, int vertex, int frame) const;
  Point GetPoint(int node, int frame) const;

  // ---- cost and placement: QMPluginCosts.cpp ----
  HRESULT ComputeBarCost(int bar);
  HRESULT ComputeAllBarCosts();
  HRESULT RenewBarCost(int bar);
  Placement EvaluateBar(Collapse& collapse);
  Graph::Restriction GetRestriction(const Collapse& collapse) const;
  Graph::Restriction GetFeatureRestriction(const Collapse& collapse, double cosineLimit,
                                           bool edgesOnly) const;
  Placement Place(const Collapse& collapse, Graph::Restriction restriction) const;
  Placement EvaluateCandidates(const Collapse& collapse) const;
  Placement SolvePlacement(const Collapse& collapse) const;
  double Evaluate(const Collapse& collapse, const Point& point) const;
  QORMathPoint GetPosition(const Collapse& collapse, const Placement& placement) const;

  // ---- data of the node that is left: QMPluginData.cpp ----
  HRESULT SolveLayerData(const Collapse& collapse);
  HRESULT InterpolateLayerData(const Collapse& collapse, const QORMathPoint& position);
  void CopyMergedData(int frame, bool average);
  bool TakesSolvedData(const Collapse& collapse) const;
  void WriteSolvedData(int frame);
  bool IsSeam(int bar, const QORPolyBodyBarGraphDataVector& layer) const;
  ChartVertices FindChartVertices() const;
  void SpreadTextures(int frame, const ChartVertices& vertices);
  void AddMergedQuadrics(int kept, int removed);

  // ---- steps ----
  bool IsAffordable(double cost) const {
    return cost < Refusal && cost < _chordalDeviation * _chordalDeviation;
  }
  double FindPlacement();
  bool MayCollapse();
  void Reject(int bar);

  double _chordalDeviation = 0, _edgeChordalDeviation = 0;

  Graph* _graph = nullptr;
  int _dimension = 3;     ///< of a point
  QORMathVector _origin;  ///< far from a body, the rounding of its quadrics would exceed its errors
  std::vector<double> _layerWeights;
  std::vector<Frame> _frames;
  std::unique_ptr<QORPolyQMSolver> _solver;
  std::optional<QORPolyQMBarHeap> _heap;
  std::optional<QORPolyBodyDecimatorBarChecker> _checker;
  std::optional<QORPolyBodyBarGraphCollapser> _collapser;
  GraphObserver _observer{*this};

  Collapse _selected;
  std::vector<QORMathPoint> _positions;  ///< of its placement, by frame
};
