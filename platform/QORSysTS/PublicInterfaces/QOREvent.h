#pragma once

#include <condition_variable>
#include <mutex>

#include "QORExport.h"

/// A flag that threads wait for. It stays set until `Reset`, so a signal that comes before the wait is not
/// lost.
class QOR_EXPORT QOREvent {
 public:
  void Signal();
  void Reset();
  /// Waits for the flag, at most this many milliseconds, or without limit when negative. Gives whether it is
  /// set.
  bool Wait(int milliseconds = -1);

 private:
  std::mutex _mutex;
  std::condition_variable _changed;
  bool _set = false;
};
