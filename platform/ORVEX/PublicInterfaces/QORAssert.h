#pragma once

#include "QORFatalErrorSimple.h"

/// States an invariant: something that holds whatever the caller hands in. Bad input gets a code instead.
/// Unless NDEBUG is defined (so in the `debug` preset and under the sanitizers), a condition that is false
/// ends the process and names its line. With NDEBUG the condition is compiled, but not evaluated.
#ifdef NDEBUG
#define QOR_ASSERT(...) static_cast<void>(false && (__VA_ARGS__))
#else
#define QOR_ASSERT(...)                 \
  ((__VA_ARGS__) ? static_cast<void>(0) \
                 : QORFatalErrorSimple(#__VA_ARGS__, __FILE__ ":" QOR_TEXT_OF(__LINE__)))
#define QOR_TEXT_OF(number) QOR_QUOTED(number)
#define QOR_QUOTED(number) #number
#endif

/// Whether assertions are evaluated; for checks that take more than one expression.
#ifdef NDEBUG
inline constexpr bool QORAssertionsAreOn = false;
#else
inline constexpr bool QORAssertionsAreOn = true;
#endif
