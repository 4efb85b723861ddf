#include "QORPolyBodyBoundingEdgesChecker.h"

#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBody.h"
#include "QORPolyCellQueries.h"

namespace {

/// A face with material on both sides may end anywhere.
bool IsWall(const QORPolyFace& face) {
  const auto uses = face.GetVolumeUses();
  return uses.size() > 1 || (uses.size() == 1 && uses[0].orientation == 0);
}

}  // namespace

HRESULT QORPolyBodyBoundingEdgesChecker::Check(const QORPolyFace& face) {
  const QORIPolyMesh* const mesh = face.GetMesh();
  if (!mesh) return E_FAIL;
  const auto places = face.GetSurfaceVertexCellLayer();
  QORRawCollint onBar;
  for (const int triangle : QORIPolyMeshTriangleIterator(mesh)) {
    int corners[3];
    if (FAILED(mesh->GetTriangle(triangle, corners))) return E_FAIL;
    for (int i = 0; i < 3; ++i) {
      const int a = corners[i], b = corners[(i + 1) % 3];
      QORPolyEdge* edge;
      int atA, atB;
      if (SUCCEEDED(mesh->GetTriangleNeighborsOfBar(a, b, onBar)) && onBar.Size() == 1 &&
          !Poly::IsBarOnAnEdge(*places, a, b, edge, atA, atB))
        return S_FALSE;
    }
  }
  return S_OK;
}

HRESULT QORPolyBodyBoundingEdgesChecker::Check(const QORPolyBody& body) {
  for (const QORPolyFace* const face : body.GetFaces())
    if (const HRESULT result = Check(*face); result != S_OK) return result;
  for (const QORPolyEdge* const edge : body.GetEdges()) {
    int sum = 0;
    for (const auto& use : edge->GetUses())
      if (const auto* const line = QORIPolySurfaceVertexLine::Cast(use.curve.get());
          line && use.face && !IsWall(*use.face))
        sum += Poly::GetRelativeOrientation(*line);
    if (sum != 0) return S_FALSE;
  }
  return S_OK;
}
