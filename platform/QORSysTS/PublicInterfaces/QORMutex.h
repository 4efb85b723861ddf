#pragma once

#include <mutex>

/// Lets one thread pass at a time. The standard guards take it as well.
class QORMutex : public std::mutex {
 public:
  void Lock() { lock(); }
  void Unlock() { unlock(); }
  bool TryLock() { return try_lock(); }
};
