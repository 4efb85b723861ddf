#pragma once

#include "QORPolyBody.h"
#include "QORTolerance.h"

class QORProgressCallback;
class QORSoftwareConfiguration;

/// Tells whether a body can be turned into a boundary representation: its cells hang together, its shape is
/// valid, it is closed but for sheets beside its volumes, and lies within the model space.
class QOR_EXPORT QORPolyBodyToQORBodyChecker {
 public:
  enum ErrorCode {
    Empty = 0x80,
    NotOnlyTriangles = 0x4,
    BlockingCurve = 0x4024,  ///< logged on the edge: see QORIPolyCurve::BlocksConversion
    Open = 0x10084,          ///< its faces leave borders that no other face takes up
    GeometricallyOpen = 0x10000084,
    TooLarge = 0x40000084
  };

  /// S_OK when it can. S_FALSE when it cannot, E_FAIL when the body has errors: both are then logged in the
  /// body's diagnosis or its geometric one. `full` checks shapes again that were found valid before. E_ABORT
  /// when the callback, which may be null, refuses. The configuration goes into the body's certificate.
  static HRESULT Check(QORPolyBody& body, const QORTolerance& tolerance = QORGetDefaultTolerance(),
                       bool full = false, const QORSoftwareConfiguration* configuration = nullptr,
                       QORProgressCallback* progress = nullptr);
};

/// The same.
inline HRESULT QORPolyIsQORBodyReady(QORPolyBody& body,
                                     const QORTolerance& tolerance = QORGetDefaultTolerance(),
                                     bool full = false,
                                     const QORSoftwareConfiguration* configuration = nullptr,
                                     QORProgressCallback* progress = nullptr) {
  return QORPolyBodyToQORBodyChecker::Check(body, tolerance, full, configuration, progress);
}
