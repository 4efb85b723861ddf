// A wave starts at the way's end and reaches vertex after vertex, the nearest one first, until it has passed
// the way's start; then the way is read off backwards. Along the sides of triangles this is *Dijkstra's
// algorithm*, or A* with the straight distance to the start as its estimate. Across triangles it is a kind of
// *fast marching*: once both ends of a side know how far the wave has come, the triangle beyond is laid flat
// with the side on the x axis. The two distances fix the point from which the wave seems to come, the
// *source*, and a straight line from there to the far corner tells when the wave arrives and where it crosses
// the side, at the share `t` of its length. The source and the corner lie on different sides of the x axis,
// and the `y` of both is their height above it.
//
// Each vertex is settled once, so a search costs n log n for the n vertices that are nearer than the start.
// Where the way has to bend around a vertex, the source is only an estimate, and so the way is not always the
// shortest.
#include "GeodesicSearch.h"

#include <algorithm>
#include <cmath>

using namespace Poly::Measures;

HRESULT GeodesicSearch::Run(GeodesicPath& path, bool acrossTriangles) {
  // Along sides no way is shorter than the straight line, so vertices on the way to the target may go first.
  // The wave front needs the true order.
  _target = acrossTriangles ? nullptr : &path.start.position;
  ResetMarching();
  const HRESULT result = March(path, acrossTriangles);
  if (SUCCEEDED(result)) TraceBackImproved(path, EndEntry(path.start, acrossTriangles));
  return result;
}

void GeodesicSearch::ResetMarching() {
  for (const int vertex : _touched) _reached[vertex] = {};
  _touched.clear();
  _heap.Clear();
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
    if (acrossTriangles) UpdateAroundVertex(vertex);
  }
  return E_FAIL;  // the start lies on another part of the surface
}

void GeodesicSearch::Reach(int vertex, double distance, const GeodesicPathElement& next) {
  GeodesicGraphVertex& reached = _reached[vertex];
  if (reached.distance >= 0 && reached.distance <= distance) return;
  if (reached.distance < 0) _touched.push_back(vertex);
  reached.distance = distance;
  reached.next = next;
  _heap.Update(vertex, _target ? distance + _graph.Position(vertex).DistanceTo(*_target) : distance);
}

void GeodesicSearch::UpdateAroundVertex(int vertex) {
  for (const int side : _graph.GetSidesFrom(vertex))
    for (const int atVertex : {side, GeodesicMeshGraph::Previous(side)})
      if (AreEndsSettled(atVertex)) UpdateThroughEdge(atVertex);
}

void GeodesicSearch::UpdateThroughEdge(int side) {
  const int apex = _graph.Apex(side);
  double distance, t;
  if (!_reached[apex].settled && UnfoldAcrossEdge(side, _graph.Position(apex), distance, t))
    Reach(apex, distance, {0, side, -1, t});
}

GeodesicFlatPoint GeodesicSearch::GetSource(int side) const {
  const double from = _reached[_graph.From(side)].distance, to = _reached[_graph.To(side)].distance;
  const double length = _graph.GetLength(side);
  const double x = ((from - to) * (from + to) / length + length) / 2;
  return {x, std::sqrt(std::max(0., (from - x) * (from + x)))};
}

bool GeodesicSearch::UnfoldAcrossEdge(int side, const QORMathPoint& point, double& distance,
                                      double& t) const {
  if (_graph.IsBorder(side)) return false;
  const GeodesicFlatPoint source = GetSource(side), at = _graph.LayOut(side, point);
  distance = std::hypot(at.x - source.x, at.y + source.y);
  t = (source.x * at.y + at.x * source.y) / (at.y + source.y) / _graph.GetLength(side);
  return t > 0 && t < 1;
}

void GeodesicSearch::TraceBackImproved(GeodesicPath& path, GeodesicPathElement step) const {
  // Distances get smaller from step to step. Should rounding lead the way around in a circle, it goes on from
  // vertex to vertex after a while.
  int nbCrossings = 0;
  while (step.vertex || step.side >= 0) {
    GeodesicPathElement next;
    if (step.vertex)
      next = _reached[step.vertex].next;
    else if (++nbCrossings < _graph.GetNbTriangles())
      next = Cross(step, path.end);
    else
      next = GetNearerEnd(step.side);
    path.Append(step);
    step = next;
  }
  path.Close();
}

GeodesicPathElement GeodesicSearch::Cross(GeodesicPathElement& crossing, const GeodesicPathPoint& end) const {
  const int side = crossing.side;
  for (int other = _graph.Around(side); other != side; other = _graph.Around(other))
    if (_graph.IsOnTriangle(end, other / 3)) {
      crossing.entered = other;
      return {};
    }
  GeodesicPathElement next;
  for (int other = _graph.Around(side); other != side && next.side < 0; other = _graph.Around(other)) {
    crossing.entered = other;
    next = GetNextCrossing(other, _graph.GetPlace(crossing.t, side, other));
  }
  return next;
}

GeodesicPathElement GeodesicSearch::EndEntry(const GeodesicPathPoint& start, bool acrossTriangles) const {
  GeodesicPathElement best;
  double least = HUGE_VAL;
  const auto offer = [&](double distance, const GeodesicPathElement& step) {
    if (distance < least) least = distance, best = step;
  };
  _graph.VisitTriangles(start, [&](int first) {
    for (const int side : {first, _graph.Next(first), _graph.Previous(first)}) {
      const int vertex = _graph.From(side);
      if (const double beyond = _reached[vertex].distance; beyond >= 0)
        offer(beyond + start.position.DistanceTo(_graph.Position(vertex)), {vertex});
      double distance, t;
      if (acrossTriangles && !_graph.IsOnSide(start, side) && AreEndsSettled(side) &&
          UnfoldAcrossEdge(side, start.position, distance, t))
        offer(distance, {0, side, -1, t});
    }
    return false;
  });
  return best;
}

GeodesicPathElement GeodesicSearch::GetNearerEnd(int side) const {
  const int from = _graph.From(side), to = _graph.To(side);
  return {_reached[from].distance <= _reached[to].distance ? from : to};
}

GeodesicPathElement GeodesicSearch::GetNextCrossing(int side, double t) const {
  // The triangle and the way's end lie on the same side here.
  const GeodesicFlatPoint source = GetSource(side);
  const GeodesicFlatPoint apex = _graph.LayOut(side, _graph.Position(_graph.Apex(side)));
  const double length = _graph.GetLength(side), x = t * length;
  const double apexLeft = (source.x - x) * apex.y - source.y * (apex.x - x);  // of the way
  GeodesicPathElement next;
  if (apexLeft > 0) {
    const double endRight = source.y * (length - x);
    next = {.side = _graph.Next(side), .t = endRight / (endRight + apexLeft)};
  } else {
    const double startLeft = source.y * x;
    next = {.side = _graph.Previous(side), .t = apexLeft / (apexLeft - startLeft)};
  }
  if (_graph.IsBorder(next.side) || !AreEndsSettled(next.side)) return GetNearerEnd(side);
  const GeodesicFlatPoint nextSource = GetSource(next.side);
  const bool isNearer = std::hypot(nextSource.x - next.t * _graph.GetLength(next.side), nextSource.y) <
                        std::hypot(source.x - x, source.y);
  return isNearer ? next : GetNearerEnd(side);
}
