#include "PolyFreeParts.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <bit>
#include <cmath>
#include <utility>

#include "PolyBarTriangles.h"
#include "PolyIndexLoops.h"

using namespace Poly::Builders;

namespace {

using Mesh = PolySegmentedMesh;
using Neighbour = Mesh::Neighbour;

/// Radians that a surface turns by, on average, where parts go on: 35 degrees, as at a sharp edge.
constexpr double LargestTurn = 0.61;
/// The same between two parts that are large enough to be faces: 20 degrees, since a crease that is smeared
/// over two rows of triangles turns by half in each.
constexpr double LargestTurnOfFaces = 0.35;
constexpr int LeastFace = 100;          ///< so many triangles; noise makes smaller crumbs, which are no faces
const double CosFlat = std::cos(0.09);  ///< sides that turn less are no gap in a crease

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

/// Which border each part has with which others: a small hash table for each, as there are millions of parts
/// and nearly all have three borders. All tables share one block of memory.
class BorderTables {
 public:
  struct Entry {
    int other = Nobody;
    int border = 0;
  };

  BorderTables(int nbParts, std::size_t nbBorders) : _tables(nbParts) {
    Poly::ReserveLarge(_entries, LeastSize * nbBorders, Poly::AllThreads);
  }

  int GetCount(int part) const { return _tables[part].count; }
  /// Null if there is none. Other calls may move it.
  const Entry* Find(int part, int other) const {
    if (_tables[part].size == 0) return nullptr;
    const Entry& entry = _entries[PlaceOf(_tables[part], other)];
    return entry.other == other ? &entry : nullptr;
  }
  /// The part must not have a border with that other one yet.
  void Insert(int part, const Entry& entry) {
    Table& table = _tables[part];
    if (4 * (table.count + 1) > 3 * table.size) Enlarge(table);  // a fourth stays free
    _entries[PlaceOf(table, entry.other)] = entry;
    ++table.count;
  }
  void Remove(int part, int other) {
    Table& table = _tables[part];
    // What found its place taken and went further may move up.
    const unsigned mask = table.size - 1;
    Entry* const entries = &_entries[table.start];
    unsigned hole = static_cast<unsigned>(PlaceOf(table, other) - table.start);
    for (unsigned place = (hole + 1) & mask; entries[place].other != Nobody; place = (place + 1) & mask)
      if (((place - table.HomeOf(entries[place].other)) & mask) >= ((place - hole) & mask))
        entries[std::exchange(hole, place)] = entries[place];
    entries[hole] = {};
    --table.count;
  }
  /// Calls `act` for each entry of a part, which loses them.
  template <class Act>
  void TakeAll(int part, const Act& act) {
    const Table table = std::exchange(_tables[part], {});
    for (std::size_t place = table.start; place < table.start + table.size; ++place)
      if (const Entry entry = std::exchange(_entries[place], {}); entry.other != Nobody) act(entry);
    GiveBack(table);
  }

 private:
  static constexpr int Nobody = -1;
  static constexpr int LeastSize = 4;

  struct Table {
    std::size_t start = 0;
    int size = 0;  ///< a power of two, or 0
    int count = 0;

    unsigned HomeOf(int other) const {
      return static_cast<unsigned>(other) * 0x9e3779b9u >>
             (32 - std::countr_zero(static_cast<unsigned>(size)));
    }
  };

  /// Where the entry with that part is, or would be.
  std::size_t PlaceOf(const Table& table, int other) const {
    unsigned place = table.HomeOf(other);
    while (_entries[table.start + place].other != other && _entries[table.start + place].other != Nobody)
      place = (place + 1) & static_cast<unsigned>(table.size - 1);
    return table.start + place;
  }
  void Enlarge(Table& table) {
    const Table before = table;
    table.size = std::max(2 * table.size, LeastSize);
    if (std::vector<std::size_t>& unused = _unused[std::countr_zero(unsigned(table.size))]; unused.empty()) {
      table.start = _entries.size();
      _entries.resize(_entries.size() + table.size);
    } else {
      table.start = unused.back();
      unused.pop_back();
    }
    for (std::size_t place = before.start; place < before.start + before.size; ++place)
      if (const Entry entry = std::exchange(_entries[place], {}); entry.other != Nobody)
        _entries[PlaceOf(table, entry.other)] = entry;
    GiveBack(before);
  }
  void GiveBack(const Table& table) {
    if (table.size > 0) _unused[std::countr_zero(unsigned(table.size))].push_back(table.start);
  }

