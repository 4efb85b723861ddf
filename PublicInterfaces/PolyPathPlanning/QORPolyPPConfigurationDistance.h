#pragma once

#include "QORPolyRefCounted.h"
#include "QORResult.h"

class QORPolyPPPosition;

/// A distance between configurations that suits one problem better than the plain one. All threads of a
/// planning run ask the same object at once.
class QOR_EXPORT QORPolyPPConfigurationDistance : public QORPolyRefCounted {
 public:
  /// After a failure the plain distance is taken.
  virtual HRESULT SquareDistance(const QORPolyPPPosition& a, const QORPolyPPPosition& b,
                                 double& square) const = 0;
};
