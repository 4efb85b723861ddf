// What the decimator by quadrics does before its first collapse.
#include <algorithm>
#include <vector>

#include "PolyExceptionHR.h"
#include "PolyLargeArray.h"
#include "PolyOverlayCellQueries.h"
#include "PolyOverlayContactClusters.h"
#include "PolyOverlayEdgeOrbit.h"
#include "PolyOverlayElementLookups.h"
#include "PolyOverlayIterators.h"
#include "PolyOverlayKeyQueries.h"
#include "PolyOverlayLevels.h"
#include "PolyOverlaySearchTrees.h"
#include "PolyOverlayTipFaceCellIterator.h"
#include "PolyOverlayTipTriangleIterator.h"
#include "PolyOverlayTriangleJumps.h"
#include "PolyOverlayTriangleQueries.h"
#include "PolyOverlayTriangleState.h"
#include "PolyOverlayTriangleStateTable.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayOptions.h"
#include "QORPolyComputeTriangleNormal.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayQMDecimator.h"

using namespace PolyOverlay;
using Poly::ThrowIfFailed;
using QMDecimator = QORPolyOverlayQMDecimator;

namespace {

// A face without a state table has no absorbed triangles.
bool IsAbsorbed(const QORPolyOverlayFace* face, int triangle) {
  return face->states && face->states->GetActiveFlag(triangle) && !IsTriangleOneSided(face, triangle);
}

// Tells whether an element coincides with one of a cell that is not a face, such as an edge or a
// vertex of a body.
template <class Cluster>
bool HasMemberBelowFaces(const Cluster& cluster) {
  return std::any_of(cluster.begin(), cluster.end(),
                     [](const QORPolyOverlayElement* member) { return !member->cell->AsFace(); });
}

// Tells whether a bar is a line whose shape must be kept. It is free only if it belongs to the
// face alone or coincides with bars of faces only, and if exactly two triangles in play meet
// there, both in one face and with equal jumps. A free border has one such triangle and a
// branching has three or more, so both count as constraints.
bool IsConstraintBar(QORPolyOverlayFace* face, int a, int b) {
  QORPolyOverlayBar* bar = FindBarOfVertexPair(face, a, b);
  if (bar ? HasMemberBelowFaces(BarClusterIterator(bar)) : GetBarKeyOfCell(face, a, b).cellId != face->id)
    return true;
  std::vector<OrientedTriangle> inPlay;
  for (const OrientedTriangle& around : EdgeOrbit(face, a, b))
    if (IsInPlay(around.face, around.triangle)) inPlay.push_back(around);
  if (inPlay.size() != 2 || inPlay[0].face != inPlay[1].face) return true;
  // The border of an absorbed surface need not be an edge.
  const OperandJumps first = GetTriangleJumps(inPlay[0].face, inPlay[0].triangle);
  const OperandJumps second = GetTriangleJumps(inPlay[1].face, inPlay[1].triangle);
  return !std::equal(first.begin(), first.end(), second.begin(), second.end());
}

}  // namespace

/// Frees the triangles in play from those that they have absorbed, except along the border of these.
void QMDecimator::RemovePatches() {
  if (!_overlay.HasState(QORPolyBodyOverlay::PatchesFrozen)) return;
  ThrowIfFailed(GetTriangleKDTree(_overlay)->ExcludeOverlappingTriangles());
  // A copy, because the records are removed further down.
  const std::vector<QORPolyOverlayTriangle*> triangles = _overlay.Triangles().ToVector();
  KeySet<QORPolyOverlayTip*> tips;
  KeySet<QORPolyOverlayBar*> bars;
  for (const QORPolyOverlayTriangle* triangle : triangles)
    for (int i = 0; i < 3 && IsAbsorbed(triangle->GetFace(), triangle->index); ++i) {
      if (QORPolyOverlayTip* tip = FindTriangleTip(triangle, i)) tips.Insert(tip);
      if (QORPolyOverlayBar* bar = FindTriangleBar(triangle, i)) bars.Insert(bar);
    }

  KeySet<const QORPolyOverlayElement*> staying;
  // At this level, contacts with edges and vertices of the bodies are kept even inside an absorbed
  // surface.
  if (_overlay.GetOptions().IsOverlayChangeActive(OverlayLevel::EdgeVertexDecimFiliation)) {
    for (QORPolyOverlayTip* tip : tips)
      if (HasMemberBelowFaces(TipClusterIterator(tip))) staying.Insert(tip);
    for (QORPolyOverlayBar* bar : bars)
      if (HasMemberBelowFaces(BarClusterIterator(bar))) staying.Insert(bar);
  }
  // A triangle that is not absorbed keeps its tips and bars, which saves the border. A tip with
  // only absorbed triangles around it gets no protection from this loop.
  for (const QORPolyOverlayTip* tip : tips)
    for (const OrientedTriangle& around : TipTriangleIterator(tip))
      for (int i = 0; i < 3 && !IsAbsorbed(around.face, around.triangle); ++i) {
        staying.Insert(around.face->GetTip(around.vertex[i]));
        // This may insert null where a bar has no record. That does no harm, since the sets looked
        // up later hold no null.
        staying.Insert(FindBarOfVertexPair(around.face, around.vertex[i], around.vertex[(i + 1) % 3]));
      }

  // The walks above follow contacts, so the set of what stays must be complete before the first
  // removal.
  for (QORPolyOverlayTriangle* triangle : triangles) ThrowIfFailed(_overlay.RemoveTriangle(triangle));
  for (QORPolyOverlayBar* bar : bars)
    if (!staying.Contains(bar)) ThrowIfFailed(_overlay.RemoveBar(bar));
  for (QORPolyOverlayTip* tip : tips)
    if (!staying.Contains(tip)) ThrowIfFailed(_overlay.RemoveElementContacts(tip, 1));
}

