#include "PolyFreeParts.h"

#include <algorithm>
#include <atomic>
#include <cmath>
#include <utility>

#include "PolyBarTriangles.h"
#include "PolyIndexLoops.h"

using namespace Poly::Builders;

namespace {

using Mesh = PolySegmentedMesh;
using Neighbour = Mesh::Neighbour;

constexpr double LargestTurn = 0.61;  ///< radians that a surface turns by, on average, where parts go on
constexpr double LargestTurnOfFaces = 0.35;  ///< the same between two parts that are large enough to be faces
constexpr int LeastFace = 100;               ///< so many triangles
const double CosFlat = std::cos(0.09);       ///< sides that turn less are no gap in a crease

/// A side between two free triangles.
struct FreeSide {
  int first, second;
  int triangle, corner;  ///< where it begins: in the first triangle, or in a needle between the two
  bool isSmooth;
};

/// Calls `act` for the free sides of a triangle. Across a needle, the triangles beyond it are neighbours.
template <class Act>
void ForEachFreeSide(const Mesh& mesh, int t, const Act& act) {
  const auto isFree = [&](const Neighbour& next) {
    return next.triangle >= 0 && !mesh.regionOf[next.triangle] && !mesh.IsNeedle(next.triangle);
  };
  for (int side = 0; side < 3 && !mesh.regionOf[t]; ++side) {
    const Neighbour &next = mesh.neighbours[t][side], &beyond = mesh.neighbours[t][(side + 1) % 3];
    if (!isFree(next)) continue;
    if (!mesh.IsNeedle(t)) {
      if (t < next.triangle) act(FreeSide{t, next.triangle, t, side, next.isSmooth});
    } else if (isFree(beyond)) {
      act(FreeSide{beyond.triangle, next.triangle, t, side,
                   mesh.normals[next.triangle] * mesh.normals[beyond.triangle] >= Poly::CosSharp});
    }
  }
}
/// The same for all triangles, from several threads at once.
template <class Act>
void ForEachFreeSide(const Mesh& mesh, const Act& act) {
  Poly::ForEachIndex(mesh.Size(), Poly::AllThreads, [&](int t) { ForEachFreeSide(mesh, t, act); });
}

/// Of the angle between the planes of the two triangles.
double GetCosine(const Mesh& mesh, const FreeSide& side) {
  return std::min(1.0, std::abs(mesh.normals[side.first] * mesh.normals[side.second]));
}

/// All sides between two parts.
struct Border {
  double length = 0;
  double turn = 0;  ///< the sum of the angles at its sides, each times the side's length

  void operator+=(const Border& other) { length += other.length, turn += other.turn; }
};

/// The borders of one part, by the part beyond: a hash table without any overhead, as there are millions,
/// nearly all of them with three borders.
class BorderTable {
 public:
  struct Entry {
    int other = Nobody;
    int border = 0;
  };

  int Size() const { return _size; }
  const Entry* Find(int other) const {
    if (_entries.empty()) return nullptr;
    const Entry& entry = _entries[PlaceOf(other)];
    return entry.other == other ? &entry : nullptr;
  }
  /// There must be none with that part yet.
  void Insert(const Entry& entry) {
    if (4 * (_size + 1) > 3 * std::ssize(_entries)) {
      const std::vector<Entry> before =
          std::exchange(_entries, std::vector<Entry>(2 * _entries.size() + 4 * _entries.empty()));
      for (const Entry& held : before)
        if (held.other != Nobody) _entries[PlaceOf(held.other)] = held;
    }
    _entries[PlaceOf(entry.other)] = entry;
    ++_size;
  }
  void Remove(int other) {
    // What found its place taken and went further may move up.
    const std::size_t mask = _entries.size() - 1;
    std::size_t hole = PlaceOf(other);
    for (std::size_t place = (hole + 1) & mask; _entries[place].other != Nobody; place = (place + 1) & mask)
      if (((place - HomeOf(_entries[place].other)) & mask) >= ((place - hole) & mask))
        _entries[std::exchange(hole, place)] = _entries[place];
    _entries[hole] = {};
    --_size;
  }
  template <class Act>
  void ForEach(const Act& act) const {
    for (const Entry& entry : _entries)
      if (entry.other != Nobody) act(entry);
  }

 private:
  static constexpr int Nobody = -1;

  std::size_t HomeOf(int other) const {
    return (static_cast<unsigned>(other) * 0x9e3779b9u >> 7) & (_entries.size() - 1);
  }
  /// Where the entry with that part is, or would be.
  std::size_t PlaceOf(int other) const {
    std::size_t place = HomeOf(other);
    while (_entries[place].other != other && _entries[place].other != Nobody)
      place = (place + 1) & (_entries.size() - 1);
    return place;
  }

