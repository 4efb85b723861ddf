/*
 * Writes texts whole, one thread at a time, and formats numbers with six decimals, such as
 * 0.500000 for 0.5.
 */
#include "QORPolyPPReport.h"

#include <charconv>
#include <mutex>

#include "QORZULOutput.h"

void QORPolyPPReport::WriteText(const std::string& text) {
  static std::mutex mutex;
  std::lock_guard lock(mutex);
  QORZULOutput::GetOut() << text;
}

std::string QORPolyPPReport::Fixed(double number) {
  char text[400];  // enough for the largest double
  return {text, std::to_chars(text, text + sizeof text, number, std::chars_format::fixed, 6).ptr};
}
