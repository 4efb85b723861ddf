#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "PolySet.h"
#include "QORMathBox.h"
#include "QORMathPoint.h"
#include "QORPolyBarGraph.h"
#include "QORPolyBodyBarGraphSurfaceLayers.h"

/// One or more bodies as a graph that can be edited freely: a node for each point, a bar for each line
/// between two triangles and for each piece of a wire. Where more than two triangles meet, several bars join
/// the same two nodes. `QORPolyBodyBarGraphBuilder` fills it, `QORPolyBodyBarGraphBodyBuilder` reads it out.
///
/// - A **cell**, or tag, is a number from 1 that stands for a face, an edge or a vertex. Bars of the type
///   `Edge`, and nodes of the types `Edge` and `Vertex`, may have the cell 0: they are features that no body
///   has had yet.
/// - The side (node, bar) is also the **corner** of its triangle at that node, between the bar and the one
///   before it in the fan. It holds a face and a surface vertex. A side has a face exactly when there is such
///   a bar before it.
/// - A face bar is **cut** when its two triangles have different surface vertices at one of its ends, as
///   along the seam of a texture.
/// - A bar is **frozen** when it lies on a boundary that has to stay. Frozen meshes are something else.
/// - Each **frame**, from 0, has its own positions and data.
///
/// Nodes and bars given to the accessors have to be valid, and a bar has to end at the node given with it.
class QOR_EXPORT QORPolyBodyBarGraph : public QORPolyBarGraph {
 public:
  /// Of nodes, bars and cells; the values can be joined to masks. A bar is never of the type `Vertex`.
  enum Type { Frozen = 0, Vertex = 1, Edge = 2, Face = 4, AnyBar = 6, AnyNode = 7 };

  /// Hears of the cells that are made while a graph is edited.
  class CellObserver {
   public:
    virtual ~CellObserver() = default;
    /// The cell comes from `seed`, or from nothing when that is 0.
    virtual void ReactToNewCell(int /*cell*/, Type /*kind*/, int /*seed*/) {}
    /// The cell has taken the place of all these, or of parts of them.
    virtual void ReactToMergeCells(const QORPolyBodyBarGraph&, int /*cell*/, const QORSetOfInt& /*merged*/) {}
  };

  /// Corners in counter-clockwise order; bar i runs from node i to the next.
  struct Triangle {
    std::array<int, 3> nodes, bars;
  };

  /// The number of faces is only a hint.
  explicit QORPolyBodyBarGraph(int nbFaces = 1, int nbFrames = 1);

  void Reserve(int nbNodes, int nbBars) override;

  // ---- cells ----

  /// A free cell is a wire, or a vertex that belongs to no face.
  int AddCell(Type kind, bool isFree = false);
  /// Makes a cell that comes from another one, and tells the cell observer.
  int AddManifoldCell(Type kind, int seed);
  int GetMaxCellIndex() const { return static_cast<int>(_cells.size()) - 1; }
  /// New cells get numbers above this one.
  void SkipCells(int highest);
  /// The cell of `AddCell` from which this one comes in the end; 0 when it comes from nothing.
  int GetOriginCell(int cell) const { return _cells[cell].origin; }
  bool IsFreeCell(int cell) const { return _cells[cell].isFree; }
  CellObserver* GetCellObserver() const { return _cellObserver; }
  void SetCellObserver(CellObserver* observer) { _cellObserver = observer; }  ///< not owned; may be null

  // ---- nodes ----

  int GetNbFrames() const { return static_cast<int>(_positions.size()); }
  const QORMathPoint& GetPosition(int node, int frame = 0) const { return _positions[frame][node]; }
  /// The code is that of the observers; the node moves in any case.
  HRESULT SetPosition(int node, const QORMathPoint& position, int frame = 0) {
    _positions[frame][node] = position;
    return TellMovedNode(node);
  }
  /// Around all nodes in frame 0.
  QORMathBox GetBoundingBox() const;

