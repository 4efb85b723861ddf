#pragma once

#include "QORPolyRefCounted.h"
#include "QORSharedPtr.h"

/// Tells the caller how far an operation is, and lets the caller stop it. Derive from it to listen. A worker
/// thread may report while the caller waits, never two at once.
class QOR_EXPORT QORProgressCallback : public QORPolyRefCounted {
 public:
  QORProgressCallback() = default;
  /// For one step of an operation: what it reports is passed on as the share `from` to `to` percent of its
  /// parent, which may be null. It may live on the stack.
  QORProgressCallback(QORProgressCallback* parent, double from, double to)
      : _parent(parent), _from(from), _to(to) {}
  ~QORProgressCallback() override = default;

  /// So much of the total is done, perhaps less than before. False asks the operation to stop.
  virtual bool SetProgress(double done, double total);

 private:
  zul::SharedPtr<QORProgressCallback> _parent;
  double _from = 0, _to = 100;
};
