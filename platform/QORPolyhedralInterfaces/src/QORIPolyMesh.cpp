/*
 * Builds the general behaviour of a triangle mesh on a few queries that the concrete mesh answers.
 * Existence tests, counts and walks rest on `GetVertexPosition`, `GetTriangle` and the slot
 * counts, while questions about neighbours go to the vertex-facet neighbourhood. Positions are
 * served through views that forward to the mesh; normals, texture coordinates and (u, v) come from
 * layers hung on it. Edits refuse by default, so a mesh that can be changed overrides them.
 */
#include "QORIPolyMesh.h"

#include <algorithm>

#include "QORIPolyMeshTriangleIterator.h"
#include "QORIPolySurfaceVertexFacetNeighborhood.h"
#include "QORPolyVertexArrayLayer.h"

namespace {

// Stores no positions of its own: each read asks the mesh, which the view keeps alive by its
// reference.
class MeshConstPositions final : public QORIPolySurfaceVertexPositionConstLayer {
 public:
  explicit MeshConstPositions(const QORIPolyMesh* mesh) : _mesh(mesh) {}
  QORPolyClassId GetClassId() const override { return {}; }
  HRESULT Get(int vertex, QORMathPoint& position) const override {
    return _mesh->GetVertexPosition(vertex, position);
  }

 private:
  zul::SharedPtr<const QORIPolyMesh> _mesh;
};

// `Set` goes through the mesh's own `SetVertexPosition`, so the mesh decides whether the write is
// accepted; with the default below it gets E_FAIL.
class MeshPositions final : public QORIPolySurfaceVertexPositionLayer {
 public:
  explicit MeshPositions(QORIPolyMesh* mesh) : _mesh(mesh) {}
  QORPolyClassId GetClassId() const override { return {}; }
  HRESULT Get(int vertex, QORMathPoint& position) const override {
    return _mesh->GetVertexPosition(vertex, position);
  }
  HRESULT Set(int vertex, const QORMathPoint& position) override {
    return _mesh->SetVertexPosition(vertex, position);
  }

 private:
  zul::SharedPtr<QORIPolyMesh> _mesh;
};

template <class Layer>
zul::SharedPtr<Layer> FindLayer(const QORIPolyMesh& mesh, const QORPolyClassId& id, const char* name = "") {
  // A layer with the right id but another type counts as not found, so callers have to expect
  // null.
  return dynamic_cast<Layer*>(mesh.GetLayer(id, name).get());
}

}  // namespace

// The default edits change nothing and fail. Those that return a new number set it to 0 first,
// which is no valid vertex or triangle.
HRESULT QORIPolyMesh::AddVertex(const QORMathPoint&, int& vertex) {
  vertex = 0;
  return E_FAIL;
}
HRESULT QORIPolyMesh::AddTriangle(int, int, int, int& triangle) {
  triangle = 0;
  return E_FAIL;
}
HRESULT QORIPolyMesh::RemoveTriangle(int, bool) { return E_FAIL; }
HRESULT QORIPolyMesh::RemoveVertex(int) { return E_FAIL; }
HRESULT QORIPolyMesh::SetVertexPosition(int, const QORMathPoint&) { return E_FAIL; }
HRESULT QORIPolyMesh::UpdateTriangle(int, const int[3]) { return E_FAIL; }
HRESULT QORIPolyMesh::InvertTriangle(int) { return E_FAIL; }
HRESULT QORIPolyMesh::SplitBar(int, int, int& vertex) {
  vertex = 0;
  return E_FAIL;
}
HRESULT QORIPolyMesh::MergeVertices(int, int) { return E_FAIL; }
HRESULT QORIPolyMesh::FlipBar(int, int) { return E_FAIL; }
HRESULT QORIPolyMesh::Compact() { return E_FAIL; }

// A vertex exists when its position can be read. An override of `GetVertexPosition` therefore has
// to fail for removed numbers, or the counts and walks would include them.
bool QORIPolyMesh::IsVertex(int vertex) const {
  QORMathPoint position;
  return SUCCEEDED(GetVertexPosition(vertex, position));
}
bool QORIPolyMesh::IsTriangle(int triangle) const {
  int a, b, c;
  return SUCCEEDED(GetTriangle(triangle, a, b, c));
}
// Slot and number are the same here, and 0 marks a gap. The iterators skip such gaps.
int QORIPolyMesh::GetTriangleInSlot(int slot) const { return IsTriangle(slot) ? slot : 0; }
int QORIPolyMesh::GetVertexInSlot(int slot) const { return IsVertex(slot) ? slot : 0; }

// Tests each slot, so the cost grows with the slots and not with the vertices: 5 slots with number
// 3 removed give 4. Take `GetNbVertexSlots`, not this count, as the upper bound of a loop over
// numbers.
int QORIPolyMesh::GetNbVertices() const {
  int count = 0;
  for (int slot = 1; slot <= GetNbVertexSlots(); ++slot) count += GetVertexInSlot(slot) != 0;
  return count;
}
int QORIPolyMesh::GetNbTriangles() const {
  int count = 0;
  for (int slot = 1; slot <= GetNbTriangleSlots(); ++slot) count += GetTriangleInSlot(slot) != 0;
  return count;
}

