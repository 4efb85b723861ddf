/*
 * Presents a chosen part of a parent mesh as a mesh, without copying geometry. It keeps a sorted
 * list of the parent's triangle numbers and derives the vertex list from it when needed. Triangles
 * and vertices have the same numbers in both meshes, and moving a vertex or inverting a triangle
 * changes the parent itself.
 */
#include "QORPolySubMesh.h"

#include <algorithm>

#include "PolySortUnique.h"
#include "QORPolyMeshVertexFacetNeighborhood.h"

QORPolySubMesh* QORPolySubMesh::New(QORIPolyMesh* parent) {
  if (!parent) return nullptr;
  auto* const mesh = new QORPolySubMesh;
  mesh->_parent = parent;
  return mesh;
}

// The list stays sorted and free of duplicates, which the binary search in Holds relies on.
// S_FALSE means the triangle was there already.
HRESULT QORPolySubMesh::AddParentTriangle(int triangle) {
  if (!_parent->IsTriangle(triangle)) return E_INVALIDARG;
  // Triangles added in ascending order are simply appended, with no search.
  if (_triangles.empty() || _triangles.back() < triangle) {
    _triangles.push_back(triangle);
  } else {
    // The last entry is not below the triangle, so a place is always found. With 2 5 9, adding 7
    // stops at 9 and gives 2 5 7 9, while adding 5 changes nothing.
    const auto place = std::lower_bound(_triangles.begin(), _triangles.end(), triangle);
    if (*place == triangle) return S_FALSE;
    _triangles.insert(place, triangle);
  }
  // The vertex list was built from the former triangles and has to be made anew at the next use.
  _vertices.Drop();
  return S_OK;
}

bool QORPolySubMesh::Holds(int triangle) const {
  return std::binary_search(_triangles.begin(), _triangles.end(), triangle);
}

HRESULT QORPolySubMesh::GetTriangle(int triangle, int& a, int& b, int& c) const {
  return Holds(triangle) ? _parent->GetTriangle(triangle, a, b, c) : E_FAIL;
}
HRESULT QORPolySubMesh::GetVertexPosition(int vertex, QORMathPoint& position) const {
  return _parent->GetVertexPosition(vertex, position);
}
HRESULT QORPolySubMesh::SetVertexPosition(int vertex, const QORMathPoint& position) {
  return _parent->SetVertexPosition(vertex, position);
}
HRESULT QORPolySubMesh::InvertTriangle(int triangle) {
  return Holds(triangle) ? _parent->InvertTriangle(triangle) : E_FAIL;
}

// A layer of its own hides the parent's layer with the same id and name.
zul::SharedPtr<QORIPolyLayer> QORPolySubMesh::GetLayer(const QORPolyClassId& id, const char* name) const {
  const auto own = QORIPolyMesh::GetLayer(id, name);
  return own ? own : _parent->GetLayer(id, name);
}

// Slots count from 1. A triangle the parent has lost since keeps its slot, which then yields 0, so
// the other slots don't shift.
int QORPolySubMesh::GetTriangleInSlot(int slot) const {
  const int triangle = _triangles[slot - 1];
  return _parent->IsTriangle(triangle) ? triangle : 0;
}

const std::vector<int>& QORPolySubMesh::Vertices() const {
  return _vertices.Get([this] {
    std::vector<int> vertices;
    for (const int triangle : _triangles) {
      int corners[3];
      if (SUCCEEDED(_parent->GetTriangle(triangle, corners)))
        vertices.insert(vertices.end(), corners, corners + 3);
    }
    Poly::SortUnique(vertices);
    vertices.shrink_to_fit();  // there were six times as many
    return vertices;
  });
}
int QORPolySubMesh::GetNbVertexSlots() const { return static_cast<int>(Vertices().size()); }
int QORPolySubMesh::GetVertexInSlot(int slot) const {
  const int vertex = Vertices()[slot - 1];
  return _parent->IsVertex(vertex) ? vertex : 0;
}

// It is built on this mesh, not on the parent, so that its queries pass through the filter below.
zul::SharedPtr<QORIPolySurfaceVertexFacetNeighborhood> QORPolySubMesh::GetVertexFacetNeighborhood() const {
  return zul::MakeShared<QORPolyMeshVertexFacetNeighborhood>(this);
}

HRESULT QORPolySubMesh::GetTriangleNeighborsOfVertex(int vertex, QORRawCollint& triangles) const {
  const HRESULT result = _parent->GetTriangleNeighborsOfVertex(vertex, triangles);
  int count = 0;
  // Held triangles move to the front in place; writing can't overtake reading, as at most one
  // entry is kept for each one read.
  for (const int triangle : triangles)
    if (Holds(triangle)) triangles[++count] = triangle;
  triangles.Resize(count);
  return result;
}
