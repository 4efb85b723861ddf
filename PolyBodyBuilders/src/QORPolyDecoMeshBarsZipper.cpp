/*
 * Sews the faces of a decorated mesh together along their borders. Vertices that belong at one
 * place are gathered into nodes, either hole vertices or whatever lies near a poly vertex. Chains
 * of bars between two nodes then become links, links that join the same nodes become twins, and
 * twins are walked in step so that vertices find or make a partner opposite. Nodes and links are
 * kept in the shared topology. Vertices of a node stay separate until Close turns each node into
 * one vertex, so it has to come last.
 */
#include "QORPolyDecoMeshBarsZipper.h"

#include <algorithm>
#include <cmath>

#include "PolyDecoMeshEdits.h"
#include "PolyIdenticalVertices.h"
#include "PolyProjection.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBarsSpatialPartitionOper.h"
#include "QORPolyDecoMeshBarsUtils.h"

using namespace Poly::Builders;

using Poly::PositionOf;
using Utils = QORPolyDecoMeshBarsUtils;

namespace {

/// A grid with few of the vertices in each cell, supposing that they lie on a surface.
QORPolyBarsSpatialPartitionOper MakeGrid(const QORIPolyMesh& mesh, const QORRawCollint& vertices,
                                         double tolerance) {
  QORMathBox box;
  for (const int vertex : vertices) box.AddInside(PositionOf(mesh, vertex));
  box.Inflate(tolerance);
  // The diagonal over the root of the count gives a cell for roughly each vertex of a flat patch:
  // a diagonal of 100 with 99 vertices gives cells of 10. The 1 keeps an empty list from dividing
  // by zero.
  return {box, std::max(2 * tolerance, box.GetDiagonal().Norm() / std::sqrt(vertices.Size() + 1))};
}

}  // namespace

/// How far the walk along one side of a seam has come.
struct QORPolyDecoMeshBarsZipper::Side {
  // A copy of the link's bars, since a split replaces the current bar here and not in the link.
  QORRawCollint bars;
  int vertex;        ///< where the current bar begins
  int position = 1;  ///< of the current bar

  bool IsAtEnd() const { return position > bars.Size(); }
  /// Where the current bar ends.
  int GetNextVertex(const QORPolyBars& all) const {
    int next;
    Utils::GetSecondVertex(bars[position], vertex, all, next);
    return next;
  }
};

HRESULT QORPolyDecoMeshBarsZipper::Check(float tolerance) const {
  if (!Poly::IsInitialised(_decorated) || !_topology) return E_FAIL;
  return tolerance >= 0 && std::isfinite(tolerance) ? S_OK : E_INVALIDARG;
}

int QORPolyDecoMeshBarsZipper::NodeOf(int vertex) const {
  int node;
  _topology->GetVertexNode(vertex, node);
  // The topology still names the nodes that an earlier `Close` has cleared.
  const bool isThere =
      node && node <= _topology->GetNbNodes() && !_topology->GetVertexNodes()[node].vertices.IsEmpty();
  return isThere ? node : 0;
}

int QORPolyDecoMeshBarsZipper::LinkOf(int bar) const {
  int link;
  _topology->GetBarLink(bar, link);
  return link;
}

// A new node has this vertex as its first member, the one that Close keeps.
int QORPolyDecoMeshBarsZipper::FindOrCreateNode(int vertex) {
  int node = NodeOf(vertex);
  if (node) return node;
  _topology->CreateVertexNode(node);
  _topology->AddVertexToNode(vertex, node);
  return node;
}

HRESULT QORPolyDecoMeshBarsZipper::MoveIntoNode(int vertex, int node, const QORMathPoint& position) {
  const HRESULT result = _decorated->GetPolyMesh()->SetVertexPosition(vertex, position);
  return FAILED(result) ? result : _topology->AddVertexToNode(vertex, node);
}

// ---- nodes ----

