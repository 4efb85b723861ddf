#pragma once

#include <chrono>
#include <new>
#include <sstream>

/// What planning tells about its work on the library's output. The texts of threads do not mix.
namespace QORPolyPPReport {

void WriteText(const std::string& text);

/// Destructors write as well, so a message that finds no memory is dropped.
template <class... Pieces>
void Write(const Pieces&... pieces) {
  try {
    std::ostringstream text;
    (text << ... << pieces);
    WriteText(text.str());
  } catch (const std::bad_alloc&) {
  }
}

/// Returns the number with six digits behind a point, whatever the locale of the process.
std::string Fixed(double number);

/// How long some work takes.
template <class Work>
double Seconds(Work work) {
  const auto start = std::chrono::steady_clock::now();
  work();
  return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

/// Does the work and tells how long it took.
template <class Work>
void Timed(const char* name, Work work) {
  Write("[LOGTIME:", name, "] take ", Seconds(work), " s \n");
}

}  // namespace QORPolyPPReport
