#pragma once

#include "QORExport.h"
#include "QORResult.h"

class QORPolyBody;

/// Tells by its cells whether a body is closed: every border bar of every face lies on an edge, and the
/// triangles there are even in number.
class QOR_EXPORT QORPolyBodyIsClosed {
 public:
  /// 0 closed, 1 open, negative when the body cannot be read.
  static HRESULT IsBodyClosed(const QORPolyBody& body);
};
