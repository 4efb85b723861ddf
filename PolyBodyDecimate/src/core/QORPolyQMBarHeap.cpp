/*
 * Keeps bars in a heap ordered by cost and finds each of them by its index. The positions in the
 * evaluator link the two: they give the place of a bar in the heap, or -1 if it is absent, and
 * every access by bar goes through them.
 */
#include "QORPolyQMBarHeap.h"

#include <algorithm>
#include <tuple>
#include <utility>

#include "QORPolyBodyBarGraph.h"

QORPolyQMHeapEvaluator::QORPolyQMHeapEvaluator(const QORPolyBodyBarGraph& graph)
    : positions(graph.GetMaxBarIndex() + 1, -1), _graph(graph) {}

double QORPolyQMHeapEvaluator::GetSecondaryKey(const QORPolyQMBarCost& record) const {
  // A negative cost supplies its own key, so -3 gives 3, although GetCost reports 0 for it.
  // Otherwise the squared length decides, and shorter bars compare as smaller.
  if (record.cost < 0) return -record.cost;
  return _graph.GetPosition(_graph.Node0(record.id), record.end)
      .SquareDistanceTo(_graph.GetPosition(_graph.Node1(record.id), record.end));
}

int QORPolyQMHeapEvaluator::CompareEqualCosts(const QORPolyQMBarCost& a, const QORPolyQMBarCost& b) const {
  const auto keyOf = [&](const QORPolyQMBarCost& record) {
    const int nbBars = _graph.GetNbBars(_graph.Node0(record.id)) + _graph.GetNbBars(_graph.Node1(record.id));
    // The index comes last and differs between bars, so two of them cannot tie.
    return std::tuple(GetSecondaryKey(record), nbBars, record.id);
  };
  return a.id == b.id ? 0 : keyOf(a) < keyOf(b) ? -1 : 1;
}

QORPolyQMBarHeap::QORPolyQMBarHeap(const QORPolyBodyBarGraph& graph)
    : _evaluator(graph), _heap(_evaluator, graph.GetNbBars()) {}

HRESULT QORPolyQMBarHeap::Add(int bar, int frame, double cost) {
  return GetPosition(bar) >= 0 ? S_FALSE : Update(bar, frame, cost);
}

HRESULT QORPolyQMBarHeap::Update(int bar, int frame, double cost) {
  // Bars may be created after the constructor has sized the table.
  if (static_cast<std::size_t>(bar) >= _evaluator.positions.size()) _evaluator.positions.resize(bar + 1, -1);
  const QORPolyQMBarCost record{cost, static_cast<unsigned>(bar), static_cast<unsigned>(frame)};
  const int position = GetPosition(bar);
  return position < 0 ? _heap.Add(record) : _heap.Replace(position, record);
}

HRESULT QORPolyQMBarHeap::Remove(int bar) {
  // The entry is cleared before the heap removes the record found there.
  return GetPosition(bar) < 0 ? S_FALSE : _heap.Remove(std::exchange(_evaluator.positions[bar], -1));
}

double QORPolyQMBarHeap::GetCost(int bar) const {
  return GetPosition(bar) < 0 ? 0.0 : std::max(_heap[GetPosition(bar)].cost, 0.0);
}

double QORPolyQMBarHeap::GetKey(int bar) const {
  return GetPosition(bar) < 0 ? 0.0 : _evaluator.GetSecondaryKey(_heap[GetPosition(bar)]);
}
