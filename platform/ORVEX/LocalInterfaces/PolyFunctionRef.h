#pragma once

#include <memory>
#include <type_traits>
#include <utility>

namespace Poly {

template <class Signature>
class FunctionRef;

/// A callable object, such as a lambda, handed to a function for the time of the call. It is neither owned
/// nor copied, and nothing is allocated; so a FunctionRef is a parameter, and must not outlive what it refers
/// to.
template <class Result, class... Arguments>
class FunctionRef<Result(Arguments...)> {
 public:
  /// Refers to nothing, and must not be called.
  FunctionRef() = default;

  template <class Callable>
  requires(!std::is_same_v<std::remove_cvref_t<Callable>, FunctionRef> &&
           std::is_invocable_r_v<Result, Callable&, Arguments...>) FunctionRef(Callable&& callable)
      : _object(const_cast<void*>(static_cast<const void*>(std::addressof(callable)))),
        _call([](void* object, Arguments... arguments) -> Result {
          auto& target = *static_cast<std::remove_reference_t<Callable>*>(object);
          return static_cast<Result>(target(std::forward<Arguments>(arguments)...));
        }) {}

  explicit operator bool() const { return _call != nullptr; }
  Result operator()(Arguments... arguments) const {
    return _call(_object, std::forward<Arguments>(arguments)...);
  }

 private:
  void* _object = nullptr;
  Result (*_call)(void*, Arguments...) = nullptr;
};

}  // namespace Poly
