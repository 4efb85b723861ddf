#pragma once

#include <memory>

#include "QORMathPoint.h"
#include "QORResult.h"

class QORIPolyMeshCurve;
class QORPolyBodyOverlayOptions;

/// Ties a curve to the mesh on which it lies, in an overlay. No edit is provided: all three operations answer
/// S_FALSE and change nothing. Copies of an editor share what it holds.
class QOR_EXPORT QORPolyMeshCurveEditor {
 public:
  /// The options are copied; null stands for the defaults.
  QORPolyMeshCurveEditor(QORIPolyMeshCurve& curve,
                         const std::shared_ptr<const QORPolyBodyOverlayOptions>& options);

  HRESULT BeginEdit() { return S_FALSE; }
  HRESULT Edit(int /*vertex*/, const QORMathPoint& /*position*/) { return S_FALSE; }
  HRESULT EndEdit() { return S_FALSE; }

 private:
  class Impl;
  std::shared_ptr<Impl> _implementation;
};
