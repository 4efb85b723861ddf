/*
 * Shares lists of work among threads. A list stays pending from Push until the Finish that follows
 * its Pop, so an empty queue alone does not end the work.
 */
#include "PolyBoolean3DPropagationQueue.h"

#include <utility>

namespace Poly::Boolean3D {

void PropagationQueue::Push(Items items) {
  const std::lock_guard lock(_mutex);
  _lists.push_back(std::move(items));
  ++_pendingCount;
  CountMissing();
  _changed.notify_one();
}

bool PropagationQueue::Pop(Items& items) {
  std::unique_lock lock(_mutex);
  ++_nbWaiting;
  CountMissing();
  _changed.wait(lock, [this] { return !_lists.empty() || _pendingCount == 0 || _isStopped; });
  --_nbWaiting;
  const bool hasList = !_lists.empty() && !_isStopped;
  if (hasList) {
    items = std::move(_lists.back());
    _lists.pop_back();
  }
  CountMissing();
  return hasList;
}

void PropagationQueue::Finish() {
  const std::lock_guard lock(_mutex);
  // At zero nobody is left who could push more, so all waiting threads wake and their Pop returns
  // false.
  if (--_pendingCount == 0) _changed.notify_all();
}

void PropagationQueue::Stop() {
  const std::lock_guard lock(_mutex);
  _isStopped = true;
  _changed.notify_all();
}

}  // namespace Poly::Boolean3D