  std::vector<Table> _tables;  ///< by part
  std::vector<Entry> _entries;
  std::array<std::vector<std::size_t>, 32>
      _unused;  ///< where free tables begin, by the logarithm of their size
};

/// Unites parts along smooth sides, unless these parts meet along a crease.
class Uniter {
 public:
  /// The parts may have several triangles already, the first of which is their number. Sides inside a part do
  /// not count.
  Uniter(Poly::DisjointSets parts, const std::vector<FreeSide>& sides)
      : _parts(std::move(parts)),
        _tableOf(_parts.FindAll()),
        _sizes(_parts.Size()),
        _tables(_parts.Size(), sides.size()) {
    Poly::ReserveLarge(_borders, sides.size(), Poly::AllThreads);
    Poly::ReserveLarge(_smoothSides, sides.size(), Poly::AllThreads);
    for (const int part : _tableOf) ++_sizes[part];
    for (const FreeSide& side : sides) {
      const auto [low, high] = std::minmax({_tableOf[side.first], _tableOf[side.second]});
      if (low == high) continue;
      if (side.isSmooth) _smoothSides.push_back({1 - side.cosine, low, high});
      const Border added{side.length, side.length * std::acos(side.cosine)};
      if (const auto* const known = _tables.Find(low, high)) {
        _borders[known->border] += added;
        continue;
      }
      const int border = static_cast<int>(_borders.size());
      _borders.push_back(added);
      _tables.Insert(low, {high, border});
      _tables.Insert(high, {low, border});
    }
  }

  /// Returns the parts.
  Poly::DisjointSets Run() && {
    std::ranges::sort(_smoothSides);
    // What a crease kept apart may go on in each other once both have grown around its end.
    for (std::size_t before = 0; before != _smoothSides.size();) {
      before = _smoothSides.size();
      std::erase_if(_smoothSides,
                    [this](const Side& side) { return UniteIfSmooth(side.first, side.second); });
    }
    return std::move(_parts);
  }

 private:
  struct Side {
    double turn;  ///< grows with the angle
    int first, second;
    auto operator<=>(const Side&) const = default;
  };

  /// Returns the number under which the part of the triangle has its size and its borders.
  int Find(int t) const { return _tableOf[_parts.Find(t)]; }
  /// Returns true if the triangles are in one part then.
  bool UniteIfSmooth(int a, int b) {
    a = Find(a), b = Find(b);
    if (a == b) return true;
    const double largestTurn = std::min(_sizes[a], _sizes[b]) < LeastFace ? LargestTurn : LargestTurnOfFaces;
    if (const Border& between = _borders[_tables.Find(a, b)->border];
        between.turn > largestTurn * between.length)
      return false;
    if (_tables.GetCount(a) < _tables.GetCount(b)) std::swap(a, b);
    _parts.Unite(a, b);
    _tableOf[_parts.Find(a)] = a;  // the greater table stays
    _sizes[a] += _sizes[b];
    _tables.TakeAll(b, [&](const BorderTables::Entry& entry) {
      _tables.Remove(entry.other, b);
      if (entry.other == a) return;
      if (const auto* const known = _tables.Find(a, entry.other)) {
        _borders[known->border] += _borders[entry.border];
        return;
      }
      _tables.Insert(entry.other, {a, entry.border});
      _tables.Insert(a, entry);
    });
    return true;
  }

  Poly::DisjointSets _parts;
  std::vector<int> _tableOf;  ///< by the first triangle of a part: the one that its table began with
  std::vector<int> _sizes;    ///< by table, in triangles
  std::vector<Side> _smoothSides;
  std::vector<Border> _borders;
  BorderTables _tables;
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
  return Uniter(std::move(parts), sides).Run();
}