  Type GetNodeType(int node) const { return Type(_nodeData[node].type); }
  int GetNodeCell(int node) const { return _nodeData[node].cell; }
  /// The node lies at the origin.
  HRESULT AddFaceNode(int face, int& node);
  void UpdateFaceNode(int node, int face) { SetNodeCell(node, Face, face); }
  void UpdateEdgeNode(int node, int edge) { SetNodeCell(node, Edge, edge); }
  void UpdateVertexNode(int node, int vertex) { SetNodeCell(node, Vertex, vertex); }
  /// Returns true if one of its bars is a boundary bar.
  bool IsBoundaryNode(int node) const {
    for (int fan = GetFirstFan(node); fan; fan = GetNextFan(node, fan))
      if (!PreviousBarInFan(node, fan)) return true;
    return false;
  }
  bool IsMergedNode(int node) const { return _nodeData[node].isMerged; }
  int CountEdgeBars(int node) const;

  // ---- bars ----

  Type GetBarType(int bar) const { return Type(_barData[bar].type); }
  int GetBarCell(int bar) const { return _barData[bar].cell; }
  bool IsEdgeBar(int bar) const { return GetBarType(bar) == Edge; }
  /// Returns true if one side has no face, or both.
  bool IsBoundaryBar(int bar) const { return !_barData[bar].sides[0].face || !_barData[bar].sides[1].face; }
  bool IsWireBar(int bar) const { return !_barData[bar].sides[0].face && !_barData[bar].sides[1].face; }
  bool IsCutBar(int bar) const;
  bool IsMergedBar(int bar) const { return _barData[bar].isMerged; }

  /// Adds a bar to a loop that comes to `node1` along `before` and leaves `node2` along `after`; either may
  /// be 0. Across an existing loop the new sides take the data of the corners that they divide.
  HRESULT AddFaceBar(int face, int before, int node1, int node2, int after, int& bar);
  void UpdateEdgeBar(int bar, int edge);
  /// With `setSides`, the sides that have a face get this one.
  void UpdateFaceBar(int bar, int face, bool setSides);
  /// Puts the node that `SplitBar` has just made, and its data, at the parameter t of the former bar: 0 is
  /// its first node, 1 its second. `SplitBar` itself takes the middle, and leaves the loops beside it uncut.
  void PlaceSplitNode(int bar, int node, int newBar, double t);

  // ---- sides ----

  /// The face on the left of the bar, seen from the node; 0 when there is none.
  int GetAdjacentFace(int node, int bar) const { return GetSide(node, bar).face; }
  bool GetAdjacentFace(int node, int bar, int& face) const {
    return (face = GetAdjacentFace(node, bar)) != 0;
  }
  /// The face on its right.
  int GetAdjacentFaceCW(int node, int bar) const { return GetAdjacentFace(GetMate(bar, node), bar); }
  void SetAdjacentFace(int node, int bar, int face) { GetSide(node, bar).face = face; }
  /// Returns false unless the side has a face and its loop closes after three bars. The node comes first.
  bool GetTriangle(int node, int bar, Triangle& triangle) const {
    const int second = GetMate(bar, node), secondBar = NextBarInFan(second, bar);
    const int third = GetMate(secondBar, second), thirdBar = NextBarInFan(third, secondBar);
    triangle = {{node, second, third}, {bar, secondBar, thirdBar}};
    return thirdBar && third != node && NextBarInFan(node, thirdBar) == bar && GetAdjacentFace(node, bar);
  }
  /// Calls `visit(triangle)` for each triangle, from its smallest node, in the order of the nodes.
  template <class Visit>
  void ForEachTriangle(const Visit& visit) const {
    Triangle triangle;
    for (const int node : QORPolyBarGraphNodeIterator(*this))
      for (const int bar : QORPolyBarGraphNodeBarIterator(*this, node))
        if (GetMate(bar, node) > node && GetTriangle(node, bar, triangle) && triangle.nodes[2] > node)
          visit(triangle);
  }
  /// Turns over the triangles along these bars, which have to be whole sheets: their fans are reversed, their
  /// sides exchanged and their normals negated.
  void ReverseSheet(const QORSetOfInt& bars);

  // ---- data ----

