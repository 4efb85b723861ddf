// A hole is a closed chain of *border* edges, those beside one face only. The walk goes on from vertex to
// vertex until it is back. Only where holes touch in a vertex is there a choice. There it takes an edge along
// which its triangle leads away from the vertex, and if it comes back to a vertex on the way, it has gone
// round another hole, whose edges are cut out of the chain and get their own turn.
//
// The points along the chain are *nodes*, which count from 0. Each edge begins at the node `first` and shares
// its last node with the next edge; `GetNode` finds node j of an edge whichever way that runs.

#include "QORPolyHoleBoundary.h"

#include <algorithm>

#include "PolySet.h"
#include "QORIPolyMesh.h"
#include "QORPolyBody.h"
#include "QORPolyCellQueries.h"
#include "QORPolySurfaceVertex.h"
#include "QORPolySurfaceVertexLine.h"

namespace {

using OrientedEdge = QORPolyHoleBoundary::orientedEdge;
using EdgeSet = Poly::Set<const void*>;

bool IsBorder(const QORPolyEdge* edge) { return edge->GetUses().size() == 1 && edge->GetUses().front().face; }

int FindCorner(const int corners[3], int vertex) {
  return corners[0] == vertex ? 0 : corners[1] == vertex ? 1 : 2;
}

/// Returns the first border edge at the vertex, in the body's order, that has not been walked yet.
QORPolyEdge* FindNextEdge(const QORPolyVertex& vertex, const EdgeSet& used) {
  QORPolyEdge* next = nullptr;
  for (QORPolyEdge* const edge : vertex.GetEdges())
    if (IsBorder(edge) && !used.Contains(edge) && (!next || edge->GetTag() < next->GetTag())) next = edge;
  return next;
}

/// The same among the edges whose triangles lead away from the vertex. Where two holes touch, the others
/// belong to the way back, and a chain that took one would have the surface on its wrong side.
QORPolyEdge* FindLeavingEdge(const QORPolyVertex& vertex, const EdgeSet& used) {
  QORPolyEdge* next = nullptr;
  for (QORPolyEdge* const edge : vertex.GetEdges()) {
    if (!IsBorder(edge) || used.Contains(edge) || (next && next->GetTag() < edge->GetTag())) continue;
    if ((OrientedEdge(*edge).forward ? edge->GetStartVertex() : edge->GetEndVertex()) == &vertex) next = edge;
  }
  return next;
}

const QORPolyVertex* GetFirst(const OrientedEdge& edge) {
  return edge.forward ? edge.edge->GetStartVertex() : edge.edge->GetEndVertex();
}

const QORPolyVertex* GetLast(const OrientedEdge& edge) {
  return edge.forward ? edge.edge->GetEndVertex() : edge.edge->GetStartVertex();
}

bool IsLoop(const QORIPolySurfaceVertexLine* line) {
  return line && (line->IsClosed() || line->GetSurfaceVertex(line->GetFirstVertex()) ==
                                          line->GetSurfaceVertex(line->GetLastVertex()));
}

/// Returns the closed chain through an edge, or nothing when the walk ends elsewhere.
std::vector<OrientedEdge> FollowCycle(QORPolyEdge& first, EdgeSet& used) {
  std::vector<OrientedEdge> chain{OrientedEdge(first)};
  used.Insert(&first);
  const QORPolyVertex* const start = GetFirst(chain.front());
  if (!start) return IsLoop(chain.front().line) ? chain : std::vector<OrientedEdge>();

  for (const QORPolyVertex* at = GetLast(chain.back()); at != start; at = GetLast(chain.back())) {
    if (!at) return {};
    QORPolyEdge* next = FindLeavingEdge(*at, used);
    if (!next) next = FindNextEdge(*at, used);
    if (!next) return {};
    used.Insert(next);
    chain.push_back(next->GetStartVertex() == next->GetEndVertex()
                        ? OrientedEdge(*next)
                        : OrientedEdge(*next, next->GetStartVertex() == at));

    // Back at a vertex on the way, the walk has gone round another hole that touches this one.
    const QORPolyVertex* const reached = GetLast(chain.back());
    constexpr std::ptrdiff_t EdgesOfOneHole = 2;
    if (!reached || reached == start ||
        std::count_if(reached->GetEdges().begin(), reached->GetEdges().end(), IsBorder) <= EdgesOfOneHole)
      continue;
    const auto other =
        std::find_if(chain.begin(), chain.end(), [&](const auto& edge) { return GetFirst(edge) == reached; });
    if (other != chain.end()) chain.erase(other, chain.end());
  }
  return chain;
}

std::vector<OrientedEdge> FollowCycle(QORPolyEdge* first) {
  EdgeSet used;
  return first ? FollowCycle(*first, used) : std::vector<OrientedEdge>();
}

QORPolyEdge* FindBorderEdge(const QORPolyBody& body) {
  const auto found = std::find_if(body.GetEdges().begin(), body.GetEdges().end(), IsBorder);
  return found == body.GetEdges().end() ? nullptr : *found;
}

}  // namespace

