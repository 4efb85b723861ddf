// The same step of MAPS as for bodies (`QORMAPSVertexStar`), for a single mesh that is to be subdivided
// later. The ring of a vertex is laid flat and triangulated, and the *tracked* vertices, those of the input
// that lie in the old triangles, move into the new ones. Three things are added. A crease through the vertex
// goes on as a bar between its two neighbours there. No triangle gets longer sides than allowed. And a new
// side on the border has to stand for a stretch of the old border that can follow it when the triangle is cut
// in four (`IsSubdivisible`).
//
// Places in the ring count from 0; the vertex itself is the *centre*. `_firstTracked` and `_nextTracked` link
// the vertices in each triangle to a list.

#include "PolyRemeshingVertexRemover.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

#include "QORIPolyMeshTriangleIterator.h"
#include "QORMathConstants.h"

namespace Poly::Remeshing {

namespace {

bool StaysInCorridor(const QORMathPoint& point, const Corners& triangle) {
  // The weight of the apex is the height above the base, as a share of the apex's. Below the base anything
  // goes, as long as it stays between the other two sides.
  constexpr double LargestBulge = 0.3;
  const std::optional<Weights> weights = WeightsOfFoot(point, triangle);
  return weights && (*weights)[2] <= LargestBulge && (*weights)[0] >= 0 && (*weights)[1] >= 0;
}

QORMathPoint Middle(const QORMathPoint& a, const QORMathPoint& b) { return a * 0.5 + b * 0.5; }

}  // namespace

bool IsSubdivisible(std::span<const QORMathPoint> stretch, const Corners& triangle, int nbLevels) {
  const auto& [a, b, c] = triangle;
  if (nbLevels <= 0 || stretch.size() <= 2) return true;
  for (const QORMathPoint& point : stretch.subspan(1, stretch.size() - 2))
    if (!StaysInCorridor(point, triangle)) return false;

  const std::vector<double> lengths = GetArcLengths(stretch);
  const auto beyond =
      stretch.begin() +
      (std::lower_bound(lengths.begin() + 1, lengths.end(), lengths.back() / 2) - lengths.begin());
  const QORMathPoint middle = Middle(beyond[-1], *beyond);
  std::vector<QORMathPoint> first(stretch.begin(), beyond), second{middle};
  first.push_back(middle);
  second.insert(second.end(), beyond, stretch.end());
  nbLevels = std::min(nbLevels, MaxLevel);
  return IsSubdivisible(first, {a, middle, Middle(a, c)}, nbLevels - 1) &&
         IsSubdivisible(second, {middle, b, Middle(b, c)}, nbLevels - 1);
}

VertexRemover::VertexRemover(QORIPolyMesh& base, MapMesh& map, int levelOfSubdivisibility, double leastCrease)
    : _base(base),
      _map(map),
      _level(levelOfSubdivisibility),
      _border(base),
      _leastCrease(leastCrease),
      _creases(base.GetMaxVertexIndex() + 1),
      _nextTracked(base.GetMaxVertexIndex() + 1) {
  _firstTracked.resize(base.GetMaxTriangleIndex() + 1);
  for (const int vertex : QORIPolySurfaceVertexIterator(base))
    if (SUCCEEDED(base.GetTriangleNeighborsOfVertex(vertex, _found)) && !_found.IsEmpty())
      Track(vertex, _found[1]);
  FindCreases();
}

void VertexRemover::FindCreases() {
  const auto add = [&](int vertex, int neighbour) {
    auto& [first, second] = _creases[vertex];
    if (!first)
      first = neighbour;
    else if (!second)
      second = neighbour;
    else
      first = second = vertex;
  };
  for (const int triangle : QORIPolyMeshTriangleIterator(_base)) {
    const Triple v = VerticesOf(_base, triangle);
    const QORMathVector normal = NormalOf(CornersOf(_base, v));
    for (int side = 0; side < 3; ++side) {
      const int a = v[side], b = v[(side + 1) % 3];
      _base.GetTriangleNeighborsOfBar(a, b, _found);
      if (_found.Size() != 2 || _found[1] + _found[2] < 2 * triangle) continue;  // once for each bar
      const QORMathVector other = NormalOf(CornersOf(_base, _found[1] + _found[2] - triangle));
      if (!(normal.GetAngleTo(other) >= _leastCrease)) continue;
      add(a, b);
      add(b, a);
    }
  }
}

void VertexRemover::Track(int vertex, int triangle) {
  _nextTracked[vertex] = std::exchange(_firstTracked[triangle], vertex);
}

bool VertexRemover::ReTriangulationUnderVertex(int vertex) {
  if (!_fan.Read(_base, vertex) || _fan.GetNbNeighbours() < 3) return false;
  _vertex = vertex;
  _centre = PositionOf(_base, vertex);
  _neighbours.clear();
  for (const int neighbour : _fan.ring) _neighbours.push_back(PositionOf(_base, neighbour));
  if (!CutRing() || !StaysEven() || !FitsMesh() || !MoveTrackedVertices()) return false;
  Commit();
  return true;
}

/// Where a crease runs through the vertex, the ring is cut on both sides of it, so that a new bar continues
/// it.
bool VertexRemover::CutRing() {
  if (!_flat.Flatten(_centre, _neighbours, _fan.IsClosed() ? FlatRing::FullTurn : FlatRing::TrueAngles))
    return false;
  if (!_fan.IsClosed() && _fan.GetNbNeighbours() >= 4 && _flat.IsChordCrossed()) return false;
  _triangles.clear();
  _creasePlaces[0] = _creasePlaces[1] = 0;
  const auto [before, after] = _creases[_vertex];
  if (before == _vertex || (before && before == after)) return false;
  if (!before || !after) return _flat.Triangulate(0, 0, _triangles);

  const auto placeOf = [&](int v) {
    return static_cast<int>(std::ranges::find(_fan.ring, v) - _fan.ring.begin());
  };
  const int first = _creasePlaces[0] = placeOf(before), last = _creasePlaces[1] = placeOf(after);
  if ((_centre - _neighbours[first]).GetAngleTo(_neighbours[last] - _centre) >= _leastCrease) return false;
  const int apart = std::abs(first - last);
  if (apart == 1 || apart == _fan.GetNbNeighbours() - 1) return _flat.Triangulate(0, 0, _triangles);
  return _flat.Triangulate(first, last, _triangles) && _flat.Triangulate(last, first, _triangles);
}

/// Tells how far along the crease through the vertex a point lies, as a share of its two bars.
bool VertexRemover::IsAlongCrease(const QORMathPoint& point, double& share) const {
  constexpr double Noise = 1e-9;
  const QORMathPoint &start = _neighbours[_creasePlaces[0]], &end = _neighbours[_creasePlaces[1]];
  const double before = start.DistanceTo(_centre), after = end.DistanceTo(_centre);
  const double fromStart = start.DistanceTo(point), toCentre = point.DistanceTo(_centre),
               toEnd = end.DistanceTo(point);
  const double noise = Noise * (before + after);
  if (fromStart + toCentre <= before + noise)
    share = fromStart / (before + after);
  else if (toCentre + toEnd <= after + noise)
    share = 1 - toEnd / (before + after);
  else
    return false;
  return true;
}

bool VertexRemover::StaysEven() const {
  double longest = _longestSide;
  for (const int triangle : _fan.triangles)
    longest = std::max(longest, LongestSide(CornersOf(_base, triangle)));
  return std::ranges::all_of(_triangles, [&](const Triple& places) {
    return LongestSide({_neighbours[places[0]], _neighbours[places[1]], _neighbours[places[2]]}) <= longest;
  });
}

bool VertexRemover::FitsMesh() {
  for (const Triple& places : _triangles)
    for (int side = 0; side < 3; ++side)
      if (!FitsSide(places, side)) return false;
  if (_fan.GetNbNeighbours() > 3) return true;
  // The last vertex of a tetrahedron stays: the one new triangle is there already.
  _base.GetTriangleNeighborsOfBar(_fan.ring[0], _fan.ring[1], _found);
  return std::ranges::none_of(_found, [&](int triangle) {
    return std::ranges::count(VerticesOf(_base, triangle), _fan.ring[2]) > 0;
  });
}

bool VertexRemover::FitsSide(const Triple& places, int side) {
  const int from = places[side], to = places[(side + 1) % 3], count = _fan.GetNbNeighbours();
  const int a = _fan.ring[from], b = _fan.ring[to], c = _fan.ring[places[(side + 2) % 3]];
  _base.GetTriangleNeighborsOfBar(a, b, _found);
  const bool isChord = !_fan.IsClosed() && from == count - 1 && to == 0;
  const bool isDiagonal = to != (from + 1) % count;
  // A chord that is a bar already would close a hole of three sides.
  if (isChord || isDiagonal) return _found.IsEmpty() && (isDiagonal || CanFollowBorder(a, b, c));
  return _found.Size() == 2 || (_found.Size() == 1 && CanFollowBorder(a, b, c));
}

/// For the side ab of a new triangle that lies on the border.
bool VertexRemover::CanFollowBorder(int a, int b, int c) {
  std::vector<QORMathPoint> stretch;
  for (const int vertex :
       _border.FindStretch(a, b, [&](int v) { return v == _vertex || !_base.IsVertex(v); }))
    stretch.push_back(_map[vertex]);
  return !stretch.empty() && IsSubdivisible(stretch, {_map[a], _map[b], _map[c]}, _level);
}

bool VertexRemover::MoveTrackedVertices() {
  _moves.clear();
  for (int k = 0; k < _fan.GetNbTriangles(); ++k)
    for (int vertex = _firstTracked[_fan.triangles[k]]; vertex != 0; vertex = _nextTracked[vertex])
      _moves.push_back({vertex, k, _map[vertex]});
  std::sort(_moves.begin(), _moves.end(), [](const Move& a, const Move& b) { return a.vertex < b.vertex; });
  for (Move& move : _moves) {
    // What lies on a crease stays there, or the new triangles would cut the edge of the surface.
    double share = 0;
    if (_creasePlaces[0] != _creasePlaces[1] && _creases[move.vertex][0] &&
        IsAlongCrease(move.before, share)) {
      const auto isBeside = [&](const Triple& places) {
        return std::ranges::count(places, _creasePlaces[0]) && std::ranges::count(places, _creasePlaces[1]);
      };
      move.triangle = static_cast<int>(std::ranges::find_if(_triangles, isBeside) - _triangles.begin());
      _map[move.vertex] = _neighbours[_creasePlaces[0]] * (1 - share) + _neighbours[_creasePlaces[1]] * share;
      continue;
    }
    const QORMathPoint2D flat = ComputeConformalPoint(move.triangle, move.before);
    _map[move.vertex] = LocatePointInPlane(flat, move.triangle);
  }

  const auto isGood = [&](const Move& move) {
    return _map[move.vertex].IsFinite() && _map.IsAGoodVertex(move.vertex);
  };
  if (std::all_of(_moves.begin(), _moves.end(), isGood)) return true;
  for (const Move& move : _moves) _map[move.vertex] = move.before;
  return false;
}

/// The image in the flat ring of a point of triangle k of the fan.
QORMathPoint2D VertexRemover::ComputeConformalPoint(int k, const QORMathPoint& point) const {
  constexpr double Tiny = 1e-12;
  const Corners corners{_centre, _neighbours[k], _neighbours[(k + 1) % _neighbours.size()]};
  if (NormalOf(corners).Norm() >= Tiny)
    if (const auto weights = WeightsOfFoot(point, corners))
      return _flat.GetPoint(k, (*weights)[1], (*weights)[2]);
  for (int corner = 0; corner < 3; ++corner)
    if (point.DistanceTo(corners[corner]) < Tiny) return _flat.GetPoint(k, corner == 1, corner == 2);
  return _flat.GetPoint(k, 1.0 / 3, 1.0 / 3);
}

/// Finds the new triangle that holds the point, or that it is least outside of, and returns its place in
/// space.
QORMathPoint VertexRemover::LocatePointInPlane(const QORMathPoint2D& point, int& triangle) const {
  double least = std::numeric_limits<double>::infinity();
  Weights best{1, 0, 0};
  triangle = 0;
  for (int t = 0; t < static_cast<int>(_triangles.size()); ++t) {
    const auto corners = _flat.GetCorners(_triangles[t]);
    Weights areas;
    for (int k = 0; k < 3; ++k) {
      const QORMathVector2D a = corners[(k + 1) % 3] - point, b = corners[(k + 2) % 3] - point;
      areas[k] = a.x * b.y - a.y * b.x;
    }
    const double sum = areas[0] + areas[1] + areas[2];
    const double size =
        (std::abs(areas[0]) + std::abs(areas[1]) + std::abs(areas[2])) / std::abs(sum);  // 1 inside
    if (!(size < least)) continue;
    least = size;
    best = {areas[0] / sum, areas[1] / sum, areas[2] / sum};
    triangle = t;
    if (size == 1) break;
  }
  const Triple& places = _triangles[triangle];
  return Combine({_neighbours[places[0]], _neighbours[places[1]], _neighbours[places[2]]}, best);
}

void VertexRemover::Commit() {
  const auto [before, after] = _creases[_vertex];
  for (const auto& [neighbour, next] : {std::pair(before, after), std::pair(after, before)})
    if (neighbour) std::ranges::replace(_creases[neighbour], _vertex, next);
  _base.RemoveVertex(_vertex);
  _found.RemoveAll();
  for (const Triple& places : _triangles) {
    int number = 0;
    _base.AddTriangle(_fan.ring[places[0]], _fan.ring[places[1]], _fan.ring[places[2]], number);
    _found.Append(number);
  }
  _firstTracked.resize(_base.GetMaxTriangleIndex() + 1);
  for (const Move& move : _moves) Track(move.vertex, _found[move.triangle + 1]);
}

}  // namespace Poly::Remeshing
