/*
 * Adds geometry and topology to the bar graph: cells, positions for every frame, and surface
 * vertices that carry layered data at the corners of faces. The arrays follow the graph through
 * the hooks GrowData, MergeNodeData, MergeBarData and SplitBarData, which the base class calls in
 * the middle of its edits. A corner lies between two neighbouring bars of a fan, and the later bar
 * holds its face and vertex in its side. The last part decides which nodes a decimation must keep
 * and where the node left by a merge may lie, using the forced types and frozen flags set by
 * ComputeForcedTopology.
 */
#include "QORPolyBodyBarGraph.h"

#include <algorithm>
#include <utility>

#include "PolyMap.h"
#include "PolySmallVector.h"

using Graph = QORPolyBodyBarGraph;
using BarsAt = QORPolyBarGraphNodeBarIterator;
using DataVector = QORPolyBodyBarGraphDataVector;

// Slot 0 of each array is a placeholder, so numbers index directly and 0 can mean none. There is
// at least one frame even if fewer are asked for.
Graph::QORPolyBodyBarGraph(int nbFaces, int nbFrames)
    : _cells(1),
      _nodeData(1),
      _barData(1),
      _positions(std::max(nbFrames, 1), std::vector<QORMathPoint>(1)),
      _layers(GetNbFrames()) {
  _cells.reserve(std::max(nbFaces, 0) + 1);
}

void Graph::Reserve(int nbNodes, int nbBars) {
  QORPolyBarGraph::Reserve(nbNodes, nbBars);
  _nodeData.reserve(nbNodes + 1);
  _barData.reserve(nbBars + 1);
  for (std::vector<QORMathPoint>& positions : _positions) positions.reserve(nbNodes + 1);
}

// ---- cells ----

int Graph::AddCell(Type, bool isFree) {
  _cells.push_back({GetMaxCellIndex() + 1, isFree});
  return GetMaxCellIndex();
}

int Graph::AddManifoldCell(Type kind, int seed) {
  // The copy keeps the number stored in the seed, so even a copy of a copy still names the cell
  // that AddCell made.
  _cells.push_back(Cell(_cells[seed]));
  if (_cellObserver) _cellObserver->ReactToNewCell(GetMaxCellIndex(), kind, seed);
  return GetMaxCellIndex();
}

// Raises the numbering so that the next cell comes after `highest`; it never shrinks the list.
void Graph::SkipCells(int highest) {
  if (highest > GetMaxCellIndex()) _cells.resize(highest + 1);
}

// ---- nodes and bars ----

QORMathBox Graph::GetBoundingBox() const {
  QORMathBox box;
  for (const int node : QORPolyBarGraphNodeIterator(*this)) box.AddInside(GetPosition(node));
  return box;
}

HRESULT Graph::AddFaceNode(int face, int& node) {
  const HRESULT result = AddNode(node);
  UpdateFaceNode(node, face);
  return result;
}

int Graph::CountEdgeBars(int node) const {
  int count = 0;
  for (const int bar : BarsAt(*this, node)) count += IsEdgeBar(bar);
  return count;
}

// A cut is an inner bar of a face whose two sides use different surface vertices at one end or
// both.
bool Graph::IsCutBar(int bar) const {
  if (GetNbDataLayers() == 0 || IsEdgeBar(bar) || IsBoundaryBar(bar)) return false;
  return GetSurfaceVertex(Node0(bar), bar) != GetSurfaceVertexCW(Node0(bar), bar) ||
         GetSurfaceVertex(Node1(bar), bar) != GetSurfaceVertexCW(Node1(bar), bar);
}

int Graph::CountCutBars(int node) const {
  int count = 0;
  for (const int bar : BarsAt(*this, node)) count += IsCutBar(bar);
  return count;
}

