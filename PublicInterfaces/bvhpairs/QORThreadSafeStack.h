#pragma once

#include <condition_variable>
#include <mutex>
#include <vector>

#include "QORResult.h"

/// Hands items from some threads to others, in the order in which they came. Who fills it says when there
/// will be no more; who reads it goes on until `Pop` stops answering S_OK.
template <class T>
class QORThreadSafeStack {
 public:
  /// Whether `Pop` waits for items that are still to come.
  explicit QORThreadSafeStack(bool waits = true) : _waits(waits) {}
  /// A copy is complete: no more items will come.
  QORThreadSafeStack(const QORThreadSafeStack& other)
      : QORThreadSafeStack(other, std::lock_guard(other._mutex)) {}
  QORThreadSafeStack& operator=(const QORThreadSafeStack& other) {
    if (this == &other) return *this;
    QORThreadSafeStack copy(other);
    const std::lock_guard lock(_mutex);
    _items.swap(copy._items);
    _read = copy._read, _finished = true, _waits = copy._waits;
    _changed.notify_all();
    return *this;
  }

  HRESULT Push(T item) {
    const std::lock_guard lock(_mutex);
    _items.push_back(std::move(item));
    _changed.notify_one();
    return S_OK;
  }
  /// S_OK with the next item; S_FALSE when there is none yet, E_FAIL when there will be none any more.
  HRESULT Pop(T& item) {
    std::unique_lock lock(_mutex);
    if (_waits) _changed.wait(lock, [this] { return _read < _items.size() || _finished; });
    if (_read == _items.size()) return _finished ? E_FAIL : S_FALSE;
    item = _items[_read++];
    return S_OK;
  }

  /// No more items will come; wakes everybody who waits.
  void SetFinish(bool finished = true) {
    const std::lock_guard lock(_mutex);
    _finished = finished;
    _changed.notify_all();
  }
  bool GetFinish() const {
    const std::lock_guard lock(_mutex);
    return _finished;
  }

  /// Drops all items; more may come.
  void Empty() {
    const std::lock_guard lock(_mutex);
    _items.clear();
    _read = 0, _finished = false;
  }
  /// The items of a finished stack that was read to its end can be read once more.
  void Reset() {
    const std::lock_guard lock(_mutex);
    if (_finished && _read == _items.size()) _read = 0;
  }

  int FullSize() const {  ///< items since the stack was last emptied
    const std::lock_guard lock(_mutex);
    return static_cast<int>(_items.size());
  }
  int QueueSize() const {  ///< items not yet read
    const std::lock_guard lock(_mutex);
    return static_cast<int>(_items.size() - _read);
  }

 private:
  QORThreadSafeStack(const QORThreadSafeStack& other, const std::lock_guard<std::mutex>&)
      : _items(other._items), _read(other._read), _finished(true), _waits(other._waits) {}

  mutable std::mutex _mutex;
  std::condition_variable _changed;
  std::vector<T> _items;
  std::size_t _read = 0;
  bool _finished = false;
  bool _waits;
};
