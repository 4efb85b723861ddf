// From the start, beams of straight lines are followed from triangle to triangle as these are laid out flat:
// the windows of Mitchell, Mount and Papadimitriou. Each beam comes from a *source*, which is the start or a
// vertex around which the way bends. Where a beam enters a triangle, the x axis is the side that it crosses,
// with the source behind it and the triangle before it, and the `y` of both is their distance from the side.
//
// A beam that meets the far corner of a triangle, its *apex*, splits there, so their number would grow
// without end. Four rules keep it small:
// - What an end of the side reaches sooner along the side is dropped (Xin and Wang).
// - Of all beams that meet an apex across the same side only the one that is first there goes on past both
//   sides of it; the others have crossed its way on one of them (Chen and Han).
// - Where two beams light the same part of a side, only the nearer one keeps it.
// - Parts of a beam that meet again behind a vertex become one where the surface is flat or smooth. So a flat
//   region costs no more than its triangles, however fine they are, and a smooth one little more.
// The last two need beams side by side. So these do not go on one by one: they wait until it is the turn of
// the vertex before them, and then all cross the triangles around it (as in the method of Qin and others).
//
// It is the turn of the vertex through which a way could be shortest, if it went on to the end straight
// through space. The order only saves work: the search ends when no beam is left that could lead to a shorter
// way.
#include "GeodesicBeams.h"

#include <algorithm>
#include <numbers>
#include <tuple>
#include <utility>

using namespace Poly::Measures;

namespace {

using Flat = GeodesicFlatPoint;

/// Part of a length, or an angle, that may be rounding.
constexpr double Rounding = 1e-11;
/// Part of a length by which the source of a beam may move when it is joined with another one. Behind the
/// vertices of a smooth surface, or of a flat one from a file with rounded coordinates, it moves only
/// sideways, and a way whose source is off by so little sideways is longer by the square of it. By no more
/// than that square may distances change, else a longer way could be taken for the shortest.
constexpr double SameSource = 1e-3;

double Length(double x, double y) { return std::sqrt(x * x + y * y); }
bool IsLess(double a, double b) { return a < b * (1 - Rounding); }

/// Returns where the line from a source behind a side to a point before it crosses the line of the side.
double Crossing(const Flat& source, const Flat& point) {
  const double height = source.y + point.y;
  return height > 0 ? (source.x * point.y + point.x * source.y) / height : point.x;
}

}  // namespace

double GeodesicBeams::Step::GetDistance(double x) const { return distance + Length(x - source.x, source.y); }
double GeodesicBeams::Step::GetDistance(const Flat& point) const {
  const double x = std::clamp(Crossing(source, point), low, high);
  return GetDistance(x) + Length(point.x - x, point.y);
}

HRESULT GeodesicBeams::FindShortest(GeodesicPath& path) {
  // Else the whole piece would be searched in vain.
  if (!_graph.AreConnected(path.start.vertices[0], path.end.vertices[0])) return E_FAIL;
  Clear();
  _start = path.start;
  _end = path.end;
  SetOutFrom(_start, 0, -1);
  while (!_heap.IsEmpty()) CrossStar(_heap.Pop());
  if (_length == HUGE_VAL) return E_FAIL;  // coordinates too large or too small to reckon with
  TraceBack(path);
  return S_OK;
}

void GeodesicBeams::Clear() {
  for (const int vertex : _touchedVertices) _vertices[vertex] = {};
  for (const int side : _touchedSides) _sides[side] = {};
  _touchedVertices.clear();
  _touchedSides.clear();
  _heap.Clear();
  _steps.clear();
  _forgotten.clear();
  _length = HUGE_VAL;
  _last = -1;
}

int GeodesicBeams::Add(const Step& step) {
  Use(step.before);
  Use(step.other);
  if (_forgotten.empty()) {
    _steps.push_back(step);
    return static_cast<int>(_steps.size()) - 1;
  }
  const int index = _forgotten.back();
  _forgotten.pop_back();
  _steps[index] = step;
  return index;
}

void GeodesicBeams::Drop(int step) {
  const auto drop = [this](int index) {
    if (index >= 0 && --_steps[index].nbUses == 0) _forgotten.push_back(index);
  };
  std::size_t next = _forgotten.size();
  for (drop(step); next < _forgotten.size(); ++next) {
    const Step& forgotten = _steps[_forgotten[next]];
    drop(forgotten.before);
    drop(forgotten.other);
  }
}

