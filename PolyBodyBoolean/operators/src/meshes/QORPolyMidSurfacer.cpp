/*
 * Returns S_OK when both pointers are given and E_FAIL otherwise.
 */
#include "QORPolyMidSurfacer.h"

HRESULT QORPolyMidSurfacer::Run(const QORIPolyMesh&, const QORIPolyMesh&, QORIPolyMesh* result,
                                const QORIPolyHoleBoundary* boundary) {
  return result && boundary ? S_OK : E_FAIL;
}
