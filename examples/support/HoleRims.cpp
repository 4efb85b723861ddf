#include "HoleRims.h"

#include <algorithm>
#include <utility>

#include "QORIPolyMesh.h"
#include "QORPolyMeshNormalComputer.h"

namespace {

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
  _isCrack = TurnNormalsIfCrack();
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

  constexpr double Flatness = 1e-5;                // of the rim's length
  constexpr double Level = 1 - 1e-6, Steep = 0.3;  // cosines
  const QORMathVector normal = _area.Normalized();
  int nbSloping = 0;
  for (int node = 0; node < _nbNodes; ++node) {
    if (std::abs((_positions[node] - _positions[0]) * normal) > Flatness * _length) return false;
    if (const double cosine = _normals[node] * normal; cosine > Steep && cosine < Level) ++nbSloping;
  }
  return 2 * nbSloping <= _nbNodes;
}

bool Rim::Surrounds(const Rim& other) const {
  constexpr double Margin = 0.1;
  return !IsShore() && other._length < _length && _surroundings * other._surroundings > 0 &&
         IsNear(other._box.GetLow(), Margin) && IsNear(other._box.GetHigh(), Margin);
}

std::vector<Hole> GatherIslands(std::vector<Hole> holes) {
  for (Hole& island : holes) {
    if (!island[0].IsShore()) continue;
    Hole* around = nullptr;
    for (Hole& hole : holes)
      if (!hole.empty() && hole[0].Surrounds(island[0]) &&
          (!around || hole[0].Length() < (*around)[0].Length()))
        around = &hole;
    if (around) around->push_back(std::exchange(island, {})[0]);
  }
  std::erase_if(holes, [](const Hole& hole) { return hole.empty(); });
  return holes;
}
