#include "GeodesicSearch.h"

#include <algorithm>
#include <cmath>
#include <tuple>

namespace {

constexpr std::size_t MaxNbWays = 8;
/// On a way of more steps the triangles are so small that it hardly matters how it sets out.
constexpr std::size_t MaxNbStepsToVary = 200;

}  // namespace

HRESULT GeodesicSearch::Run(const GeodesicPath& path, bool acrossTriangles, std::vector<GeodesicPath>& ways) {
  // Along sides no way is shorter than the straight line, so vertices on the way to the target may go first.
  // The wave front needs the true order.
  _target = acrossTriangles ? nullptr : &path.start.position;
  const HRESULT result = March(path, acrossTriangles);
  if (SUCCEEDED(result))
    for (const GeodesicPathElement& step : GetFirstSteps(path.start, acrossTriangles)) {
      TraceBack(ways.emplace_back(path), step);
      if (ways.front().elements.size() > MaxNbStepsToVary) break;
    }

  for (const int vertex : _touched) _reached[vertex] = {};
  _touched.clear();
  _heap.Clear();
  return result;
}

HRESULT GeodesicSearch::March(const GeodesicPath& path, bool acrossTriangles) {
  for (const int vertex : path.end.vertices)
    if (vertex) Reach(vertex, path.end.position.DistanceTo(_graph.Position(vertex)), {});
  const auto isSettled = [&](int vertex) { return vertex == 0 || _reached[vertex].settled; };

  while (!_heap.IsEmpty()) {
    const int vertex = _heap.Pop();
    _reached[vertex].settled = true;
    if (std::all_of(path.start.vertices.begin(), path.start.vertices.end(), isSettled)) return S_OK;

    const double distance = _reached[vertex].distance;
    for (const int neighbour : _graph.GetNeighbours(vertex))
      if (!_reached[neighbour].settled)
        Reach(neighbour, distance + _graph.Position(vertex).DistanceTo(_graph.Position(neighbour)), {vertex});
    if (!acrossTriangles) continue;
    for (const int side : _graph.GetSidesFrom(vertex)) {
      if (isSettled(_graph.To(side))) UpdateThroughEdge(side);
      if (isSettled(_graph.Apex(side))) UpdateThroughEdge(GeodesicMeshGraph::Previous(side));
    }
  }
  return E_FAIL;  // the start lies on another part of the surface
}

void GeodesicSearch::Reach(int vertex, double distance, const GeodesicPathElement& next) {
  Reached& reached = _reached[vertex];
  if (reached.distance >= 0 && reached.distance <= distance) return;
  if (reached.distance < 0) _touched.push_back(vertex);
  reached.distance = distance;
  reached.next = next;
  _heap.Update(vertex, _target ? distance + _graph.Position(vertex).DistanceTo(*_target) : distance);
}

void GeodesicSearch::UpdateThroughEdge(int side) {
  const int apex = _graph.Apex(side);
  double distance, t;
  if (!_reached[apex].settled && UnfoldAcrossEdge(side, _graph.Position(apex), distance, t))
    Reach(apex, distance, {0, side, t});
}

GeodesicFlatPoint GeodesicSearch::GetSource(int side) const {
  const double from = _reached[_graph.From(side)].distance, to = _reached[_graph.To(side)].distance;
  const double length = _graph.GetLength(side);
  const double x = ((from - to) * (from + to) / length + length) / 2;
  return {x, std::sqrt(std::max(0., (from - x) * (from + x)))};
}

bool GeodesicSearch::UnfoldAcrossEdge(int side, const QORMathPoint& point, double& distance,
                                      double& t) const {
  if (_graph.Across(side) < 0) return false;
  const GeodesicFlatPoint source = GetSource(side), at = _graph.LayOut(side, point);
  distance = std::hypot(at.x - source.x, at.y + source.y);
  t = (source.x * at.y + at.x * source.y) / (at.y + source.y) / _graph.GetLength(side);
  return t > 0 && t < 1;
}

void GeodesicSearch::TraceBack(GeodesicPath& path, GeodesicPathElement step) const {
  // Distances get smaller from step to step. Should rounding lead the way around in a circle, it goes on from
  // vertex to vertex after a while.
  int nbCrossings = 0;
  while (step.vertex || step.side >= 0) {
    path.Append(step);
    if (step.vertex) {
      step = _reached[step.vertex].next;
      continue;
    }
    const int entered = _graph.Across(step.side);
    if (_graph.IsOnTriangle(path.end, entered / 3)) break;
    step = ++nbCrossings < _graph.GetNbTriangles() ? GetNextCrossing(entered, 1 - step.t)
                                                   : GetNearerEnd(entered);
  }
  path.Close();
}

std::vector<GeodesicPathElement> GeodesicSearch::GetFirstSteps(const GeodesicPathPoint& start,
                                                               bool acrossTriangles) const {
  struct Candidate {
    double distance;
    GeodesicPathElement step;
  };
  std::vector<Candidate> candidates;
  _graph.VisitTriangles(start, [&](int first) {
    for (const int side : {first, _graph.Next(first), _graph.Previous(first)}) {
      const int vertex = _graph.From(side);
      if (const double beyond = _reached[vertex].distance; beyond >= 0)
        candidates.push_back({beyond + start.position.DistanceTo(_graph.Position(vertex)), {vertex}});
      double distance, t;
      if (acrossTriangles && !_graph.IsOnSide(start, side) && AreEndsSettled(side) &&
          UnfoldAcrossEdge(side, start.position, distance, t))
        candidates.push_back({distance, {0, side, t}});
    }
    return false;
  });
  std::sort(candidates.begin(), candidates.end(), [](const Candidate& a, const Candidate& b) {
    return std::tie(a.distance, a.step.vertex, a.step.side) <
           std::tie(b.distance, b.step.vertex, b.step.side);
  });
  std::vector<GeodesicPathElement> steps;
  for (const Candidate& candidate : candidates)
    if (steps.size() < MaxNbWays &&
        (steps.empty() || candidate.step.vertex == 0 || steps.back().vertex != candidate.step.vertex))
      steps.push_back(candidate.step);
  return steps;
}

GeodesicPathElement GeodesicSearch::GetNearerEnd(int side) const {
  const int from = _graph.From(side), to = _graph.To(side);
  return {_reached[from].distance <= _reached[to].distance ? from : to};
}

GeodesicPathElement GeodesicSearch::GetNextCrossing(int side, double t) const {
  // The triangle and the way's end lie on the same side here.
  const GeodesicFlatPoint source = GetSource(side),
                          apex = _graph.LayOut(side, _graph.Position(_graph.Apex(side)));
  const double length = _graph.GetLength(side), x = t * length;
  const double apexLeft = (source.x - x) * apex.y - source.y * (apex.x - x);  // of the way
  GeodesicPathElement next;
  if (apexLeft > 0) {
    const double endRight = source.y * (length - x);
    next = {0, _graph.Next(side), endRight / (endRight + apexLeft)};
  } else {
    const double startLeft = source.y * x;
    next = {0, _graph.Previous(side), apexLeft / (apexLeft - startLeft)};
  }
  if (_graph.Across(next.side) < 0 || !AreEndsSettled(next.side)) return GetNearerEnd(side);
  const GeodesicFlatPoint nextSource = GetSource(next.side);
  const bool isNearer = std::hypot(nextSource.x - next.t * _graph.GetLength(next.side), nextSource.y) <
                        std::hypot(source.x - x, source.y);
  return isNearer ? next : GetNearerEnd(side);
}
