#pragma once

#include "QORMathTransformation.h"
#include "QORPolyBody.h"
#include "QORPolyMathSurface.h"
#include "QORPolyTriangleArrayLayer.h"

/// On which analytic surface each triangle of a mesh lies; null where there is none.
using QORIPolySurfaceFacetMathSurfaceLayer = QORPolyTriangleArrayLayer<zul::SharedPtr<QORPolyMathSurface>>;
namespace Poly::LayerClass {
inline constexpr QORPolyClassId FacetMathSurface{"5B0C1A52-7E0F-4C5A-9A51-2A0B6D1E0011"};
}

/// Makes one face of all faces of a body, on one mesh without seams, and lets the body's edges live on as
/// curves on that mesh.
class QOR_EXPORT QORPolyBodyWithMeshCurvesConverter {
 public:
  /// Edges and their end vertices come in the order of the source; where three or more faces meet in some
  /// edge, there are none. The triangles and the curves know the analytic surfaces of their faces. Null for a
  /// body without triangles or with several volumes.
  zul::SharedPtr<QORPolyBody> Run(const QORPolyBody& body,
                                  const QORMathTransformation* transformation = nullptr) const;
};
