#include "PolyFreeParts.h"

#include <algorithm>
#include <cmath>
#include <unordered_map>

#include "PolyBarTriangles.h"

using namespace Poly::Builders;

namespace {

using Mesh = PolySegmentedMesh;
using Neighbour = Mesh::Neighbour;

constexpr double LargestTurn = 0.61;  ///< radians that a surface turns by, on average, where parts go on
constexpr double LargestTurnOfFaces = 0.35;  ///< the same between two parts that are large enough to be faces
constexpr int LeastFace = 100;               ///< so many triangles
const double CosFlat = std::cos(0.09);       ///< sides that turn less are no gap in a crease

/// Calls `act(a, b, length, cosine, isSmooth)` for each side between two free triangles, with the cosine of
/// the angle between their planes. Across a needle, the triangles beyond it are neighbours.
template <class Act>
void ForEachFreeSide(const Mesh& mesh, Act act) {
  const auto isFree = [&](const Neighbour& next) {
    return next.triangle >= 0 && !mesh.regionOf[next.triangle] && !mesh.IsNeedle(next.triangle);
  };
  for (int t = 0; t < mesh.Size(); ++t)
    for (int side = 0; side < 3 && !mesh.regionOf[t]; ++side) {
      const Neighbour &next = mesh.neighbours[t][side], &beyond = mesh.neighbours[t][(side + 1) % 3];
      if (!isFree(next)) continue;
      const double length = mesh.Corner(t, side).DistanceTo(mesh.Corner(t, (side + 1) % 3));
      const auto cosineTo = [&](int other) {
        return std::min(1.0, std::abs(mesh.normals[next.triangle] * mesh.normals[other]));
      };
      if (!mesh.IsNeedle(t)) {
        if (t < next.triangle) act(t, next.triangle, length, cosineTo(t), next.isSmooth);
      } else if (isFree(beyond)) {
        act(beyond.triangle, next.triangle, length, cosineTo(beyond.triangle),
            mesh.normals[next.triangle] * mesh.normals[beyond.triangle] >= Poly::CosSharp);
      }
    }
}

/// Unites parts along smooth sides, unless these parts meet along a crease.
class Uniter {
 public:
  /// The parts may have several triangles already.
  explicit Uniter(Poly::DisjointSets& parts)
      : _parts(parts), _borders(parts.Size()), _sizes(parts.Size()), _borderOf(parts.Size()) {
    for (int t = 0; t < parts.Size(); ++t) {
      _borderOf[t] = t;
      ++_sizes[parts.Find(t)];
    }
  }

  /// A side between two parts. All sides have to be there before the first two parts are united.
  void AddSide(int a, int b, double length, double cosine, bool isSmooth) {
    a = _parts.Find(a), b = _parts.Find(b);
    if (a == b) return;
    if (isSmooth) _smoothSides.push_back({1 - cosine, std::min(a, b), std::max(a, b)});
    for (Border* const border : {&_borders[a][b], &_borders[b][a]})
      *border += {length, length * std::acos(cosine)};
  }

  void Run() {
    std::ranges::sort(_smoothSides);
    // What a crease kept apart may go on in each other once both have grown around its end.
    for (std::size_t before = 0; before != _smoothSides.size();) {
      before = _smoothSides.size();
      std::erase_if(_smoothSides,
                    [this](const Side& side) { return UniteIfSmooth(side.first, side.second); });
    }
  }

 private:
  struct Side {
    double turn;  ///< grows with the angle
    int first, second;
    auto operator<=>(const Side&) const = default;
  };
  struct Border {
    double length = 0;
    double turn = 0;  ///< the sum of the angles at its sides, each times the side's length

    void operator+=(const Border& other) { length += other.length, turn += other.turn; }
  };

  /// Returns true if the triangles are in one part then.
  bool UniteIfSmooth(int a, int b) {
    a = _parts.Find(a), b = _parts.Find(b);
    if (a == b) return true;
    int kept = _borderOf[a], gone = _borderOf[b];
    const double largestTurn =
        std::min(_sizes[kept], _sizes[gone]) < LeastFace ? LargestTurn : LargestTurnOfFaces;
    if (const Border& between = _borders[kept][gone]; between.turn > largestTurn * between.length)
      return false;
    if (_borders[kept].size() < _borders[gone].size()) std::swap(kept, gone);
    _parts.Unite(a, b);
    _borderOf[_parts.Find(a)] = kept;
    _sizes[kept] += _sizes[gone];

    _borders[kept].erase(gone);
    for (const auto& [other, border] : _borders[gone]) {
      if (other == kept) continue;
      _borders[other].erase(gone);
      _borders[other][kept] += border;
      _borders[kept][other] += border;
    }
    _borders[gone] = {};
    return true;
  }

  Poly::DisjointSets& _parts;
  std::vector<Side> _smoothSides;
  std::vector<std::unordered_map<int, Border>> _borders;  ///< with others, by their numbers in this list
  std::vector<int> _sizes;                                ///< in triangles, by the same numbers
  std::vector<int> _borderOf;                             ///< that number, by the part's first triangle
};

}  // namespace

Poly::DisjointSets Poly::FindFreeParts(const PolySegmentedMesh& mesh) {
  DisjointSets connected(mesh.Size());
  ForEachFreeSide(mesh, [&](int a, int b, double, double, bool isSmooth) {
    if (isSmooth) connected.Unite(a, b);
  });
  // Most parts have no crease inside.
  std::vector<bool> isCreased(mesh.Size());
  ForEachFreeSide(mesh, [&](int a, int b, double, double, bool isSmooth) {
    if (!isSmooth && connected.Find(a) == connected.Find(b)) isCreased[connected.Find(a)] = true;
  });
  if (std::ranges::find(isCreased, true) == isCreased.end()) return connected;

  DisjointSets parts(mesh.Size());
  ForEachFreeSide(mesh, [&](int a, int b, double, double cosine, bool isSmooth) {
    if (isSmooth && (cosine > CosFlat || !isCreased[connected.Find(a)])) parts.Unite(a, b);
  });
  Uniter uniter(parts);
  ForEachFreeSide(mesh, [&](int a, int b, double length, double cosine, bool isSmooth) {
    if (connected.Find(a) == connected.Find(b)) uniter.AddSide(a, b, length, cosine, isSmooth);
  });
  uniter.Run();
  return parts;
}
