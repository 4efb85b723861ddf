#pragma once

#include "QORPolyBodyBarQueue.h"

/// Orders bars by their first vertex, then by their second, then by the tag of their cell.
class QOR_EXPORT QORPolyBodyBarKeyComparer final : public QORPolyBodyBarQueue::Comparer {
 public:
  using Bar_Data = QORIPolyBodyBarCache::Bar_Data;

  /// 0 also when one of them is null.
  int Compare(const Bar_Data* a, const Bar_Data* b) const override;
  QORPolyBodyBarQueue::Rank GetRank(const Bar_Data& bar) const override;
};
