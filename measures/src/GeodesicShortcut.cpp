#include "GeodesicShortcut.h"

#include <algorithm>
#include <numbers>

using namespace Poly::Measures;

namespace {

using Flat = GeodesicFlatPoint;

/// Of one search, which then has taken some tenths of a second.
constexpr std::size_t MostSteps = 500'000;
/// Part of a length, or of a full turn, that may be rounding.
constexpr double Rounding = 1e-11;

double Length(double x, double y) { return std::sqrt(x * x + y * y); }

/// Returns where the line from a source behind a side to a point before it crosses the line of the side.
double Crossing(const Flat& source, const Flat& point) {
  const double height = source.y + point.y;
  return height > 0 ? (source.x * point.y + point.x * source.y) / height : point.x;
}

}  // namespace

double GeodesicShortcut::Step::GetDistance(double x) const {
  return distance + Length(x - source.x, source.y);
}

double GeodesicShortcut::Step::GetDistance(const Flat& point) const {
  const double x = std::clamp(Crossing(source, point), low, high);
  return GetDistance(x) + Length(point.x - x, point.y);
}

GeodesicShortcut::Outcome GeodesicShortcut::Improve(GeodesicPath& path, double length) {
  for (const int vertex : _touched) _distances[vertex] = HUGE_VAL;
  _touched.clear(), _steps.clear();
  _waiting = {};
  _end = path.end;
  _rounding = Rounding * length;
  _length = length - _rounding;
  _last = -1;

  const auto isDone = [this] { return _waiting.empty() || _waiting.top().first >= _length; };
  SetOutFrom(path.start, 0, -1);
  while (!isDone() && _steps.size() < MostSteps) {
    const int index = _waiting.top().second;
    _waiting.pop();
    const Step& step = _steps[index];
    if (!step.vertex) {
      if (!IsOvertaken(step)) Cross(index);
    } else if (step.distance == _distances[step.vertex] && CanBendAt(step.vertex)) {
      SetOutFrom(path.GetPoint(GeodesicPathElement{step.vertex}), step.distance, index);
    }
  }
  if (_last >= 0) TraceBack(path);
  return {.isShorter = _last >= 0, .isSure = isDone()};
}

void GeodesicShortcut::TraceBack(GeodesicPath& path) const {
  std::vector<GeodesicPathElement> backwards;
  for (int index = _last; index >= 0; index = _steps[index].before) {
    const Step& step = _steps[index];
    backwards.push_back({.vertex = step.vertex, .side = step.left, .entered = step.side, .t = 0.5});
  }
  path.elements.clear();
  std::for_each(backwards.rbegin(), backwards.rend(), [&](const auto& element) { path.Append(element); });
  path.Close();
}

void GeodesicShortcut::SetOutFrom(const GeodesicPathPoint& point, double distance, int before) {
  _graph.VisitTriangles(point, [&](int first) {
    if (_graph.IsOnTriangle(_end, first / 3))
      Arrive(distance + point.position.DistanceTo(_end.position), before);
    for (const int side : {first, _graph.Next(first), _graph.Previous(first)}) {
      const int corner = _graph.From(side);
      if (!point.IsAtVertex(corner))
        Reach(corner, distance + point.position.DistanceTo(_graph.Position(corner)), before);
      if (_graph.IsOnSide(point, side)) continue;
      for (int entered = _graph.Around(side); entered != side; entered = _graph.Around(entered))
        AddBeam({.before = before,
                 .side = entered,
                 .left = side,
                 .distance = distance,
                 .source = _graph.LayOut(entered, point.position),
                 .low = 0,
                 .high = _graph.GetLength(side)});
    }
    return false;
  });
}

