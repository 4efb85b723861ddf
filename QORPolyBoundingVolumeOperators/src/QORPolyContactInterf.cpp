/*
 * Keeps what two objects have in contact, as triangles and an optional pair of points, with index
 * 0 for the first object and 1 for the second. It can also build a mesh from loose triangles.
 */
#include "QORPolyContactInterf.h"

#include <map>

#include "QORPolyMeshImpl.h"

void QORPolyContactInterf::SwapInterferingObjects() {
  QORPolyInterferenceImpl::SwapInterferingObjects();
  std::swap(_triangles[0], _triangles[1]);
  if (_points) std::swap((*_points)[0], (*_points)[1]);
}

HRESULT QORPolyContactInterf::GetTwoPointsInContact(QORMathPoint& onFirst, QORMathPoint& onSecond) const {
  // Both outputs stay untouched if no points were set.
  if (!_points) return E_FAIL;
  onFirst = (*_points)[0], onSecond = (*_points)[1];
  return S_OK;
}

zul::SharedPtr<QORIPolyMesh> QORPolyContactInterf::MakeMesh(const std::vector<Triangle>& triangles) {
  const auto mesh = zul::SharedPtr<QORPolyMeshImpl>::Attach(QORPolyMeshImpl::New());
  std::map<std::array<double, 3>, int> vertices;
  for (const Triangle& corners : triangles) {
    int numbers[3], triangle;
    for (int i = 0; i < 3; ++i) {
      // Corners with exactly equal coordinates share a vertex, so two triangles with a common edge
      // give 4 vertices, not 6. A new entry is 0, which stands for not yet added; AddVertex then
      // writes the number into the map through the reference.
      int& vertex = vertices[{corners[i].x, corners[i].y, corners[i].z}];
      if (vertex == 0) mesh->AddVertex(corners[i], vertex);
      numbers[i] = vertex;
    }
    mesh->AddTriangle(numbers[0], numbers[1], numbers[2], triangle);
  }
  return mesh;
}
