/*
 * Cuts the mesh in four level by level and keeps the checkpoint only if no level fails.
 */
#include "QORPolyMeshLoopSubdivisionOper.h"

#include "PolyRemeshingTriangleGrid.h"
#include "QORPolyMeshCheckpoint.h"

HRESULT QORPolyMeshLoopSubdivisionOper::Run() {
  if (!_mesh) return S_OK;
  if (Poly::Remeshing::CarriesCells(*_mesh)) return E_FAIL;
  // Checked before the first cut: three levels turn 100 triangles into 6400.
  HRESULT result = Poly::Remeshing::CheckGrowth(_mesh->GetNbTriangles(), _level);
  if (FAILED(result)) return result;
  QORPolyMeshCheckpoint checkpoint(*_mesh, /*mayBeRenumbered=*/false);
  for (int level = 1; level <= _level && SUCCEEDED(result); ++level)
    result = Poly::Remeshing::SplitInFour(*_mesh);
  if (SUCCEEDED(result)) checkpoint.Keep();
  return result;
}