// Stops at the first failure; points read before it have then already been written to the caller's
// variables.
HRESULT QORIPolyMesh::GetTrianglePoints(int triangle, QORMathPoint& a, QORMathPoint& b,
                                        QORMathPoint& c) const {
  int corners[3];
  HRESULT result = GetTriangle(triangle, corners);
  if (SUCCEEDED(result)) result = GetVertexPosition(corners[0], a);
  if (SUCCEEDED(result)) result = GetVertexPosition(corners[1], b);
  if (SUCCEEDED(result)) result = GetVertexPosition(corners[2], c);
  return result;
}

zul::SharedPtr<QORIPolySurfaceVertexIterator> QORIPolyMesh::GetVertexIterator() const {
  return zul::MakeShared<QORIPolySurfaceVertexIterator>(this);
}
zul::SharedPtr<QORIPolyMeshTriangleIterator> QORIPolyMesh::GetTriangleIterator() const {
  return zul::MakeShared<QORIPolyMeshTriangleIterator>(this);
}
zul::SharedPtr<QORIPolySurfaceVertexPositionConstLayer> QORIPolyMesh::GetVertexPositionConstLayer() const {
  return zul::MakeShared<MeshConstPositions>(this);
}
zul::SharedPtr<QORIPolySurfaceVertexPositionLayer> QORIPolyMesh::GetVertexPositionLayer() {
  return zul::MakeShared<MeshPositions>(this);
}
zul::SharedPtr<QORIPolySurfaceVertexNormalLayer> QORIPolyMesh::GetVertexNormalLayer() const {
  return FindLayer<QORIPolySurfaceVertexNormalLayer>(*this, Poly::LayerClass::VertexNormal);
}
zul::SharedPtr<QORIPolySurfaceVertexTextureCoordLayer> QORIPolyMesh::GetVertexTextureCoordLayer() const {
  using Layer = QORIPolySurfaceVertexTextureCoordLayer;
  // The unnamed set wins. The named one is asked for only when there is no unnamed layer of the
  // right type.
  const auto unnamed = FindLayer<Layer>(*this, Poly::LayerClass::VertexTextureCoord);
  return unnamed
             ? unnamed
             : FindLayer<Layer>(*this, Poly::LayerClass::VertexTextureCoord, Poly::DefaultTextureCoordSet);
}
zul::SharedPtr<QORIPolySurfaceVertexUVLayer> QORIPolyMesh::GetVertexUVLayer() const {
  return FindLayer<QORIPolySurfaceVertexUVLayer>(*this, Poly::LayerClass::VertexUV);
}

HRESULT QORIPolyMesh::GetTriangleNeighborsOfVertex(int vertex, QORRawCollint& triangles) const {
  // The neighbourhood appends to the list it is given, so results of an earlier call have to be
  // cleared first.
  triangles.RemoveAll();
  return GetVertexFacetNeighborhood()->GetFacets(vertex, triangles);
}
HRESULT QORIPolyMesh::GetVertexNeighborsOfVertex(int vertex, QORRawCollint& vertices) const {
  vertices.RemoveAll();
  return GetVertexFacetNeighborhood()->GetVertexNeighborsOfVertex(vertex, vertices);
}
HRESULT QORIPolyMesh::GetTriangleNeighborsOfBar(int a, int b, QORRawCollint& triangles) const {
  triangles.RemoveAll();
  return GetVertexFacetNeighborhood()->GetFacetsOfBar(a, b, triangles);
}
// Accepts only bars with one or two triangles. On a boundary bar `t2` stays 0; with no triangle,
// or three and more, the call fails and both stay 0.
HRESULT QORIPolyMesh::GetTriangleNeighborsOfBar(int a, int b, int& t1, int& t2) const {
  t1 = t2 = 0;
  QORRawCollint triangles;
  const HRESULT result = GetTriangleNeighborsOfBar(a, b, triangles);
  if (FAILED(result)) return result;
  if (triangles.IsEmpty() || triangles.Size() > 2) return E_FAIL;
  t1 = triangles[1];
  if (triangles.Size() == 2) t2 = triangles[2];
  return S_OK;
}
HRESULT QORIPolyMesh::GetTriangleNeighborsOfTriangle(int triangle, int neighbors[3]) const {
  int corners[3];
  const HRESULT result = GetTriangle(triangle, corners);
  if (FAILED(result)) return result;
  for (int side = 0; side < 3; ++side) {
    int t1, t2;
    // Side i runs from corner i to the next, side 2 back to corner 0. For triangle 7 on a bar
    // shared with 4, the pair 4, 7 gives 4. On a boundary the pair is 7, 0 and gives 0, the same
    // answer as for a bar with more than two triangles.
    neighbors[side] = SUCCEEDED(GetTriangleNeighborsOfBar(corners[side], corners[(side + 1) % 3], t1, t2))
                          ? (t1 == triangle ? t2 : t1)
                          : 0;
  }
  return S_OK;
}

// The list does not count its observers, so each one has to be unregistered before it is
// destroyed.
HRESULT QORIPolyMesh::RegisterObserver(QORIPolyMeshObserver* observer) { return _observers.Add(observer); }
HRESULT QORIPolyMesh::UnregisterObserver(QORIPolyMeshObserver* observer) {
  return _observers.Remove(observer);
}
