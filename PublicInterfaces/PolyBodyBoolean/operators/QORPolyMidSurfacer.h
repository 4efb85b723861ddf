#pragma once

#include "QORExport.h"
#include "QORResult.h"

class QORIPolyHoleBoundary;
class QORIPolyMesh;

/// The place for an operator that finds the surface midway between two meshes. **It computes nothing.**
class QOR_EXPORT QORPolyMidSurfacer {
 public:
  /// Only checks its arguments: E_FAIL without a result mesh or a boundary, else S_OK. The result mesh stays
  /// as it is.
  HRESULT Run(const QORIPolyMesh& first, const QORIPolyMesh& second, QORIPolyMesh* result,
              const QORIPolyHoleBoundary* boundary);
};
