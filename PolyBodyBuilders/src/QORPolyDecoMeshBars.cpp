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

int QORPolyDecoMeshBars::AddVertexBetween(int first, int second, double parameter) {
  const auto mean = [&](const auto& values) {
    return values[first] * (1 - parameter) + values[second] * parameter;
  };
  const auto meanPair = [&](const std::vector<QORMathPoint2D>& values) {
    const QORMathPoint2D &p = values[first], &q = values[second];
    return QORMathPoint2D{p.x + (q.x - p.x) * parameter, p.y + (q.y - p.y) * parameter};
  };
  const int vertex = AddVertex(mean(positions));
  const auto has = [&](const auto& values) {
    return values.size() > static_cast<std::size_t>(std::max(first, second));
  };
  if (has(normals)) SetNormal(vertex, mean(normals).Normalized());
  if (has(textures)) SetTexture(vertex, meanPair(textures));
  if (has(uvs)) SetUV(vertex, meanPair(uvs));
  return vertex;
}

void QORPolyDecoMeshBars::ShrinkTo(const Size& size) {
  positions.resize(size.nbVertices);
  points.resize(size.nbVertices);
  triangles.resize(size.nbTriangles);
  bars.resize(size.nbBars);
  normals.resize(std::min(normals.size(), size.nbVertices));
  textures.resize(std::min(textures.size(), size.nbVertices));
  uvs.resize(std::min(uvs.size(), size.nbVertices));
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

  const Size before = GetSize();
  std::vector<int> vertexOf(mesh.GetMaxVertexIndex() + 1, -1);
  std::vector<int> sources;
  triangles.reserve(before.nbTriangles + mesh.GetNbTriangles());
  for (const int number : QORIPolyMeshTriangleIterator(mesh)) {
    Triangle& triangle = triangles.emplace_back(Triangle{{}, face});
    int corners[3];
    mesh.GetTriangle(number, corners);
    for (int i = 0; i < 3; ++i) {
      int& vertex = vertexOf[corners[i]];
      if (vertex < 0) {
        QORMathPoint position;
        if (FAILED(mesh.GetVertexPosition(corners[i], position)) || !position.IsFinite()) {
          ShrinkTo(before);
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
    for (std::size_t i = 0; i < sources.size(); ++i) layer->Get(sources[i], values[before.nbVertices + i]);
  };
  read(mesh.GetVertexNormalLayer(), normals);
  read(mesh.GetVertexTextureCoordLayer(), textures);
  read(mesh.GetVertexUVLayer(), uvs);
  if (vertices) *vertices = std::move(vertexOf);
  return S_OK;
}
