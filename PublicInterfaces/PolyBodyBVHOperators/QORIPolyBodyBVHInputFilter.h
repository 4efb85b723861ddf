#pragma once

#include "QORPolyRefCounted.h"

/// Leaves objects of a scene out of an operation. Asked by several threads at once.
class QOR_EXPORT QORIPolyBodyBVHInputFilter : public QORPolyRefCounted {
 public:
  /// True for an object that is to be left out.
  virtual bool IsIgnored(int object) const = 0;
};
