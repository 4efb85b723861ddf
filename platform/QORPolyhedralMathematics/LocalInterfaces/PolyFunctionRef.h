#pragma once

#include <cstddef>
#include <functional>
#include <memory>
#include <type_traits>
#include <utility>

namespace Poly {

template <class Signature>
class FunctionRef;

/// Refers to a callable of the caller without copying it and without allocation: the type for a visitor or a
/// filter that is only used during a call. The callable must outlive the reference, so a reference is never
/// stored beyond the statement that made it from a temporary. It may be empty; so is one made from an empty
/// `std::function`.
template <class Result, class... Arguments>
class FunctionRef<Result(Arguments...)> {
 public:
  FunctionRef() = default;
  FunctionRef(std::nullptr_t) {}

  template <class Callable>
  requires(!std::is_same_v<std::remove_cvref_t<Callable>, FunctionRef> &&
           std::is_invocable_r_v<Result, Callable&, Arguments...>) FunctionRef(Callable&& callable) {
    using Plain = std::remove_reference_t<Callable>;
    if constexpr (IsStandardFunction<std::remove_cv_t<Plain>>::value)
      if (!callable) return;
    if constexpr (std::is_function_v<Plain>)
      _target = reinterpret_cast<void*>(&callable);
    else
      _target = const_cast<void*>(static_cast<const void*>(std::addressof(callable)));
    _call = [](void* target, Arguments... arguments) -> Result {
      return static_cast<Result>((*reinterpret_cast<Plain*>(target))(std::forward<Arguments>(arguments)...));
    };
  }

  explicit operator bool() const { return _call != nullptr; }
  /// An empty reference throws `std::bad_function_call`.
  Result operator()(Arguments... arguments) const {
    if (!_call) throw std::bad_function_call();
    return _call(_target, std::forward<Arguments>(arguments)...);
  }

 private:
  template <class>
  struct IsStandardFunction : std::false_type {};
  template <class Other>
  struct IsStandardFunction<std::function<Other>> : std::true_type {};

  void* _target = nullptr;
  Result (*_call)(void*, Arguments...) = nullptr;
};

}  // namespace Poly