// Makes a node of each place where tips coincide and a bar of each edge between nodes, from
// triangles of modified faces that have a corner free to move.
void QMDecimator::BuildBarGraph() {
  // Nearly all nodes are places where a contact has been cut, and a collapse lays some bars anew.
  constexpr int NodesPerPoint = 2, BarsPerPoint = 8;
  const int nbPoints = _overlay.GetNbPoints();
  _graph.Reserve(NodesPerPoint * nbPoints, BarsPerPoint * nbPoints);
  // The tables are indexed by the numbers of the graph, where 0 means none, hence one entry more.
  Poly::ReserveLarge(_nodes, NodesPerPoint * nbPoints + 1, Poly::CallingThread);
  Poly::ReserveLarge(_bars, BarsPerPoint * nbPoints + 1, Poly::CallingThread);
  std::vector<Triangle> forced;
  for (QORPolyOverlayFace* face : CollectFaceCells(_overlay)) {
    if (!face->IsModified()) continue;
    // Remembers the answers for each vertex, as several triangles share it. Vertex numbers hold
    // within one face only, so each face starts with a new table.
    std::vector<FaceVertexInfo> known(face->mesh->GetMaxVertexIndex() + 1);
    for (const Triangle& key : BodyCellCursor(face)) {
      if (IsTriangleKeptNotForced(face, key.triangle)) continue;
      if (IsTriangleForced(face, key.triangle))
        forced.push_back(key);
      else
        AddTriangleToGraph(face, key.triangle, known);
    }
  }
  // This waits until the faces are done, because it only fixes nodes that exist already; a node
  // made later by another face would be missed.
  for (const Triangle& key : forced) AddIgnoredTriangleConstraint(_overlay.GetFace(key.cellId), key.triangle);
  ClassifyNodes();
}

// Returns 0 for a vertex that has no node.
int QMDecimator::GetNode(const QORPolyOverlayFace* face, int vertex) const {
  const int* node = _nodeOfTip.Find(face->GetTip(vertex));
  return node ? *node : 0;
}

/// True for a vertex that the overlay has added to some face, unless it is a vertex of a body or lies in an
/// untouched face.
bool QMDecimator::MayMove(QORPolyOverlayFace* face, int vertex) const {
  QORPolyOverlayTip* tip = face->GetTip(vertex);
  // Without a tip the vertex has no contact, and with an origin it was there before the overlay:
  // nothing has been added here.
  if (!tip && face->GetOriginVertex(vertex) != 0) return false;
  // Coinciding tips share one node, so the answer found for the first of them serves for the
  // others.
  if (const int node = GetNode(face, vertex)) return !_nodes[node].isFixed;
  bool isAdded = false;
  // One added vertex is enough, but each member can forbid the move. If the place is new in face A
  // and an old vertex in face B, it may move as long as both faces are modified and no vertex of a
  // body lies there.
  for (const QORPolyOverlayTip* member : TipClusterIterator(tip ? tip : face->GetOrAddTip(vertex))) {
    if (member->cell->AsVertex()) return false;
    const TipFaceCellIterator places(member);
    if (places.empty()) return false;  // It lies on a wire.
    for (const FaceVertex& place : places) {
      if (!place.face->IsModified()) return false;
      isAdded |= place.face->GetOriginVertex(place.vertex) == 0;
    }
  }
  return isAdded;
}

