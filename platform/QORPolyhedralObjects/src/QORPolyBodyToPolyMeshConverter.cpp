#include "QORPolyBodyToPolyMeshConverter.h"

#include "JoinedMesh.h"
#include "QORIPolyMesh.h"
#include "QORMathTransformation.h"

using namespace Poly::Bodies;

HRESULT QORPolyBodyToPolyMeshConverter::Run(const QORPolyBody& body, QORIPolyMesh& target,
                                            const QORMathTransformation* transformation) {
  JoinedMesh joined;
  if (const HRESULT result = joined.Build(body); FAILED(result)) return result;
  joined.JoinByPosition(true);

  std::vector<int> vertices;
  vertices.reserve(joined.points.size());
  for (const QORMathPoint& point : joined.points) {
    int vertex;
    const HRESULT result = target.AddVertex(transformation ? *transformation * point : point, vertex);
    if (FAILED(result)) return result;
    vertices.push_back(vertex);
  }
  const bool mirrored = transformation && transformation->IsReflection();
  for (const auto& triangle : joined.triangles) {
    const auto [a, b, c] = triangle.corners;
    if (a == b || b == c || c == a) continue;  // its corners are one point of the body
    int number;
    const HRESULT result = target.AddTriangle(vertices[a - 1], vertices[(mirrored ? c : b) - 1],
                                              vertices[(mirrored ? b : c) - 1], number);
    if (FAILED(result)) return result;
  }
  return S_OK;
}
