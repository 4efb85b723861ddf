#pragma once

#include <vector>

#include "QORPolyHeap.h"
#include "QORPolyQMBarCost.h"

class QORPolyBodyBarGraph;

/// Orders collapses: the cheapest first, then the shortest bar, then the one with the fewest bars around its
/// ends, then the lowest number. A record names the bar and the frame of its cost. A cost below 0 stands for
/// the cost 0 and is minus the squared length.
class QORPolyQMHeapEvaluator final : public QORPolyHeapEvaluator<QORPolyQMBarCost> {
 public:
  explicit QORPolyQMHeapEvaluator(const QORPolyBodyBarGraph& graph);

  int Compare(const QORPolyQMBarCost& a, const QORPolyQMBarCost& b) override {
    if (a.cost == b.cost) return CompareEqualCosts(a, b);
    return a.cost < 0 && b.cost < 0   ? (a.cost > b.cost ? -1 : 1)
           : a.cost > 0 || b.cost > 0 ? (a.cost < b.cost ? -1 : 1)
                                      : CompareEqualCosts(a, b);
  }
  void SetPosition(const QORPolyQMBarCost& record, int position) override { positions[record.id] = position; }
  /// The squared length of the bar.
  double GetSecondaryKey(const QORPolyQMBarCost& record) const;

  std::vector<int> positions;  ///< in the heap, by bar; -1 when the bar is not queued

 private:
  int CompareEqualCosts(const QORPolyQMBarCost& a, const QORPolyQMBarCost& b) const;

  const QORPolyBodyBarGraph& _graph;
};

/// The bars that wait to be collapsed, each at most once.
class QORPolyQMBarHeap {
 public:
  explicit QORPolyQMBarHeap(const QORPolyBodyBarGraph& graph);
  QORPolyQMBarHeap(const QORPolyQMBarHeap&) = delete;
  QORPolyQMBarHeap& operator=(const QORPolyQMBarHeap&) = delete;

  /// S_FALSE when the bar is queued already; it keeps its cost.
  HRESULT Add(int bar, int frame, double cost);
  /// The same as `Remove` and `Add`, with less work.
  HRESULT Update(int bar, int frame, double cost);
  /// S_FALSE when the bar is not queued.
  HRESULT Remove(int bar);
  bool Contains(int bar) const { return GetPosition(bar) >= 0; }
  /// 0 when no bar is queued.
  int Top() const { return _heap.IsEmpty() ? 0 : _heap[0].id; }
  /// Both are 0 for a bar that is not queued.
  double GetCost(int bar) const;
  double GetKey(int bar) const;

 private:
  int GetPosition(int bar) const {
    return static_cast<std::size_t>(bar) < _evaluator.positions.size() ? _evaluator.positions[bar] : -1;
  }

  QORPolyQMHeapEvaluator _evaluator;
  QORPolyHeap<QORPolyQMBarCost, QORPolyQMHeapEvaluator> _heap;
};
