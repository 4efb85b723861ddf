/*
 * Visits the places of a planar graph in sweep order, drawn from two sources: the sorted input
 * vertices and a heap of crossings found on the way. Run takes the earliest place of either and
 * hands it to the base class, which calls back for the bars that meet there and for the crossings
 * of neighbours. New crossings go into the heap, so places still turn up while the sweep runs.
 * Prepare has to come before all of this.
 */
#pragma once

#include "ExactCoordinates2D.h"
#include "PlaneSweepBase2D.h"

namespace Poly::Planar {

/// The sweep where the caller answers all geometric questions. One pass is final, and since a zero is the
/// dearest answer to prove, nothing is asked that the graph knows.
class ExactSweep2D : PlaneSweepBase2D<ExactSweep2D, ExactCoordinates2D> {
 public:
  ExactSweep2D(PolygonGraph2D& graph, QORPolyExactCoordinateInterface2D& caller)
      : PlaneSweepBase2D(graph, ExactCoordinates2D(graph, caller)) {}

  void Run(SweepMode2D mode) {
    Prepare();
    Crossing place;
    while (TakeNextPlace(place)) Pass(place);
    Finish(mode);
  }
  // Stops short of the sweep, so bars that cross stay uncut.
  void MergeEqualElements() {
    Prepare();
    MergeEqualBars();
  }

 private:
  friend PlaneSweepBase2D;

  bool MayBeFinal() const { return true; }
  void Merge(int kept, int gone) { _graph.MergeVertices(kept, gone); }

  // The standard heap keeps its greatest element in front, so this order puts the earliest
  // crossing there. At equal places the lower vertex number comes first.
  bool IsLater(const Crossing& a, const Crossing& b) {
    const int order = _coordinates.Compare(a.vertex, b.vertex);
    return order ? order > 0 : a.vertex > b.vertex;
  }

  Crossing PopCrossing() {
    std::vector<Crossing>& heap = _memory.crossings;
    std::pop_heap(heap.begin(), heap.end(), [this](auto& a, auto& b) { return IsLater(a, b); });
    const Crossing top = heap.back();
    heap.pop_back();
    return top;
  }

  /// The next input vertex or crossing. A crossing where another vertex lies already is dropped.
  bool TakeNextPlace(Crossing& place) {
    const std::vector<Crossing>& heap = _memory.crossings;
    const std::vector<int>& sorted = _memory.sorted;
    const bool isInputLeft = _next < sorted.size();
    if (!isInputLeft && heap.empty()) return false;
    const int order = heap.empty()  ? -1
                      : isInputLeft ? _coordinates.Compare(sorted[_next], heap[0].vertex)
                                    : 1;
    if (order > 0)
      place = PopCrossing();
    else
      place = {sorted[_next++], {0, 0}};
    // The input vertex lies strictly before the earliest crossing, so no crossing can share its
    // place.
    if (order < 0) return true;
    // The input vertex stays, since its bars hang on it, and takes over the two lines of the
    // crossing.
    if (order == 0) {
      const Crossing same = PopCrossing();
      std::copy_n(same.lines, 2, place.lines);
      _graph.RemoveVertex(same.vertex);
    }
    // Three lines through one point can give three crossings. The first stays, and Holds finds the
    // line it does not name through SideOf.
    while (!heap.empty() && _coordinates.Compare(place.vertex, heap[0].vertex) == 0)
      _graph.RemoveVertex(PopCrossing().vertex);
    return true;
  }

  void Gather(const Crossing& place, int& from, int& to) {
    const int vertex = place.vertex;
    int arriving = 0;
    ForEachEnd(vertex, [&](int end) {
      if (HasPassed(_graph.VertexBeyond(end)))
        arriving = end >> 1;
      else
        _memory.starting.push_back(end);
    });
    FindStretch(place, arriving, from, to);
    for (int position = from; position < to; ++position) {
      const int bar = BarAt(position);
      if (RightOf(bar) != vertex) _memory.leaving.push_back(Split(bar, vertex));
    }
    std::reverse(_memory.leaving.begin(), _memory.leaving.end());  // they have crossed
  }

  /// Does the bar at this position hold the vertex? Asks geometry only what the graph does not know.
  bool Holds(int position, const Crossing& place) {
    const int bar = BarAt(position), line = PieceOf(bar).line;
    return RightOf(bar) == place.vertex || line == place.lines[0] || line == place.lines[1] ||
           SideOf(bar, place.vertex) == 0;
  }

  // Bars through one place are neighbours in the status, so one known bar is enough to grow the
  // stretch from. Otherwise bisection looks for one: of five bars, position 2 lies below the
  // vertex, low becomes 3, and position 4 holds it. Growing then asks about position 3 only, as
  // low and high bound what is still open.
  void FindStretch(const Crossing& place, int arriving, int& from, int& to) {
    for (const int line : place.lines)
      if (!arriving && line && PieceOf(PieceOf(line).present).label) arriving = PieceOf(line).present;
    int low = 0, high = static_cast<int>(_memory.status.size()), found = arriving ? PositionOf(arriving) : -1;
    while (found < 0 && low < high) {
      const int middle = (low + high) / 2, side = SideOf(BarAt(middle), place.vertex);
      if (side > 0)
        low = middle + 1;
      else if (side < 0)
        high = middle;
      else
        found = middle;
    }
    // With no bar found the stretch is empty, and low is where starting bars belong.
    from = found < 0 ? low : found;
    to = found < 0 ? low : found + 1;
    if (found < 0) return;
    while (from > low && Holds(from - 1, place)) --from;
    while (to < high && Holds(to, place)) ++to;
  }

  /// Each pair of lines is asked about once.
  void TestCrossing(int a, int b, int /*vertex*/) {
    const int lines[2] = {PieceOf(a).line, PieceOf(b).line};
    // Keyed by line, not by bar, so pieces of a split bar are not asked about again.
    if (!_memory.tested.Insert(lines[0], lines[1])) return;
    const int vertex = _coordinates.Cross({a, PieceOf(a).start, PieceOf(a).end, RightOf(a)},
                                          {b, PieceOf(b).start, PieceOf(b).end, RightOf(b)});
    if (!vertex) return;
    _graph.Vertex(vertex).rank = 0;
    _memory.crossings.push_back({vertex, {lines[0], lines[1]}});
    std::push_heap(_memory.crossings.begin(), _memory.crossings.end(),
                   [this](auto& x, auto& y) { return IsLater(x, y); });
  }
};

}  // namespace Poly::Planar
