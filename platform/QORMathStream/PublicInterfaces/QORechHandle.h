#pragma once

#include "QORPolyRefCounted.h"
#include "QORResult.h"
#include "QORUnicodeString.h"
#include "QORechExt.h"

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