// Returns 0 for a null tip or if the graph refuses the node. The second argument counts only when
// the node is new.
int QMDecimator::GetOrAddNode(QORPolyOverlayTip* tip, bool mayMove) {
  if (const int* known = _nodeOfTip.Find(tip)) return *known;
  int number = 0;
  if (!tip || FAILED(_graph.AddNode(number))) return 0;
  // The entry must land at the index that the graph has just given out, so table and graph have to
  // grow together.
  Node& node = _nodes.emplace_back();
  node.isFixed = !mayMove;
  // Every tip of the cluster leads to the new node. A tip that was already entered is not listed
  // again.
  for (QORPolyOverlayTip* member : TipClusterIterator(tip))
    if (_nodeOfTip.Insert(member, number) == S_OK) node.tips.push_back(member);
  return number;
}

void QMDecimator::AddTriangleToGraph(QORPolyOverlayFace* face, int triangle,
                                     std::vector<FaceVertexInfo>& known) {
  int vertices[3], nodes[3];
  ThrowIfFailed(GetTriangleVertices(face, triangle, vertices));
  bool mayMove[3];
  for (int i = 0; i < 3; ++i) {
    std::optional<bool>& answer = known[vertices[i]].mayMove;
    if (!answer) answer = MayMove(face, vertices[i]);
    mayMove[i] = *answer;
  }
  // A triangle whose corners are all fixed cannot change, so it adds neither nodes nor bars.
  if (!mayMove[0] && !mayMove[1] && !mayMove[2]) return;
  for (int i = 0; i < 3; ++i) {
    int& node = known[vertices[i]].node;
    if (!node) node = GetOrAddNode(face->GetOrAddTip(vertices[i]), mayMove[i]);
    nodes[i] = node;
  }

  for (int i = 0, previous = 2; i < 3; previous = i++) {
    // Searches from the node with fewer bars: with 9 at one end and 4 at the other, it starts at
    // the latter. A bar that is found came from another triangle and has been judged already.
    const bool isFirstLarger = _graph.GetNbBars(nodes[previous]) > _graph.GetNbBars(nodes[i]);
    if (_graph.FindBar(nodes[isFirstLarger ? i : previous], nodes[isFirstLarger ? previous : i])) continue;
    int bar = 0;
    ThrowIfFailed(_graph.AddBar(nodes[previous], nodes[i], bar));
    // A bar between two fixed ends is not tested, since constraints are counted only at nodes that
    // may move.
    _bars.emplace_back().isConstraint =
        (mayMove[previous] || mayMove[i]) && IsConstraintBar(face, vertices[previous], vertices[i]);
  }
  AddPlaneToCorners(face, vertices, nodes);
}

/// A triangle that is forced out of play holds the nodes at its corners. The tests of a collapse do not see
/// it, so one that moved it could fold it onto a triangle in play and leave a slit in the surface.
void QMDecimator::AddIgnoredTriangleConstraint(QORPolyOverlayFace* face, int triangle) {
  int vertices[3];
  if (FAILED(GetTriangleVertices(face, triangle, vertices))) return;
  for (const int vertex : vertices)
    if (const int node = GetNode(face, vertex)) _nodes[node].isFixed = true;
}

void QMDecimator::AddPlaneToCorners(const QORPolyOverlayFace* face, const int vertices[3],
                                    const int nodes[3]) {
  const QORMathPoint origin = GetCellVertexPosition(face, vertices[0]);
  const QORMathVector normal = QORPolyComputeTriangleNormal(origin, GetCellVertexPosition(face, vertices[1]),
                                                            GetCellVertexPosition(face, vertices[2]));
  // The plane goes through the first corner and serves all three. Nodes already fixed need no
  // measure of error.
  for (int i = 0; i < 3; ++i)
    if (const int node = nodes[i]; node && !_nodes[node].isFixed)
      _nodes[node].quadric.AddPlane(normal, origin);
}

// Sorts the nodes by the number of constraints that meet there: with none a node is free, with two
// it lies on a line, and with one, three or more it is an end or a junction and is fixed. All bars
// must be in the graph before this, or the count would be too low.
void QMDecimator::ClassifyNodes() {
  for (const int number : QORPolyBarGraphNodeIterator(_graph)) {
    Node& node = _nodes[number];
    if (node.isFixed) continue;
    int nbConstraints = 0;
    for (const int bar : QORPolyBarGraphNodeBarIterator(_graph, number))
      nbConstraints += _bars[bar].isConstraint;
    node.isOnLine = nbConstraints == 2;
    node.isFixed = nbConstraints != 0 && !node.isOnLine;
  }
}
