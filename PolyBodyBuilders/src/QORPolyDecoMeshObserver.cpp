#include "QORPolyDecoMeshObserver.h"

#include "PolyMeshArrays.h"

HRESULT QORPolyDecoMeshObserver::ReactToSplitTriangle(int triangle, int first, int second) {
  if (!Poly::IsInitialised(_decorated)) return E_FAIL;
  QORPolySurfaceFacetSupportLayer& faces = *_decorated->GetFacetSupportLayer();
  const int face = faces.Get(triangle);
  return FirstFailure(faces.Set(first, face), faces.Set(second, face));
}
