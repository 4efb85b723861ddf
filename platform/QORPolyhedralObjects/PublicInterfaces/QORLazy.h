#pragma once

#include <atomic>
#include <functional>
#include <mutex>

/// A value that is built when it is first asked for, by one of the threads that ask. Edits drop or change it;
/// nobody may read meanwhile.
template <class T>
class QORLazy {
 public:
  QORLazy() = default;
  QORLazy(const QORLazy&) = delete;
  QORLazy& operator=(const QORLazy&) = delete;
  ~QORLazy() { Drop(); }

  /// Null while it has not been built.
  T* Peek() const { return _value.load(std::memory_order_acquire); }
  void Drop() { delete _value.exchange(nullptr); }

  /// `build` must not ask for another lazy value of the same type.
  template <class Build>
  const T& Get(Build build) const {
    if (T* value = Peek()) return *value;
    const std::scoped_lock lock(GetMutex());
    if (T* value = Peek()) return *value;
    T* value = new T(build());
    _value.store(value, std::memory_order_release);
    return *value;
  }

 private:
  /// A mutex in each object would cost more memory than a small mesh: neighbours in memory share one.
  std::mutex& GetMutex() const {
    static std::mutex mutexes[64];
    return mutexes[std::hash<const void*>{}(this) / sizeof(void*) % 64];
  }

  mutable std::atomic<T*> _value{nullptr};
};
