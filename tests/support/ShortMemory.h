/// An allocator that fails when it is told to, in place of that of the whole test program. To be included by
/// one source of a program only, since it defines `new` and `delete`.
#pragma once

#include <atomic>
#include <cstdlib>
#include <new>

namespace test {

inline std::atomic<int> allocationsBeforeFailure = -1;  ///< below 0: none fails

}  // namespace test

// Not inlined: the compiler would take `free` for the wrong partner of `new`.
[[gnu::noinline]] void* operator new(std::size_t size, const std::nothrow_t&) noexcept {
  const bool fails = test::allocationsBeforeFailure.load(std::memory_order_relaxed) >= 0 &&
                     test::allocationsBeforeFailure-- == 0;
  return fails ? nullptr : std::malloc(size ? size : 1);
}
[[gnu::noinline]] void* operator new(std::size_t size) {
  if (void* const block = operator new(size, std::nothrow)) return block;
  throw std::bad_alloc();
}
[[gnu::noinline]] void operator delete(void* block) noexcept { std::free(block); }
[[gnu::noinline]] void operator delete(void* block, std::size_t) noexcept { std::free(block); }
