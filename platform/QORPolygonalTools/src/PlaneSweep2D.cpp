#include "PlaneSweep2D.h"

#include <algorithm>
#include <cmath>

#include "ExactCoordinates2D.h"
#include "PolygonGraph2D.h"
#include "QORExpRounding.h"
#include "StoredCoordinates2D.h"

// Letters and conventions. The sweep line moves by x, then by y. A bar's left end is the one it reaches
// first. "Under the line" are the bars that reach from a vertex behind it to one ahead of it; `status` holds
// them from bottom to top. While the sweep runs, the rank of a vertex is its place in sweep order once the
// line has passed it, and minus its place among the input vertices before.

namespace {

template <class Coordinates>
class PlaneSweep2D {
 public:
  PlaneSweep2D(PolygonGraph2D& graph, Coordinates coordinates)
      : _graph(graph), _coordinates(coordinates), _memory(graph.Memory()) {}

  void Run() {
    _graph.SetOrdered(false);
    if constexpr (Coordinates::IsRounded) {
      do {
        _coordinates.StartPass();
        Sweep();
      } while (_coordinates.MustRepeat());
    } else {
      Sweep();
    }
    FindFaces();
    _graph.SetOrdered(true);
  }

 private:
  using Piece = SweepMemory2D::Piece;
  using Crossing = SweepMemory2D::Crossing;

  void Sweep() {
    SortVertices();
    RemoveBarsWithoutLength();
    _memory.order.clear();
    _memory.status.clear();
    _memory.crossings.clear();
    _memory.tested.Clear();
    _memory.pieces.assign(_graph.BarLimit() + 1, {});
    Crossing place;
    while (TakeNextPlace(place)) Pass(place);
  }

  Piece& PieceOf(int bar) { return _memory.pieces[bar]; }
  int BarAt(int position) const { return _memory.status[position].bar; }
  int RightOf(int bar) { return PieceOf(bar).right; }
  /// +1 when the vertex lies above the line of the bar.
  int SideOf(int bar, int vertex) {
    const Piece& piece = PieceOf(bar);
    return _coordinates.Orientation(piece.start, piece.end, vertex);
  }

  // ---- The places where the line stops -------------------------------------------------------------------

  /// Sorts the input vertices and merges those at one place; the lower number stays.
  void SortVertices() {
    std::vector<int>& sorted = _memory.sorted;
    sorted.clear();
    for (int vertex = 1; vertex <= _graph.VertexLimit(); ++vertex)
      if (_graph.Vertex(vertex).index) sorted.push_back(vertex);
    // Neighbours in the result have been compared with each other: no second pass when all answers differ.
    bool areSomeEqual = false;
    std::sort(sorted.begin(), sorted.end(), [&](int a, int b) {
      const int order = a == b ? 0 : _coordinates.Compare(a, b);
      areSomeEqual |= order == 0 && a != b;
      return order ? order < 0 : a < b;
    });
    if (areSomeEqual) MergeEqualVertices();
    for (size_t place = 0; place < sorted.size(); ++place)
      _graph.Vertex(sorted[place]).rank = -static_cast<int>(place) - 1;
    _next = 0;
  }

  void MergeEqualVertices() {
    std::vector<int>& sorted = _memory.sorted;
    size_t count = 0;
    for (const int vertex : sorted) {
      if (count && _coordinates.Compare(sorted[count - 1], vertex) == 0) {
        if constexpr (Coordinates::IsRounded)
          if (_coordinates.IsMagnet(vertex)) _coordinates.SetMagnet(sorted[count - 1]);
        _graph.MergeVertices(sorted[count - 1], vertex);
      } else {
        sorted[count++] = vertex;
      }
    }
    sorted.resize(count);
  }

  void RemoveBarsWithoutLength() {
    for (int bar = 1; bar <= _graph.BarLimit(); ++bar)
      if (_graph.Bar(bar).index && _graph.VertexAt(2 * bar) == _graph.VertexAt(2 * bar + 1))
        _graph.RemoveBar(bar);
  }

