#pragma once

#include <iostream>

namespace PolyOverlay {

/// Prints the items as one line to the standard output, and to the side log unless that is null.
template <class... Items>
void PrintLine(std::ostream* sideLog, const Items&... items) {
  (std::cout << ... << items) << std::endl;
  if (sideLog) (*sideLog << ... << items) << std::endl;
}

}  // namespace PolyOverlay
