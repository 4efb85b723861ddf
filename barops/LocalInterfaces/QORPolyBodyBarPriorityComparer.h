#pragma once

#include "PolyMap.h"
#include "QORPolyBodyBarQueue.h"

class QORPolyBody;

namespace BarOps {

/// A manager of the library's own, which orders bars by one number before anything else.
class RankingManager {
 public:
  virtual double GetRank(const QORIPolyBodyBarCache::Bar_Data& bar) const = 0;
  /// Whether bars with the same number tie.
  virtual bool IsRankAll() const = 0;

 protected:
  ~RankingManager() = default;
};

/// -1, 0 or 1 as `a` is less than, equal to or greater than `b`.
template <class Number>
int CompareNumbers(Number a, Number b) {
  return a < b ? -1 : a > b;
}

}  // namespace BarOps

/// Orders bars as their manager says; then edges before faces, each in the order of the body; then by their
/// first and their second vertex.
class QORPolyBodyBarPriorityComparer final : public QORPolyBodyBarQueue::Comparer {
 public:
  using Bar_Data = QORIPolyBodyBarCache::Bar_Data;

  explicit QORPolyBodyBarPriorityComparer(QORIPolyBodyBarCache::BarDataManager* manager)
      : _manager(manager), _ranking(dynamic_cast<const BarOps::RankingManager*>(manager)) {}

  int Compare(const Bar_Data* a, const Bar_Data* b) const override;
  QORPolyBodyBarQueue::Rank GetRank(const Bar_Data& bar) const override;

  QORMapOfPtrToInt cellIndices;  ///< see `FillCellIndexMap`

 private:
  zul::SharedPtr<QORIPolyBodyBarCache::BarDataManager> _manager;
  const BarOps::RankingManager* _ranking;  ///< the same object, if it is of that kind
};

/// Numbers the edges of the body from 0 on, and then its faces.
HRESULT FillCellIndexMap(const QORPolyBody& body, QORMapOfPtrToInt& map);
