#pragma once

#include "QORExport.h"
#include "QORResult.h"

class QORPolyBody;

/// Tells by positions alone whether a body is closed: on each line between two points as many triangles run
/// one way as the other.
class QOR_EXPORT QORPolyBodyIsGeometricallyClosed {
 public:
  /// 0 closed, 1 open, negative when the body cannot be read.
  static HRESULT IsBodyClosed(const QORPolyBody& body);
};
