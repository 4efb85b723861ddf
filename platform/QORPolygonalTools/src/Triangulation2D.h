#pragma once

#include "PolygonGraph2D.h"

namespace Poly::Planar {

/// Cuts faces into triangles in one sweep over an ordered graph.
///
/// Each gap between two neighbours under the sweep line whose face is to be cut keeps a frontier: the chain
/// of vertices from the left end of the lower bar to that of the upper one, left of which all is cut. Seen
/// from the uncut side the chain has no corner that a triangle could fill, but vertices on one line stay in
/// it until a vertex off that line sees them, so that no triangle has area 0.
template <class Coordinates>
class Triangulation2D {
 public:
  Triangulation2D(PolygonGraph2D& graph, Coordinates coordinates)
      : _graph(graph), _coordinates(coordinates), _memory(graph.Memory()) {}

  /// Fills `triangles` and `diagonals` for the wanted faces in `cuts`; the graph stays as it is.
  void Run(bool doIgnoreFreeVertices) {
    _memory.nodes.assign(1, {});
    _memory.triangles.clear();
    _memory.diagonals.clear();
    _memory.gaps.assign(_graph.BarLimit() + 1, {});
    if (!_graph.DoRingsStartLow())
      for (const int vertex : _memory.order) FindFirstEnd(vertex);
    _graph.SetRingsStartLow(true);
    for (const int vertex : _memory.order)
      if (!doIgnoreFreeVertices || _graph.Vertex(vertex).end) Pass(vertex);
  }

 private:
  using Gap = SweepMemory2D::Gap;
  using Node = SweepMemory2D::Node;

  Gap& GapOver(int bar) { return _memory.gaps[bar]; }
  Node& At(int node) { return _memory.nodes[node]; }
  int AddNode(int vertex, int up, int down, int link) {
    _memory.nodes.push_back({vertex, up, down, link});
    return static_cast<int>(_memory.nodes.size()) - 1;
  }
  bool IsLeaving(int end, int rank) { return _graph.Vertex(_graph.VertexBeyond(end)).rank > rank; }

  /// After an earlier triangulation the ring has to start again with the lowest bar that leaves to the right.
  void FindFirstEnd(int vertex) {
    int& first = _graph.Vertex(vertex).end;
    const int rank = _graph.Vertex(vertex).rank, start = first;
    if (!start) return;
    int end = start;
    while (!IsLeaving(end, rank))
      if ((end = _graph.End(end).next) == start) break;
    while (IsLeaving(end, rank) && IsLeaving(_graph.End(end).prev, rank))
      if ((end = _graph.End(end).prev) == start) break;
    first = end;
  }

  void Pass(int vertex) {
    const int rank = _graph.Vertex(vertex).rank, first = _graph.Vertex(vertex).end;
    // The ring holds the leaving ends from bottom to top, then the arriving ones from top to bottom.
    const int last = first ? _graph.End(first).prev : 0;
    const bool hasArriving = first && !IsLeaving(last, rank), hasLeaving = first && IsLeaving(first, rank);
    int arriving = hasArriving ? first : 0;  // the top one
    while (hasArriving && IsLeaving(arriving, rank)) arriving = _graph.End(arriving).next;
    const int lastLeaving = !hasLeaving ? 0 : hasArriving ? _graph.End(arriving).prev : last;

    const int under = hasArriving ? GapOver(last >> 1).below : _graph.Vertex(vertex).below;
    const int over = GapOver(hasArriving ? arriving >> 1 : under).above;
    // The nodes of the vertex at the top of the lower and at the bottom of the upper chain.
    int lower = 0, upper = 0;
    Gap below = GapOver(under), above = below;
    if (hasArriving) {
      above = GapOver(arriving >> 1);
      if (below.low) lower = AppendAbove(below, vertex, last);
      if (above.low) upper = AppendBelow(above, vertex, arriving ^ 1);
      for (int end = last; end != arriving; end = _graph.End(end).prev)
        Close(GapOver(end >> 1), vertex, end, _graph.End(end).prev);
    } else if (below.low) {
      Cut(below, above, vertex, lower, upper);
    }
    below.high = below.last = lower;
    above.low = above.last = upper;

    if (!hasLeaving) {
      if (lower) Join(below, above, lower, upper);
      GapOver(under) = below;
      Connect(under, over);
      return;
    }
    GapOver(under) = below;
    int previous = under;
    for (int end = first;; end = _graph.End(end).next) {
      const int bar = end >> 1;
      Connect(previous, bar);
      previous = bar;
      if (end == lastLeaving) break;
      const int face = _graph.FaceOnLeft(end);
      GapOver(bar).face = face;
      if (_memory.cuts[face].isWanted)
        GapOver(bar).low = GapOver(bar).high = GapOver(bar).last = AddNode(vertex, 0, 0, 0);
    }
    Gap& top = GapOver(previous);
    top.low = above.low, top.high = above.high, top.last = above.last, top.face = above.face;
    Connect(previous, over);
  }

