#include "QORPolySurfaceQueries.h"

#include "QORPolyMathSurfaceSupport.h"

zul::SharedPtr<QORPolyMathSurface> QORPolyGetMathSurface(const QORIPolySurface& surface) {
  const auto support = QORPolyMathSurfaceSupport::Find(surface);
  return support ? support->surface : nullptr;
}

HRESULT QORPolyGetID(const QORIPolySurface& surface, unsigned& identifier) {
  const auto support = QORPolyMathSurfaceSupport::Find(surface);
  if (!support || !support->identifier) return S_FALSE;
  identifier = support->identifier;
  return S_OK;
}