QORPolyHoleBoundary::orientedEdge::orientedEdge(QORPolyEdge& edge_, bool forward_)
    : edge(&edge_), forward(forward_) {
  for (const QORPolyEdge::Use& use : edge->GetUses())
    if (!line) line = QORIPolySurfaceVertexLine::Cast(use.curve.get());
  if (line) nbVertices = line->GetNbVertices() + (line->IsClosed() ? 1 : 0);
}

QORPolyHoleBoundary::orientedEdge::orientedEdge(QORPolyEdge& edge_) : orientedEdge(edge_, true) {
  const QORIPolyMesh* const mesh = line ? QORIPolyMesh::Cast(line->GetSurface()) : nullptr;
  if (!mesh) return;
  const int a = line->GetSurfaceVertex(line->GetFirstVertex());
  const int b = line->GetSurfaceVertex(line->GetNextVertex(line->GetFirstVertex()));
  QORRawCollint triangles;
  int corners[3];
  if (SUCCEEDED(mesh->GetTriangleNeighborsOfBar(a, b, triangles)) && !triangles.IsEmpty() &&
      SUCCEEDED(mesh->GetTriangle(triangles[1], corners)))
    forward = corners[(FindCorner(corners, a) + 1) % 3] == b;
}

QORPolyHoleBoundary::QORPolyHoleBoundary(QORPolyBody& body)
    : QORPolyHoleBoundary(body, FollowCycle(FindBorderEdge(body))) {}

QORPolyHoleBoundary::QORPolyHoleBoundary(QORPolyBody& body, QORPolyEdge& edge)
    : QORPolyHoleBoundary(body, FollowCycle(&edge)) {}

QORPolyHoleBoundary::QORPolyHoleBoundary(QORPolyBody& body, int nbNodes, bool withAdjacency)
    : QORIPolyHoleBoundary(nbNodes), _body(&body) {
  if (!withAdjacency) _adjTriangles.clear();
}

QORPolyHoleBoundary::QORPolyHoleBoundary(QORPolyBody& body, std::vector<orientedEdge> edges)
    : _edges(std::move(edges)), _body(&body) {
  if (SUCCEEDED(ReadTopoCycle())) return;
  ClearBoundary();
  _edges.clear();
}

void QORPolyHoleBoundary::GetBoundaries(QORPolyBody& body,
                                        std::vector<std::unique_ptr<QORPolyHoleBoundary>>& boundaries,
                                        bool withLongest) {
  const std::size_t nbBefore = boundaries.size();
  EdgeSet used;
  for (QORPolyEdge* const edge : body.GetEdges()) {
    if (!IsBorder(edge) || used.Contains(edge)) continue;
    const unsigned nbUsed = used.Size();
    std::vector<orientedEdge> chain = FollowCycle(*edge, used);
    if (chain.empty()) continue;
    // The edges of other holes that the walk went round get their own turn.
    while (used.Size() > nbUsed) {
      const void* const last = used[used.Size() - 1];
      used.Remove(last);
    }
    for (const orientedEdge& part : chain) used.Insert(part.edge);
    boundaries.emplace_back(new QORPolyHoleBoundary(body, std::move(chain)));
  }
  if (withLongest || boundaries.size() < nbBefore + 2) return;
  std::vector<double> lengths;
  for (std::size_t i = nbBefore; i < boundaries.size(); ++i) lengths.push_back(boundaries[i]->Length());
  boundaries.erase(boundaries.begin() + nbBefore +
                   (std::max_element(lengths.begin(), lengths.end()) - lengths.begin()));
}

