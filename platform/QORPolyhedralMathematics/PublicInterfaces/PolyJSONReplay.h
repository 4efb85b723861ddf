#pragma once

namespace PolyJSON {

/// Whether operators write what they are called with, to be run again later. The library comes without it.
class Replay {
 public:
  static int GetRecordLevel() { return 0; }  ///< below 1: nothing is written
};

}  // namespace PolyJSON
