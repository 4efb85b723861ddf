#include "HoleRims.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <set>
#include <utility>

#include "QORIPolyMesh.h"
#include "QORMathConstants.h"
#include "QORPolyMeshNormalComputer.h"

namespace {

constexpr double Level = 1 - 1e-6;  // the cosine between directions that count as one

QORMathPoint ReadPosition(const QORIPolyMesh& mesh, int vertex) {
  QORMathPoint position;
  mesh.GetVertexPosition(vertex, position);
  return position;
}

}  // namespace

std::vector<Loop> FindLoops(const QORIPolyMesh& mesh, std::multimap<int, int> bars) {
  std::vector<Loop> loops;
  while (!bars.empty()) {
    const auto first = bars.begin();
    Loop loop{first->first};
    for (int at = first->second; bars.contains(at);) {
      QORMathVector normal;
      QORPolyMeshNormalComputer::ComputeVertexNormal(mesh, at, normal);
      const auto getAngle = [&, here = ReadPosition(mesh, at)](const auto& bar) {
        return (ReadPosition(mesh, loop.back()) - here)
            .GetAngleTo(ReadPosition(mesh, bar.second) - here, normal);
      };
      const auto next =
          std::min_element(bars.lower_bound(at), bars.upper_bound(at),
                           [&](const auto& a, const auto& b) { return getAngle(a) < getAngle(b); });
      if (next == first) {
        loops.push_back(loop);
        break;
      }
      loop.push_back(std::exchange(at, bars.extract(next).mapped()));
    }
    bars.erase(first);
  }
  return loops;
}

std::vector<Loop> SplitAtRepeats(const std::vector<Loop>& loops) {
  std::vector<Loop> parts;
  for (const Loop& loop : loops) {
    Loop path;
    std::map<int, std::size_t> onPath;
    for (const int vertex : loop) {
      if (const auto [before, isNew] = onPath.try_emplace(vertex, path.size()); isNew) {
        path.push_back(vertex);
      } else {
        parts.emplace_back(path.begin() + before->second, path.end());
        for (; path.back() != vertex; path.pop_back()) onPath.erase(path.back());
      }
    }
    parts.push_back(path);
  }
  return parts;
}

Rim::Rim(const QORIPolyMesh& mesh, const Loop& loop)
    : QORIPolyHoleBoundary(static_cast<int>(loop.size())), vertices(loop) {
  QORRawCollint around;
  for (int node = 0; node < _nbNodes; ++node) {
    _positions[node] = ReadPosition(mesh, loop[node]);
    QORPolyMeshNormalComputer::ComputeVertexNormal(mesh, loop[node], _normals[node]);
    _box.AddInside(_positions[node]);
    _surroundings += _normals[node];
    if (node > 1) _area += (_positions[node] - _positions[0]) ^ (_positions[node - 1] - _positions[0]);
    mesh.GetTriangleNeighborsOfVertex(loop[node], around);
    for (const int triangle : around) {
      QORMathPoint p[3];
      mesh.GetTrianglePoints(triangle, p[0], p[1], p[2]);
      std::rotate(p, std::find(p, p + 2, _positions[node]), p + 3);
      _adjTriangles[node].emplace_back(p[1], p[2]);
    }
  }
  _length = Length();
  _isFlat = IsInPlane(*this);
  if (_isFlat) CountDomeNodes(mesh);
  constexpr double Upright = 1e-3;  // a cosine
  _isShore = _area.Normalized() * _surroundings < -Upright * _nbNodes;
  _isCrack = TurnNormalsIfCrack();
}

void Rim::CountDomeNodes(const QORIPolyMesh& mesh) {
  constexpr double Steep = 0.3;                   // a cosine
  constexpr double Nearest = 0.2, Farthest = 10;  // where domes get level, as shares of half the width
  const QORMathVector up = _area.Normalized();
  const double halfWidth = std::sqrt(_area.Norm() / 2 / QORPI);
  const std::set<int> onRim(vertices.begin(), vertices.end());
  const auto getSlope = [&](const QORMathVector& normal) {
    return std::acos(std::clamp(normal * up, -1.0, 1.0));
  };
  QORRawCollint around;
  for (int node = 0; node < _nbNodes; ++node) {
    const double cosine = _normals[node] * up;
    if (cosine <= Steep || cosine >= Level) continue;
    // The normal at the rim is that of the triangles beside it, half a row away; one row away, it is between
    // theirs and that of the next ones.
    const double slope = getSlope(_normals[node]);
    double outerSlope = 0, distance = 0;
    int nbOuter = 0;
    mesh.GetTriangleNeighborsOfVertex(vertices[node], around);
    for (const int triangle : around) {
      int corners[3];
      mesh.GetTriangle(triangle, corners);
      for (const int corner : corners) {
        if (onRim.contains(corner)) continue;
        QORMathVector normal;
        QORPolyMeshNormalComputer::ComputeVertexNormal(mesh, corner, normal);
        outerSlope += getSlope(normal);
        distance += ReadPosition(mesh, corner).DistanceTo(_positions[node]);
        ++nbOuter;
      }
    }
    if (nbOuter == 0) continue;
    const double bend = 2 * (outerSlope / nbOuter - slope);  // over one row
    const double wayToLevel = (slope - bend / 2) / bend * distance / nbOuter;
    _nbAtDome += wayToLevel > Nearest * halfWidth && wayToLevel < Farthest * halfWidth;
  }
}