  void Connect(int lower, int upper) { GapOver(lower).above = upper, GapOver(upper).below = lower; }

  // ---- Frontiers -----------------------------------------------------------------------------------------

  /// `end` leaves the vertex to the top of the chain.
  int AppendAbove(Gap& gap, int vertex, int end) {
    const int node = AddNode(vertex, 0, gap.high, end);
    At(gap.high).up = node;
    CutBelow(gap, node);
    return node;
  }
  /// `end` leaves the bottom of the chain to the vertex.
  int AppendBelow(Gap& gap, int vertex, int end) {
    const int node = AddNode(vertex, gap.low, 0, 0);
    At(gap.low).down = node;
    At(gap.low).link = end;
    CutAbove(gap, node);
    return node;
  }

  void CutBelow(const Gap& gap, int node) {
    for (;;) {
      const int near = At(node).down, far = At(near).down;
      if (!far || AreOnOneLine(At(node).link, At(near).link) ||
          _coordinates.Orientation(At(far).vertex, At(node).vertex, At(near).vertex) <= 0)
        return;
      const int diagonal = AddDiagonal(At(node).vertex, At(far).vertex);
      AddTriangle(diagonal ^ 1, At(node).link, At(near).link, gap.face);
      At(node).link = diagonal;
      At(node).down = far;
      At(far).up = node;
    }
  }
  void CutAbove(const Gap& gap, int node) {
    for (;;) {
      const int near = At(node).up, far = At(near).up;
      if (!far || AreOnOneLine(At(near).link, At(far).link) ||
          _coordinates.Orientation(At(node).vertex, At(far).vertex, At(near).vertex) <= 0)
        return;
      const int diagonal = AddDiagonal(At(node).vertex, At(far).vertex);
      AddTriangle(diagonal, At(far).link, At(near).link, gap.face);
      At(far).link = diagonal ^ 1;
      At(far).down = node;
      At(node).up = far;
    }
  }

  /// Pieces of one bar: geometry would give the answer that is dearest to prove.
  bool AreOnOneLine(int endA, int endB) const {
    const size_t a = endA >> 1, b = endB >> 1, limit = _memory.pieces.size();
    return a < limit && b < limit && _memory.pieces[a].line == _memory.pieces[b].line;
  }

  /// A vertex inside the gap sees the one that entered the chain last: the bar between them cuts the chain.
  void Cut(Gap& below, Gap& above, int vertex, int& lower, int& upper) {
    const int last = below.last, top = At(last).up;
    const int diagonal = AddDiagonal(vertex, At(last).vertex);
    const int copy = AddNode(At(last).vertex, top, 0, 0);
    if (top)
      At(top).down = copy;
    else
      above.high = copy;
    At(last).up = 0;
    below.high = last;
    above.low = copy;
    lower = AppendAbove(below, vertex, diagonal);
    upper = AppendBelow(above, vertex, diagonal ^ 1);
  }

  /// No bar leaves the vertex: its two nodes become one again.
  void Join(Gap& below, const Gap& above, int lower, int upper) {
    const int up = At(upper).up;
    At(lower).up = up;
    At(up).down = lower;
    below.high = above.high;
  }

  /// Both bars of a gap end in the vertex, which sees the whole chain between them. The ends leave the
  /// vertex.
  void Close(const Gap& gap, int vertex, int lowerEnd, int upperEnd) {
    if (!gap.low) return;
    int side = upperEnd;
    for (int node = gap.high; node != gap.low; node = At(node).down) {
      const int next = At(node).down;
      const int back = next == gap.low ? lowerEnd ^ 1 : AddDiagonal(At(next).vertex, vertex);
      AddTriangle(side, At(node).link, back, gap.face);
      side = back ^ 1;
    }
  }

  // ---- Results -------------------------------------------------------------------------------------------

  /// The end at `start`. The numbers are those that the bars will get.
  int AddDiagonal(int start, int end) {
    _memory.diagonals.push_back({start, end});
    return 2 * (_graph.BarLimit() + static_cast<int>(_memory.diagonals.size()));
  }
  void AddTriangle(int a, int b, int c, int face) {
    _memory.triangles.push_back({{a, b, c}, 0});
    SweepMemory2D::Cut& cut = _memory.cuts[face];
    const int number = static_cast<int>(_memory.triangles.size());
    (cut.first ? _memory.triangles[cut.last - 1].next : cut.first) = number;
    cut.last = number;
  }

  PolygonGraph2D& _graph;
  Coordinates _coordinates;
  SweepMemory2D& _memory;
};

}  // namespace Poly::Planar