  template <class Visit>
  void ForEachEnd(int vertex, Visit visit) {
    const int first = _graph.Vertex(vertex).end;
    for (int end = first; end;) {
      visit(end);
      end = _graph.End(end).next;
      if (end == first) break;
    }
  }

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
    if (order < 0) return true;
    if (order == 0) {
      if constexpr (Coordinates::IsRounded) _coordinates.SetMagnet(place.vertex);
      const Crossing same = PopCrossing();
      std::copy_n(same.lines, 2, place.lines);
      _graph.RemoveVertex(same.vertex);
    }
    while (!heap.empty() && _coordinates.Compare(place.vertex, heap[0].vertex) == 0)
      _graph.RemoveVertex(PopCrossing().vertex);
    return true;
  }

  // ---- One stop of the line ------------------------------------------------------------------------------

  void Pass(const Crossing& place) {
    const int vertex = place.vertex;
    _memory.starting.clear();
    _memory.leaving.clear();
    int from = 0, to = 0;  // the bars under the line that hold the vertex
    if constexpr (Coordinates::IsRounded) {
      FindRoundedStretch(vertex, from, to);
      SplitRoundedStretch(vertex, from, to);
      if (from == to && _memory.starting.empty() && _graph.Vertex(vertex).rank == 0) {
        // A crossing whose bars have been bent away from it.
        _graph.RemoveVertex(vertex);
        return;
      }
    } else {
      FindStretch(place, from, to);
      SplitStretch(vertex, from, to);
    }
    for (const int end : _memory.starting) Start(vertex, end);

    _memory.order.push_back(vertex);
    _graph.Vertex(vertex).rank = static_cast<int>(_memory.order.size());
    _graph.Vertex(vertex).below = from == to && from > 0 ? BarAt(from - 1) : 0;
    CountWindings(from);
    WriteRing(vertex, from, to);
    ReplaceStretch(from, to);
    const int above = from + static_cast<int>(_memory.leaving.size());
    TestCrossing(from - 1, from, vertex);
    if (above != from) TestCrossing(above - 1, above, vertex);
  }

  /// Does the bar at this position hold the vertex? Asks geometry only what the graph does not know.
  bool Holds(int position, const Crossing& place) {
    const int bar = BarAt(position), line = PieceOf(bar).line;
    return RightOf(bar) == place.vertex || line == place.lines[0] || line == place.lines[1] ||
           SideOf(bar, place.vertex) == 0;
  }

  void FindStretch(const Crossing& place, int& from, int& to) {
    int arriving = 0;
    ForEachEnd(place.vertex, [&](int end) {
      if (HasPassed(_graph.VertexBeyond(end)))
        arriving = end >> 1;
      else
        _memory.starting.push_back(end);
    });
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
    from = found < 0 ? low : found;
    to = found < 0 ? low : found + 1;
    if (found < 0) return;
    while (from > low && Holds(from - 1, place)) --from;
    while (to < high && Holds(to, place)) ++to;
  }

  void SplitStretch(int vertex, int from, int to) {
    std::vector<int>& leaving = _memory.leaving;
    for (int position = from; position < to; ++position) {
      const int bar = BarAt(position);
      if (RightOf(bar) != vertex) leaving.push_back(Split(bar, vertex));
    }
    std::reverse(leaving.begin(), leaving.end());  // they have crossed
  }

  bool HasPassed(int vertex) { return _graph.Vertex(vertex).rank > 0; }

  int PositionOf(int bar) {
    const auto& status = _memory.status;
    const auto isBelow = [](const SweepMemory2D::Status& entry, std::uint64_t label) {
      return entry.label < label;
    };
    return static_cast<int>(std::lower_bound(status.begin(), status.end(), PieceOf(bar).label, isBelow) -
                            status.begin());
  }

  // Where crossings were rounded, bars may lie the wrong way round for a while. The stretch takes only those
  // that hold the vertex; the others between them go to their side, and the next pass finds what was missed.

