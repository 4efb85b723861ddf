/*
 * Reads the mathematical surface and the identifier attached to a polyhedral surface, and makes
 * transformed copies of such surfaces.
 */
#include "QORPolySurfaceQueries.h"

#include "QORPolyMathSurfaceSupport.h"
#include "TransformNormals.h"

zul::SharedPtr<QORPolyMathSurface> QORPolyGetMathSurface(const QORIPolySurface& surface) {
  const auto support = QORPolyMathSurfaceSupport::Find(surface);
  return support ? support->surface : nullptr;
}

zul::SharedPtr<QORPolyMathSurface> QORPolyGetMovedMathSurface(const QORPolyMathSurface& surface,
                                                              const QORMathTransformation& transformation) {
  const auto moved = zul::MakeShared<QORPolyMathSurface>(surface);
  moved->origin = transformation * surface.origin;
  moved->direction = TransformNormals(transformation)(surface.direction);
  // A plane is done with its origin and direction, so it allows uneven scaling too.
  if (surface.kind == QORPolyMathSurface::Plane) return moved;
  const double scale = transformation.GetLargestStretch();
  // Once the largest stretch is divided out, an isometry must remain. Doubling all directions
  // turns radius 3 into 6; doubling just one leaves factors 1, 0.5 and 0.5, and the result is
  // null.
  if (!(QORMathTransformation::Scaling(1 / scale) * transformation).IsIsometry()) return nullptr;
  moved->radius *= scale;
  if (surface.kind == QORPolyMathSurface::Torus) moved->second *= scale;
  return moved;
}

HRESULT QORPolyGetID(const QORIPolySurface& surface, unsigned& identifier) {
  const auto support = QORPolyMathSurfaceSupport::Find(surface);
  // Identifier 0 counts as none, and the output is left alone.
  if (!support || !support->identifier) return S_FALSE;
  identifier = support->identifier;
  return S_OK;
}
