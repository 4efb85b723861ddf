/*
 * Lets threads compete so that the first call of `End` decides, and interrupts the checkers of the
 * others.
 */
#include "QORPolyPPRace.h"

#include "QORPolyPPConfigurationChecker.h"
#include "QORPolyPPReport.h"

using namespace Poly::Planning;

QORPolyPPRace::QORPolyPPRace(std::vector<QORPolyPPConfigurationChecker*> checkers)
    : _checkers(std::move(checkers)) {
  // Clears an interruption left by an earlier race.
  for (QORPolyPPConfigurationChecker* checker : _checkers) checker->InterruptSegmentTest(false);
}

void QORPolyPPRace::WaitForFirstStep() {
  std::unique_lock lock(_mutex);
  // The end counts too, or the waiting threads would sleep on if the first step succeeded.
  _begunOrEnded.wait(lock, [&] { return _haveOthersBegun || IsOver(); });
}

void QORPolyPPRace::LetOthersBegin() {
  std::lock_guard lock(_mutex);
  _haveOthersBegun = true;
  _begunOrEnded.notify_all();
}

bool QORPolyPPRace::End(std::exception_ptr exception) {
  std::lock_guard lock(_mutex);
  // Set under the mutex, so no waiter misses the signal between its test and its sleep. A later
  // exception is dropped.
  if (_isOver.exchange(true)) return false;
  _exception = std::move(exception);
  QORPolyPPReport::Write("Start InterruptSegmentTest\n");
  for (QORPolyPPConfigurationChecker* checker : _checkers) checker->InterruptSegmentTest(true);
  _begunOrEnded.notify_all();
  return true;
}

bool QORPolyPPRace::WaitFor(std::chrono::milliseconds time) {
  std::unique_lock lock(_mutex);
  return _begunOrEnded.wait_for(lock, time, [&] { return IsOver(); });
}

std::exception_ptr QORPolyPPRace::GetException() {
  std::lock_guard lock(_mutex);
  return _exception;
}