void GeodesicBeams::SetOutFrom(const GeodesicPathPoint& point, double distance, int before) {
  _graph.VisitTriangles(point, [&](int first) {
    if (_graph.IsOnTriangle(_end, first / 3))
      Arrive(distance + point.position.DistanceTo(_end.position), before);
    for (const int side : {first, _graph.Next(first), _graph.Previous(first)}) {
      const int corner = _graph.From(side);
      if (!point.IsAtVertex(corner))
        Reach(side, distance + point.position.DistanceTo(_graph.Position(corner)), before);
      if (!_graph.IsOnSide(point, side)) Light(side, 0, 1, point.position, distance, before);
    }
    return false;
  });
}

void GeodesicBeams::SetOutFromVertex(int step) {
  const int vertex = _steps[step].vertex;
  const double distance = _steps[step].distance;
  const GeodesicPathPoint point{{vertex, 0, 0}, {1, 0, 0}, _graph.Position(vertex)};
  double incoming;
  if (!FindFan(vertex, _steps[step].side, GetPointBefore(_steps[step]), incoming))
    return SetOutFrom(point, distance, step);

  double whole = 0;
  for (const Corner& corner : _fan) whole += corner.angle;
  const double half = std::numbers::pi;
  const bool isClosed = !_graph.IsBorder(_fan.back().to);
  const std::pair<double, double> outgoing[] = {
      {0, incoming - half}, {incoming + half, isClosed ? whole + incoming - half : whole}};
  double passed = 0;
  for (const Corner& corner : _fan) {
    const int from = corner.from, to = corner.to;
    const double angle = corner.angle;
    const bool startsHere = _graph.From(from) == vertex;
    const int opposite = _graph.Next(startsHere ? from : to);
    const double fromLength = _graph.GetLength(from), toLength = _graph.GetLength(to);
    const auto getPlace = [&](double direction) {  // on the opposite side
      const double before = fromLength * std::sin(direction), after = toLength * std::sin(angle - direction);
      const double place = direction <= 0 ? 0 : direction >= angle ? 1 : before / (before + after);
      return startsHere ? place : 1 - place;
    };
    for (const auto& [start, end] : outgoing) {
      const double low = std::max(start - passed, 0.), high = std::min(end - passed, angle);
      if (!(low <= high + Rounding)) continue;
      if (_graph.IsOnTriangle(_end, opposite / 3))
        Arrive(distance + point.position.DistanceTo(_end.position), step);
      if (low <= Rounding) Reach(startsHere ? opposite : from, distance + fromLength, step);
      if (high >= angle - Rounding) Reach(startsHere ? to : opposite, distance + toLength, step);
      if (low < high) Light(opposite, getPlace(low), getPlace(high), point.position, distance, step);
    }
    passed += angle;
  }
}

bool GeodesicBeams::FindFan(int vertex, int side, const QORMathPoint& point, double& angle) {
  _fan.clear();
  angle = _graph.GetAngle(side, point);
  int from = side, to = _graph.Previous(side);
  do {
    const double width = _graph.GetCornerAngle(_graph.From(from) == vertex ? from : to);
    // Triangles without area have no directions that could be told from each other.
    if (!(_graph.GetLength(from) > 0) || width > std::numbers::pi - Rounding) return false;
    _fan.push_back({from, to, width});
    if (_graph.IsBorder(to) && !_graph.IsBorder(_fan.front().from)) {
      // Begin there, and go on at the other end.
      angle = -angle;
      for (Corner& corner : _fan) {
        std::swap(corner.from, corner.to);
        angle += corner.angle;
      }
      std::reverse(_fan.begin(), _fan.end());
      to = _fan.back().to;
    }
    if (_graph.IsBorder(to)) break;
    if (!_graph.IsPlain(to)) return false;
    from = _graph.Around(to);
    to = _graph.From(from) == vertex ? _graph.Previous(from) : _graph.Next(from);
  } while (from / 3 != side / 3);
  return _fan.size() == _graph.GetSidesFrom(vertex).size();  // else surfaces touch each other at the vertex
}