  QORPolyBodyBarGraphSurfaceLayers& GetSurfaceLayers() { return _layers; }
  const QORPolyBodyBarGraphSurfaceLayers& GetSurfaceLayers() const { return _layers; }
  int GetNbDataLayers() const { return _layers.GetNbLayers(); }
  /// That of the corner; 0 when it has no data.
  int GetSurfaceVertex(int node, int bar) const { return GetSide(node, bar).vertex; }
  /// That of the corner on the right of the bar.
  int GetSurfaceVertexCW(int node, int bar) const {
    const int next = NextBarInFan(node, bar);
    return next ? GetSurfaceVertex(node, next) : 0;
  }
  void SetSurfaceVertex(int node, int bar, int vertex) { GetSide(node, bar).vertex = vertex; }
  /// Gives a vertex to the corners that have none, one for each node and face.
  void CompleteSurfaceVertices();
  /// When nodes merge, their corners in one face get one surface vertex unless their texture coordinates
  /// differ. With this flag any difference keeps them apart, and makes a cut.
  void MergeNodeCreateCut(bool flag) { _createCuts = flag; }
  /// Gives each further fan of a face node a node of its own, unless they meet at a side all the same.
  /// S_FALSE when there is none.
  HRESULT DefragmentNode();

  // ---- what a decimation has to keep ----

  /// Settles the forced types. A node is forced to be a vertex unless it lies on no edge, or simply on one,
  /// and at most one of the sheets that meet there ends at it. With `freeze` and an angle below 0 the
  /// boundary cannot change at all; with another angle, in radians, it keeps the nodes at which it turns by
  /// more. The number of data layers that constrain the positions changes none of this.
  HRESULT ComputeForcedTopology(bool freeze, double angleTolerance, unsigned nbConstraints);
  Type GetForcedNodeType(int node) const { return Type(_nodeData[node].forced); }
  Type GetForcedBarType(int bar) const { return _barData[bar].isFrozen ? Frozen : GetBarType(bar); }

  /// Where the node may lie that is left when a bar collapses; what leaves less freedom comes first.
  enum Restriction { Refused = -1, AtKept = 0, AtRemoved = 1, OnBar = 2, Anywhere = 3 };
  /// So that the boundary keeps its shape.
  Restriction GetBoundaryRestriction(int kept, int removed, int bar) const;
  /// So that the data of all sheets at the nodes stay true, texture coordinates stay inside their charts if
  /// that is asked, and with `holdCuts` cuts keep their shape.
  Restriction GetTextureRestriction(int kept, int removed, int bar, bool holdCuts = true) const;
  void SetTextureCoordinatesInsideCharts(bool flag) { _insideCharts = flag; }

 private:
  struct Cell {
    int origin = 0;
    bool isFree = false;
  };
  struct NodeData {
    int cell = 0;
    std::uint8_t type = Face, forced = Face;
    bool isMerged = false;
    bool isFrozen = false;  ///< on a part of the boundary that has to stay
  };
  struct Side {
    int face = 0, vertex = 0;
  };
  struct BarData {
    Side sides[2];  ///< at its first and its second node
    int cell = 0;
    std::uint8_t type = Face;
    bool isMerged = false, isFrozen = false;
  };

  Side& GetSide(int node, int bar) { return _barData[bar].sides[node != Node0(bar)]; }
  const Side& GetSide(int node, int bar) const { return _barData[bar].sides[node != Node0(bar)]; }
  void SetNodeCell(int node, Type type, int cell) {
    _nodeData[node].type = type;
    _nodeData[node].cell = cell;
  }
  int CountCutBars(int node) const;
  Type FindForcedType(int node) const;
  bool IsBoundaryCorner(int node, double angle) const;
  void UpdateCutVertices(int kept, int removed);

  void GrowData() override;
  void MergeNodeData(int kept, int removed) override;
  void MergeBarData(int node1, int kept, int node2, int removed) override;
  void SplitBarData(int bar, int node, int newBar) override;

  // Element n stands at n; the first entry is that of "none".
  std::vector<Cell> _cells;
  std::vector<NodeData> _nodeData;
  std::vector<BarData> _barData;
  std::vector<std::vector<QORMathPoint>> _positions;  ///< by frame first

  QORPolyBodyBarGraphSurfaceLayers _layers;
  CellObserver* _cellObserver = nullptr;
  bool _createCuts = false, _insideCharts = false;
};

/// Tells a merger of faces which edges it may take away. It crosses a bar when either answer is true.
class QOR_EXPORT QORPolyBodyBarGraphEdgeQuery {
 public:
  virtual ~QORPolyBodyBarGraphEdgeQuery() = default;
  virtual bool IsEdgeCellMergeable(unsigned edge) const = 0;
  virtual bool IsBarMergeable(unsigned bar) const = 0;
};
