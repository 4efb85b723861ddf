/*
 * Keeps bar records in a queue that gives their order and in a lookup that finds them by ends and
 * cell tag; the two must hold the same bars. Records belong to the cache and go round: `New` hands
 * one out, `Add` puts it into both structures, `Remove` takes it out, and `Free` chains it for the
 * next `New`. Observers can refuse a bar in `Add` and are told of bars added, removed and freed.
 */
#include "QORPolyBodyBarBucketsQueueCache.h"

#include <optional>

#include "QORPolyCell.h"

using Cache = QORPolyBodyBarBucketsQueueCache;
using Bar_Data = Cache::Bar_Data;

namespace {

unsigned TagOf(const QORPolyBodyBarLight& bar) { return bar.cell ? bar.cell->GetTag() : 0; }

// Without a queue it is at its end from the start.
class QueueIterator final : public Cache::Iterator {
 public:
  explicit QueueIterator(const QORPolyBodyBarQueue* queue) {
    if (queue) _current = _start = queue->First();
  }
  Bar_Data* Get() const override { return _current ? _current->Get() : nullptr; }
  Iterator& Next() override {
    if (_current) ++*_current;
    return *this;
  }
  void Begin() override { _current = _start; }
  bool End() const override { return Get() == nullptr; }

 private:
  std::optional<QORPolyBodyBarQueue::Iterator> _start, _current;  ///< none without a queue
};

}  // namespace

int QORPolyBodyBarKeyComparer::Compare(const Bar_Data* a, const Bar_Data* b) const {
  if (!a || !b) return 0;
  const auto order =
      std::tuple(a->first, a->second, TagOf(*a)) <=> std::tuple(b->first, b->second, TagOf(*b));
  return order < 0 ? -1 : order > 0;
}

// The rank agrees with `Compare` as far as it goes and leaves the tag to it: ends 3 and 7 give
// value 3 and number 7. A negative second end becomes 0, since as an unsigned number it would turn
// huge and sort last.
QORPolyBodyBarQueue::Rank QORPolyBodyBarKeyComparer::GetRank(const Bar_Data& bar) const {
  return {static_cast<double>(bar.first), static_cast<unsigned long long>(std::max(bar.second, 0))};
}

QORIPolyBodyBarCache* CreateBarBucketsQueueCache() { return new Cache; }

Cache::QORPolyBodyBarBucketsQueueCache()
    : _ownQueue(std::make_unique<QORPolyBodyBarQueue>(_keyComparer)), _queue(_ownQueue.get()) {}

Cache::~QORPolyBodyBarBucketsQueueCache() {
  // A queue that the cache does not own may live on, and must not keep pointers to records that go
  // with the cache.
  if (_queue) _queue->Clear();
}

Cache::Key Cache::KeyOf(const QORPolyBodyBarLight& bar) { return {{bar.first, bar.second}, TagOf(bar)}; }

// Stops at the first observer that answers false. Each entry of `_observers` may head a chain,
// which is walked as well. Going by index keeps the outer loop valid if an event appends an
// observer.
template <class Event>
bool Cache::Ask(Event event) const {
  for (std::size_t i = 0; i < _observers.size(); ++i)
    for (Observer* member = _observers[i].get(); member; member = member->Next())
      if (!event(*member)) return false;
  return true;
}

// What the observers return is ignored, so that one failure does not keep the news from the
// others.
void Cache::Tell(HRESULT (Observer::*event)(const Bar_Data&), const Bar_Data& bar) const {
  Ask([&](Observer& observer) {
    (observer.*event)(bar);
    return true;
  });
}

void Cache::SetQueue(QORPolyBodyBarQueue* queue, bool own) {
  // Must come first, while the old queue still exists: its records go back to the free list and
  // the lookup is emptied.
  Clear();
  // When the queue given is the one already owned, `reset` would delete it; releasing it first
  // leaves it alive, to be owned again or left to the caller.
  if (queue == _ownQueue.get()) static_cast<void>(_ownQueue.release());
  _ownQueue.reset(own ? queue : nullptr);
  _queue = queue;
}

