/*
 * Presents a set of overlay triangles as one indexed mesh in which triangles and vertices are
 * numbered from 1, and 0 means none. The constructor turns sorted keys into corner numbers,
 * positions and a graph from vertices to triangles; the neighbor queries then work on these tables
 * alone. The Visit methods go the other way: from a vertex, edge or triangle of the mesh they
 * reach the coinciding elements in the cells of the overlay. The overlay is held by reference and
 * must outlive the mesh.
 */
#include "QORPolyOverlayPermanentMesh.h"

#include <algorithm>

#include "PolyIndexLoops.h"
#include "PolyOverlayElementLookups.h"
#include "PolyOverlayKeyQueries.h"
#include "PolyOverlayPermanentMates.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyMeshVertexFacetNeighborhood.h"
#include "QORPolyOverlayFace.h"

using namespace PolyOverlay;

namespace {

// Returns the place of a key in a sorted list, counted from 1, or 0 if it is absent. The search
// ends one behind the key, so the distance from the start is already the number: in 3, 5, 9 the
// key 5 gives 2, while 4 stops behind 3, which differs, and gives 0.
template <class Key>
int NumberOf(const std::vector<Key>& keys, const Key& key) {
  const auto behind = std::upper_bound(keys.begin(), keys.end(), key);
  return behind != keys.begin() && behind[-1] == key ? static_cast<int>(behind - keys.begin()) : 0;
}

}  // namespace

QORPolyOverlayPermanentMesh::QORPolyOverlayPermanentMesh(const QORPolyBodyOverlay& overlay,
                                                         std::vector<Triangle> triangles,
                                                         std::vector<Tip> vertices)
    : _overlay(overlay),
      _triangleKeys(std::move(triangles)),
      _vertexKeys(std::move(vertices)),
      _corners(_triangleKeys.size()),
      _positions(_vertexKeys.size()) {
  // Each call writes only the entry of its own index, so the threads need no lock.
  Poly::ForEachIndex(_corners.size(), overlay.GetThreadMode(), [&](int t) {
    Tip tips[3];
    if (FAILED(GetTriangleReferenceTipHandles(overlay, _triangleKeys[t], tips))) return;
    for (int k = 0; k < 3; ++k) _corners[t][k] = FindVertex(tips[k]);
  });
  Poly::ForEachIndex(_positions.size(), overlay.GetThreadMode(),
                     [&](int v) { _positions[v] = GetTipHandlePosition(overlay, _vertexKeys[v]); });
  // The graph counts from 0 and the mesh from 1, hence the shift here and in the queries below.
  // Corners without a number are left out.
  _trianglesAtVertex =
      Poly::IndexGraph::Build(GetMaxTriangleIndex(), GetMaxVertexIndex(), [this](int t, const auto& name) {
        for (const int corner : _corners[t])
          if (corner != 0) name(corner - 1);
      });
}

int QORPolyOverlayPermanentMesh::FindVertex(const Tip& key) const { return NumberOf(_vertexKeys, key); }
int QORPolyOverlayPermanentMesh::FindTriangle(const Triangle& key) const {
  return NumberOf(_triangleKeys, key);
}

HRESULT QORPolyOverlayPermanentMesh::VisitVertexElements(
    Poly::MeshElement32 vertex, Poly::FunctionRef<HRESULT(QORPolyOverlayCell*, int)> visit) const {
  // S_FALSE tells the caller that the element is of another kind and that nothing was visited.
  if (!vertex.IsVertex()) return S_FALSE;
  return IterateThroughPermanentMates(_overlay, _vertexKeys[vertex.GetIndex() - 1], [&](const Tip& tip) {
    return visit(_overlay.GetCell(tip.cellId), tip.vertex);
  });
}

