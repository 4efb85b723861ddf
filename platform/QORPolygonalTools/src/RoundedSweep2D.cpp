#include "RoundedSweep2D.h"

#include <cmath>
#include <limits>

#include "QORExpFloatRingExtension.h"

using namespace Poly::Planar;

namespace {

/// Crossing of the lines ab and cd, rounded once.
QORMathPoint2D Intersect(const QORMathPoint2D& a, const QORMathPoint2D& b, const QORMathPoint2D& c,
                         const QORMathPoint2D& d) {
  using Number = QORExpFloatRingExtension;
  const Number ax(a.x), ay(a.y), cx(c.x), cy(c.y);
  const Number ux = Number(b.x) - ax, uy = Number(b.y) - ay, vx = Number(d.x) - cx, vy = Number(d.y) - cy;
  const Number scale = ux * vy - uy * vx, along = (cx - ax) * vy - (cy - ay) * vx;
  return {Number::Quotient(ax * scale + ux * along, scale), Number::Quotient(ay * scale + uy * along, scale)};
}

}  // namespace

RoundedSweep2D::RoundedSweep2D(PolygonGraph2D& graph) : PlaneSweepBase2D(graph, StoredCoordinates2D(graph)) {
  double largest = 0;
  for (int vertex = 1; vertex <= graph.VertexLimit(); ++vertex)
    if (graph.Vertex(vertex).index)
      largest =
          std::max({largest, std::fabs(_coordinates.At(vertex).x), std::fabs(_coordinates.At(vertex).y)});
  _reach = 32 * std::max(0x1p-53 * largest, std::numeric_limits<double>::denorm_min());
}

void RoundedSweep2D::Run(SweepMode2D mode) {
  int passes = 0;
  do {
    _mustRepeat = false;
    if (++passes > 10) _reach *= 4;
    Prepare();
    Crossing place{};
    while (TakeNextPlace(place)) Pass(place);
  } while (_mustRepeat);
  Finish(mode);
}

void RoundedSweep2D::MergeEqualElements() {
  Prepare();
  MergeEqualBars();
}

void RoundedSweep2D::Merge(int kept, int gone) {
  if (IsMagnet(gone)) SetMagnet(kept);
  _graph.MergeVertices(kept, gone);
}

// ---- Crossings -----------------------------------------------------------------------------------------

bool RoundedSweep2D::IsLater(const FoundCrossing& a, const FoundCrossing& b) {
  const int order = StoredCoordinates2D::Compare(a.position, b.position);
  return order ? order > 0 : a.bars[0] != b.bars[0] ? a.bars[0] > b.bars[0] : a.bars[1] > b.bars[1];
}

bool RoundedSweep2D::IsCurrent(const FoundCrossing& crossing) {
  const auto [lower, upper] = crossing.bars;
  return PieceOf(lower).label && PieceOf(upper).label && PositionOf(lower) + 1 == PositionOf(upper);
}

bool RoundedSweep2D::TakeNextPlace(Crossing& place) {
  const std::vector<int>& sorted = _memory.sorted;
  for (;;) {
    const bool isInputLeft = _next < sorted.size();
    if (!isInputLeft && _found.empty()) return false;
    const int order = _found.empty() ? -1
                      : isInputLeft
                          ? StoredCoordinates2D::Compare(_coordinates.At(sorted[_next]), _found[0].position)
                          : 1;
    if (order < 0) {
      place = {sorted[_next++], {0, 0}};
      return true;
    }
    std::pop_heap(_found.begin(), _found.end(), IsLater);
    const FoundCrossing crossing = _found.back();
    _found.pop_back();
    if (!IsCurrent(crossing)) continue;
    if (order == 0) {
      SetMagnet(sorted[_next]);
      continue;
    }
    const int vertex = crossing.vertex ? crossing.vertex : _graph.AddVertex(crossing.position);
    place = {vertex, {crossing.bars[0], crossing.bars[1]}};
    SetMagnet(place.vertex);
    return true;
  }
}

bool RoundedSweep2D::DoCross(const Piece& lower, const Piece& upper) {
  const auto side = [&](const Piece& piece, int vertex) {
    return _coordinates.Orientation(piece.start, piece.end, vertex);
  };
  if (side(upper, lower.right) <= 0 || side(lower, upper.right) >= 0) return false;
  if (_graph.IsFrozen()) throw PolygonGraph2D::NeedsEdit();
  _mustRepeat = true;
  // Bars that lie the wrong way round already are left to the next pass.
  return _coordinates.Compare(lower.start, upper.start) < 0 ? side(lower, upper.start) >= 0
                                                            : side(upper, lower.start) <= 0;
}

void RoundedSweep2D::TestCrossing(int a, int b, int vertex) {
  const Piece &lower = PieceOf(a), &upper = PieceOf(b);
  if (!DoCross(lower, upper)) return;
  const int right = _coordinates.Compare(lower.right, upper.right) < 0 ? lower.right : upper.right;
  QORMathPoint2D crossing = Intersect(_coordinates.At(lower.start), _coordinates.At(lower.end),
                                      _coordinates.At(upper.start), _coordinates.At(upper.end));
  const bool isAhead = StoredCoordinates2D::Compare(_coordinates.At(vertex), crossing) < 0;
  const bool isWithin = StoredCoordinates2D::Compare(crossing, _coordinates.At(right)) < 0;
  if (!isWithin && IsNear(crossing, right)) {
    SetMagnet(right);
    return;
  }
  const int old = !isAhead && IsNear(crossing, vertex) ? vertex : 0;
  // On a steep bar rounding may also put it on the wrong side of an end that is far away. Before that end it
  // comes by a step back in x; behind the present vertex it does no harm, since the line stops there next.
  if (!isWithin) crossing.x = std::nextafter(_coordinates.At(right).x, -INFINITY);
  _found.push_back({crossing, {a, b}, old});
  std::push_heap(_found.begin(), _found.end(), IsLater);
}

