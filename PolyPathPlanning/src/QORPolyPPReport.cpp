/*
 * Writes each text under one shared mutex, so texts from several threads do not mix.
 */
#include "QORPolyPPReport.h"

#include <mutex>

#include "QORZULOutput.h"

void QORPolyPPReport::WriteText(const std::string& text) {
  static std::mutex mutex;
  std::lock_guard lock(mutex);
  QORZULOutput::GetOut() << text;
}
