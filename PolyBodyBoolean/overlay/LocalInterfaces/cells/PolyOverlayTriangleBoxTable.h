#pragma once

#include "PolyOverlayTriangleValueTable.h"
#include "QORPolyBoxf.h"

namespace PolyOverlay {

/// The bounding box of each triangle of a face. E_FAIL for a triangle that is not known.
class TriangleBoxTable : public TriangleValueTable<QORPolyBoxf> {
 public:
  using TriangleValueTable::TriangleValueTable;

  /// Empties the box and gives it for writing.
  HRESULT ResetTriangleBox(int triangle, QORPolyBoxf*& box) {
    box = Edit(triangle);
    if (!box) return E_FAIL;
    *box = QORPolyBoxf();
    return S_OK;
  }
  HRESULT ClearTriangleBox(int triangle) {
    Reset(triangle);
    return S_OK;
  }
  HRESULT SetTriangleBox(int triangle, const QORMathPoint& a, const QORMathPoint& b, const QORMathPoint& c) {
    QORPolyBoxf* box;
    if (FAILED(ResetTriangleBox(triangle, box))) return E_FAIL;
    for (const QORMathPoint* corner : {&a, &b, &c}) box->AddInside(*corner);
    return S_OK;
  }
};

}  // namespace PolyOverlay