  std::vector<Entry> _entries;  ///< a power of two, of which a fourth at least is free
  int _size = 0;
};

/// A side between two parts.
struct PartSide {
  int first, second;
  double cosine;
  bool isSmooth;
  Border border;
};

/// Unites parts along smooth sides, unless these parts meet along a crease.
class Uniter {
 public:
  /// The parts may have several triangles already, the first of which is their number. `sides` are all those
  /// between two of them.
  Uniter(const Poly::DisjointSets& parts, const std::vector<PartSide>& sides)
      : _takers(parts.Size()), _parts(parts.Size()) {
    for (int t = 0; t < parts.Size(); ++t) {
      _takers[t] = parts.Find(t);
      ++_parts[_takers[t]].nbTriangles;
    }
    for (const PartSide& side : sides) {
      if (side.isSmooth)
        _smoothSides.push_back(
            {1 - side.cosine, std::min(side.first, side.second), std::max(side.first, side.second)});
      if (const auto* const known = _parts[side.first].borders.Find(side.second)) {
        _borders[known->border] += side.border;
        continue;
      }
      const int border = static_cast<int>(_borders.size());
      _borders.push_back(side.border);
      _parts[side.first].borders.Insert({side.second, border});
      _parts[side.second].borders.Insert({side.first, border});
    }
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

  /// Returns the part that the triangle is in.
  int Find(int t) {
    while (_takers[t] != t) t = _takers[t] = _takers[_takers[t]];
    return t;
  }

 private:
  struct Side {
    double turn;  ///< grows with the angle
    int first, second;
    auto operator<=>(const Side&) const = default;
  };

  struct Part {
    BorderTable borders;
    int nbTriangles = 0;
  };

  /// Returns true if the triangles are in one part then.
  bool UniteIfSmooth(int a, int b) {
    a = Find(a), b = Find(b);
    if (a == b) return true;
    const int nbTriangles = std::min(_parts[a].nbTriangles, _parts[b].nbTriangles);
    if (const Border& between = _borders[_parts[a].borders.Find(b)->border];
        between.turn > (nbTriangles < LeastFace ? LargestTurn : LargestTurnOfFaces) * between.length)
      return false;
    if (_parts[a].borders.Size() < _parts[b].borders.Size()) std::swap(a, b);
    Part &kept = _parts[a], gone = std::exchange(_parts[b], {});
    _takers[b] = a;
    kept.nbTriangles += gone.nbTriangles;
    kept.borders.Remove(b);
    gone.borders.ForEach([&](const BorderTable::Entry& entry) {
      if (entry.other == a) return;
      BorderTable& beyond = _parts[entry.other].borders;
      beyond.Remove(b);
      if (const auto* const known = beyond.Find(a)) {
        _borders[known->border] += _borders[entry.border];
        return;
      }
      beyond.Insert({a, entry.border});
      kept.borders.Insert(entry);
    });
    return true;
  }

  std::vector<int> _takers;  ///< what each part went to, or itself
  std::vector<Part> _parts;
  std::vector<Side> _smoothSides;
  std::vector<Border> _borders;
};

}  // namespace

Poly::DisjointSets Poly::FindFreeParts(const PolySegmentedMesh& mesh) {
  DisjointSets connected(mesh.Size());
  ForEachFreeSide(mesh, [&](const FreeSide& side) {
    if (side.isSmooth) connected.Unite(side.first, side.second);
  });
  // Most parts have no crease inside.
  std::vector<char> isCreased(mesh.Size());
  ForEachFreeSide(mesh, [&](const FreeSide& side) {
    if (side.isSmooth) return;
    if (const int part = connected.Find(side.first); part == connected.Find(side.second))
      std::atomic_ref(isCreased[part]).store(true, std::memory_order_relaxed);
  });
  if (std::ranges::find(isCreased, true) == isCreased.end()) return connected;

  DisjointSets parts(mesh.Size());
  ForEachFreeSide(mesh, [&](const FreeSide& side) {
    if (side.isSmooth && (!isCreased[connected.Find(side.first)] || GetCosine(mesh, side) > CosFlat))
      parts.Unite(side.first, side.second);
  });
  const auto sides = Gather<PartSide>(mesh.Size(), AllThreads, [&](int t, std::vector<PartSide>& found) {
    ForEachFreeSide(mesh, t, [&](const FreeSide& side) {
      const int a = parts.Find(side.first), b = parts.Find(side.second);
      if (a == b || connected.Find(side.first) != connected.Find(side.second)) return;
      const double length = mesh.Corner(side.triangle, side.corner)
                                .DistanceTo(mesh.Corner(side.triangle, (side.corner + 1) % 3));
      const double cosine = GetCosine(mesh, side);
      found.push_back({a, b, cosine, side.isSmooth, {length, length * std::acos(cosine)}});
    });
  });
  Uniter uniter(parts, sides);
  uniter.Run();
  for (int t = 0; t < mesh.Size(); ++t) parts.Unite(t, uniter.Find(t));
  return parts;
}