int QORPolyHoleBoundary::GetNode(int edge, int first, int j) const {
  return (first + (IsWellOriented(edge) ? j : _edges[edge].nbVertices - 1 - j)) % _nbNodes;
}

HRESULT QORPolyHoleBoundary::ReadTopoCycle() {
  int nbNodes = 0;
  for (const orientedEdge& edge : _edges) {
    if (edge.nbVertices == 0) return E_FAIL;
    nbNodes += edge.nbVertices - 1;
  }
  if (nbNodes == 0) return E_FAIL;
  ResetBoundary(nbNodes);
  return ComputeInformations();
}

HRESULT QORPolyHoleBoundary::ComputeInformations() {
  QORRawCollint triangles;
  for (int k = 0, first = 0; k < std::ssize(_edges); first += _edges[k++].nbVertices - 1) {
    const QORIPolySurfaceVertexLine& line = *_edges[k].line;
    const QORIPolyMesh* const mesh = QORIPolyMesh::Cast(line.GetSurface());
    const auto normals = mesh ? mesh->GetVertexNormalLayer() : nullptr;
    if (!normals) return E_FAIL;

    int j = 0;
    for (const int row : QORPolyCurveVertexIterator(line)) {
      const int node = GetNode(k, first, j++), vertex = line.GetSurfaceVertex(row);
      HRESULT result = mesh->GetVertexPosition(vertex, _positions[node]);
      result = FirstFailure(result, normals->Get(vertex, _normals[node]));
      result = FirstFailure(result, mesh->GetTriangleNeighborsOfVertex(vertex, triangles));
      if (FAILED(result)) return result;
      for (const int triangle : triangles) {
        int corners[3];
        QORMathPoint points[3];
        result = mesh->GetTriangle(triangle, corners);
        result = FirstFailure(result, mesh->GetTrianglePoints(triangle, points[0], points[1], points[2]));
        if (FAILED(result)) return result;
        const int at = FindCorner(corners, vertex);
        _adjTriangles[node].emplace_back(points[(at + 1) % 3], points[(at + 2) % 3]);
      }
    }
  }
  return S_OK;
}

HRESULT QORPolyHoleBoundary::TopologicalLink(QORPolyFace& face, QORIPolySurface& surface) const {
  if (std::find(_meshIndex.begin(), _meshIndex.end(), 0) != _meshIndex.end()) return E_FAIL;

  for (int k = 0, first = 0; k < std::ssize(_edges); first += _edges[k++].nbVertices - 1) {
    QORPolyEdge& edge = *_edges[k].edge;
    QORPolyVertex* const vertex = IsWellOriented(k) ? edge.GetStartVertex() : edge.GetEndVertex();
    if (!vertex) continue;  // an edge that is a ring by itself
    const auto point = zul::SharedPtr<QORPolySurfaceVertex>::Attach(
        QORPolySurfaceVertex::New(&surface, GetMeshIndex(first)));
    if (const HRESULT result = _body->FaceAddVertex(&face, vertex, point.get()); FAILED(result))
      return result;
  }

  for (int k = 0, first = 0; k < std::ssize(_edges); first += _edges[k++].nbVertices - 1) {
    const auto line =
        zul::SharedPtr<QORPolySurfaceVertexLine>::Attach(QORPolySurfaceVertexLine::New(&surface));
    const bool isClosed = _edges[k].line->IsClosed();
    HRESULT result = S_OK;
    for (int j = 0; j < _edges[k].nbVertices - (isClosed ? 1 : 0) && SUCCEEDED(result); ++j)
      result = line->AppendSurfaceVertex(GetMeshIndex(GetNode(k, first, j)));
    line->SetClosed(isClosed);
    if (SUCCEEDED(result)) result = _body->FaceAddEdge(&face, _edges[k].edge, line.get(), 0);
    if (FAILED(result)) return result;
  }
  return S_OK;
}
