/*
 * Keeps a level and a table from names to pairs of strings, both shared by all threads: the level
 * is atomic, and a mutex guards the table.
 */
#include "PolyJSONReplay.h"

#include <atomic>
#include <map>
#include <mutex>

namespace PolyJSON {

namespace {

struct Makers {
  std::mutex mutex;
  std::map<QORString, std::pair<QORString, QORString>> byName;
};

std::atomic<int> recordLevel = 0;

Makers& GetMakers() {
  static Makers makers;
  return makers;
}

}  // namespace

int Replay::GetRecordLevel() { return recordLevel; }
void Replay::SetRecordLevel(int level) { recordLevel = level; }

std::pair<QORString, QORString> Replay::GetDllMethodInfo(const QORString& name) {
  Makers& makers = GetMakers();
  const std::lock_guard lock(makers.mutex);
  const auto entry = makers.byName.find(name);
  // The pair is returned by value, so it outlives the lock; an unknown name gives a default pair.
  return entry == makers.byName.end() ? std::pair<QORString, QORString>() : entry->second;
}

void Replay::SetDllMethodInfo(const QORString& name, const std::pair<QORString, QORString>& info) {
  Makers& makers = GetMakers();
  const std::lock_guard lock(makers.mutex);
  // A later entry for the same name replaces the earlier one.
  makers.byName[name] = info;
}

}  // namespace PolyJSON