HRESULT QORPolyDecoMeshBarsZipper::CreateLinksForHoleVertices(float tolerance) {
  if (const HRESULT result = Check(tolerance); FAILED(result)) return result;
  const QORIPolyMesh& mesh = *_decorated->GetPolyMesh();
  const QORRawCollint vertices = Poly::FindHoleVertices(mesh);
  QORPolyBarsSpatialPartitionOper grid = MakeGrid(mesh, vertices, tolerance);
  HRESULT result = grid.AddVertices(&mesh, vertices);
  // Each vertex still without a node becomes a seed and takes the free vertices within the
  // tolerance of itself, so joins do not chain. At 0, 0.8 and 1.6 on a line, visited in that order
  // with tolerance 1, the first two share a node and the third gets its own.
  for (const int seed : vertices) {
    if (FAILED(result) || NodeOf(seed)) continue;
    const int node = FindOrCreateNode(seed);
    QORRawCollint near;
    grid.GetVertices(seed, tolerance, near);
    for (const int vertex : near)
      if (!NodeOf(vertex)) result = FirstFailure(result, MoveIntoNode(vertex, node, PositionOf(mesh, seed)));
  }
  return result;
}

HRESULT QORPolyDecoMeshBarsZipper::CreateLinksForHoleVerticesSamePos() {
  if (const HRESULT result = Check(); FAILED(result)) return result;
  const QORIPolyMesh& mesh = *_decorated->GetPolyMesh();
  const QORRawCollint vertices = Poly::FindHoleVertices(mesh);
  if (vertices.IsEmpty()) return S_OK;
  const std::vector<int> firsts = PolyIdenticalVertices(mesh).FindFirstOfSame(vertices);
  for (const int vertex : vertices) {
    if (firsts[vertex] == vertex) continue;
    const int node = FindOrCreateNode(firsts[vertex]), own = NodeOf(vertex);
    if (!own) _topology->AddVertexToNode(vertex, node);
    if (!own || own == node) continue;
    // Corners that differ in their last digits have made a node each.
    for (const int member : _topology->GetVertexNodes()[own].vertices)
      _topology->AddVertexToNode(member, node);
    // Left in place, the members would stand in two nodes, and in Close the later node would
    // decide what they merge into.
    _topology->EmptyVertexNode(own);
  }
  return S_OK;
}

HRESULT QORPolyDecoMeshBarsZipper::CreateLinksUsingPolyVertices(float tolerance) {
  if (const HRESULT result = Check(tolerance); FAILED(result)) return result;
  const QORIPolyMesh& mesh = *_decorated->GetPolyMesh();
  const QORPolyBars& bars = *_decorated->GetPolyBars();
  const auto isPolyVertex = [&](int vertex) {
    return _decorated->GetVertexType(vertex) == QORPolyDecoMeshBars::PolyVertex;
  };
  QORRawCollint vertices;
  for (const int vertex : QORIPolySurfaceVertexIterator(mesh))
    if (!bars.GetBarsOfVertex(vertex).IsEmpty() || isPolyVertex(vertex)) vertices.Append(vertex);
  if (std::none_of(vertices.begin(), vertices.end(), isPolyVertex)) return S_OK;

  QORPolyBarsSpatialPartitionOper grid = MakeGrid(mesh, vertices, tolerance);
  HRESULT result = grid.AddVerticesAndBars(&mesh, &bars);
  for (const int vertex : vertices)
    if (SUCCEEDED(result) && isPolyVertex(vertex) && !NodeOf(vertex))
      result = CreateVertexNodeInNeighborHood(vertex, tolerance, grid);
  return result;
}

