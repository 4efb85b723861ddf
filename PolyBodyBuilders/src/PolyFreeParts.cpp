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
  bool isSmooth;
  double length;
  double cosine;  ///< of the angle between the planes of the triangles
};

/// In the order of the triangles. Across a needle, the triangles beyond it are neighbours.
std::vector<FreeSide> FindFreeSides(const Mesh& mesh) {
  const auto isFree = [&](const Neighbour& next) {
    return next.triangle >= 0 && !mesh.regionOf[next.triangle] && !mesh.IsNeedle(next.triangle);
  };
  return Poly::Gather<FreeSide>(mesh.Size(), Poly::AllThreads, [&](int t, std::vector<FreeSide>& found) {
    for (int side = 0; side < 3 && !mesh.regionOf[t]; ++side) {
      const Neighbour &next = mesh.neighbours[t][side], &beyond = mesh.neighbours[t][(side + 1) % 3];
      const bool isNeedle = mesh.IsNeedle(t);
      if (!isFree(next) || (isNeedle ? !isFree(beyond) : t > next.triangle)) continue;
      const int other = isNeedle ? beyond.triangle : t;
      const double cosine = mesh.normals[next.triangle] * mesh.normals[other];
      found.push_back({other, next.triangle, isNeedle ? cosine >= Poly::CosSharp : next.isSmooth,
                       mesh.Corner(t, side).DistanceTo(mesh.Corner(t, (side + 1) % 3)),
                       std::min(1.0, std::abs(cosine))});
    }
  });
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

/// Unites parts along smooth sides, unless these parts meet along a crease.
class Uniter {
 public:
  /// The parts may have several triangles already, the first of which is their number. Sides inside a part do
  /// not count.
  Uniter(const Poly::DisjointSets& parts, const std::vector<FreeSide>& sides)
      : _takers(parts.Size()), _parts(parts.Size()) {
    for (int t = 0; t < parts.Size(); ++t) {
      _takers[t] = parts.Find(t);
      ++_parts[_takers[t]].nbTriangles;
    }
    for (const FreeSide& side : sides) {
      const auto [low, high] = std::minmax({_takers[side.first], _takers[side.second]});
      if (low == high) continue;
      if (side.isSmooth) _smoothSides.push_back({1 - side.cosine, low, high});
      const Border added{side.length, side.length * std::acos(side.cosine)};
      if (const auto* const known = _parts[low].borders.Find(high)) {
        _borders[known->border] += added;
        continue;
      }
      const int border = static_cast<int>(_borders.size());
      _borders.push_back(added);
      _parts[low].borders.Insert({high, border});
      _parts[high].borders.Insert({low, border});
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
  std::vector<FreeSide> sides = FindFreeSides(mesh);
  const auto forEachSide = [&](const auto& act) {
    ForEachIndex(sides.size(), AllThreads, [&](int i) { act(sides[i]); });
  };
  DisjointSets connected(mesh.Size());
  forEachSide([&](const FreeSide& side) {
    if (side.isSmooth) connected.Unite(side.first, side.second);
  });
  // Most parts have no crease inside.
  std::vector<char> isCreased(mesh.Size());
  forEachSide([&](const FreeSide& side) {
    if (side.isSmooth) return;
    if (const int part = connected.Find(side.first); part == connected.Find(side.second))
      std::atomic_ref(isCreased[part]).store(true, std::memory_order_relaxed);
  });
  if (std::ranges::find(isCreased, true) == isCreased.end()) return connected;

  DisjointSets parts(mesh.Size());
  forEachSide([&](const FreeSide& side) {
    if (side.isSmooth && (side.cosine > CosFlat || !isCreased[connected.Find(side.first)]))
      parts.Unite(side.first, side.second);
  });
  std::erase_if(
      sides, [&](const FreeSide& side) { return connected.Find(side.first) != connected.Find(side.second); });
  Uniter uniter(parts, sides);
  uniter.Run();
  for (int t = 0; t < mesh.Size(); ++t) parts.Unite(t, uniter.Find(t));
  return parts;
}
