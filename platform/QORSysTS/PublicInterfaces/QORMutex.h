#pragma once

#include <mutex>

/// A mutex; std::lock_guard and its kin take it as well.
class QORMutex {
 public:
  void Lock() { _mutex.lock(); }
  void Unlock() { _mutex.unlock(); }
  bool TryLock() { return _mutex.try_lock(); }

  void lock() { _mutex.lock(); }
  void unlock() { _mutex.unlock(); }
  bool try_lock() { return _mutex.try_lock(); }

 private:
  std::mutex _mutex;
};
