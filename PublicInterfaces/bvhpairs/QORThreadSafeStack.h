#pragma once

#include <algorithm>
#include <atomic>
#include <memory>
#include <mutex>
#include <vector>

#include "QOREvent.h"
#include "QORResult.h"

/// Hands items from some threads to others, in the order in which they came. Who fills it says when there
/// will be no more; who reads it goes on until `Pop` stops answering S_OK.
///
/// Items lie in blocks and never move. Operations lock the stack, but for the fast ones: those belong between
/// a `Begin...` and its `End...`, or to times when nobody else writes.
template <class T>
class QORThreadSafeStack {
 public:
  /// Whether pops wait for items that are still to come, and how many items a block holds.
  explicit QORThreadSafeStack(bool waits = true, int blockSize = 256)
      : _waits(waits), _blockSize(std::max(blockSize, 1)) {}
  /// A copy is read as far as its source, and complete: no more items will come.
  QORThreadSafeStack(const QORThreadSafeStack& other) { Copy(other); }
  QORThreadSafeStack& operator=(const QORThreadSafeStack& other) {
    if (this != &other) Copy(other);
    return *this;
  }
  virtual ~QORThreadSafeStack() = default;

  // ---- filling ----

  HRESULT Push(const T& item) {
    const std::lock_guard lock(_mutex);
    FastPush(item);
    TellOfItems();
    return S_OK;
  }
  /// Several items under one lock.
  void BeginPush() { _mutex.lock(); }
  HRESULT FastPush(const T& item) {
    if (_size / _blockSize == static_cast<int>(_blocks.size()))
      _blocks.push_back(std::make_unique<T[]>(_blockSize));
    At(_size) = item;
    ++_size;
    return S_OK;
  }
  void EndPush() {
    TellOfItems();
    _mutex.unlock();
  }
  /// No more items will come; wakes everybody who waits.
  void SetFinish(bool finished = true) {
    const std::lock_guard lock(_mutex);
    _finished = finished;
    _added.Signal();
  }
  bool GetFinish() const { return _finished; }

  // ---- reading ----

  /// S_OK with the next item; S_FALSE when there is none yet, E_FAIL when there will be none any more.
  HRESULT Pop(T& item) {
    const Reading reading(*this);
    return FastPop(item);
  }
  /// The same with the item where it lies, until the stack is emptied.
  HRESULT PopAndEdit(T*& item) {
    const Reading reading(*this);
    const int next = Take();
    if (next < 0) return _finished ? E_FAIL : S_FALSE;
    item = &At(next);
    return S_OK;
  }
  /// Several items under one lock; waits for the first of them as `Pop` does.
  void BeginPop() {
    _mutex.lock();
    while (_waits && _read == _size && !_finished) {
      _added.Reset();
      _mutex.unlock();
      _added.Wait(LongestWait);
      _mutex.lock();
    }
  }
  /// Several threads may call it at once.
  HRESULT FastPop(T& item) {
    const int next = Take();
    if (next < 0) return _finished ? E_FAIL : S_FALSE;
    item = At(next);
    return S_OK;
  }
  void EndPop() {
    if (_read == _size && !_finished) _added.Reset();
    _mutex.unlock();
  }

  /// Set by pushes and by `SetFinish`; reset when all has been read and more is to come.
  QOREvent* GetAddEvent() { return &_added; }
  /// Only every so many pushes set the event; below 2 each does. Readers find the others a little later.
  void SetAddEventFrequency(int frequency) {
    const std::lock_guard lock(_mutex);
    _frequency = frequency;
  }

  int FullSize() const { return _size; }  ///< items since the stack was last emptied
  int QueueSize() const {                 ///< items not yet read
    const int read = _read;
    return std::max(_size - read, 0);
  }

  // ---- starting again ----

  /// Drops all items; more may come.
  void Empty() {
    const std::lock_guard lock(_mutex);
    DestroyPools();
  }
  /// The same, but the next items go into the blocks that are there.
  void EmptyWithoutRelease() {
    const std::lock_guard lock(_mutex);
    Rewind();
  }
  /// The items of a finished stack that was read to its end can be read once more.
  void Reset() {
    const std::lock_guard lock(_mutex);
    if (_finished && _read == _size) _read = 0;
  }

 protected:
  void Copy(const QORThreadSafeStack& other) {
    const std::scoped_lock lock(_mutex, other._mutex);
    DestroyPools();
    _waits = other._waits, _blockSize = other._blockSize;
    for (int i = 0; i < other._size; ++i) FastPush(other.At(i));
    _read = other._read.load();
    _finished = true;
    _added.Signal();
  }
  /// `Empty` without the lock.
  void DestroyPools() {
    _blocks.clear();
    Rewind();
  }

 private:
  static constexpr int LongestWait = 100;  ///< milliseconds

  struct Reading {
    QORThreadSafeStack& stack;
    explicit Reading(QORThreadSafeStack& stack_) : stack(stack_) { stack.BeginPop(); }
    ~Reading() { stack.EndPop(); }
  };

  T& At(int position) const { return _blocks[position / _blockSize][position % _blockSize]; }
  /// The position of the next item, which now counts as read; -1 when there is none.
  int Take() {
    int next = _read;
    do
      if (next >= _size) return -1;
    while (!_read.compare_exchange_weak(next, next + 1));
    return next;
  }
  void TellOfItems() {
    if (_frequency < 2 || _size % _frequency == 0) _added.Signal();
  }
  void Rewind() {
    _read = 0, _size = 0, _finished = false;
    _added.Reset();
  }

  bool _waits = true;
  int _blockSize = 1;
  int _frequency = -1;
  std::vector<std::unique_ptr<T[]>> _blocks;
  std::atomic<int> _size = 0, _read = 0;
  std::atomic<bool> _finished = false;
  mutable std::mutex _mutex;
  QOREvent _added;
};