HRESULT Graph::AddFaceBar(int face, int before, int node1, int node2, int after, int& bar) {
  // The neighbours are read before the bar exists, while the old links still show them. At `node1`
  // the bar goes in behind `before`, at `node2` ahead of `after`.
  const int behind = NextBarInFan(node1, before), ahead = PreviousBarInFan(node2, after);
  HRESULT result = AddBar(node1, node2, bar);
  if (!bar) return result;
  UpdateFaceBar(bar, face, false);
  const auto insert = [&](int node, int previous, int next) {
    // The new bar divides an existing corner, and both halves keep its face and vertex. The old
    // link has to go first, because LinkBars refuses places that are taken. With only one
    // neighbour the bar extends an open fan.
    if (previous && next) {
      GetSide(node, bar) = GetSide(node, next);
      result = FirstFailure(result, UnlinkBar(previous, node));
    }
    if (previous) result = FirstFailure(result, LinkBars(previous, node, bar));
    if (next) result = FirstFailure(result, LinkBars(bar, node, next));
  };
  insert(node1, before, behind);
  insert(node2, ahead, after);
  return result;
}

void Graph::UpdateEdgeBar(int bar, int edge) {
  _barData[bar].type = Edge;
  _barData[bar].cell = edge;
}

void Graph::UpdateFaceBar(int bar, int face, bool setSides) {
  BarData& data = _barData[bar];
  data.type = Face;
  data.cell = face;
  // Sides without a face stay empty, so a boundary remains a boundary.
  for (Side& side : data.sides)
    if (setSides && side.face) side.face = face;
}

// Places the node at `t` between the far ends of the two bars, in every frame: 0.25 takes 0.75 of
// the first and 0.25 of the second. The surface vertices on each side are interpolated from the
// corners on that same side, which lie on opposite sides of the bar as seen from its two ends.
void Graph::PlaceSplitNode(int bar, int node, int newBar, double t) {
  const int first = GetMate(bar, node), second = GetMate(newBar, node);
  for (std::vector<QORMathPoint>& positions : _positions)
    positions[node] = positions[first] * (1 - t) + positions[second] * t;
  if (const int left = GetSurfaceVertex(node, newBar))
    _layers.Interpolate(left, GetSurfaceVertex(first, bar), GetSurfaceVertexCW(second, newBar), t);
  if (const int right = GetSurfaceVertex(node, bar))
    _layers.Interpolate(right, GetSurfaceVertexCW(first, bar), GetSurfaceVertex(second, newBar), t);
}

void Graph::ReverseSheet(const QORSetOfInt& bars) {
  // The corner between two bars of a fan is held by the later one, and afterwards by the other.
  struct Corner {
    int node, earlier, later;
    Side side;
  };
  // All corners are taken out before the fans turn, as they depend on the old order. Writing them
  // back at once could overwrite a corner that has not been read yet.
  std::vector<Corner> corners;
  for (const int bar : bars)
    for (const int node : {Node0(bar), Node1(bar)})
      if (const int previous = PreviousBarInFan(node, bar))
        corners.push_back({node, previous, bar, std::exchange(GetSide(node, bar), {})});
  ReverseFans(std::span(bars.begin(), bars.end()));

  // A surface vertex may also serve a sheet that stays as it is, so the turned corners get new ones.
  DataVector* const normals = _layers.FindLayer(DataVector::Normals);
  QORMapOfIntToInt turned;
  for (Corner& corner : corners) {
    // Each old vertex gets one new vertex, so corners that shared their data still share them.
    // Interpolating a vertex with itself copies its data, after which the normals are turned in
    // each frame that has one.
    const int old = corner.side.vertex;
    if (normals && old && !turned.Locate(old, corner.side.vertex)) {
      corner.side.vertex = _layers.AddSurfaceVertex();
      turned.Insert(old, corner.side.vertex);
      _layers.Interpolate(corner.side.vertex, old, old, 0);
      for (int frame = 0; frame < GetNbFrames(); ++frame)
        if (const QORMathVector* const normal = normals->Get(frame, old))
          normals->Set(frame, corner.side.vertex, -*normal);
    }
    GetSide(corner.node, corner.earlier) = corner.side;
  }
}

// ---- data ----

void Graph::CompleteSurfaceVertices() {
  QORMapOfIntToInt vertexOfFace;
  for (const int node : QORPolyBarGraphNodeIterator(*this)) {
    vertexOfFace.RemoveAll();
    for (const int bar : BarsAt(*this, node)) {
      Side& side = GetSide(node, bar);
      // Corners of one face at a node share the vertex made here: three empty corners on faces 3,
      // 3 and 8 get two new vertices. Vertices already set are neither changed nor passed on.
      if (!side.face || side.vertex || vertexOfFace.Locate(side.face, side.vertex)) continue;
      side.vertex = _layers.AddSurfaceVertex();
      vertexOfFace.Insert(side.face, side.vertex);
    }
  }
}

