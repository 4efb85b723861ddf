/*
 * Adds up wall-clock and processor time over start-stop intervals, including the running one when
 * read.
 */
#include "QORechTimer.h"

void QORechTimer::Start() {
  // Banks a running interval, so that starting twice loses nothing.
  Stop();
  _isRunning = true;
  _start = Clock::now();
  _cpuStart = std::clock();
}

void QORechTimer::Stop() {
  // Both sums must be taken before the flag is cleared, or the running interval is lost.
  _elapsed = GetElapsedTime();
  _cpu = GetCPUTime();
  _isRunning = false;
}

double QORechTimer::GetElapsedTime() const {
  return _elapsed +
         (_isRunning ? std::chrono::duration<double, std::milli>(Clock::now() - _start).count() : 0.0);
}

double QORechTimer::GetCPUTime() const {
  return _cpu + (_isRunning ? 1e3 * static_cast<double>(std::clock() - _cpuStart) / CLOCKS_PER_SEC : 0.0);
}
