#pragma once

#include <atomic>

#include "QORExport.h"

/// Base of everything that is shared by counting its holders. The count is 1 after construction (and after
/// copying), which is the reference of whoever made the object; `Release` of the last one deletes it.
class QOR_EXPORT QORPolyRefCounted {
 public:
  QORPolyRefCounted() = default;
  QORPolyRefCounted(const QORPolyRefCounted&) {}
  QORPolyRefCounted& operator=(const QORPolyRefCounted&) { return *this; }

  unsigned AddRef() const { return _count.fetch_add(1, std::memory_order_relaxed) + 1; }
  unsigned Release() const {
    const unsigned left = _count.fetch_sub(1, std::memory_order_acq_rel) - 1;
    if (left == 0) delete this;
    return left;
  }
  unsigned GetRefCount() const { return _count.load(std::memory_order_relaxed); }

 protected:
  virtual ~QORPolyRefCounted() = default;

 private:
  mutable std::atomic<unsigned> _count{1};
};

using QORRefCounted = QORPolyRefCounted;
