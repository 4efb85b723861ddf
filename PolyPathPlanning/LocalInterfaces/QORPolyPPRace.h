#pragma once

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <exception>
#include <mutex>
#include <vector>

class QORPolyPPConfigurationChecker;

namespace Poly::Planning {

/// What the threads of one launch share. Whoever ends it first decides how it came out.
class QORPolyPPRace {
 public:
  /// The checkers of all threads, whose interruption it takes back.
  explicit QORPolyPPRace(std::vector<QORPolyPPConfigurationChecker*> checkers);

  bool IsOver() const { return _isOver; }
  /// True for the first caller only. Segment tests that still run stop at their next configuration.
  bool End(std::exception_ptr exception = nullptr);
  /// Whether it is over, at the latest after that time.
  bool WaitFor(std::chrono::milliseconds time);
  /// What it was ended with; may be null.
  std::exception_ptr GetException();

 private:
  const std::vector<QORPolyPPConfigurationChecker*> _checkers;
  std::mutex _mutex;  ///< held to write what follows
  std::condition_variable _ended;
  std::atomic<bool> _isOver = false;
  std::exception_ptr _exception;
};

}  // namespace Poly::Planning
