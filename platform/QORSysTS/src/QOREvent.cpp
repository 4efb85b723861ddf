#include "QOREvent.h"

#include <chrono>

void QOREvent::Signal() {
  // Notified under the lock: the waiter may destroy the event as soon as it sees the flag.
  std::lock_guard lock(_mutex);
  _set = true;
  _changed.notify_all();
}

void QOREvent::Reset() {
  std::lock_guard lock(_mutex);
  _set = false;
}

bool QOREvent::Wait(int milliseconds) {
  std::unique_lock lock(_mutex);
  if (milliseconds < 0) {
    _changed.wait(lock, [this] { return _set; });
    return true;
  }
  return _changed.wait_for(lock, std::chrono::milliseconds(milliseconds), [this] { return _set; });
}
