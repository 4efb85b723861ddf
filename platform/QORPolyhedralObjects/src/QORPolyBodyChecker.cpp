#include "QORPolyBodyChecker.h"

#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBodyDiagnosis.h"
#include "QORPolyCellQueries.h"

namespace {

bool HasBorderWithoutEdge(const QORPolyFace& face, const QORIPolyMesh& mesh) {
  const auto places = face.GetSurfaceVertexCellLayer();
  QORRawCollint onBar;
  for (const int triangle : QORIPolyMeshTriangleIterator(mesh)) {
    int corners[3];
    if (FAILED(mesh.GetTriangle(triangle, corners))) return true;
    for (int i = 0; i < 3; ++i) {
      const int a = corners[i], b = corners[(i + 1) % 3];
      QORPolyEdge* edge;
      int atA, atB;
      if (SUCCEEDED(mesh.GetTriangleNeighborsOfBar(a, b, onBar)) && onBar.Size() == 1 &&
          !Poly::IsBarOnAnEdge(*places, a, b, edge, atA, atB))
        return true;
    }
  }
  return false;
}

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
    if (HasBorderWithoutEdge(*face, *mesh)) log(BorderWithoutEdge, face);
    if (HasVerticesWithoutTriangle(*mesh)) log(VerticesWithoutTriangle, face);
  }
  return result;
}

HRESULT QORPolyBodyChecker::CheckBoundingEdges(const QORPolyBody& body) {
  for (const QORPolyFace* const face : body.GetFaces()) {
    const QORIPolyMesh* const mesh = face->GetMesh();
    if (!mesh) return E_FAIL;
    if (HasBorderWithoutEdge(*face, *mesh)) return S_FALSE;
  }
  for (const QORPolyEdge* const edge : body.GetEdges()) {
    int sum = 0;
    for (const auto& use : edge->GetUses())
      if (const auto* const line = QORIPolySurfaceVertexLine::Cast(use.curve.get()); line && use.face)
        sum += Poly::GetRelativeOrientation(*line);
    if (sum != 0) return S_FALSE;
  }
  return S_OK;
}
