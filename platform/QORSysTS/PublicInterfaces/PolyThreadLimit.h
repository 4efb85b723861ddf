#pragma once

#include <memory>

#include "QORExport.h"

namespace Poly {

/// While it lives, the parallel stages that its thread begins run on at most so many threads at a time, the
/// caller included. That holds for all of them together, also for stages that their tasks begin in turn. An
/// operator that takes a number of threads makes one at the start of its run; a client may put one around any
/// call. A limit inside another one can only be tighter.
class QOR_EXPORT ThreadLimit {
 public:
  /// A count below 1 sets no limit.
  explicit ThreadLimit(int count);
  ~ThreadLimit();
  ThreadLimit(const ThreadLimit&) = delete;
  ThreadLimit& operator=(const ThreadLimit&) = delete;

  /// The threads that a limit allows; private to the runner.
  struct Team;

 private:
  std::unique_ptr<Team> _team;  ///< null when the surrounding limit is tight enough
  Team* _outer;
};

}  // namespace Poly