  void FindRoundedStretch(int vertex, int& from, int& to) {
    const int size = static_cast<int>(_memory.status.size());
    from = size, to = 0;
    ForEachEnd(vertex, [&](int end) {
      if (HasPassed(_graph.VertexBeyond(end))) {
        const int position = PositionOf(end >> 1);
        from = std::min(from, position), to = std::max(to, position + 1);
      } else {
        _memory.starting.push_back(end);
      }
    });
    if (from == size) {
      int low = 0, high = size;
      while (low < high) {
        const int middle = (low + high) / 2;
        if (SideOf(BarAt(middle), vertex) > 0)
          low = middle + 1;
        else
          high = middle;
      }
      from = to = low;
    }
    while (from > 0 && HoldsRounded(BarAt(from - 1), vertex)) --from;
    while (to < size && HoldsRounded(BarAt(to), vertex)) ++to;
    if (to - from > 1) MoveOthersAside(vertex, from, to);
  }

  bool HoldsRounded(int bar, int vertex) {
    return RightOf(bar) == vertex || SideOf(bar, vertex) == 0 ||
           _coordinates.IsAttracted(PieceOf(bar).start, RightOf(bar), vertex);
  }

  void MoveOthersAside(int vertex, int& from, int& to) {
    const auto isHeld = [&](const SweepMemory2D::Status& entry) { return HoldsRounded(entry.bar, vertex); };
    const auto first = _memory.status.begin() + from, last = _memory.status.begin() + to;
    if (std::all_of(first, last, isHeld)) return;
    _coordinates.Repeat();
    std::vector<int> below, held, above;
    for (auto entry = first; entry != last; ++entry)
      (isHeld(*entry) ? held : SideOf(entry->bar, vertex) > 0 ? below : above).push_back(entry->bar);
    auto entry = first;
    for (const std::vector<int>* group : {&below, &held, &above})
      for (const int bar : *group) SetLabel(*entry, bar, entry->label), ++entry;
    from += static_cast<int>(below.size());
    to -= static_cast<int>(above.size());
  }

  void SplitRoundedStretch(int vertex, int from, int to) {
    for (int position = from; position < to; ++position) {
      const int bar = BarAt(position);
      if (RightOf(bar) == vertex) continue;
      if (SideOf(bar, vertex) != 0) _coordinates.Repeat();
      const int piece = Split(bar, vertex);
      PieceOf(piece).line = 0;  // it lies on a line of its own
      _memory.starting.push_back(PieceOf(piece).leftEnd);
    }
  }

  /// Cuts a bar that goes on beyond the vertex; the piece ahead is returned.
  int Split(int bar, int vertex) {
    const int piece = _graph.SplitBar(PieceOf(bar).leftEnd, vertex);
    _memory.pieces.resize(_graph.BarLimit() + 1);
    PieceOf(piece) = PieceOf(bar);
    PieceOf(piece).label = 0;
    PieceOf(bar).right = vertex;
    PieceOf(piece).leftEnd = 2 * piece + (PieceOf(bar).leftEnd & 1);
    return piece;
  }

  /// Puts a bar that starts here among the leaving ones, by angle. On one that it overlaps, the longer of the
  /// two is cut at the nearer right end and what coincides merges.
  void Start(int vertex, int end) {
    const int bar = end >> 1, right = _graph.VertexBeyond(end);
    if (PieceOf(bar).line == 0)
      PieceOf(bar) = {.line = bar, .start = vertex, .end = right, .leftEnd = end, .right = right};
    std::vector<int>& leaving = _memory.leaving;
    size_t low = 0, high = leaving.size();
    while (low < high) {
      const size_t middle = (low + high) / 2;
      const int other = leaving[middle];
      const int side = RightOf(other) == right ? 0 : SideOf(other, right);
      if (side == 0) {
        leaving[middle] = MergeOverlap(other, bar);
        return;
      }
      (side > 0 ? low : high) = side > 0 ? middle + 1 : middle;
    }
    leaving.insert(leaving.begin() + low, bar);
  }