void GeodesicBeams::Light(int side, double low, double high, const QORMathPoint& from, double distance,
                          int before) {
  for (int entered = _graph.Around(side); entered != side; entered = _graph.Around(entered)) {
    const Gate gate = GetGate(side, entered);
    const auto [start, end] =
        std::minmax({_graph.GetPlace(low, side, entered), _graph.GetPlace(high, side, entered)});
    AddBeam(gate,
            {.before = before,
             .side = entered,
             .left = side,
             .distance = distance,
             .source = _graph.LayOut(entered, from),
             .low = start * gate.length,
             .high = end * gate.length},
            0);
  }
}

void GeodesicBeams::CrossStar(int vertex) {
  if (const int step = std::exchange(_vertices[vertex].step, -1); step >= 0) {
    if (_steps[step].distance < _length) SetOutFromVertex(step);
    Drop(step);
  }
  _star.clear();
  for (const int side : _graph.GetSidesFrom(vertex))
    if (const int opposite = _graph.Next(side); _sides[opposite].waiting >= 0) _star.push_back(opposite);
  for (std::size_t i = 0; i < _star.size(); ++i) Cross(_star[i], vertex);  // which adds more of them
}

void GeodesicBeams::Gather(int side) {
  std::vector<int>& sorted = _waiting;
  sorted.clear();
  for (int beam = std::exchange(_sides[side].waiting, -1); beam >= 0; beam = _steps[beam].next)
    sorted.push_back(beam);
  std::sort(sorted.begin(), sorted.end(), [&](int a, int b) {
    return std::tie(_steps[a].low, _steps[a].distance, a) < std::tie(_steps[b].low, _steps[b].distance, b);
  });
  _beams.clear();
  const auto isEmpty = [&](int beam) { return !(_steps[beam].low < _steps[beam].high); };
  for (int beam : sorted) {
    while (!_beams.empty()) {
      Cut(_steps[beam], _steps[_beams.back()]);
      Cut(_steps[_beams.back()], _steps[beam]);
      if (!isEmpty(_beams.back())) break;
      Drop(_beams.back());
      _beams.pop_back();
    }
    if (isEmpty(beam)) {
      Drop(beam);
      continue;
    }
    if (const int joined = _beams.empty() ? -1 : Join(_beams.back(), beam); joined >= 0)
      _beams.back() = joined;
    else
      _beams.push_back(beam);
  }
}

/// Takes from a beam what another one at the same side reaches no later, if that leaves one piece.
void GeodesicBeams::Cut(Step& beam, const Step& by) {
  const double start = std::max(beam.low, by.low), end = std::min(beam.high, by.high);
  if (!(start < end) || (start > beam.low && end < beam.high)) return;
  const auto isNoLater = [&](double x) { return !IsLess(beam.GetDistance(x), by.GetDistance(x)); };
  if (!isNoLater(start) || !isNoLater(end)) return;
  // The difference of their distances is greatest at the ends or where both sources lie in one line.
  const Flat &a = beam.source, &b = by.source;
  const double inLine = a.x + (b.x - a.x) * a.y / (a.y - b.y);
  if (start < inLine && inLine < end && !isNoLater(inLine)) return;
  (start > beam.low ? beam.high : beam.low) = start > beam.low ? start : end;
}

/// Puts one beam in place of two beside each other that come through the same triangle from nearly the same
/// place, and returns it. Returns -1 if they stay two.
int GeodesicBeams::Join(int first, int second) {
  const Step &near = _steps[first], &far = _steps[second];
  if (near.left != far.left || near.distance != far.distance) return -1;
  const Flat apart{far.source.x - near.source.x, far.source.y - near.source.y};
  const double length = near.GetDistance(near.high), most = SameSource * length;
  const auto isSame = [&](double a, double b) { return std::abs(a - b) <= SameSource * most; };
  // The source of the wider one moves less, so the distances at both ends change alike.
  const double share = (far.high - far.low) / (far.high - near.low);
  if (!isSame(near.high, far.low) || Length(apart.x, apart.y) * std::max(share, 1 - share) > most) return -1;

  const Step both{.before = first,
                  .other = second,
                  .side = near.side,
                  .left = near.left,
                  .pivot = near.pivot,
                  .nbAround = near.nbAround,
                  .distance = near.distance,
                  .source = {near.source.x + share * apart.x, near.source.y + share * apart.y},
                  .low = near.low,
                  .high = far.high};
  for (const Step* const part : {&near, &far})
    for (const double x : {part->low, part->high})
      if (!isSame(both.GetDistance(x), part->GetDistance(x))) return -1;

  const int joined = Add(both);
  Use(joined);
  Drop(first);
  Drop(second);
  return joined;
}