HRESULT QORPolyOverlayPermanentMesh::VisitBarElements(
    Poly::MeshElement32 edge, Poly::FunctionRef<HRESULT(QORPolyOverlayCell*, int, int)> visit) const {
  if (!edge.IsEdge()) return S_FALSE;
  const std::array<int, 3>& own = _corners[edge.GetIndex() - 1];
  // Edge k runs from corner k to the next one, so edge 2 leads from corner 2 back to corner 0.
  const int from = own[edge.GetKind()], to = own[(edge.GetKind() + 1) % 3];
  // Several bars may join the same two tips without being tied, so every triangle on the edge is asked for
  // its own.
  QORRawCollint around;
  GetTriangleNeighborsOfBar(from, to, around);
  KeySet<Bar> keys;
  for (const int triangle : around) {
    const Triangle& key = GetTriangleKey(triangle);
    const QORPolyOverlayFace* face = _overlay.GetFace(key.cellId);
    int vertices[3];
    if (!face || FAILED(face->mesh->GetTriangle(key.triangle, vertices))) return E_FAIL;
    const std::array<int, 3>& corners = _corners[triangle - 1];
    // Translates a vertex of this mesh into one of the face, relying on both corner lists having
    // the same order: with corners 7, 4, 9 the vertex 9 gives vertices[2]. The search succeeds
    // because each triangle in the list has both ends of the edge.
    const auto inFace = [&](int vertex) {
      return vertices[std::find(corners.begin(), corners.end(), vertex) - corners.begin()];
    };
    const Bar bar = MakeBarKey(face, inFace(from), inFace(to));
    // Triangles whose bars are tied lead to the same mates; the set keeps each once. The bar
    // itself is added below because it may have no record at all.
    if (QORPolyOverlayBar* record = FindBar(_overlay, bar))
      IterateOnContactMatesBar(record, [&](QORPolyOverlayBar* mate) { return keys.Insert(Bar(mate)); });
    keys.Insert(bar);
  }
  HRESULT code = S_OK;
  // Visits begin only when the set is complete, and the first failure ends them.
  for (unsigned i = 0; i < keys.Size() && SUCCEEDED(code); ++i)
    code = visit(_overlay.GetCell(keys[i].cellId), keys[i].vertex[0], keys[i].vertex[1]);
  return code;
}

HRESULT QORPolyOverlayPermanentMesh::VisitTriangleElements(
    Poly::MeshElement32 triangle, Poly::FunctionRef<HRESULT(QORPolyOverlayFace*, int, int)> visit) const {
  if (!triangle.IsTriangle()) return S_FALSE;
  return IterateThroughPermanentMateTriangles(
      _overlay, GetTriangleKey(triangle.GetIndex()),
      [&](const Triangle& key, int sign) { return visit(_overlay.GetFace(key.cellId), key.triangle, sign); });
}

HRESULT QORPolyOverlayPermanentMesh::GetTriangle(int triangle, int& a, int& b, int& c) const {
  if (triangle < 1 || triangle > GetMaxTriangleIndex()) return E_FAIL;
  a = _corners[triangle - 1][0];
  b = _corners[triangle - 1][1];
  c = _corners[triangle - 1][2];
  return S_OK;
}

HRESULT QORPolyOverlayPermanentMesh::GetVertexPosition(int vertex, QORMathPoint& position) const {
  if (!HasVertex(vertex)) return E_FAIL;
  position = _positions[vertex - 1];
  return S_OK;
}

HRESULT QORPolyOverlayPermanentMesh::GetTriangleNeighborsOfVertex(int vertex,
                                                                  QORRawCollint& triangles) const {
  // The list is emptied before the check, so that after a failure it holds nothing from an earlier
  // query.
  triangles.RemoveAll();
  if (!HasVertex(vertex)) return E_FAIL;
  for (const int t : _trianglesAtVertex[vertex - 1]) triangles.Append(t + 1);
  return S_OK;
}

HRESULT QORPolyOverlayPermanentMesh::GetTriangleNeighborsOfBar(int a, int b, QORRawCollint& triangles) const {
  triangles.RemoveAll();
  if (!HasVertex(a) || !HasVertex(b)) return E_FAIL;
  // Walks the smaller of the two fans: with 40 triangles at one end and 3 at the other, only 3 are
  // tested. Those have the one end as a corner anyway, so only the other is looked for.
  if (_trianglesAtVertex[a - 1].size() > _trianglesAtVertex[b - 1].size()) std::swap(a, b);
  for (const int t : _trianglesAtVertex[a - 1])
    if (std::find(_corners[t].begin(), _corners[t].end(), b) != _corners[t].end()) triangles.Append(t + 1);
  return S_OK;
}

zul::SharedPtr<QORIPolySurfaceVertexFacetNeighborhood>
QORPolyOverlayPermanentMesh::GetVertexFacetNeighborhood() const {
  return zul::SharedPtr<QORIPolySurfaceVertexFacetNeighborhood>::Attach(
      new QORPolyMeshVertexFacetNeighborhood(this));
}