  int MergeOverlap(int a, int b) {
    // Ranks ahead of the line are negative: the nearer vertex has the higher one.
    const int rankA = _graph.Vertex(RightOf(a)).rank, rankB = _graph.Vertex(RightOf(b)).rank;
    if (rankA != rankB) {
      const int longer = rankA < rankB ? a : b;
      const int rest = Split(longer, RightOf(longer == a ? b : a));
      // A line of its own: it may cross what the first part did not reach.
      PieceOf(rest).line = rest;
    }
    const int kept = std::min(a, b);
    _graph.MergeBars(kept, std::max(a, b));
    return kept;
  }

  void CountWindings(int from) {
    int winding[2] = {0, 0};
    if (from > 0) std::copy_n(PieceOf(BarAt(from - 1)).above, 2, winding);
    for (const int bar : _memory.leaving) {
      Piece& piece = PieceOf(bar);
      const int sign = piece.leftEnd & 1 ? -1 : 1;
      for (int operand : {0, 1})
        piece.above[operand] = winding[operand] += sign * _graph.Bar(bar).multiplicity[operand];
    }
  }

  /// Counter-clockwise from below: leaving bars from bottom to top, then arriving ones from top to bottom.
  void WriteRing(int vertex, int from, int to) {
    int first = 0, last = 0;
    const auto append = [&](int end) {
      QORPolyBar2D::End& self = _graph.End(end);
      self.loop = 0;
      self.prev = last;
      if (last)
        _graph.End(last).next = end;
      else
        first = end;
      last = end;
    };
    for (const int bar : _memory.leaving) append(PieceOf(bar).leftEnd);
    for (int position = to - 1; position >= from; --position) append(PieceOf(BarAt(position)).leftEnd ^ 1);
    _graph.Vertex(vertex).end = first;
    if (!first) return;
    _graph.End(first).prev = last;
    _graph.End(last).next = first;
  }

  void ReplaceStretch(int from, int to) {
    auto& status = _memory.status;
    for (int position = from; position < to; ++position) PieceOf(BarAt(position)).label = 0;
    const int count = static_cast<int>(_memory.leaving.size()), more = count - (to - from);
    if (more > 0) status.insert(status.begin() + to, more, {});
    if (more < 0) status.erase(status.begin() + to + more, status.begin() + to);

    const std::uint64_t low = from > 0 ? status[from - 1].label : 0;
    const std::uint64_t high =
        from + count < static_cast<int>(status.size()) ? status[from + count].label : ~0ull;
    const std::uint64_t step = (high - low) / (count + 1);
    for (int i = 0; i < count; ++i) {
      const int bar = _memory.leaving[i];
      SetLabel(status[from + i], bar, low + (i + 1) * step);
      PieceOf(PieceOf(bar).line).present = bar;
    }
    if (step > 0) return;
    const std::uint64_t wide = ~0ull / (status.size() + 1);
    for (size_t i = 0; i < status.size(); ++i) SetLabel(status[i], status[i].bar, (i + 1) * wide);
  }
  void SetLabel(SweepMemory2D::Status& entry, int bar, std::uint64_t label) {
    entry = {label, bar};
    PieceOf(bar).label = label;
  }

  /// Two bars that have become neighbours. Each pair of lines is asked about once.
  void TestCrossing(int lower, int upper, int place) {
    if (lower < 0 || upper >= static_cast<int>(_memory.status.size())) return;
    const int a = BarAt(lower), b = BarAt(upper);
    const Piece &pieceA = PieceOf(a), &pieceB = PieceOf(b);
    if (RightOf(a) == RightOf(b) || pieceA.start == pieceB.start || pieceA.end == pieceB.end) return;
    if (!_memory.tested.Insert(pieceA.line, pieceB.line)) return;
    const int lines[2] = {pieceA.line, pieceB.line};
    const int vertex = _coordinates.Cross({a, pieceA.start, pieceA.end, RightOf(a)},
                                          {b, pieceB.start, pieceB.end, RightOf(b)}, place);
    if (!vertex) return;
    _graph.Vertex(vertex).rank = 0;
    _memory.crossings.push_back({vertex, {lines[0], lines[1]}});
    std::push_heap(_memory.crossings.begin(), _memory.crossings.end(),
                   [this](auto& x, auto& y) { return IsLater(x, y); });
  }