void GeodesicShortcut::Cross(int step) {
  const Step beam = _steps[step];
  const int vertex = _graph.Apex(beam.side);
  const Flat apex = _graph.LayOut(beam.side, _graph.Position(vertex));
  Reach(vertex, beam.GetDistance(apex), step);

  // What passes the apex on one side leaves the triangle by one of its other sides, which a neighbour that is
  // turned alike sees running between two corners.
  const double split = Crossing(beam.source, apex);
  const auto leave = [&](int side, const Flat& from, const Flat& to, double low, double high) {
    if (_graph.IsBorder(side) || !(low < high)) return;
    const double length = Length(to.x - from.x, to.y - from.y);
    const Flat unit{(to.x - from.x) / length, (to.y - from.y) / length};
    const auto layOut = [&](double x, double y) -> Flat {
      return {(x - from.x) * unit.x + (y - from.y) * unit.y, (x - from.x) * unit.y - (y - from.y) * unit.x};
    };
    const Flat source = layOut(beam.source.x, -beam.source.y);
    const auto project = [&](double x) {
      const Flat through = layOut(x, 0);
      return std::clamp(source.x + (through.x - source.x) * source.y / (source.y - through.y), 0.0, length);
    };
    const double start = project(low), end = project(high);
    for (int entered = _graph.Around(side); entered != side; entered = _graph.Around(entered))
      if (_graph.From(entered) != _graph.From(side))
        AddBeam({.before = step,
                 .side = entered,
                 .left = side,
                 .distance = beam.distance,
                 .source = source,
                 .low = start,
                 .high = end});
      else
        AddBeam({.before = step,
                 .side = entered,
                 .left = side,
                 .distance = beam.distance,
                 .source = {length - source.x, source.y},
                 .low = length - end,
                 .high = length - start});
  };
  leave(_graph.Previous(beam.side), {0, 0}, apex, beam.low, std::min(beam.high, split));
  leave(_graph.Next(beam.side), apex, {_graph.GetLength(beam.side), 0}, std::max(beam.low, split), beam.high);
}

void GeodesicShortcut::AddBeam(const Step& beam) {
  // A beam without width runs along the border of another one.
  if (!(beam.high - beam.low > _rounding) || IsOvertaken(beam)) return;
  // Straight through space from the side on; in the triangle of the end that is the way itself.
  const double atLeast = beam.GetDistance(_graph.LayOut(beam.side, _end.position));
  if (!(atLeast < _length)) return;
  Push(beam, atLeast);
  if (_graph.IsOnTriangle(_end, beam.side / 3)) Arrive(atLeast, static_cast<int>(_steps.size()) - 1);
}

void GeodesicShortcut::Reach(int vertex, double distance, int before) {
  if (!(distance < _distances[vertex] - _rounding)) return;
  if (_distances[vertex] == HUGE_VAL) _touched.push_back(vertex);
  _distances[vertex] = distance;
  Push({.before = before, .vertex = vertex, .distance = distance},
       distance + _graph.Position(vertex).DistanceTo(_end.position));
}

void GeodesicShortcut::Push(const Step& step, double atLeast) {
  _waiting.emplace(atLeast, static_cast<int>(_steps.size()));
  _steps.push_back(step);
}

void GeodesicShortcut::Arrive(double length, int last) {
  if (length < _length) _length = length, _last = last;
}

/// Returns true if all that the beam lights is reached sooner along the side, from one of its ends.
bool GeodesicShortcut::IsOvertaken(const Step& beam) const {
  return _distances[_graph.From(beam.side)] + beam.high + _rounding < beam.GetDistance(beam.high) ||
         _distances[_graph.To(beam.side)] + _graph.GetLength(beam.side) - beam.low + _rounding <
             beam.GetDistance(beam.low);
}

/// Returns true if a shortest way can bend at the vertex. It can on the border, where more than two triangles
/// meet at a bar, and where the triangles make more than a full turn, perhaps together with those of another
/// vertex at the same place.
bool GeodesicShortcut::CanBendAt(int vertex) const {
  double angle = 0;
  for (const int side : _graph.GetSidesFrom(vertex)) {
    if (!_graph.IsPlain(side) || !_graph.IsPlain(_graph.Previous(side)) ||
        _graph.GetLength(side) <= _rounding)
      return true;
    angle += _graph.GetCornerAngle(side);
  }
  return angle > 2 * std::numbers::pi * (1 + Rounding);
}
