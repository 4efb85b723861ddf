#pragma once

namespace Poly {

/// Who runs the tasks of a parallel stage. The answer is the same either way.
enum ThreadMode {
  CallingThread = 0,  ///< the caller alone, in the order in which the tasks were given
  AllThreads = 1,     ///< the caller together with the process-wide workers
};

}  // namespace Poly