// ---- Which bars hold a vertex --------------------------------------------------------------------------

void RoundedSweep2D::Gather(const Crossing& place, int& from, int& to) {
  FindStretch(place, from, to);
  if (to - from > 1) MoveOthersAside(place, from, to);
  for (int position = from; position < to; ++position) {
    const int bar = BarAt(position);
    if (RightOf(bar) == place.vertex || _graph.VertexAt(PieceOf(bar).leftEnd) == place.vertex) continue;
    if (SideOf(bar, place.vertex) != 0) _mustRepeat = true;
    const int piece = Split(bar, place.vertex);
    PieceOf(piece).line = 0;  // it lies on a line of its own
    _memory.starting.push_back(PieceOf(piece).leftEnd);
  }
}

void RoundedSweep2D::FindStretch(const Crossing& place, int& from, int& to) {
  const int size = static_cast<int>(_memory.status.size());
  from = size, to = 0;
  const auto include = [&](int bar) {
    const int position = PositionOf(bar);
    from = std::min(from, position), to = std::max(to, position + 1);
  };
  ForEachEnd(place.vertex, [&](int end) {
    // Where the line stops again, the bars ahead are under it already and start anew.
    if (PieceOf(end >> 1).label) include(end >> 1);
    if (!HasPassed(_graph.VertexBeyond(end))) _memory.starting.push_back(end);
  });
  for (const int bar : place.lines)
    if (bar) include(bar);
  if (from == size) {
    int low = 0, high = size;
    while (low < high) {
      const int middle = (low + high) / 2;
      if (SideOf(BarAt(middle), place.vertex) > 0)
        low = middle + 1;
      else
        high = middle;
    }
    from = to = low;
  }
  while (from > 0 && Holds(BarAt(from - 1), place)) --from;
  while (to < size && Holds(BarAt(to), place)) ++to;
}

bool RoundedSweep2D::Holds(int bar, const Crossing& place) {
  return RightOf(bar) == place.vertex || bar == place.lines[0] || bar == place.lines[1] ||
         SideOf(bar, place.vertex) == 0 || IsAttracted(PieceOf(bar), place.vertex);
}

/// Bars may lie the wrong way round for a while, where one was bent or a rounded crossing comes late. Those
/// within the stretch that do not hold the vertex go to their side of it. In the next pass it attracts them.
void RoundedSweep2D::MoveOthersAside(const Crossing& place, int& from, int& to) {
  const auto isHeld = [&](const SweepMemory2D::Status& entry) { return Holds(entry.bar, place); };
  const auto first = _memory.status.begin() + from, last = _memory.status.begin() + to;
  if (std::all_of(first, last, isHeld)) return;
  SetMagnet(place.vertex);
  std::vector<int> below, held, above;
  for (auto entry = first; entry != last; ++entry)
    (isHeld(*entry) ? held : SideOf(entry->bar, place.vertex) > 0 ? below : above).push_back(entry->bar);
  auto entry = first;
  for (const std::vector<int>* group : {&below, &held, &above})
    for (const int bar : *group) SetLabel(*entry, bar, entry->label), ++entry;
  from += static_cast<int>(below.size());
  to -= static_cast<int>(above.size());
}

// ---- Magnets -------------------------------------------------------------------------------------------

void RoundedSweep2D::SetMagnet(int vertex) {
  if (vertex >= static_cast<int>(_magnets.size()))
    _magnets.resize(std::max(_graph.VertexLimit(), 2 * vertex) + 1);
  _magnets[vertex] = true;
  _mustRepeat = true;
}

/// In this unit squares neither vanish nor overflow, however small or large the graph is.
QORMathVector2D RoundedSweep2D::InReaches(const QORMathVector2D& way) const {
  return {way.x / _reach, way.y / _reach};
}

/// So near that a bar through the point is attracted.
bool RoundedSweep2D::IsNear(const QORMathPoint2D& point, int vertex) {
  return InReaches(point - _coordinates.At(vertex)).SquareNorm() < 0.25;
}

bool RoundedSweep2D::IsAttracted(const Piece& piece, int vertex) {
  if (!IsMagnet(vertex) && !IsMagnet(piece.start) && !IsMagnet(piece.right)) return false;
  const QORMathPoint2D& start = _coordinates.At(piece.start);
  const QORMathVector2D along = InReaches(_coordinates.At(piece.right) - start);
  const QORMathVector2D toVertex = InReaches(_coordinates.At(vertex) - start);
  const double squareLength = along.SquareNorm();
  const double share = squareLength > 0 ? std::clamp(toVertex * along / squareLength, 0.0, 1.0) : 0.0;
  return (toVertex - along * share).SquareNorm() < 1;
}
