#pragma once

#include <chrono>
#include <ctime>

#include "QORExport.h"

/// Adds up the time between its starts and stops, in milliseconds; it can be read while it runs.
class QOR_EXPORT QORechTimer {
 public:
  void Reset() { *this = {}; }
  void Start();
  void Stop();

  double GetElapsedTime() const;
  /// What all threads of the process spent meanwhile.
  double GetCPUTime() const;

 private:
  using Clock = std::chrono::steady_clock;

  bool _isRunning = false;
  Clock::time_point _start;
  std::clock_t _cpuStart = 0;
  double _elapsed = 0, _cpu = 0;  ///< before the present start
};
