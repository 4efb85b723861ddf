#include "MeshBody.h"

#include <stdexcept>

#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBodyQueries.h"
#include "QORPolyBodyToPolyMeshConverter.h"
#include "QORPolyMeshImpl.h"

namespace {

void Check(HRESULT code) {
  if (FAILED(code)) throw std::runtime_error("the mesh is refused");
}

zul::SharedPtr<QORPolyMeshImpl> NewMesh() {
  return zul::SharedPtr<QORPolyMeshImpl>::Attach(QORPolyMeshImpl::New());
}

zul::SharedPtr<QORPolyBody> MakeBody(QORPolyMeshImpl& mesh) {
  mesh.Freeze();  // bodies share it from now on instead of copying it
  const auto body = QORPolyBody::NewNative();
  if (!body->MakeFace(&mesh)) throw std::runtime_error("the face is refused");
  return body;
}

}  // namespace

zul::SharedPtr<QORPolyBody> MakeBody(const Mesh& mesh) {
  const auto surface = NewMesh();
  surface->Reserve(static_cast<int>(mesh.points.size()), static_cast<int>(mesh.triangles.size()));
  int number;
  for (const QORMathPoint& point : mesh.points) Check(surface->AddVertex(point, number));
  for (const auto& [a, b, c] : mesh.triangles) Check(surface->AddTriangle(a + 1, b + 1, c + 1, number));
  const auto body = MakeBody(*surface);
  if (QORPolyBodyIsClosed(*body) == 0) return body;

  const auto joined = NewMesh();
  Check(QORPolyBodyToPolyMeshConverter().Run(*body, *joined));
  return MakeBody(*joined);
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