// Vertices nearby join first. Only then are bars split, and only those of faces still absent from
// the node, so that a face that has already joined gets no extra vertex.
HRESULT QORPolyDecoMeshBarsZipper::CreateVertexNodeInNeighborHood(int vertex, float tolerance,
                                                                  QORPolyBarsSpatialPartitionOper& grid) {
  const QORIPolyMesh& mesh = *_decorated->GetPolyMesh();
  const QORPolyBars& bars = *_decorated->GetPolyBars();
  const QORMathPoint position = PositionOf(mesh, vertex);
  const int node = FindOrCreateNode(vertex);
  QORSetOfInt served;  // faces that have a vertex in the node
  served.Insert(_decorated->GetVertexFace(vertex));
  const auto join = [&](int other) {
    served.Insert(_decorated->GetVertexFace(other));
    // The joined vertex becomes a poly vertex too, so CreateLink will not turn it into a chain
    // vertex.
    _decorated->SetVertexType(other, _decorated->GetVertexType(vertex));
    return MoveIntoNode(other, node, position);
  };

  QORRawCollint near;
  grid.GetVertices(vertex, tolerance, near);
  for (const int other : near)
    if (!NodeOf(other))
      if (const HRESULT result = join(other); FAILED(result)) return result;

  QORRawCollint passing, triangles;
  grid.GetBars(vertex, tolerance, passing);
  for (const int bar : passing) {
    int a, b, middle;
    if (FAILED(bars.GetBar(bar, a, b)) || served.Contains(_decorated->GetBarFace(bar))) continue;
    const auto [t, distance] = ProjectVertexOnBar(position, PositionOf(mesh, a), PositionOf(mesh, b));
    mesh.GetTriangleNeighborsOfBar(a, b, triangles);
    // Only a hit strictly inside the bar is split, as t of 0 or 1 would leave a half without
    // length.
    if (!(t > 0 && t < 1 && distance < tolerance) || triangles.IsEmpty()) continue;
    grid.RemoveBar(bar);
    if (FAILED(Poly::SplitWithBars(*_decorated, a, b, t, middle)) || FAILED(join(middle))) return E_FAIL;
    // The halves take the place of the bar in the grid, so that later poly vertices can split them
    // in turn.
    for (const int half : bars.GetBarsOfVertex(middle)) grid.AddBar(half);
  }
  return S_OK;
}

// ---- links ----

HRESULT QORPolyDecoMeshBarsZipper::CreateRemainingLinks(float tolerance) {
  // The nodes must exist by now, because chains are cut where they meet one. Links come before
  // twins, and twins before the walk that closes them.
  if (const HRESULT result = Check(tolerance); FAILED(result)) return result;
  CreateLinksBetweenVertexNodes();
  CreateLinksTwins();
  return CloseAllTwinsWithNodes(tolerance);
}

void QORPolyDecoMeshBarsZipper::CreateLinksBetweenVertexNodes() {
  QORRawCollint chain;
  for (const auto& node : _topology->GetVertexNodes())
    for (const int start : node.vertices)
      for (const int bar : _decorated->GetPolyBars()->GetBarsOfVertex(start)) {
        // A chain between two nodes is met from both of its ends; the link set the first time
        // stops the second.
        if (LinkOf(bar)) continue;
        const int end = FillCurveBars(start, bar, chain);
        if (NodeOf(end) && NodeOf(end) != NodeOf(start)) CreateLink(start, end, chain);
      }
}

/// Follows the chain that leaves a vertex of a node by the bar, and tells at which vertex it ends.
int QORPolyDecoMeshBarsZipper::FillCurveBars(int start, int bar, QORRawCollint& chain) const {
  const QORPolyBars& bars = *_decorated->GetPolyBars();
  chain.RemoveAll();
  for (int previous = start, vertex;; previous = vertex) {
    chain.Append(bar);
    Utils::GetSecondVertex(bar, previous, bars, vertex);
    Utils::GetNextBar(previous, vertex, bars, bar);
    // The walk stops at the start, at a node, before a bar that already has a link, or where not
    // exactly two bars meet. From 5 over 8 and 9 to 12, with nodes at 5 and 12 only, the chain
    // gets three bars and the result is 12.
    if (vertex == start || NodeOf(vertex) || !bar || LinkOf(bar)) return vertex;
  }
}

