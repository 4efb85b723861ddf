#pragma once

#include <utility>
#include <vector>

#include "QORPolyHeapEvaluator.h"
#include "QORResult.h"

/// Records of which the first is at hand at any time. Each can be changed or removed where it stands:
/// positions count from 0, the first record's. The order of equal records depends on the calls alone.
/// Naming a final class of evaluators spares the virtual calls.
template <class Record, class Evaluator = QORPolyHeapEvaluator<Record>>
class QORPolyHeap {
 public:
  /// The evaluator belongs to the caller.
  explicit QORPolyHeap(Evaluator& evaluator, int expected = 0) : _evaluator(evaluator) {
    _records.reserve(expected > 0 ? expected : 0);
  }

  int Size() const { return static_cast<int>(_records.size()); }
  bool IsEmpty() const { return _records.empty(); }
  const Record& operator[](int position) const { return _records[position]; }

  HRESULT Add(const Record& record) {
    _records.push_back(record);
    Settle(Size() - 1);
    return S_OK;
  }
  /// Puts another record, or the same after a change, in the place of one, and finds its new position.
  HRESULT Replace(int position, const Record& record) {
    if (position < 0 || position >= Size()) return E_INVALIDARG;
    _records[position] = record;
    Settle(position);
    return S_OK;
  }
  HRESULT Remove(int position) {
    if (position < 0 || position >= Size()) return E_INVALIDARG;
    std::swap(_records[position], _records.back());
    _records.pop_back();
    if (position < Size()) Settle(position);
    return S_OK;
  }
  void RemoveAll() { _records.clear(); }  ///< keeps the memory

 private:
  bool IsBefore(int a, int b) { return _evaluator.Compare(_records[a], _records[b]) < 0; }
  /// The record on its way to its place goes on from one position to the next; the other one is told.
  int Move(int from, int to) {
    std::swap(_records[from], _records[to]);
    _evaluator.SetPosition(_records[from], from);
    return to;
  }
  /// The children of position p are 2 p + 1 and 2 p + 2; neither of them comes before it.
  void Settle(int position) {
    while (position > 0 && IsBefore(position, (position - 1) / 2))
      position = Move(position, (position - 1) / 2);
    for (int child; (child = 2 * position + 1) < Size(); position = Move(position, child)) {
      if (child + 1 < Size() && IsBefore(child + 1, child)) ++child;
      if (!IsBefore(child, position)) break;
    }
    _evaluator.SetPosition(_records[position], position);
  }

  Evaluator& _evaluator;
  std::vector<Record> _records;
};
