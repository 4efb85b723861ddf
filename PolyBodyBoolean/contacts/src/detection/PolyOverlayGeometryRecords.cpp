/*
 * Fills the records of a tip, a bar or a triangle in two steps: Load turns the element's key into
 * a cell and a number, then ComputeBox derives the box from the corner positions. A tip's position
 * is read in Load already, while bars and triangles fetch vertices and positions in ComputeBox,
 * which therefore needs cell and number first.
 */
#include "PolyOverlayGeometryRecords.h"

#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayFace.h"

namespace PolyOverlay {

HRESULT TipGeometryRecord::Load(const QORPolyBodyOverlay& overlay, const Tip& tip) {
  cell = overlay.GetCell(tip.cellId);
  number = vertices[0] = tip.vertex;
  return cell ? cell->GetVertexPosition(number, positions[0]) : E_FAIL;
}

HRESULT TipGeometryRecord::ComputeBox() {
  box = QORMathBox(positions[0], positions[0]);
  return S_OK;
}

HRESULT BarGeometryRecord::Load(const QORPolyBodyOverlay& overlay, const Bar& bar) {
  cell = overlay.GetCell(bar.cellId);
  if (!cell) return E_FAIL;
  number = cell->GetBarIndex(bar.vertex[0], bar.vertex[1]);
  return S_OK;
}

HRESULT BarGeometryRecord::ComputeBox() {
  HRESULT code = cell ? cell->GetBarVertices(number, vertices[0], vertices[1]) : E_FAIL;
  for (int k = 0; k < 2 && SUCCEEDED(code); ++k) code = cell->GetVertexPosition(vertices[k], positions[k]);
  // Runs after a failure too, so the box means something only if the returned code is a success.
  box = QORMathBox(positions[0], positions[1]);
  return code;
}

HRESULT TriangleGeometryRecord::Load(const QORPolyBodyOverlay& overlay, const Triangle& triangle) {
  cell = overlay.GetFace(triangle.cellId);
  number = triangle.triangle;
  return cell ? S_OK : E_FAIL;
}

HRESULT TriangleGeometryRecord::ComputeBox() {
  if (!cell) return E_FAIL;
  // The cast holds only if cell is a face, so code that sets cell without Load must set a face.
  const QORPolyMeshImpl& mesh = *static_cast<const QORPolyOverlayFace*>(cell)->mesh;
  HRESULT code = mesh.GetTriangle(number, vertices[0], vertices[1], vertices[2]);
  for (int k = 0; k < 3 && SUCCEEDED(code); ++k) code = mesh.GetVertexPosition(vertices[k], positions[k]);
  box = QORMathBox(positions[0], positions[1], positions[2]);
  return code;
}

}  // namespace PolyOverlay