void QORPolyDecoMeshBarsZipper::CreateLink(int start, int end, const QORRawCollint& chain) {
  int link;
  _topology->CreateBarLink(link);
  _topology->SetLinkBars(link, chain);
  _topology->SetLinkStartEndVertex(link, start, end);
  _topology->SetLinkNodes(link, NodeOf(start), NodeOf(end));
  for (const int vertex : {start, end}) _topology->AddNodeToLink(NodeOf(vertex), link);

  const QORPolyBars& bars = *_decorated->GetPolyBars();
  for (const int bar : chain) {
    _topology->SetBarLink(bar, link);
    int ends[2];
    bars.GetBar(bar, ends[0], ends[1]);
    for (const int vertex : ends)
      if (bars.GetBarsOfVertex(vertex).Size() == 2 &&
          _decorated->GetVertexType(vertex) != QORPolyDecoMeshBars::PolyVertex)
        _decorated->SetVertexType(vertex, QORPolyDecoMeshBars::ChainVertex);
  }
}

void QORPolyDecoMeshBarsZipper::CreateLinksTwins() {
  QORMapOfIntIntToInt waiting;  // by their nodes
  for (int link = 1; link <= _topology->GetNbLinks(); ++link) {
    const auto& record = _topology->GetBarLinks()[link];
    // Sorting the nodes lets links from 3 to 7 and from 7 to 3 meet under one key. A pair leaves
    // the map once matched, so of three links between the same nodes the first two become twins
    // and the third waits for a fourth.
    const std::pair<int, int> nodes = std::minmax(record.firstNode, record.secondNode);
    if (record.twin || waiting.Insert(nodes, link) == S_OK) continue;
    const int twin = *waiting.Find(nodes);
    _topology->SetLinkTwin(link, twin);
    _topology->SetLinkTwin(twin, link);
    waiting.Remove(nodes);
  }
}

// ---- seams ----

HRESULT QORPolyDecoMeshBarsZipper::CloseAllTwinsWithNodes(float tolerance) {
  HRESULT result = S_OK;
  for (int link = 1; link <= _topology->GetNbLinks() && SUCCEEDED(result); ++link)
    if (const int twin = _topology->GetBarLinks()[link].twin; twin > link && twin <= _topology->GetNbLinks())
      result = CloseTwinsWithNodes(link, twin, tolerance);
  return result;
}

/// Both begin at the same node. Each side goes ahead as long as its vertices find partners, then it is the
/// turn of the other.
HRESULT QORPolyDecoMeshBarsZipper::CloseTwinsWithNodes(int link, int twin, float tolerance) {
  const auto& links = _topology->GetBarLinks();
  // Nodes are visited in ascending order when links are made, so two links between nodes 3 and 7
  // were both found from 3 and both start there.
  Side sides[2] = {{links[link].bars, links[link].startVertex}, {links[twin].bars, links[twin].startVertex}};
  // Two failures in a row, one for each side, end the walk. Take sides with inner vertices at 0.5
  // and at 0.3 of the same line from 0 to 1, and a small tolerance. The vertex at 0.5 misses the
  // bar from 0 to 0.3, so the turn passes; 0.3 then splits the bar from 0 to 0.5, and once the
  // turn is back, 0.5 splits the bar from 0.3 to 1.
  for (int turn = 0, nbFailures = 0; nbFailures < 2;) {
    Side& side = sides[turn];
    const int next = side.IsAtEnd() ? 0 : side.GetNextVertex(*_decorated->GetPolyBars());
    const HRESULT result = next ? TryToProjectVertexOnBar(next, sides[1 - turn], tolerance) : S_FALSE;
    if (FAILED(result)) return result;
    if (result == S_OK) {
      side.vertex = next;
      ++side.position;
      nbFailures = 0;
    } else {
      turn = 1 - turn;
      ++nbFailures;
    }
  }
  return S_OK;
}

