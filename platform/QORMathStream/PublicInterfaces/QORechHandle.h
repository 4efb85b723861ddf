#pragma once

#include "QORPolyRefCounted.h"
#include "QORResult.h"
#include "QORUnicodeString.h"

/// What a recorder attaches to an object that it follows.
class QOR_EXPORT QORechExt : public QORPolyRefCounted {
 public:
  virtual void OverloadInvokeChangeComponentState(int from, int to, void* context) = 0;
};

/// Where objects announce themselves to a recorder of runs. The library comes without one.
class QOR_EXPORT QORechHandle {
 public:
  /// S_OK when a recorder follows objects of this class; never here.
  static HRESULT IsMonitoringEnabled(const QORString&, unsigned /*event*/) { return S_FALSE; }
  /// Tells the recorder of an event in the life of such an object. Does nothing here.
  static HRESULT ManageBehavior(const QORString&, unsigned /*event*/, void* /*object*/, QORechExt*) {
    return S_FALSE;
  }
};
