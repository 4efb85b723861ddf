#include "MeshBody.h"

#include <cstdio>
#include <stdexcept>

#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBodyFromMeshBuilder.h"
#include "QORPolyBodyToPolyMeshConverter.h"
#include "QORPolyMeshImpl.h"

namespace {

void Check(HRESULT code) {
  if (FAILED(code)) throw std::runtime_error("the mesh is refused");
}

zul::SharedPtr<QORPolyMeshImpl> NewMesh() {
  return zul::SharedPtr<QORPolyMeshImpl>::Attach(QORPolyMeshImpl::New());
}

}  // namespace

zul::SharedPtr<QORPolyBody> MakeBody(const Mesh& mesh, QORPolyBodyGeometryLayer* forms) {
  const auto surface = NewMesh();
  surface->Reserve(static_cast<int>(mesh.points.size()), static_cast<int>(mesh.triangles.size()));
  int number;
  for (const QORMathPoint& point : mesh.points) Check(surface->AddVertex(point, number));
  for (const auto& [a, b, c] : mesh.triangles) Check(surface->AddTriangle(a + 1, b + 1, c + 1, number));

  zul::SharedPtr<QORPolyBody> body;
  const HRESULT result =
      QORPolyBodyFromMeshBuilder(QORPolyBodyFromMeshBuilder::Forms).Run(*surface, body, forms);
  Check(result);
  if (result == S_FALSE) std::fprintf(stderr, "triangles without area or standing twice are left out\n");
  return body;
}

Mesh GetMesh(const QORPolyBody& body) {
  const auto surface = NewMesh();
  Check(QORPolyBodyToPolyMeshConverter().Run(body, *surface));
  Check(surface->Compact());
  Mesh mesh;
  mesh.points.resize(surface->GetNbVertices());
  for (int vertex = 1; vertex <= surface->GetNbVertices(); ++vertex)
    surface->GetVertexPosition(vertex, mesh.points[vertex - 1]);
  for (const int triangle : QORIPolyMeshTriangleIterator(*surface)) {
    int a = 0, b = 0, c = 0;
    surface->GetTriangle(triangle, a, b, c);
    mesh.triangles.push_back({a - 1, b - 1, c - 1});
  }
  return mesh;
}
