/*
 * Opens report files with full precision and sends messages through one atomic stream pointer for
 * the process.
 */
#include "QORZULOutput.h"

#include <atomic>
#include <iostream>
#include <limits>

namespace {

constinit std::atomic<std::ostream*> chosenOut = &std::cout;

}  // namespace

QORZULOutput::QORZULOutput(const char* fileName) : std::ofstream(fileName ? fileName : "") {
  precision(std::numeric_limits<double>::max_digits10);
}

std::ostream& QORZULOutput::GetOut() {
  // One per thread, since even discarded writes change a stream's state.
  thread_local std::ostream nowhere(nullptr);
  // Read once, so the null test and the use see the same stream.
  std::ostream* out = chosenOut;
  return out ? *out : nowhere;
}

std::ostream* QORZULOutput::SetOut(std::ostream* out) { return chosenOut.exchange(out); }
