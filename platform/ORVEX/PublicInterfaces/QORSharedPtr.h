#pragma once

#include <cstddef>
#include <functional>
#include <type_traits>
#include <utility>

namespace zul {

/// Counts through the object's own AddRef and Release.
template <class T>
struct DefaultRefCounter {
  static void AddRef(T* object) { object->AddRef(); }
  static void Release(T* object) { object->Release(); }
};

/// Holds one reference of a counted object. Made from a raw pointer it adds a reference of its own; `Attach`
/// takes over the one that `New` and `Make...` functions hand to their caller.
template <class T, class Counter = DefaultRefCounter<T>>
class SharedPtr {
 public:
  SharedPtr() = default;
  SharedPtr(std::nullptr_t) {}
  SharedPtr(T* object) : _object(object) { Hold(); }
  SharedPtr(const SharedPtr& other) : _object(other._object) { Hold(); }
  SharedPtr(SharedPtr&& other) noexcept : _object(std::exchange(other._object, nullptr)) {}
  template <class U, class C>
  requires std::is_convertible_v<U*, T*> SharedPtr(const SharedPtr<U, C>& other) : _object(other.get()) {
    Hold();
  }
  ~SharedPtr() { Drop(); }

  SharedPtr& operator=(SharedPtr other) noexcept {
    std::swap(_object, other._object);
    return *this;
  }

  /// Gives the pointer that takes over the caller's reference. It changes no other pointer, so assign it.
  [[nodiscard]] static SharedPtr Attach(T* object) {
    SharedPtr result;
    result._object = object;
    return result;
  }
  /// Gives the reference to the caller, who has to release it.
  T* Detach() { return std::exchange(_object, nullptr); }
  void Reset() { *this = SharedPtr(); }

  T* get() const { return _object; }
  T* operator->() const { return _object; }
  T& operator*() const { return *_object; }
  explicit operator bool() const { return _object != nullptr; }

  template <class U, class C>
  bool operator==(const SharedPtr<U, C>& other) const {
    return _object == other.get();
  }
  bool operator==(const T* other) const { return _object == other; }
  bool operator==(std::nullptr_t) const { return _object == nullptr; }
  /// By address, for sets and maps in which things are looked up.
  bool operator<(const SharedPtr& other) const { return std::less<T*>()(_object, other._object); }

 private:
  void Hold() {
    if (_object) Counter::AddRef(_object);
  }
  void Drop() {
    if (_object) Counter::Release(_object);
  }

  T* _object = nullptr;
};

/// A new object, held by the result alone.
template <class T, class... Arguments>
SharedPtr<T> MakeShared(Arguments&&... arguments) {
  return SharedPtr<T>::Attach(new T(std::forward<Arguments>(arguments)...));
}

}  // namespace zul