Cache::Iterator* Cache::GetIterator() { return new QueueIterator(_queue); }

Bar_Data* Cache::New() {
  if (Bar_Data* const bar = _free) {
    // A reused record keeps its index and also its old ends, cell and data, which the caller has
    // to set.
    _free = std::exchange(bar->link, nullptr);
    return bar;
  }
  Bar_Data& bar = _records.emplace_back();
  bar.index = static_cast<int>(_records.size());
  return &bar;
}

void Cache::Free(const Bar_Data* const& bar) {
  auto* const freed = const_cast<Bar_Data*>(bar);
  if (!freed) return;
  Tell(&Observer::ReactToFreeBar, *freed);
  // Free a record once only: a second time in a row would link it to itself, and `New` would hand
  // it out again and again.
  freed->link = std::exchange(_free, freed);
}

Bar_Data* Cache::Add(Bar_Data* bar) {
  if (!bar || !_queue) return nullptr;
  // Here `bar` is not freed and stays with the caller, unlike below, where a refused bar or one
  // whose place in the queue is taken goes back to the free list.
  if (Bar_Data* const known = Find(*bar)) return known;
  const bool isAccepted = Ask([bar](Observer& observer) { return observer.AcceptBar(*bar); });
  Bar_Data* const queued = isAccepted ? _queue->Insert(bar) : nullptr;
  if (queued != bar) {
    Free(bar);
    return queued;
  }
  try {
    _lookup.Insert(KeyOf(*bar), bar);
  } catch (...) {
    // Keeps the queue and the lookup in step when the lookup cannot take the bar.
    _queue->Remove(bar);
    throw;
  }
  Tell(&Observer::ReactToAddBar, *bar);
  return bar;
}

Bar_Data* Cache::Find(const QORPolyBodyBarLight& key) const {
  Bar_Data* const* const found = _lookup.Find(KeyOf(key));
  return found ? *found : nullptr;
}

Bar_Data* Cache::Find(const Bar_Data* bar) const { return bar ? Find(*bar) : nullptr; }

HRESULT Cache::Remove(const QORPolyBodyBarLight& key) {
  const Bar_Data* const known = Find(key);
  return !known ? S_FALSE : Remove(known, true, true) == S_OK ? S_OK : E_FAIL;
}

HRESULT Cache::Remove(const Bar_Data* bar, bool free, bool exact) {
  const Bar_Data* const known = Find(bar);
  // A known bar implies a queue, since `Add` needs one and `SetQueue` empties the lookup before a
  // change. With `exact`, another record under the same key is left alone.
  if (!known || (exact && known != bar) || _queue->Remove(known) != S_OK) return S_FALSE;
  _lookup.Remove(KeyOf(*known));
  Tell(&Observer::ReactToRemoveBar, *known);
  if (free) Free(known);
  return S_OK;
}

int Cache::Size() const { return _queue ? _queue->Size() : 0; }

void Cache::Clear() {
  if (!_queue) return;
  for (QORPolyBodyBarQueue::Iterator position = _queue->First(); !position.End(); ++position) {
    Free(position.Get());
    Tell(&Observer::ReactToRemoveBar, *position.Get());
  }
  _queue->Clear();
  _lookup.RemoveAll();
}

HRESULT Cache::RegisterObserver(Observer* observer) {
  // The search covers chained observers too; null and duplicates are turned down.
  if (!observer || !Ask([observer](const Observer& member) { return &member != observer; }))
    return E_INVALIDARG;
  _observers.emplace_back(observer);
  return S_OK;
}

HRESULT Cache::UnregisterObserver(Observer* observer) {
  std::erase_if(_observers, [observer](const zul::SharedPtr<Observer>& held) { return held == observer; });
  return S_OK;
}
