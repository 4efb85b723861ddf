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
  /// Takes the checkers of all threads, which may have been interrupted, and lets them test again.
  explicit QORPolyPPRace(std::vector<QORPolyPPConfigurationChecker*> checkers);

  /// One worker makes the first step alone, and then lets the others begin. They wait here, at most until the
  /// race is over.
  void WaitForFirstStep();
  void LetOthersBegin();

  bool IsOver() const { return _isOver; }
  /// Ends the race and returns true for the first caller only. Segment tests that still run stop at their
  /// next configuration.
  bool End(std::exception_ptr exception = nullptr);
  /// Waits for the end, at most so long, and returns true if the race is over.
  bool WaitFor(std::chrono::milliseconds time);
  /// Returns the exception with which the race was ended, or null.
  std::exception_ptr GetException();

 private:
  const std::vector<QORPolyPPConfigurationChecker*> _checkers;
  std::mutex _mutex;  ///< held to write what follows
  std::condition_variable _begunOrEnded;
  bool _haveOthersBegun = false;
  std::atomic<bool> _isOver = false;
  std::exception_ptr _exception;
};

}  // namespace Poly::Planning