bool Rim::TurnNormalsIfCrack() {
  const auto getAngle = [this](int node) {
    return (At(node - 1) - At(node)).GetAngleTo(At(node + 1) - At(node));
  };
  int tip = 0;
  for (int node = 1; node < _nbNodes; ++node)
    if (getAngle(node) < getAngle(tip)) tip = node;

  // Walks down both sides from the sharpest tip, always over the shorter bridge.
  std::vector<QORMathVector> sums(_nbNodes);
  double twiceArea = 0, squares = 0;
  for (int ahead = tip, behind = tip + _nbNodes - 1; behind - ahead > 1;) {
    const bool goesAhead = At(ahead + 1).DistanceTo(At(behind)) < At(ahead).DistanceTo(At(behind - 1));
    const int third = goesAhead ? ahead + 1 : behind - 1;
    const QORMathVector normal = (At(behind) - At(ahead)) ^ (At(third) - At(ahead));
    for (const int node : {ahead, behind, third}) sums[node % _nbNodes] += normal;
    twiceArea += normal.Norm();
    (goesAhead ? ahead : behind) = third;
  }
  constexpr double CrackWidth = 0.03;  // of a side's length
  for (int node = 0; node < _nbNodes; ++node) squares += At(node).SquareDistanceTo(At(node + 1));
  if (!(twiceArea < CrackWidth * squares)) return false;

  for (int node = 0; node < _nbNodes; ++node)
    if (sums[node] != QORMathVector()) _normals[node] = sums[node].Normalized();
  return true;
}

bool Rim::WantsLid() const {
  if (_isCrack) return true;

  constexpr double FarLonger = 8;
  std::vector<double> sides;
  for (int node = 0; node < _nbNodes; ++node)
    sides.push_back(_positions[node].DistanceTo(_positions[(node + 1) % _nbNodes]));
  std::sort(sides.begin(), sides.end());
  if (sides.back() > FarLonger * sides[(sides.size() - 1) / 2]) return true;

  if (LiesBetweenFaces()) return true;
  if (!_isFlat) return false;
  // A dome can only end at a round rim. Corners and straight lines are those of a flat face.
  constexpr double Corner = 0.7;  // a cosine
  const auto isRoundAt = [this](int node) {
    const double bend = (At(node) - At(node - 1)).Normalized() * (At(node + 1) - At(node)).Normalized();
    return bend > Corner && bend < Level;
  };
  int nbRound = 0;
  for (int node = 0; node < _nbNodes; ++node) nbRound += isRoundAt(node);
  if (2 * nbRound <= _nbNodes) return true;

  return 2 * _nbAtDome <= _nbNodes;
}

bool Rim::LiesBetweenFaces() const {
  if (_isFlat) return false;
  const auto isInPlane = [](const QORMathPoint& node, const auto& triangles) {
    std::vector<QORMathVector> normals;
    for (const auto& [next, last] : triangles)
      normals.push_back(((next - node) ^ (last - node)).Normalized());
    return std::ranges::all_of(normals,
                               [&](const QORMathVector& normal) { return normal * normals[0] > Level; });
  };
  int nbInPlane = 0;
  for (int node = 0; node < _nbNodes; ++node) nbInPlane += isInPlane(_positions[node], _adjTriangles[node]);
  return 2 * nbInPlane > _nbNodes;
}

bool Rim::IsInPlane(const Rim& other) const {
  constexpr double Flatness = 1e-5;  // of the rim's length
  const QORMathVector normal = _area.Normalized();
  return std::all_of(other._positions.begin(), other._positions.end(), [&](const QORMathPoint& position) {
    return std::abs((position - _positions[0]) * normal) <= Flatness * _length;
  });
}

bool Rim::IsBackOf(const QORMathVector& normal) const {
  return std::any_of(_normals.begin(), _normals.end(),
                     [&](const QORMathVector& at) { return at * normal < -Level; });
}

std::array<int, 2> Rim::GetViewAxes() const {
  const double x = std::abs(_area.x), y = std::abs(_area.y), z = std::abs(_area.z);
  const int axis = x >= y && x >= z ? 0 : y >= z ? 1 : 2;
  const int u = (axis + 1) % 3, v = (axis + 2) % 3;
  return _area[axis] < 0 ? std::array{v, u} : std::array{u, v};
}

