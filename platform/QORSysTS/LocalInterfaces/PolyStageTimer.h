#pragma once

#include <chrono>
#include <ostream>

namespace Poly {

/// Lives as long as one stage of an engine; at its end, also on failure, it writes the line "name: seconds".
class StageTimer {
 public:
  /// Silent without a stream. The name has to outlive the timer.
  StageTimer(const char* name, std::ostream* stream) : _name(name), _stream(stream) {}
  ~StageTimer() {
    if (_stream)
      *_stream << _name << ": " << std::chrono::duration<double>(Clock::now() - _start).count() << '\n';
  }
  StageTimer(const StageTimer&) = delete;
  StageTimer& operator=(const StageTimer&) = delete;

 private:
  using Clock = std::chrono::steady_clock;

  const char* _name;
  std::ostream* _stream;
  Clock::time_point _start = Clock::now();
};

}  // namespace Poly
