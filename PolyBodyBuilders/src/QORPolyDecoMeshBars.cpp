#include "QORPolyDecoMeshBars.h"

#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyMeshCopier.h"
#include "QORPolyMeshImpl.h"

int QORPolyDecoMeshBars::AddVertex(const QORMathPoint& position) {
  const int vertex = NbVertices();
  positions.push_back(position);
  points.push_back(vertex);
  return vertex;
}

HRESULT QORPolyDecoMeshBars::Append(const QORIPolyMesh& mesh, const QORMathTransformation* transformation,
                                    int face, std::vector<int>* vertices) {
  if (transformation) {  // a copy that is moved, turned and without gaps in its numbers
    const auto moved = zul::SharedPtr<QORPolyMeshImpl>::Attach(QORPolyMeshImpl::New(
        Poly::DoublePrecision, mesh.GetVertexNormalLayer() != nullptr, mesh.GetVertexUVLayer() != nullptr));
    if (mesh.GetVertexTextureCoordLayer()) moved->AddVertexTextureCoordLayer();
    QORRawCollint copies;
    HRESULT result = QORPolyMeshCopier::Copy(mesh, transformation, *moved, &copies);
    std::vector<int> own;
    if (SUCCEEDED(result)) result = Append(*moved, nullptr, face, &own);
    if (FAILED(result) || !vertices) return result;
    vertices->assign(mesh.GetMaxVertexIndex() + 1, -1);
    for (int vertex = 1; vertex <= copies.Size(); ++vertex)
      if (copies[vertex]) (*vertices)[vertex] = own[copies[vertex]];
    return result;
  }

  const int nbVertices = NbVertices();
  const std::size_t nbTriangles = triangles.size();
  std::vector<int> vertexOf(mesh.GetMaxVertexIndex() + 1, -1);
  std::vector<int> sources;
  triangles.reserve(nbTriangles + mesh.GetNbTriangles());
  for (const int number : QORIPolyMeshTriangleIterator(mesh)) {
    Triangle& triangle = triangles.emplace_back(Triangle{{}, face});
    int corners[3];
    mesh.GetTriangle(number, corners);
    for (int i = 0; i < 3; ++i) {
      int& vertex = vertexOf[corners[i]];
      if (vertex < 0) {
        QORMathPoint position;
        if (FAILED(mesh.GetVertexPosition(corners[i], position)) || !position.IsFinite()) {
          triangles.resize(nbTriangles);
          positions.resize(nbVertices);
          points.resize(nbVertices);
          return E_INVALIDARG;
        }
        vertex = AddVertex(position);
        sources.push_back(corners[i]);
      }
      triangle.vertices[i] = vertex;
    }
  }
  const auto read = [&](const auto& layer, auto& values) {
    if (!layer) return;
    values.resize(positions.size());
    for (std::size_t i = 0; i < sources.size(); ++i) layer->Get(sources[i], values[nbVertices + i]);
  };
  read(mesh.GetVertexNormalLayer(), normals);
  read(mesh.GetVertexTextureCoordLayer(), textures);
  read(mesh.GetVertexUVLayer(), uvs);
  if (vertices) *vertices = std::move(vertexOf);
  return S_OK;
}
