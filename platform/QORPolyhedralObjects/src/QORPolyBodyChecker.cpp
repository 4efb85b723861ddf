#include "QORPolyBodyChecker.h"

#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBodyBoundingEdgesChecker.h"
#include "QORPolyBodyDiagnosis.h"

namespace {

bool HasVerticesWithoutTriangle(const QORIPolyMesh& mesh) {
  std::vector<bool> used(mesh.GetMaxVertexIndex() + 1);
  for (const int triangle : QORIPolyMeshTriangleIterator(mesh)) {
    int corners[3];
    if (SUCCEEDED(mesh.GetTriangle(triangle, corners)))
      for (const int corner : corners) used[corner] = true;
  }
  for (const int vertex : QORIPolySurfaceVertexIterator(mesh))
    if (!used[vertex]) return true;
  return false;
}

}  // namespace

HRESULT QORPolyBodyChecker::FullCheck(QORPolyBody& body) {
  HRESULT result = S_OK;
  const auto log = [&](int code, const QORPolyFace* face) {
    Poly::GetDiagnosis(body)->LogError(code, face);
    result = S_FALSE;
  };
  Poly::GetDiagnosis(body)->Clear();
  for (const QORPolyFace* const face : body.GetFaces()) {
    const QORIPolyMesh* const mesh = face->GetMesh();
    if (!mesh) return E_FAIL;
    if (QORPolyBodyBoundingEdgesChecker::Check(*face) != S_OK) log(BorderWithoutEdge, face);
    if (HasVerticesWithoutTriangle(*mesh)) log(VerticesWithoutTriangle, face);
  }
  return result;
}
