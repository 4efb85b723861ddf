#pragma once

#include "PolyOverlayTriangleValueTable.h"
#include "QORMathVector.h"

namespace PolyOverlay {

/// Three coordinates for each triangle of a face, which keeps its unit normals in such a table.
class TrianglePointTable : public TriangleValueTable<QORMathVector> {
 public:
  using TriangleValueTable::TriangleValueTable;

  HRESULT GetTrianglePoint(int triangle, QORMathVector& value) const {
    value = Get(triangle);
    return S_OK;
  }
  /// E_FAIL for a triangle that is not known.
  HRESULT SetTrianglePoint(int triangle, const QORMathVector& value) {
    QORMathVector* const stored = Edit(triangle);
    if (!stored) return E_FAIL;
    *stored = value;
    return S_OK;
  }
};

}  // namespace PolyOverlay
