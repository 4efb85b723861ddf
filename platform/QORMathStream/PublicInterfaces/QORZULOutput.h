#pragma once

#include <ostream>

#include "QORExport.h"

/// Where the library writes its messages.
class QOR_EXPORT QORZULOutput {
 public:
  /// The standard output; several threads may write to it at once.
  static std::ostream& GetOut();
};
