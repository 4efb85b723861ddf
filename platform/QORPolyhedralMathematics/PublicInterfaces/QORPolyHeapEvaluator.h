#pragma once

/// Orders the records of a QORPolyHeap and hears where each of them stands.
template <class Record>
class QORPolyHeapEvaluator {
 public:
  virtual ~QORPolyHeapEvaluator() = default;
  /// Below 0 when `a` comes before `b`.
  virtual int Compare(const Record& a, const Record& b) = 0;
  /// The record stands at this position from now on. Nothing is told when it leaves the heap.
  virtual void SetPosition(const Record&, int /*position*/) {}
};
