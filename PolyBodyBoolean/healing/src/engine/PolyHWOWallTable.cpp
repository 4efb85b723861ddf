#include "PolyHWOWallTable.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <compare>
#include <cstddef>
#include <queue>
#include <tuple>

#include "PolyOverlayHoleFiller.h"
#include "PolyOverlayVolumeFiliation.h"
#include "QORAssert.h"

namespace Poly::HWO {

using PolyOverlay::OuterVolume;

namespace {

using Wall = WallTable::Wall;

/// Returns true for a nearly flat sheet that has got a lid over its own border. It bounds nothing, unlike a
/// thin plate, of which both sides came in.
bool IsSheetWithLid(const Wall& wall, const WallTable::Volume& behind) {
  constexpr double Flat = 1e-3;  // The thickness over the width. Less is a sheet that hardly bends.
  return wall.telling < PolyOverlay::SimilarAreas * wall.silent &&
         behind.size < Flat * std::pow(wall.silent, 1.5);
}

/// Such sheets tell nothing. Neither does what came in between two lids in one slanted plane: these lie a
/// rounding apart, and it is no wider than that.
void SilenceWalls(WallTable& table) {
  for (auto& [sides, wall] : table.walls) {
    QOR_ASSERT(sides.first < sides.second && sides.second < table.volumes.size());
    if (wall.telling <= table.rounding * std::sqrt(wall.silent) ||
        (sides.first == OuterVolume && IsSheetWithLid(wall, table.volumes[sides.second]))) {
      wall.telling = 0;
      wall.jumps.clear();
    }
  }
}

/// By how much more often the surface encloses the volume with the higher number; 0 if the wall contradicts
/// itself. A closed surface covers all of a wall, so a face that is there twice on a part of it counts once.
int GetJump(const Wall& wall) {
  constexpr double Whole = 0.9;  // Slivers may be missing.
  const auto getArea = [&wall](int sign, int least) {
    double area = 0;
    for (const auto& [jump, own] : wall.jumps)
      if (sign * jump >= least) area += own;
    return area;
  };
  const double up = getArea(1, 1), down = getArea(-1, 1);
  // Midway between a wall that turns one way and one of which half turns the other way.
  if (std::abs(up - down) <= wall.telling / 2) return 0;
  const int sign = up > down ? 1 : -1;
  int jump = 1;
  while (getArea(sign, jump + 1) >= Whole * wall.telling) ++jump;
  return sign * jump;
}

/// How much a wall is believed. Of two, the first difference decides.
struct Trust {
  bool isSkin;     ///< of a volume that lies between several others
  bool isClosed;   ///< it is a closed sheet, and the volume has no skin
  double telling;  ///< areas
  double silent;
  auto operator<=>(const Trust&) const = default;
};

/// Through a wall into a volume.
struct Way {
  Trust trust;
  unsigned from, to;
  int jump;
  bool isUndecided;

  bool operator<(const Way& other) const { return trust < other.trust; }

  /// Returns how often the volume is enclosed, if the one before the wall is enclosed so often.
  int Count(int before) const {
    if (from == OuterVolume && trust.telling > 0) return std::max(1, jump);
    return isUndecided ? before <= 0 : before + jump;  // An undecided wall has solid on one side only.
  }
};

/// Returns both ways through each wall, by the volumes from which they lead.
std::vector<std::vector<Way>> FindWays(const WallTable& table) {
  struct Surroundings {
    int nbWalls = 0;
    bool hasSkin = false;
    bool LieBetweenOthers() const { return nbWalls - hasSkin > 1; }
  };
  std::vector<Surroundings> around(table.volumes.size());
  for (const auto& [sides, wall] : table.walls) {
    ++around[sides.first].nbWalls;
    ++around[sides.second].nbWalls;
    around[sides.second].hasSkin |= sides.first == OuterVolume;
  }
  std::vector<std::vector<Way>> ways(table.volumes.size());
  for (const auto& [sides, wall] : table.walls) {
    const int jump = GetJump(wall);
    const bool isClosed = 2 * wall.closed > wall.telling, isUndecided = 2 * wall.undecided > wall.telling;
    for (const auto& [from, to, sign] :
         {std::tuple(sides.first, sides.second, 1), {sides.second, sides.first, -1}}) {
      const bool isSkin = from == OuterVolume && wall.telling > wall.silent && around[to].LieBetweenOthers();
      const Trust trust{isSkin, isClosed && !around[to].hasSkin, wall.telling, wall.silent};
      ways[from].push_back({trust, from, to, sign * jump, isUndecided});
    }
  }
  return ways;
}

/// Goes from volume to volume as Prim's algorithm does to find a spanning tree.
std::vector<int> CountEnclosures(const WallTable& table) {
  const std::vector<std::vector<Way>> ways = FindWays(table);
  std::vector<int> enclosures(ways.size());
  if (ways.size() <= OuterVolume) return enclosures;
  std::vector<bool> isKnown(ways.size());
  isKnown[OuterVolume] = true;
  std::priority_queue<Way> open(ways[OuterVolume].begin(), ways[OuterVolume].end());
  while (!open.empty()) {
    const Way way = open.top();
    open.pop();
    if (isKnown[way.to]) continue;
    isKnown[way.to] = true;
    enclosures[way.to] = way.Count(enclosures[way.from]);
    for (const Way& next : ways[way.to]) open.push(next);
  }
  return enclosures;
}

/// Otherwise solids that touch or coincide in slanted planes, with points as files round them, would come out
/// in more volumes than they are.
void SettleFilms(const WallTable& table, std::vector<int>& enclosures) {
  std::vector<std::array<bool, 2>> besides(enclosures.size());  // Is there space, and is there a solid?
  for (const auto& [sides, wall] : table.walls)
    for (const auto& [own, other] : {sides, std::pair(sides.second, sides.first)})
      if (!table.volumes[other].isFilm) besides[own][enclosures[other] > 0] = true;
  for (std::size_t i = 0; i < enclosures.size(); ++i)
    if (table.volumes[i].isFilm && besides[i][0] != besides[i][1]) enclosures[i] = besides[i][1];
}

double GetBuriedArea(const WallTable& table, const std::vector<int>& enclosures) {
  std::vector<double> telling(enclosures.size()), turnedOver(enclosures.size());
  for (const auto& [sides, wall] : table.walls)
    for (const unsigned volume : {sides.first, sides.second}) {
      telling[volume] += wall.telling;
      if (enclosures[sides.first] > 0 && enclosures[sides.second] > 0) turnedOver[volume] += wall.turnedOver;
    }
  double area = 0;
  for (std::size_t i = 0; i < enclosures.size(); ++i)
    if (2 * turnedOver[i] > telling[i]) area += telling[i];
  return area;
}

}  // namespace

SolidDecision FindSolids(WallTable table) {
  SilenceWalls(table);
  SolidDecision decision;
  decision.enclosures = CountEnclosures(table);
  // Declared volumes that overlap need this where half of their triangles are turned over.
  for (const auto& [sides, wall] : table.walls)
    if (sides.first == OuterVolume && wall.isDeclared) decision.enclosures[sides.second] = 1;
  SettleFilms(table, decision.enclosures);
  decision.buriedArea = GetBuriedArea(table, decision.enclosures);
  return decision;
}

}  // namespace Poly::HWO
