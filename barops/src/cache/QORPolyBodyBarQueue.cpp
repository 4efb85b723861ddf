/*
 * Keeps bars sorted in a list of short sorted runs, with a copy of each run's last entry in
 * `_lasts`. A search picks the run by `_lasts` and then the place within it, both by bisection.
 * `Insert` and `Remove` must keep `_lasts` in step with the runs and leave no run empty. Ranks are
 * computed on entry and again for each search, so a bar's rank must not change while it is queued.
 */
#include "QORPolyBodyBarQueue.h"

#include <algorithm>

using Queue = QORPolyBodyBarQueue;

namespace {

/// A longer run is cut in two. An insertion moves half a run, and now and then half the list of runs.
constexpr std::size_t LongestRun = 256;

}  // namespace

Queue::Iterator& Queue::Iterator::operator++() {
  if (End() || ++_position < _queue->_runs[_run].size()) return *this;
  ++_run;
  _position = 0;
  return *this;
}

Queue::Iterator& Queue::Iterator::operator--() {
  if (End()) return *this;
  if (_position > 0)
    --_position;
  else if (_run > 0)
    _position = _queue->_runs[--_run].size() - 1;
  else
    _run = _queue->_runs.size();
  return *this;
}

Queue::Iterator Queue::Last() const {
  return _runs.empty() ? First() : Iterator(*this, _runs.size() - 1, _runs.back().size() - 1);
}

Queue::Entry Queue::MakeEntry(const Bar_Data* bar) const {
  return {_comparer.GetRank(*bar), const_cast<Bar_Data*>(bar)};
}

// Ranks settle most comparisons without the virtual call, so they must never contradict the
// comparer.
bool Queue::IsBefore(const Entry& a, const Entry& b) const {
  if (a.rank.value != b.rank.value) return a.rank.value < b.rank.value;
  if (a.rank.number != b.rank.number) return a.rank.number < b.rank.number;
  return a.bar != b.bar && _comparer.Compare(a.bar, b.bar) < 0;
}

Queue::Iterator Queue::LowerBound(const Entry& entry) const {
  const auto search = [&](const std::vector<Entry>& entries) -> std::size_t {
    return std::lower_bound(entries.begin(), entries.end(), entry,
                            [this](const Entry& a, const Entry& b) { return IsBefore(a, b); }) -
           entries.begin();
  };
  const std::size_t run = search(_lasts);
  // If even the last run ends before the entry, this is the end position.
  return {*this, run, run < _runs.size() ? search(_runs[run]) : 0};
}

bool Queue::IsAt(const Iterator& position, const Entry& entry) const {
  // `LowerBound` has ruled out that the bar found is before the entry; if the entry is not before
  // it either, they are equal. It may thus be another record than the one asked for.
  return !position.End() && !IsBefore(entry, _runs[position._run][position._position]);
}

Queue::Bar_Data* Queue::Find(const Bar_Data* bar) const {
  const Entry entry = MakeEntry(bar);
  const Iterator position = LowerBound(entry);
  return IsAt(position, entry) ? position.Get() : nullptr;
}

Queue::Bar_Data* Queue::Insert(Bar_Data* bar) {
  const Entry entry = MakeEntry(bar);
  Iterator at = LowerBound(entry);
  if (IsAt(at, entry)) return at.Get();
  _lasts.reserve(_runs.capacity() + 1);  // so that nothing can fail between a change of the runs and of this
  if (_runs.empty()) {
    _runs.push_back({entry});
    _lasts.push_back(entry);
    ++_size;
    return bar;
  }
  // Larger than all others, so it is appended to the last run.
  if (at.End()) at = {*this, _runs.size() - 1, _runs.back().size()};
  std::vector<Entry>& run = _runs[at._run];
  run.insert(run.begin() + at._position, entry);
  _lasts[at._run] = run.back();
  ++_size;
  if (run.size() < LongestRun) return bar;

  // At 256 entries, the first 128 stay and the rest form the next run. Entry 127 becomes the last
  // of the first half; the old last moves up one place and now belongs to the second.
  const Entry middle = run[LongestRun / 2 - 1];
  _runs.insert(_runs.begin() + at._run + 1, std::vector<Entry>(run.begin() + LongestRun / 2, run.end()));
  // Not through `run`, which the insertion above may have left dangling.
  _runs[at._run].resize(LongestRun / 2);
  _lasts.insert(_lasts.begin() + at._run, middle);
  return bar;
}

HRESULT Queue::Remove(const Bar_Data* bar) {
  const Entry entry = MakeEntry(bar);
  const Iterator at = LowerBound(entry);
  if (!IsAt(at, entry)) return S_FALSE;
  std::vector<Entry>& run = _runs[at._run];
  run.erase(run.begin() + at._position);
  --_size;
  if (!run.empty()) {
    _lasts[at._run] = run.back();
    return S_OK;
  }
  // An empty run would have no last entry to search by or for `Last` to return.
  _runs.erase(_runs.begin() + at._run);
  _lasts.erase(_lasts.begin() + at._run);
  return S_OK;
}

void Queue::Clear() {
  _runs.clear();
  _lasts.clear();
  _size = 0;
}