void GeodesicBeams::Cross(int side, int star) {
  Gather(side);
  const Flat apex = _graph.LayOut(side, _graph.Position(_graph.Apex(side)));
  const double sideLength = _graph.GetLength(side);
  Side& known = _sides[side];
  for (const int beam : _beams) {
    const Step& step = _steps[beam];
    const double split = Crossing(step.source, apex), distance = step.GetDistance(apex);
    if (!(step.low <= split && split <= step.high && distance < known.leastToApex)) continue;
    known.leastToApex = distance;
    known.bestSplit = split;
  }

  // What passes the apex on one side leaves the triangle by one of its other sides, which a neighbour that is
  // turned alike sees running between two corners.
  const auto leave = [&](int left, const Flat& from, const Flat& to, bool isBeforeApex) {
    const double length = Length(to.x - from.x, to.y - from.y);
    const Flat unit{(to.x - from.x) / length, (to.y - from.y) / length};
    const auto layOut = [&](double x, double y) -> Flat {
      return {(x - from.x) * unit.x + (y - from.y) * unit.y, (x - from.x) * unit.y - (y - from.y) * unit.x};
    };
    // A shortest way comes into each triangle once. Around the tip of a needle lines would turn for ever.
    const int pivot = isBeforeApex ? _graph.From(side) : _graph.To(side);
    const int mostAround = static_cast<int>(_graph.GetSidesFrom(pivot).size());
    for (int entered = _graph.Around(left); entered != left; entered = _graph.Around(entered)) {
      const Gate gate = GetGate(left, entered);
      for (const int beam : _beams) {
        const Step step = _steps[beam];
        const int nbAround = step.pivot == pivot ? step.nbAround + 1 : 1;
        if (nbAround > mostAround) continue;
        const double split = Crossing(step.source, apex);
        double low = step.low, high = step.high;
        (isBeforeApex ? high : low) = std::clamp(split, low, high);
        // Lines that cross the way of the best beam to the apex are overtaken there.
        if (step.low <= split && split <= step.high && IsLess(known.leastToApex, step.GetDistance(apex))) {
          if (isBeforeApex)
            high = std::min(high, known.bestSplit);
          else
            low = std::max(low, known.bestSplit);
        }
        if (!(low < high)) continue;
        const Flat source = layOut(step.source.x, -step.source.y);
        const auto project = [&](double x) {
          const Flat through = layOut(x, 0);
          return std::clamp(source.x + (through.x - source.x) * source.y / (source.y - through.y), 0.0,
                            length);
        };
        // The border through the apex is exact, also where the source lies on the side itself.
        const double start = !isBeforeApex && low == split ? 0 : project(low);
        const double end = isBeforeApex && high == split ? length : project(high);
        const bool isAlike = _graph.From(entered) != _graph.From(left);
        AddBeam(gate,
                {.before = beam,
                 .side = entered,
                 .left = left,
                 .pivot = pivot,
                 .nbAround = nbAround,
                 .distance = step.distance,
                 .source = {isAlike ? source.x : length - source.x, source.y},
                 .low = isAlike ? start : length - end,
                 .high = isAlike ? end : length - start},
                star);
      }
    }
  };
  leave(_graph.Previous(side), {0, 0}, apex, true);
  leave(_graph.Next(side), apex, {sideLength, 0}, false);
  for (const int beam : _beams) Drop(beam);
}

GeodesicBeams::Gate GeodesicBeams::GetGate(int left, int entered) const {
  const int apex = _graph.Apex(entered);
  const QORMathPoint& position = _graph.Position(apex);
  return {.left = left,
          .side = entered,
          .apex = apex,
          .length = _graph.GetLength(entered),
          .apexAt = _graph.LayOut(entered, position),
          .endAt = _graph.LayOut(entered, _end.position),
          .beyondApex = position.DistanceTo(_end.position),
          .leadsToEnd = _graph.IsOnTriangle(_end, entered / 3)};
}