bool Rim::RunsAround(const QORMathPoint& point) const {
  const auto [u, v] = GetViewAxes();
  bool isInside = false;
  for (int node = 0; node < _nbNodes; ++node) {
    const QORMathPoint &a = At(node), &b = At(node + 1);
    if ((a[v] > point[v]) == (b[v] > point[v])) continue;
    if (a[u] + (point[v] - a[v]) / (b[v] - a[v]) * (b[u] - a[u]) > point[u]) isInside = !isInside;
  }
  return isInside;
}

bool Rim::BoundsFaceWith(const Rim& inner) const {
  if (!_isFlat || !inner._isFlat || _area * inner._area >= 0 || !_box.IsContaining(inner._box.GetLow(), 0) ||
      !_box.IsContaining(inner._box.GetHigh(), 0))
    return false;
  const QORMathVector normal = _area.Normalized();
  return IsInPlane(inner) && !IsBackOf(normal) && !inner.IsBackOf(normal) && RunsAround(inner._positions[0]);
}

bool Rim::BoundsWallWith(const Rim& other, int& first) const {
  constexpr int FewestSides = 6;  // Missing triangles may face each other, too.
  constexpr double Across = 0.5, Rounding = 1e-5;
  if (!_isFlat || !other._isFlat || _nbNodes != other._nbNodes || _nbNodes < FewestSides) return false;
  const QORMathVector way = other._box.GetBoxCenter() - _box.GetBoxCenter(), direction = way.Normalized();
  const double from = _surroundings * direction / _nbNodes, to = other._surroundings * direction / _nbNodes;
  const bool looksAway = from < -Across && to > Across,
             isStep = std::min(std::abs(from), std::abs(to)) > Across && from * to > 0 &&
                      _isShore != other._isShore;
  if (!looksAway && !isStep) return false;
  const auto isOpposite = [&](int node, int facing) {
    return (At(node) + way).DistanceTo(other._positions[facing]) <= Rounding * _length;
  };
  for (first = 0; first < _nbNodes && !isOpposite(0, first);) ++first;
  for (int node = 0; node < _nbNodes; ++node)
    if (first == _nbNodes || !isOpposite(node, (first - node + _nbNodes) % _nbNodes)) return false;
  return true;
}

bool Rim::Surrounds(const Rim& other) const {
  constexpr double Margin = 0.1;
  return !IsShore() && other.IsShore() && other._length < _length &&
         _surroundings * other._surroundings > 0 && IsNear(other._box.GetLow(), Margin) &&
         IsNear(other._box.GetHigh(), Margin);
}

bool IsFaceWithInnerRims(const Hole& hole) {
  const Loop& outer = hole[0].vertices;
  if (hole.size() == 1)
    return std::set<int>(outer.begin(), outer.end()).size() < outer.size() && hole[0].IsFlat() &&
           hole[0].WantsLid();
  return std::all_of(hole.begin() + 1, hole.end(),
                     [&](const Rim& inner) { return hole[0].BoundsFaceWith(inner); });
}

std::vector<Hole> GatherIslands(std::vector<Hole> holes) {
  // The largest first: an inner rim of one face cannot be the outer rim of another.
  std::vector<Hole*> order;
  for (Hole& hole : holes) order.push_back(&hole);
  std::stable_sort(order.begin(), order.end(),
                   [](const Hole* a, const Hole* b) { return (*a)[0].GetSize() > (*b)[0].GetSize(); });
  for (Hole* const inner : order) {
    Hole* around = nullptr;
    for (Hole& hole : holes)
      if (!hole.empty() && &hole != inner &&
          (hole[0].Surrounds((*inner)[0]) || hole[0].BoundsFaceWith((*inner)[0])) &&
          (!around || hole[0].GetSize() < (*around)[0].GetSize()))
        around = &hole;
    if (!around) continue;
    around->insert(around->end(), inner->begin(), inner->end());
    inner->clear();
  }
  std::erase_if(holes, [](const Hole& hole) { return hole.empty(); });
  return holes;
}

void GatherWalls(std::vector<Hole>& holes) {
  std::vector<int> order(holes.size());  // rims of equal lengths in a row
  std::iota(order.begin(), order.end(), 0);
  const auto getLength = [&](int hole) { return holes[hole][0].GetLength(); };
  std::ranges::stable_sort(order, {}, getLength);
  struct Pair {
    double distance;
    int from, to;
    auto operator<=>(const Pair&) const = default;
  };
  std::vector<Pair> pairs;
  constexpr double Rounding = 1e-5;
  for (auto from = order.begin(); from != order.end(); ++from)
    for (auto to = from + 1; to != order.end() && getLength(*to) <= (1 + Rounding) * getLength(*from); ++to)
      if (int first; holes[*from][0].BoundsWallWith(holes[*to][0], first))
        pairs.push_back({holes[*from][0].GetDistanceTo(holes[*to][0]), *from, *to});
  std::ranges::sort(pairs);
  for (const auto& [distance, from, to] : pairs) {
    if (holes[from].size() != 1 || holes[to].size() != 1) continue;
    holes[from].push_back(holes[to][0]);
    holes[to].clear();
  }
  std::erase_if(holes, [](const Hole& hole) { return hole.empty(); });
}
