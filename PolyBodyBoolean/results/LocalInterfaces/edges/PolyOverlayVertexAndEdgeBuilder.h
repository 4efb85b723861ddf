#pragma once

#include <functional>
#include <span>
#include <vector>

#include "PolyOverlayKeySet.h"
#include "PolyOverlayKeys.h"
#include "PolyOverlayResultAssembly.h"

namespace PolyOverlay {

/// Gives a result whose faces are made its vertices and edges.
///
/// The bars on which an edge must lie are gathered in a graph: those of the operands' edges that a face of
/// the result borders on, and those with contacts where faces of the result meet or end. Vertices are made
/// where the result is pinched. Then the graph is cut into the longest chains along which nothing changes,
/// and each becomes an edge. Tips and bars that coincide are represented by one of them throughout.
class VertexAndEdgeBuilder {
 public:
  /// Hears of the cells that lie on no face.
  class Observer {
   public:
    virtual ~Observer() = default;
    virtual void ReactToNewIndepVertex(const Tip&, QORPolyVertex*) {}
    virtual void ReactToNewIndepEdge(std::span<const Bar>, QORPolyEdge*) {}
  };

  /// With `strictContinuation` an edge ends at the vertices of all operands, not only at those of the first.
  VertexAndEdgeBuilder(ResultAssembly& assembly, bool strictContinuation);

  /// These tests name the tips and bars that enter the result even without a face. By default there are none.
  void SetIndependentTipTest(std::function<bool(const Tip&)> test) { _isIndependentTip = std::move(test); }
  void SetIndependentBarTest(std::function<bool(const Bar&)> test) { _isIndependentBar = std::move(test); }
  /// Not owned.
  void SetObserver(Observer* observer) { _observer = observer; }

  HRESULT Run();

 private:
  class ChainBuilder;

  /// A bar of the graph, with the representatives of the tips at its two vertices.
  struct GraphBar {
    Bar key;
    Tip ends[2];
    bool isUsed = false;  ///< a chain has taken it
  };
  /// The bars of the graph at one tip. Chains pass only where there are two.
  struct TipBars {
    int count = 0;
    int firstTwo[2] = {0, 0};  ///< positions in `_bars`
  };

  bool TakesPart(const QORPolyOverlayCell* cell) const;
  /// Returns the key of the tip that represents a vertex of a cell, or the null key.
  Tip GetTip(const QORPolyOverlayCell* cell, int vertex) const;
  /// The same for an end of a bar on faces of the result: where the vertex has gone since the cut.
  Tip GetEnd(const QORPolyOverlayCell* cell, int vertex) const;
  bool HasIndepInCluster(const Tip& tip) const;
  bool HasIndepInCluster(QORPolyOverlayBar* bar) const;

  /// `isFree`: no face of the result lies around it. Then it stays where it is.
  HRESULT EnterBar(QORPolyOverlayCell* cell, int a, int b, bool isFree);
  HRESULT BuildBarGraphFromEdges();
  HRESULT EnterBarsOfEdge(QORPolyOverlayEdge* edge);
  HRESULT BuildBarGraphFromSegments();
  bool IsSegmentEdgeless(QORPolyOverlayBar* bar) const;

  HRESULT BuildNonManifoldVertices();
  HRESULT BuildIndependentVertices();
  bool IsManifoldTip(QORPolyOverlayTip* tip) const;
  /// With `faceOnly` no vertex is made for a tip that lies on no face of the result.
  HRESULT GetOrMakeVertex(const Tip& tip, QORPolyVertex*& vertex, bool faceOnly);
  HRESULT MakeFreeVertex(const Tip& tip, QORPolyVertex*& vertex);

  HRESULT BuildEdges();

  ResultAssembly& _assembly;
  const bool _strictContinuation;
  /// Elements of other operands neither enter the graph nor represent a cluster.
  const bool _keptOperandsOnly;
  const bool _splitsWithinOneFace;  ///< a face that is not manifold by itself gets edges and vertices there
  std::function<bool(const Tip&)> _isIndependentTip;
  std::function<bool(const Bar&)> _isIndependentBar;
  Observer* _observer = nullptr;

  std::vector<GraphBar> _bars;
  Poly::Map<Tip, TipBars> _barsOfTip;
  Poly::Map<Tip, QORPolyVertex*> _vertices;
};

}  // namespace PolyOverlay
