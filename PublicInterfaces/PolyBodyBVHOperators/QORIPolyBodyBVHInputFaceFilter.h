#pragma once

#include "QORPolyRefCounted.h"

/// Leaves faces of a scene's bodies out of an operation. Asked by several threads at once.
class QOR_EXPORT QORIPolyBodyBVHInputFaceFilter : public QORPolyRefCounted {
 public:
  /// True for a face that is to be left out. `surface` is the number that QORPolyGetID gives.
  virtual bool IsIgnored(int object, unsigned surface) const = 0;
};
