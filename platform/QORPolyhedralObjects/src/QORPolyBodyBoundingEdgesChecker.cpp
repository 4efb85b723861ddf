#include "QORPolyBodyBoundingEdgesChecker.h"

#include <atomic>

#include "PolyForEachRange.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBody.h"
#include "QORPolyCellQueries.h"

namespace {

/// Walls with material on both sides may end anywhere, and so may sheets beside volumes. A body without
/// volumes is a solid only if all its faces close it.
bool MayEndAnywhere(const QORPolyFace& face, const QORPolyBody& body) {
  const auto uses = face.GetVolumeUses();
  return uses.empty() ? body.GetNbVolumes() > 0 : uses.size() > 1 || uses[0].orientation == 0;
}

}  // namespace

HRESULT QORPolyBodyBoundingEdgesChecker::Check(const QORPolyFace& face) {
  const QORIPolyMesh* const mesh = face.GetMesh();
  if (!mesh) return E_FAIL;
  const auto places = face.GetSurfaceVertexCellLayer();
  const auto hasFreeBar = [&](int triangle, QORRawCollint& onBar) {
    int corners[3];
    mesh->GetTriangle(triangle, corners);
    for (int i = 0; i < 3; ++i) {
      const int a = corners[i], b = corners[(i + 1) % 3];
      QORPolyEdge* edge;
      int atA, atB;
      if (SUCCEEDED(mesh->GetTriangleNeighborsOfBar(a, b, onBar)) && onBar.Size() == 1 &&
          !Poly::IsBarOnAnEdge(*places, a, b, edge, atA, atB))
        return true;
    }
    return false;
  };
  constexpr std::size_t TrianglesPerTask = 4096;
  // The mesh prepares its neighbourhood for the first triangle. In the loop all threads would wait for that.
  QORRawCollint onFirst;
  const QORIPolyMeshTriangleIterator first(mesh);
  if (!first.End() && hasFreeBar(*first, onFirst)) return S_FALSE;
  std::atomic<bool> isOpen = false;
  Poly::ForEachRange(mesh->GetNbTriangleSlots(), TrianglesPerTask,
                     [&](std::size_t begin, std::size_t end, unsigned) {
                       QORRawCollint onBar;
                       for (std::size_t i = begin; i < end && !isOpen; ++i)
                         if (const int triangle = mesh->GetTriangleInSlot(static_cast<int>(i) + 1);
                             triangle && hasFreeBar(triangle, onBar))
                           isOpen = true;
                     });
  return isOpen ? S_FALSE : S_OK;
}

HRESULT QORPolyBodyBoundingEdgesChecker::Check(const QORPolyBody& body) {
  for (const QORPolyFace* const face : body.GetFaces())
    if (const HRESULT result = Check(*face); result != S_OK) return result;
  for (const QORPolyEdge* const edge : body.GetEdges()) {
    int sum = 0;
    for (const auto& use : edge->GetUses())
      if (const auto* const line = QORIPolySurfaceVertexLine::Cast(use.curve.get());
          line && use.face && !MayEndAnywhere(*use.face, body))
        sum += Poly::GetRelativeOrientation(*line);
    if (sum != 0) return S_FALSE;
  }
  return S_OK;
}