// Splits a face node where several fans touch, so that each fan gets a node of its own at the same
// position. The first fan keeps the old node. S_FALSE is the starting result, for when there is
// nothing to split.
HRESULT Graph::DefragmentNode() {
  // Triangles of different fans can still meet at a side, each with a bar of its own: where more than two do,
  // or two that are turned against each other.
  const auto meetsItself = [this](int node) {
    QORRawCollint twins;
    for (const int bar : BarsAt(*this, node))
      if (FindBars(node, GetMate(bar, node), twins); twins.Size() > 1) return true;
    return false;
  };
  HRESULT result = S_FALSE;
  for (const int node : QORPolyBarGraphNodeIterator(*this)) {
    if (GetNodeType(node) != Face || !GetNextFan(node, GetFirstFan(node)) || meetsItself(node)) continue;
    while (const int fan = GetNextFan(node, GetFirstFan(node))) {
      int twin;
      // The first bar of an open fan may have no face on its own side, so the face on the other
      // side is used.
      result = FirstFailure(result, AddFaceNode(GetAdjacentFaceCW(node, fan), twin));
      for (std::vector<QORMathPoint>& positions : _positions) positions[twin] = positions[node];
      MoveFan(node, fan, twin);
      // The moved fan gets copies of its surface vertices, one for each old vertex, so that later
      // changes to one node's data do not reach the other.
      QORMapOfIntToInt copies;
      for (const int bar : BarsAt(*this, twin)) {
        int& vertex = GetSide(twin, bar).vertex;
        if (const int old = vertex; old && !copies.Locate(old, vertex)) {
          vertex = _layers.AddSurfaceVertex();
          copies.Insert(old, vertex);
          _layers.Interpolate(vertex, old, old, 0);
        }
      }
    }
  }
  return result;
}

// ---- following the edits of the graph ----

void Graph::GrowData() {
  _barData.resize(GetMaxBarIndex() + 1);
  _nodeData.resize(GetMaxNodeIndex() + 1);
  for (std::vector<QORMathPoint>& positions : _positions) positions.resize(GetMaxNodeIndex() + 1);
}

void Graph::MergeNodeData(int kept, int removed) {
  NodeData& data = _nodeData[kept];
  const NodeData& other = _nodeData[removed];
  // The type with the lower value wins; with equal types the kept cell stays unless it is 0. The
  // forced type follows the same order.
  if (other.type < data.type || (other.type == data.type && !data.cell))
    SetNodeCell(kept, Type(other.type), other.cell);
  data.forced = std::min(data.forced, other.forced);
  data.isFrozen = data.isFrozen || other.isFrozen;
  data.isMerged = true;
  if (GetNbDataLayers() > 0) UpdateCutVertices(kept, removed);
}

/// Gives the corners of the removed node the surface vertices of the kept one, where they are to be the same.
void Graph::UpdateCutVertices(int kept, int removed) {
  struct Heir {
    Side old;
    int vertex;
  };
  Poly::SmallVector<Heir, 8> heirs;
  // Each triangle at a bar between the nodes has one corner at either end. The removed corner's
  // face and vertex are recorded with the kept vertex that replaces them, before any side is
  // changed.
  for (const int bar : BarsAt(*this, removed)) {
    if (GetMate(bar, removed) != kept) continue;
    // The two corners of a triangle that collapses become one.
    if (const int face = GetAdjacentFace(removed, bar))
      heirs.push_back({{face, GetSurfaceVertex(removed, bar)}, GetSurfaceVertexCW(kept, bar)});
    if (const int face = GetAdjacentFace(kept, bar))
      heirs.push_back({{face, GetSurfaceVertexCW(removed, bar)}, GetSurfaceVertex(kept, bar)});
  }
  const bool isCollapse = !heirs.empty();
  // When nothing collapses and no cuts are to be created, equal texture coordinates are enough for
  // two corners to share a vertex.
  const int types = _createCuts || isCollapse ? DataVector::AllTypes : DataVector::TextureCoordinates;
  const auto findHeir = [&](const Side& side) {
    for (const Heir& heir : heirs)
      if (heir.old.face == side.face && heir.old.vertex == side.vertex) return heir.vertex;
    for (const int bar : BarsAt(*this, kept))
      if (const Side& own = GetSide(kept, bar);
          own.face == side.face && own.vertex && _layers.HaveEqualData(own.vertex, side.vertex, types))
        return own.vertex;
    // Without a match the corner keeps its vertex, and so its own data.
    return side.vertex;
  };
  for (const int bar : BarsAt(*this, removed))
    if (Side& side = GetSide(removed, bar); side.face) side.vertex = findHeir(side);
}

