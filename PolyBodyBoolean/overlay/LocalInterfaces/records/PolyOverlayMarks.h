#pragma once

#include "PolyOverlayKeySet.h"
#include "QORAssert.h"

namespace PolyOverlay {

/// The scratch marks of one pass on stored elements and contacts of any kind. They end with the object, so
/// there is nothing to clear, passes can nest, and each thread can have its own. The cost depends only on the
/// number of marks. A record that was removed and is used again for something else comes back unmarked.
class Marks {
 public:
  /// Returns true if the record had no mark before.
  template <class Record>
  bool Set(const Record* record) {
    QOR_ASSERT(record->serial != 0);
    return _serials.Insert(record->serial) == S_OK;
  }
  template <class Record>
  bool Has(const Record* record) const {
    return _serials.Contains(record->serial);
  }
  template <class Record>
  void Reset(const Record* record) {
    _serials.Remove(record->serial);
  }
  void ResetAll() { _serials.RemoveAll(); }
  bool IsEmpty() const { return _serials.IsEmpty(); }

 private:
  KeySet<unsigned> _serials;
};

}  // namespace PolyOverlay
