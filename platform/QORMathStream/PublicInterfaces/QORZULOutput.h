#pragma once

#include <fstream>

#include "QORExport.h"

/// Where the library writes its texts: its messages go to `GetOut`, reports into a file of their own. Numbers
/// in a file have all their digits.
class QOR_EXPORT QORZULOutput : public std::ofstream {
 public:
  explicit QORZULOutput(const char* fileName);

  /// The standard output, unless the client chose another stream.
  static std::ostream& GetOut();
  /// Sends the messages of the whole process to `out`; null drops them. Returns the stream that had them. The
  /// stream is not owned, and operators that run at the same time write to it from their threads.
  static std::ostream* SetOut(std::ostream* out);
};
