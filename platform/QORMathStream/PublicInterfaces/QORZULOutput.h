#pragma once

#include <fstream>

#include "QORExport.h"

/// Where the library writes its texts: its messages go to `GetOut`, reports into a file of their own. Numbers
/// in a file have all their digits.
class QOR_EXPORT QORZULOutput : public std::ofstream {
 public:
  explicit QORZULOutput(const char* fileName);

  /// The standard output; several threads may write to it at once.
  static std::ostream& GetOut();
};
