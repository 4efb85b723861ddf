#include "PolyOverlayBarTable.h"

#include <algorithm>
#include <new>

namespace PolyOverlay {

int BarTable::Find(int a, int b) const {
  const int* const number = _numbers.Find({std::min(a, b), std::max(a, b)});
  return number ? *number : 0;
}

int BarTable::FindOrAdd(int a, int b) {
  if (a <= 0 || b <= 0 || a == b) return 0;
  if (const int number = Find(a, b)) return number;
  const Entry& entry = _entries.emplace_back(Entry{std::min(a, b), std::max(a, b), nullptr});
  const int number = static_cast<int>(_entries.size());
  if (FAILED(_numbers.Insert({entry.low, entry.high}, number))) throw std::bad_alloc();
  return number;
}

HRESULT BarTable::Remove(int number) {
  const Entry* const entry = Get(number);
  if (!entry) return S_FALSE;
  _numbers.Remove({entry->low, entry->high});
  _entries[number - 1] = Entry();
  return S_OK;
}

const BarTable::Entry* BarTable::Get(int number) const {
  const bool isInUse = static_cast<unsigned>(number) - 1 < _entries.size() && _entries[number - 1].low;
  return isInUse ? &_entries[number - 1] : nullptr;
}

bool BarTable::SetBar(int number, QORPolyOverlayBar* bar) {
  if (!Get(number)) return false;
  _entries[number - 1].bar = bar;
  return true;
}

std::vector<QORPolyOverlayBar*> BarTable::GetBars() const {
  std::vector<QORPolyOverlayBar*> bars;
  for (const Entry& entry : _entries)
    if (entry.bar) bars.push_back(entry.bar);
  return bars;
}

}  // namespace PolyOverlay