  // ---- Faces ---------------------------------------------------------------------------------------------

  /// Loops in the order of their first vertex. One that starts in a corner open to the left is the border of
  /// a hole in the face above the bar under that vertex; any other is the outer border of a new face.
  void FindFaces() {
    _graph.ClearFaces();
    QORPolyFace2D& outside = _graph.NewFace();
    outside.isUnbounded = outside.isHole = true;
    for (const int vertex : _memory.order) {
      const int first = _graph.Vertex(vertex).end;
      if (!first) {
        AddLoop(FaceOver(_graph.Vertex(vertex).below), 0).vertex = vertex;
        continue;
      }
      const int last = _graph.End(first).prev;
      if (IsLeaving(last) && !_graph.End(last).loop) AddLoop(FaceOver(_graph.Vertex(vertex).below), last);
      for (int end = first; IsLeaving(end); end = _graph.End(end).next) {
        if (!_graph.End(end).loop) AddFace(end);
        if (end == last) break;
      }
    }
  }

  bool IsLeaving(int end) { return PieceOf(end >> 1).leftEnd == end; }
  int FaceOver(int bar) { return bar ? _graph.Loop(_graph.End(PieceOf(bar).leftEnd).loop).face : 1; }

  void AddFace(int end) {
    QORPolyFace2D& face = _graph.NewFace();
    std::copy_n(PieceOf(end >> 1).above, 2, face.winding);
    face.isHole = !face.winding[0] && !face.winding[1];
    AddLoop(face.index, end);
  }

  QORPolyLoop2D& AddLoop(int face, int first) {
    QORPolyLoop2D& loop = _graph.NewLoop(face);
    loop.end = first;
    // The outer border stays in front.
    int& previous = _graph.Face(face).firstLoop;
    int& link = previous ? _graph.Loop(previous).nextInFace : previous;
    loop.nextInFace = link;
    link = loop.index;
    for (int end = first; end;) {
      _graph.End(end).loop = loop.index;
      end = _graph.End(end ^ 1).prev;
      if (end == first) break;
    }
    return loop;
  }

  PolygonGraph2D& _graph;
  Coordinates _coordinates;
  SweepMemory2D& _memory;
  size_t _next = 0;  ///< in the sorted input vertices
};

}  // namespace

namespace {

/// Beyond this the in-circle test, which multiplies four coordinates, would overflow.
constexpr double MaxCoordinate = 1e70;

bool ArePositionsValid(PolygonGraph2D& graph) {
  for (int number = 1; number <= graph.VertexLimit(); ++number) {
    const QORPolyVertex2D& vertex = graph.Vertex(number);
    if (vertex.index &&
        !(std::fabs(vertex.position.x) <= MaxCoordinate && std::fabs(vertex.position.y) <= MaxCoordinate))
      return false;
  }
  return true;
}

}  // namespace

HRESULT SweepPlane(QORPolyPolygon2D& polygon, const QORPolyPolygonOverlayOptions2D& options, bool isFrozen) {
  PolygonGraph2D graph(polygon, isFrozen);
  graph.StartOperator();
  try {
    if (options.GetBentleyOttmann()) {
      PlaneSweep2D(graph, ExactCoordinates2D(graph, *options.GetBentleyOttmann())).Run();
    } else {
      if (!ArePositionsValid(graph)) return E_INVALIDARG;
      const QORExpRounding toNearest;
      PlaneSweep2D(graph, StoredCoordinates2D(graph)).Run();
    }
  } catch (const PolygonGraph2D::NeedsEdit&) {
    return S_FALSE;
  }
  return graph.GetOperatorCode();
}
