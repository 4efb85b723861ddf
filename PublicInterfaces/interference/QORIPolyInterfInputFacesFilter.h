#pragma once

#include "QORPolyRefCounted.h"

/// Leaves pairs of faces out of the collision and the ACM operator. Asked by several threads at once.
class QOR_EXPORT QORIPolyInterfInputFacesFilter : public QORPolyRefCounted {
 public:
  /// True for a pair that is to be left out. The surfaces are named as QORPolyGetID does, 0 without a number.
  virtual unsigned char IsFilteredOut(int firstObject, int secondObject, unsigned firstSurface,
                                      unsigned secondSurface) = 0;

 protected:
  QORIPolyInterfInputFacesFilter() = default;
};
