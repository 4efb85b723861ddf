#pragma once

#include <typeinfo>

#include "QORPolyPPConfigurationChecker.h"

namespace Poly::Planning {

/// Returns a checker for another thread, or null. A class that derives from a checker of the library and does
/// not override `Clone` inherits one that makes checkers of the library's own class. These would accept what
/// the derived class refuses, so they do not count.
inline zul::SharedPtr<QORPolyPPConfigurationChecker> CloneForThread(
    const QORPolyPPConfigurationChecker& checker) {
  auto clone = checker.Clone();
  const QORPolyPPConfigurationChecker* const made = clone.get();
  return made && typeid(*made) == typeid(checker) ? clone : nullptr;
}

}  // namespace Poly::Planning
