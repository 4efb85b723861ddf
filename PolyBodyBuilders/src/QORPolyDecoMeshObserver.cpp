/*
 * Hands the split of a triangle on to an initialised decorated mesh, and otherwise fails.
 */
#include "QORPolyDecoMeshObserver.h"

#include "PolyMeshArrays.h"

HRESULT QORPolyDecoMeshObserver::ReactToSplitTriangle(int triangle, int first, int second) {
  if (!Poly::IsInitialised(_decorated)) return E_FAIL;
  _decorated->PassToHalves(triangle, first, second);
  return S_OK;
}
