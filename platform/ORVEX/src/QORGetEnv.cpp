/*
 * Answers from one process-wide map under a mutex, and calls getenv only for names not yet in it.
 */
#include "QORGetEnv.h"

#include <cstdlib>
#include <map>
#include <mutex>
#include <optional>
#include <string>

const char* QORGetEnv(const char* name) {
  struct Known {
    std::mutex mutex;
    std::map<std::string, std::optional<std::string>, std::less<>> texts;
  };
  static Known& known = *new Known;  // never destroyed: static destructors may still ask
  if (!name) return nullptr;
  const std::lock_guard lock(known.mutex);
  auto entry = known.texts.find(name);
  if (entry == known.texts.end()) {
    const char* text = std::getenv(name);
    // An unset variable is stored as nullopt, so its absence is remembered too. Map nodes never
    // move, which keeps the returned pointers valid.
    entry = known.texts.emplace(name, text ? std::optional<std::string>(text) : std::nullopt).first;
  }
  return entry->second ? entry->second->c_str() : nullptr;
}

int QORGetEnvInteger(const char* name) {
  const char* text = QORGetEnv(name);
  return text ? static_cast<int>(std::strtol(text, nullptr, 10)) : 0;
}