void Graph::MergeBarData(int node1, int kept, int node2, int removed) {
  // At `node2` the kept bar takes the removed one's place behind its predecessor, and so needs
  // that corner. This comes first because `right` is read from it.
  GetSide(node2, kept) = GetSide(node2, removed);
  BarData& data = _barData[kept];
  const BarData& other = _barData[removed];
  const int left = GetAdjacentFace(node1, kept), right = GetAdjacentFace(node2, kept);
  // An edge wins over a face. Two face bars that now part faces 3 and 8 become an edge bar with
  // cell 0; with one face left, the bar takes that face.
  if (other.type == Edge && (data.type != Edge || !data.cell))
    UpdateEdgeBar(kept, other.cell);
  else if (data.type == Face && left && right && left != right)
    UpdateEdgeBar(kept, 0);
  else if (data.type == Face && (left || right))
    data.cell = left ? left : right;
  // A node on an edge bar cannot remain a face node.
  for (const int node : {node1, node2})
    if (data.type == Edge && GetNodeType(node) == Face) UpdateEdgeNode(node, data.cell);
  data.isFrozen = data.isFrozen || other.isFrozen;
  data.isMerged = true;
}

void Graph::SplitBarData(int bar, int node, int newBar) {
  BarData& data = _barData[bar];
  // The copy already gives the new bar the right corner at the far node and the right face at the
  // new one. Only the vertices at the new node still have to be replaced.
  _barData[newBar] = data;
  SetNodeCell(node, Type(data.type), data.cell);
  _nodeData[node].forced = data.type;

  // The new node has a corner on each side that has a face; they share their data unless a feature parts
  // them.
  Side &left = _barData[newBar].sides[0], &right = data.sides[1];
  // Has to be found before the vertices are replaced, since it compares those copied from the old
  // ends. Both sides share one vertex only if the bar lies within a face and is uncut at either
  // end.
  const bool isSmooth = left.face == right.face && left.vertex == GetSurfaceVertexCW(Node0(bar), bar) &&
                        right.vertex == GetSurfaceVertexCW(Node1(newBar), newBar);
  if (left.vertex) left.vertex = _layers.AddSurfaceVertex();
  if (right.vertex) right.vertex = isSmooth ? left.vertex : _layers.AddSurfaceVertex();
  // The corner held by `newBar` lies behind `bar`, and the one held by `bar` lies behind `newBar`,
  // so a missing face cuts behind the other bar.
  if (!left.face) CutFan(bar, node);
  if (!right.face) CutFan(newBar, node);
  PlaceSplitNode(bar, node, newBar, 0.5);
}

// ---- what a decimation has to keep ----

Graph::Type Graph::FindForcedType(int node) const {
  // Finds how far a node is bound by the bars round it. Two wire bars and nothing else make an
  // edge point; other wires or more than two boundary bars fix the node. Edge bars to nodes 5 and
  // 9 give an edge, while one or three different ends give a vertex.
  if (GetNodeType(node) == Vertex) return Vertex;
  int nbFreeBars = 0, nbFreeFaceBars = 0, nbWireBars = 0;
  Poly::SmallVector<int, 4> edgeEnds;  // edge bars of several sheets may lie on each other
  for (const int bar : BarsAt(*this, node)) {
    if (IsEdgeBar(bar)) edgeEnds.AppendIfNew(GetMate(bar, node));
    nbFreeBars += IsBoundaryBar(bar);
    nbFreeFaceBars += !IsEdgeBar(bar) && IsBoundaryBar(bar);
    nbWireBars += IsWireBar(bar);
  }
  if (nbWireBars == 2 && GetNbBars(node) == 2) return Edge;
  if (nbWireBars > 0 || nbFreeBars > 2) return Vertex;
  return edgeEnds.empty() ? Face : edgeEnds.size() == 2 && nbFreeFaceBars == 0 ? Edge : Vertex;
}

