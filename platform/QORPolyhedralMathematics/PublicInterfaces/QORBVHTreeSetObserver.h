#pragma once

#include "QORExport.h"

/// Hears of changes in a QORBVHTreeSet, on the thread that makes them.
class QOR_EXPORT QORBVHTreeSetObserver {
 public:
  virtual ~QORBVHTreeSetObserver() = default;

  virtual void OnObjectChanged(int /*id*/) {}  ///< moved, added or removed
  virtual void OnObjectActivated(int /*id*/) {}
  virtual void OnObjectDeactivated(int /*id*/) {}
  virtual void OnAllObjectsActivated() {}
};
