#pragma once

#include "QORExport.h"
#include "QORResult.h"

class QORIPolyCurve;
class QORIPolyMesh;
class QORMathBox;
class QORMathTransformation;

/// Tight boxes around placed geometry: each point is moved, not the corners of a box. What the box holds
/// already stays in it.
class QOR_EXPORT QORPolyBoundingVolumeCompute {
 public:
  /// Vertices without a triangle do not count.
  static HRESULT ComputeBoxFromPolyMesh(const QORIPolyMesh& mesh, QORMathBox& box,
                                        const QORMathTransformation* transformation = nullptr);
  static HRESULT ComputeBoxFromPolyCurve(const QORIPolyCurve& curve, QORMathBox& box,
                                         const QORMathTransformation* transformation = nullptr);
};
