#pragma once

#include <deque>
#include <memory>
#include <vector>

#include "PolyMap.h"
#include "QORPolyBodyBarKeyComparer.h"

/// The cache of bars: records in a pool, a queue of those that wait, and a table to look them up. When it
/// goes, its observers are not told: `Clear` it first if the records carry data that have to be released.
class QOR_EXPORT QORPolyBodyBarBucketsQueueCache : public QORIPolyBodyBarCache {
 public:
  /// With a queue of its own, in the order of `QORPolyBodyBarKeyComparer`.
  QORPolyBodyBarBucketsQueueCache();
  ~QORPolyBodyBarBucketsQueueCache() override;
  QORPolyBodyBarBucketsQueueCache(const QORPolyBodyBarBucketsQueueCache&) = delete;
  QORPolyBodyBarBucketsQueueCache& operator=(const QORPolyBodyBarBucketsQueueCache&) = delete;

  /// Clears the cache, which then uses this empty queue and deletes it in the end if it owns it. Without a
  /// queue no bar can be added.
  void SetQueue(QORPolyBodyBarQueue* queue, bool own);

  Iterator* GetIterator() override;
  Bar_Data* New() override;
  void Free(const Bar_Data* const& bar) override;
  Bar_Data* Add(Bar_Data* bar) override;
  Bar_Data* Find(const QORPolyBodyBarLight& key) const override;
  Bar_Data* Find(const Bar_Data* bar) const override;
  HRESULT Remove(const QORPolyBodyBarLight& key) override;
  HRESULT Remove(const Bar_Data* bar, bool free, bool exact) override;
  int Size() const override;
  void Clear() override;
  HRESULT RegisterObserver(Observer* observer) override;
  HRESULT UnregisterObserver(Observer* observer) override;

 private:
  /// Both vertices, and the tag of the cell.
  using Key = std::pair<std::pair<int, int>, unsigned>;
  static Key KeyOf(const QORPolyBodyBarLight& bar);

  /// Calls `event` for one observer after the other, as long as it returns true.
  template <class Event>
  bool Ask(Event event) const;
  void Tell(HRESULT (Observer::*event)(const Bar_Data&), const Bar_Data& bar) const;

  std::vector<zul::SharedPtr<Observer>> _observers;
  std::deque<Bar_Data> _records;
  Bar_Data* _free = nullptr;  ///< the record that was freed last; the others hang on its link
  QORPolyBodyBarKeyComparer _keyComparer;
  std::unique_ptr<QORPolyBodyBarQueue> _ownQueue;
  QORPolyBodyBarQueue* _queue;
  Poly::Map<Key, Bar_Data*> _lookup;  ///< the queued records
};
