#pragma once

#include "PolyMap.h"
#include "QORPolyCell.h"
#include "QORPolyGeometricForm.h"

/// The forms that were recognised for the cells of a body.
class QOR_EXPORT QORPolyBodyGeometryLayer {
 public:
  QORPolyBodyGeometryLayer() = default;
  virtual ~QORPolyBodyGeometryLayer() = default;
  QORPolyBodyGeometryLayer(const QORPolyBodyGeometryLayer&) = default;
  QORPolyBodyGeometryLayer(QORPolyBodyGeometryLayer&&) = default;
  QORPolyBodyGeometryLayer& operator=(const QORPolyBodyGeometryLayer&) = default;
  QORPolyBodyGeometryLayer& operator=(QORPolyBodyGeometryLayer&&) = default;

  /// E_FAIL when the cell has none; `form` is then left as it was.
  HRESULT GetGeometricForm(const QORPolyCell* cell, QORPolyGeometricForm& form) const {
    return _forms.Locate(cell, form) ? S_OK : E_FAIL;
  }
  HRESULT SetGeometricForm(const QORPolyCell* cell, const QORPolyGeometricForm& form) {
    return cell ? _forms.Update(cell, form) : E_INVALIDARG;
  }

 private:
  Poly::Map<const QORPolyCell*, QORPolyGeometricForm> _forms;
};
