#pragma once

#include "PolyMap.h"
#include "QORPolyGeometricForm.h"

/// The forms that were recognised for the segments of a mesh, by their numbers.
class QOR_EXPORT QORPolySegmentLayer : public QORPolyRefCounted {
 public:
  /// E_FAIL when the segment has none; `form` is then left as it was.
  HRESULT GetGeometricForm(int segment, QORPolyGeometricForm& form) const {
    return _forms.Locate(segment, form) ? S_OK : E_FAIL;
  }
  HRESULT SetGeometricForm(int segment, const QORPolyGeometricForm& form) {
    return _forms.Update(segment, form);
  }

 private:
  Poly::Map<int, QORPolyGeometricForm> _forms;
};
