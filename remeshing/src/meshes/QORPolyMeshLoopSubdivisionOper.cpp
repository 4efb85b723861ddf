#include "QORPolyMeshLoopSubdivisionOper.h"

#include "PolyRemeshingTriangleGrid.h"

HRESULT QORPolyMeshLoopSubdivisionOper::Run() {
  if (!_mesh) return S_OK;
  if (Poly::Remeshing::CarriesCells(*_mesh)) return E_FAIL;
  HRESULT result = Poly::Remeshing::CheckGrowth(_mesh->GetNbTriangles(), _level);
  for (int level = 1; level <= _level && SUCCEEDED(result); ++level)
    result = Poly::Remeshing::SplitInFour(*_mesh);
  return result;
}
