#include "PolyFreeParts.h"

#include <algorithm>
#include <cmath>
#include <unordered_map>

#include "PolyBarTriangles.h"

using namespace Poly::Builders;

namespace {

using Mesh = PolySegmentedMesh;
using Neighbour = Mesh::Neighbour;

/// Calls `act(a, b, length, isSmooth)` for each side between two free triangles. Across a needle, the
/// triangles beyond it are neighbours.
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
      if (!mesh.IsNeedle(t)) {
        if (t < next.triangle) act(t, next.triangle, length, next.isSmooth);
      } else if (isFree(beyond)) {
        act(beyond.triangle, next.triangle, length,
            mesh.normals[next.triangle] * mesh.normals[beyond.triangle] >= PolyBarTriangles::CosSharp);
      }
    }
}

/// Unites parts along smooth sides, unless these parts meet along a crease.
class Uniter {
 public:
  explicit Uniter(const Mesh& mesh, Poly::DisjointSets& parts)
      : _mesh(mesh), _parts(parts), _borders(mesh.Size()), _borderOf(mesh.Size()) {
    for (int t = 0; t < mesh.Size(); ++t) _borderOf[t] = t;
  }

  /// All sides have to be there before the first two parts are united.
  void AddSide(int a, int b, double length, bool isSmooth) {
    if (isSmooth)
      _smoothSides.push_back(
          {1 - std::abs(_mesh.normals[a] * _mesh.normals[b]), std::min(a, b), std::max(a, b)});
    for (Border* const border : {&_borders[a][b], &_borders[b][a]})
      (isSmooth ? border->smooth : border->sharp) += length;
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
    double smooth = 0, sharp = 0;  ///< lengths
  };

  /// Returns true if the triangles are in one part then.
  bool UniteIfSmooth(int a, int b) {
    a = _parts.Find(a), b = _parts.Find(b);
    if (a == b) return true;
    int kept = _borderOf[a], gone = _borderOf[b];
    if (const Border& between = _borders[kept][gone]; between.sharp > between.smooth) return false;
    if (_borders[kept].size() < _borders[gone].size()) std::swap(kept, gone);
    _parts.Unite(a, b);
    _borderOf[_parts.Find(a)] = kept;

    _borders[kept].erase(gone);
    for (const auto& [other, length] : _borders[gone]) {
      if (other == kept) continue;
      _borders[other].erase(gone);
      for (Border* const border : {&_borders[other][kept], &_borders[kept][other]})
        border->smooth += length.smooth, border->sharp += length.sharp;
    }
    _borders[gone] = {};
    return true;
  }

  const Mesh& _mesh;
  Poly::DisjointSets& _parts;
  std::vector<Side> _smoothSides;
  std::vector<std::unordered_map<int, Border>> _borders;  ///< with others, by their numbers in this list
  std::vector<int> _borderOf;                             ///< by the part's first triangle
};

}  // namespace

Poly::DisjointSets Poly::FindFreeParts(const PolySegmentedMesh& mesh) {
  DisjointSets connected(mesh.Size());
  ForEachFreeSide(mesh, [&](int a, int b, double, bool isSmooth) {
    if (isSmooth) connected.Unite(a, b);
  });
  // Most parts have no crease inside.
  std::vector<bool> isCreased(mesh.Size());
  ForEachFreeSide(mesh, [&](int a, int b, double, bool isSmooth) {
    if (!isSmooth && connected.Find(a) == connected.Find(b)) isCreased[connected.Find(a)] = true;
  });
  if (std::ranges::find(isCreased, true) == isCreased.end()) return connected;

  DisjointSets parts(mesh.Size());
  Uniter uniter(mesh, parts);
  ForEachFreeSide(mesh, [&](int a, int b, double length, bool isSmooth) {
    if (connected.Find(a) != connected.Find(b)) return;
    if (isCreased[connected.Find(a)])
      uniter.AddSide(a, b, length, isSmooth);
    else
      parts.Unite(a, b);
  });
  uniter.Run();
  return parts;
}
