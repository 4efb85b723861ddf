#pragma once

#include "QORPolyRefCounted.h"

/// What a recorder attaches to an object that it follows.
class QOR_EXPORT QORechExt : public QORPolyRefCounted {
 public:
  virtual void OverloadInvokeChangeComponentState(int from, int to, void* context) = 0;
};
