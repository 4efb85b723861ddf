#pragma once

#include <algorithm>

#include "PlaneSweep2D.h"
#include "PolygonGraph2D.h"
#include "QORAssert.h"

// Letters and conventions. The sweep line moves by x, then by y. A bar's left end is the one it reaches
// first. "Under the line" are the bars that reach from a vertex behind it to one ahead of it; `status` holds
// them from bottom to top. While the sweep runs, the rank of a vertex is its place in sweep order once the
// line has passed it, and minus its place among the input vertices before.

namespace Poly::Planar {

/// What the sweeps over a graph have in common: the order of the vertices, the bars under the line, the rings
/// and the faces. The derived class finds the crossings and says which bars hold a vertex:
/// - Merge(kept, gone) merges two vertices at one place;
/// - Gather(place, from, to) finds the stretch of the status that holds a place, cuts there the bars that
///   go on, and puts the bars ahead into `leaving` (sorted by angle) and `starting`;
/// - MayBeFinal(): false once it is known that another pass will follow;
/// - TestCrossing(a, b, vertex): a and b, from bottom to top, have become neighbours at this vertex.
template <class Derived, class Coordinates>
class PlaneSweepBase2D {
 protected:
  using Piece = SweepMemory2D::Piece;
  using Crossing = SweepMemory2D::Crossing;

  PlaneSweepBase2D(PolygonGraph2D& graph, Coordinates coordinates)
      : _graph(graph), _coordinates(coordinates), _memory(graph.Memory()) {}

  Derived& Self() { return static_cast<Derived&>(*this); }

  void Prepare() {
    _graph.SetOrdered(false);
    SortVertices();
    RemoveBarsWithoutLength();
    _memory.order.clear();
    _memory.status.clear();
    _memory.crossings.clear();
    _memory.tested.Clear();
    _memory.pieces.assign(_graph.BarLimit() + 1, {});
  }

  Piece& PieceOf(int bar) { return _memory.pieces[bar]; }
  int BarAt(int position) const { return _memory.status[position].bar; }
  int RightOf(int bar) { return PieceOf(bar).right; }
  /// +1 when the vertex lies above the line of the bar.
  int SideOf(int bar, int vertex) {
    const Piece& piece = PieceOf(bar);
    return _coordinates.Orientation(piece.start, piece.end, vertex);
  }

  bool HasPassed(int vertex) { return _graph.Vertex(vertex).rank > 0; }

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
      if (count && _coordinates.Compare(sorted[count - 1], vertex) == 0)
        Self().Merge(sorted[count - 1], vertex);
      else
        sorted[count++] = vertex;
    }
    sorted.resize(count);
  }

  void RemoveBarsWithoutLength() {
    for (int bar = 1; bar <= _graph.BarLimit(); ++bar)
      if (_graph.Bar(bar).index && _graph.VertexAt(2 * bar) == _graph.VertexAt(2 * bar + 1))
        _graph.RemoveBar(bar);
  }

  /// Merges bars between the same two vertices; the lower number stays.
  void MergeEqualBars() {
    struct Link {
      int low, high, bar;
      auto operator<=>(const Link&) const = default;
    };
    std::vector<Link> links;
    for (int bar = 1; bar <= _graph.BarLimit(); ++bar) {
      const auto [low, high] = std::minmax({_graph.VertexAt(2 * bar), _graph.VertexAt(2 * bar + 1)});
      if (_graph.Bar(bar).index) links.push_back({low, high, bar});
    }
    std::sort(links.begin(), links.end());
    size_t kept = 0;
    for (size_t i = 1; i < links.size(); ++i)
      if (links[i].low == links[kept].low && links[i].high == links[kept].high)
        _graph.MergeBars(links[kept].bar, links[i].bar);
      else
        kept = i;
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

  // ---- One stop of the line ------------------------------------------------------------------------------

  void Pass(const Crossing& place) {
    const int vertex = place.vertex;
    int from = 0, to = 0;  // the bars under the line that hold the vertex
    _memory.starting.clear();
    _memory.leaving.clear();
    Self().Gather(place, from, to);
    for (const int end : _memory.starting) Start(vertex, end);

    CountWindings(from);
    if (!HasPassed(vertex)) {
      _memory.order.push_back(vertex);
      _graph.Vertex(vertex).rank = static_cast<int>(_memory.order.size());
      _graph.Vertex(vertex).below = from == to && from > 0 ? BarAt(from - 1) : 0;
    }
    if (Self().MayBeFinal()) WriteRing(vertex, from, to);
    ReplaceStretch(from, to);
    const int above = from + static_cast<int>(_memory.leaving.size());
    TestNeighbours(from - 1, from, vertex);
    if (above != from) TestNeighbours(above - 1, above, vertex);
  }

  void TestNeighbours(int lower, int upper, int vertex) {
    if (lower < 0 || upper >= static_cast<int>(_memory.status.size())) return;
    const int a = BarAt(lower), b = BarAt(upper);
    const bool doShareEnd = PieceOf(a).start == PieceOf(b).start || PieceOf(a).end == PieceOf(b).end;
    if (!doShareEnd && RightOf(a) != RightOf(b)) Self().TestCrossing(a, b, vertex);
  }

  int PositionOf(int bar) {
    const auto& status = _memory.status;
    const auto isBelow = [](const SweepMemory2D::Status& entry, std::uint64_t label) {
      return entry.label < label;
    };
    return static_cast<int>(std::lower_bound(status.begin(), status.end(), PieceOf(bar).label, isBelow) -
                            status.begin());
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

  // ---- Faces ---------------------------------------------------------------------------------------------

  void Finish(SweepMode2D mode) {
    QOR_ASSERT(_memory.status.empty());  // the line has left all bars behind
    if (mode != SweepMode2D::KeepFaces) FindFaces();
    _graph.SetOrdered(true);
  }

  /// Loops in the order of their first vertex. One that starts in a corner open to the left is the border of
  /// a hole in the face above the bar under that vertex; any other is the outer border of a new face.
  void FindFaces() {
    _graph.ClearFaces();
    for (int bar = 1; bar <= _graph.BarLimit(); ++bar)
      for (QORPolyBar2D::End& end : _graph.Bar(bar).ends) end.loop = 0;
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
    QORPolyLoop2D& loop = _graph.NewLoop();
    loop.face = face;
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

}  // namespace Poly::Planar