/// 1 when the vertex finds no partner on the current bar of the other side.
HRESULT QORPolyDecoMeshBarsZipper::TryToProjectVertexOnBar(int vertex, Side& other, float tolerance) {
  if (other.IsAtEnd()) return S_FALSE;
  const QORIPolyMesh& mesh = *_decorated->GetPolyMesh();
  const QORPolyBars& bars = *_decorated->GetPolyBars();
  const int bar = other.bars[other.position], start = other.vertex, end = other.GetNextVertex(bars);
  // A vertex that has a node is not moved again; it counts as matched only if one end of the bar
  // is in the same node.
  if (const int node = NodeOf(vertex)) return node == NodeOf(start) || node == NodeOf(end) ? S_OK : S_FALSE;
  if (!end || !CheckGeometryForVertexProjection(vertex, bar, tolerance) ||
      !CheckTopologyForVertexProjection(vertex, bar))
    return S_FALSE;

  const QORMathPoint position = PositionOf(mesh, vertex);
  // An end within the tolerance is taken as partner before a split is tried, which avoids very
  // short bars.
  for (const int partner : {start, end})
    if (position.DistanceTo(PositionOf(mesh, partner)) < tolerance)
      return MoveIntoNode(vertex, FindOrCreateNode(partner), PositionOf(mesh, partner));

  int middle;
  const double t = ProjectVertexOnBar(position, PositionOf(mesh, start), PositionOf(mesh, end)).t;
  if (FAILED(Poly::SplitWithBars(*_decorated, start, end, t, middle))) return S_FALSE;
  // The link is read from the old bar, so its entry may go only after the halves have theirs.
  for (const int half : bars.GetBarsOfVertex(middle)) _topology->SetBarLink(half, LinkOf(bar));
  _topology->RemoveBarLink(bar);
  // The other side now stands at the middle with its position unchanged, and its current bar is
  // the half still ahead.
  other.vertex = middle;
  other.bars[other.position] = bars.FindBar(middle, end);
  _decorated->SetVertexType(middle, _decorated->GetVertexType(vertex));
  int node;
  _topology->CreateVertexNode(node);
  // The vertex goes in before the middle, so Close keeps it and drops the middle.
  const HRESULT result = MoveIntoNode(vertex, node, PositionOf(mesh, middle));
  return FAILED(result) ? result : _topology->AddVertexToNode(middle, node);
}

bool QORPolyDecoMeshBarsZipper::CheckGeometryForVertexProjection(int vertex, int bar, float tolerance) const {
  const QORIPolyMesh& mesh = *_decorated->GetPolyMesh();
  int a, b;
  _decorated->GetPolyBars()->GetBar(bar, a, b);
  const auto [t, distance] =
      ProjectVertexOnBar(PositionOf(mesh, vertex), PositionOf(mesh, a), PositionOf(mesh, b));
  // Unlike the split around a poly vertex, the ends count here, as the caller joins a vertex near
  // an end to that end.
  return t >= 0 && t <= 1 && distance < tolerance;
}

/// The bar belongs to one face and the vertex to another, and their links join the same nodes.
bool QORPolyDecoMeshBarsZipper::CheckTopologyForVertexProjection(int vertex, int bar) const {
  int a, b, link;
  _decorated->GetPolyBars()->GetBar(bar, a, b);
  const int face = _decorated->GetVertexFace(a);
  if (face != _decorated->GetVertexFace(b) || face == _decorated->GetVertexFace(vertex)) return false;
  _topology->GetVertexLink(vertex, link);
  int own[2] = {}, others[2] = {};
  _topology->GetLinkNodes(link, own[0], own[1]);
  _topology->GetLinkNodes(LinkOf(bar), others[0], others[1]);
  // A vertex without a link leaves own at zeros and is refused. Nodes 3 and 7 match 7 and 3.
  return own[0] && own[1] && std::ranges::is_permutation(own, others);
}

HRESULT QORPolyDecoMeshBarsZipper::Close() {
  if (const HRESULT result = Check(); FAILED(result)) return result;
  const QORIPolyMesh& mesh = *_decorated->GetPolyMesh();
  std::vector<int> kept = Poly::GetIdentityMap(mesh);
  for (const auto& node : _topology->GetVertexNodes())
    for (const int vertex : node.vertices)
      if (mesh.IsVertex(vertex)) kept[vertex] = node.vertices[1];
  // Values by face have to be stored before the merge, while the faces still have their own
  // vertices.
  Poly::FillFaceValues(*_decorated);
  const HRESULT result = _decorated->MergeVertices(kept);
  _topology->ClearVertexNodes();
  return result;
}