/// Lets a beam wait at its side, unless it cannot belong to a shortest way. Those that stay in the star of a
/// vertex, which may be 0, cross it at once.
void GeodesicBeams::AddBeam(const Gate& gate, const Step& beam, int star) {
  if (!(beam.high - beam.low > Rounding * gate.length) || IsOvertaken(gate, beam)) return;
  // Straight through space from the side on; in the triangle of the end that is the way itself.
  const double atLeast = beam.GetDistance(gate.endAt);
  if (!(atLeast < _length)) return;

  const int index = Add(beam);
  Use(index);
  Side& side = _sides[gate.side];
  const bool isFirst = side.waiting < 0;
  if (isFirst) _touchedSides.push_back(gate.side);
  _steps[index].next = std::exchange(side.waiting, index);

  if (gate.leadsToEnd) Arrive(atLeast, index);
  const double toApex = beam.GetDistance(gate.apexAt);
  Reach(_graph.Previous(gate.side), toApex, index);
  if (!star || !_graph.Touches(gate.side, star))
    _heap.Lower(gate.apex, toApex + gate.beyondApex);
  else if (isFirst)
    _star.push_back(gate.side);
}

/// Returns true if all that the beam lights is reached sooner along the side, from one of its ends.
bool GeodesicBeams::IsOvertaken(const Gate& gate, const Step& beam) const {
  const double toStart = _vertices[_graph.From(gate.side)].distance;
  const double toEnd = _vertices[_graph.To(gate.side)].distance;
  return IsLess(toStart + beam.high, beam.GetDistance(beam.high)) ||
         IsLess(toEnd + gate.length - beam.low, beam.GetDistance(beam.low));
}

/// Notes a way to the vertex where a side starts, across the side's triangle.
void GeodesicBeams::Reach(int side, double distance, int before) {
  const int number = _graph.From(side);
  Vertex& vertex = _vertices[number];
  if (!IsLess(distance, vertex.distance)) return;
  if (vertex.distance == HUGE_VAL) _touchedVertices.push_back(number);
  vertex.distance = distance;
  Drop(vertex.step);
  vertex.step = Add({.before = before, .vertex = number, .side = side, .distance = distance});
  Use(vertex.step);
  _heap.Lower(number, distance + _graph.Position(number).DistanceTo(_end.position));
}

void GeodesicBeams::Arrive(double length, int last) {
  if (!(length < _length)) return;
  _length = length;
  Use(last);
  Drop(_last);
  _last = last;
}

QORMathPoint GeodesicBeams::GetPointBefore(const Step& vertex) const {
  if (vertex.before < 0) return _start.position;
  const Step& before = _steps[vertex.before];
  const QORMathPoint& position = _graph.Position(vertex.vertex);
  return before.vertex ? _graph.Position(before.vertex)
                       : _graph.GetPoint(before.side, GetPlace(before, position));
}

double GeodesicBeams::GetPlace(const Step& beam, const QORMathPoint& point) const {
  // The lit part may have been cut since the point was reached.
  const double x = Crossing(beam.source, _graph.LayOut(beam.side, point));
  return std::clamp(x / _graph.GetLength(beam.side), 0., 1.);
}

void GeodesicBeams::TraceBack(GeodesicPath& path) const {
  std::vector<GeodesicPathElement> backwards;
  QORMathPoint at = _end.position;
  for (int index = _last; index >= 0;) {
    const Step& step = _steps[index];
    index = step.before;
    if (step.vertex) {
      backwards.push_back({.vertex = step.vertex});
      at = _graph.Position(step.vertex);
      continue;
    }
    const double place = GetPlace(step, at);
    at = _graph.GetPoint(step.side, place);
    if (step.other < 0)
      backwards.push_back(
          {.side = step.left, .entered = step.side, .t = _graph.GetPlace(place, step.side, step.left)});
    else if (place * _graph.GetLength(step.side) > _steps[step.other].low)
      index = step.other;
  }
  std::for_each(backwards.rbegin(), backwards.rend(), [&](const auto& element) { path.Append(element); });
  path.Close();
}
