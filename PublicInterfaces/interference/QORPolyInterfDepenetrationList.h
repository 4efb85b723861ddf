#pragma once

#include <memory>
#include <vector>

#include "QORPolyInterfDepenetration.h"
#include "QORPolyRefCounted.h"

/// The regions in which two bodies overlap. Copies share the records, which live as long as any of them.
class QOR_EXPORT QORPolyInterfDepenetrationList : public QORRefCounted {
 public:
  int Size() const { return static_cast<int>(_records.size()); }
  /// From 1; null when there is no such record.
  QORPolyInterfDepenetration* operator[](int position) const {
    return position >= 1 && position <= Size() ? _records[position - 1].get() : nullptr;
  }

 private:
  friend class QORPolyInterfDepenetrationOper;
  std::vector<std::shared_ptr<QORPolyInterfDepenetration>> _records;
};
