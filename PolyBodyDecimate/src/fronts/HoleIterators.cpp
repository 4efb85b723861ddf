/*
 * Lets a caller walk through the holes of a bar graph and the bars around each of them. Holes and
 * positions count from 1, and an iterator at its end, or on a stitched hole, answers with 0
 * instead of failing.
 */
#include "QORPolyBodyBarGraph.h"
#include "QORPolyBodyBarGraphHoleIteratorImpl.h"

using BarIterator = QORPolyBodyBarGraphHoleBarIterator;

BarIterator* QORPolyBodyBarGraphHoleIteratorImpl::GetHoleBarIterator() {
  if (End()) return nullptr;
  // Hole 1 uses slot 0. The iterators belong to this object, so callers must not delete them;
  // growing the list moves only the owning pointers, and asking again returns the same iterator.
  _handedOut.resize(Size());
  std::unique_ptr<BarIterator>& slot = _handedOut[_current - 1];
  if (!slot) slot.reset(new BarIterator(*this, _current));
  return slot.get();
}

int BarIterator::Size() const {
  return _isStitched || !_holes.GetGraph() ? 0
                                           : static_cast<int>(_holes.registry.holes[_hole - 1].bars.size());
}

unsigned BarIterator::GetBarIndex() const {
  return End() ? 0 : _holes.registry.holes[_hole - 1].bars[_position - 1];
}

// The bar may have gone while another hole was stitched; it then has no nodes.

int BarIterator::GetBarType() const { return GetNode0() ? _holes.GetGraph()->GetBarType(GetBarIndex()) : 0; }

unsigned BarIterator::GetEdgeIndex() const {
  return GetBarType() == QORPolyBodyBarGraph::Edge ? _holes.GetGraph()->GetBarCell(GetBarIndex()) : 0;
}

unsigned BarIterator::GetNode0() const { return End() ? 0 : _holes.GetGraph()->Node0(GetBarIndex()); }
unsigned BarIterator::GetNode1() const { return End() ? 0 : _holes.GetGraph()->Node1(GetBarIndex()); }

QORMathPoint BarIterator::GetPosition(unsigned node) const {
  return node ? _holes.GetGraph()->GetPosition(node) : QORMathPoint();
}