bool Graph::IsBoundaryCorner(int node, double angle) const {
  Poly::SmallVector<QORMathVector, 2> directions;
  for (const int bar : BarsAt(*this, node))
    if (IsBoundaryBar(bar)) directions.push_back(GetPosition(GetMate(bar, node)) - GetPosition(node));
  // The second direction is reversed, so a straight boundary gives 0 and a right-angled bend a
  // quarter turn. Anything but two boundary bars counts as a corner.
  return directions.size() != 2 || directions[0].GetAngleTo(-directions[1]) > angle;
}

HRESULT Graph::ComputeForcedTopology(bool freeze, double angleTolerance, unsigned /*nbConstraints*/) {
  // A negative tolerance freezes the whole boundary, bars included; otherwise only its corners are
  // frozen. Without `freeze` the flags are cleared.
  const bool freezeAll = freeze && angleTolerance < 0;
  for (const int node : QORPolyBarGraphNodeIterator(*this)) {
    NodeData& data = _nodeData[node];
    data.isFrozen = freeze && IsBoundaryNode(node) && (freezeAll || IsBoundaryCorner(node, angleTolerance));
    data.forced = data.isFrozen ? Vertex : FindForcedType(node);
  }
  for (const int bar : QORPolyBarGraphBarIterator(*this))
    _barData[bar].isFrozen = freezeAll && IsBoundaryBar(bar);
  return S_OK;
}

namespace {

Graph::Restriction Restrict(bool keptHasToStay, bool removedHasToStay, Graph::Restriction otherwise) {
  if (keptHasToStay) return removedHasToStay ? Graph::Refused : Graph::AtKept;
  return removedHasToStay ? Graph::AtRemoved : otherwise;
}

}  // namespace

Graph::Restriction Graph::GetBoundaryRestriction(int kept, int removed, int bar) const {
  // Along the boundary only frozen nodes hold their place. Across the inside any boundary node
  // does, so joining two of them is refused.
  if (IsBoundaryBar(bar)) return Restrict(_nodeData[kept].isFrozen, _nodeData[removed].isFrozen, OnBar);
  return Restrict(IsBoundaryNode(kept), IsBoundaryNode(removed), OnBar);
}

Graph::Restriction Graph::GetTextureRestriction(int kept, int removed, int bar, bool holdCuts) const {
  if (GetNbDataLayers() == 0) return Anywhere;
  const auto hasSeveralFans = [this](int node) { return GetNextFan(node, GetFirstFan(node)) != 0; };
  const bool isStacked = hasSeveralFans(kept) || hasSeveralFans(removed);
  // The data of a sheet follow only along a bar of its own.
  const auto holdsOtherSheet = [&](int node) {
    // Follows each fan from its first bar until a bar leads to the other node. Coming to an open
    // end or back to the start means that this sheet has no such bar.
    for (int fan = GetFirstFan(node); fan; fan = GetNextFan(node, fan)) {
      int own = fan;
      while (own && GetMate(own, node) != kept + removed - node)
        if ((own = NextBarInFan(node, own)) == fan) own = 0;
      if (!own) return true;
    }
    return false;
  };
  // A node may slide along a cut that simply passes through it.
  const bool isCut = holdCuts && IsCutBar(bar);
  const auto hasToStay = [&](int node) {
    // On a cut, a node with exactly two cut bars may slide, while one with three has to stay. Off
    // a cut, a single cut bar is enough to hold it.
    return (holdCuts && CountCutBars(node) != (isCut ? 2 : 0)) || (isStacked && holdsOtherSheet(node));
  };
  const bool staysInside = _insideCharts && _layers.FindLayer(DataVector::TextureCoordinates);
  return Restrict(hasToStay(kept), hasToStay(removed), isCut || staysInside || isStacked ? OnBar : Anywhere);
}
