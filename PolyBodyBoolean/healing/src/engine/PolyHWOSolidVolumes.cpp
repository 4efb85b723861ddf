#include "PolyHWOSolidVolumes.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>
#include <map>
#include <memory>
#include <queue>
#include <set>
#include <tuple>
#include <utility>
#include <vector>

#include "PolyHWOEngineOptions.h"
#include "PolyHWOSpacePartition.h"
#include "PolyOverlayHoleFiller.h"
#include "PolyOverlayIterators.h"
#include "PolyOverlayPermanentClusters.h"
#include "PolyOverlayShapes.h"
#include "PolyOverlayTriangleQueries.h"
#include "PolyOverlayTriangleState.h"
#include "PolyOverlayVolumeFiliation.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayOperand.h"

namespace Poly::HWO {

using namespace PolyOverlay;

namespace {

template <class Visitor>
void ForEachWallTriangle(const QORPolyBodyOverlay& overlay, const Visitor& visit) {
  for (QORPolyOverlayFace* face : CollectFaceCells(overlay))
    for (const int triangle : QORIPolyMeshTriangleIterator(*face->mesh)) {
      unsigned back = 0, front = 0;
      GetTriangleSideVolumes(face, triangle, back, front);
      if (back != front && IsInPlay(face, triangle)) visit(face, triangle, back, front);
    }
}

/// The faces that lie here, and how often. By now a triangle has absorbed all that coincide with it.
FiliationList GetSheetsAt(QORPolyOverlayFace* face, int triangle) {
  FiliationList sheets;
  GetTriangleOwnFiliation(face, triangle, sheets);
  return sheets;
}

/// Returns true if a declared volume ends at the triangle. Closed faces have a jump without one, too.
bool IsDeclared(QORPolyOverlayFace* face, int triangle) {
  return GetTriangleFirstWN(face, triangle, 0) != 0 && HasVolumeInFiliation(face, triangle);
}

}  // namespace

/// The surfaces between the volumes.
class SolidVolumes::Walls {
 public:
  Walls(const SolidVolumes& owner, const QORPolyBodyOverlay& overlay, std::span<const unsigned> lids)
      : _owner(owner),
        _lids(lids),
        _size(overlay.GetBox().GetDiagonal().Norm()),
        _rounding(RoundingOfFiles * _size) {
    MeasureSpaces(overlay);
    FindTurns(overlay);
    ForEachWallTriangle(overlay, [&](QORPolyOverlayFace* face, int triangle, unsigned back, unsigned front) {
      if (!IsPermanentRef(face, triangle)) return;
      Wall& wall = _walls[std::minmax(back, front)];
      const double area = GetTriangleArea(face, triangle);
      if (PartsNothing(face, triangle)) {
        wall.silent += area;
      } else {
        wall.given += area;
        wall.isDeclared |= IsDeclared(face, triangle);
        wall.turns[GetTurn(face, triangle) * (back < front ? 1 : -1)] += area;
        if (const Origin* const origin = FindOrigin(face, triangle); origin && _turns[origin->sheet] == 0)
          wall.undecided += area;
        if (MayBeTurnedWrongly(face, triangle)) wall.turned += area;
        if (const Origin* const origin = FindOrigin(face, triangle); origin && origin->isInClosed)
          wall.closed += area;
      }
    });
    for (auto& [sides, wall] : _walls)
      if (IsRounding(wall.given, wall.silent) ||
          (sides.first == OuterVolume && IsSheetWithLid(wall, _spaces[sides.second].size))) {
        wall.given = 0;
        wall.turns.clear();
      }
    ComputeNumbers();
    SettleFilms();
  }

  /// Returns true if the triangle lies in a lid, and in no other face.
  bool IsLid(QORPolyOverlayFace* face, int triangle) const {
    if (_lids.empty()) return false;
    return std::ranges::all_of(GetSheetsAt(face, triangle), [this](const FiliationEntry& sheet) {
      return std::ranges::find(_lids, sheet.face->id) != _lids.end();
    });
  }
  /// Returns true if the triangle says nothing of what it parts: a lid, or a place where sheets cancel. That
  /// is where a tolerance joins the skin and a cavity, and where solids overlap of which one is inside out.
  bool PartsNothing(QORPolyOverlayFace* face, int triangle) const {
    return IsLid(face, triangle) ||
           (!HasVolumeInFiliation(face, triangle) && CountTurns(face, triangle) == 0);
  }
  bool IsSolid(unsigned volume) const { return volume < _numbers.size() && _numbers[volume] > 0; }
  /// Returns true if the volume is neither solid nor a mere film.
  bool IsOpenSpace(unsigned volume) const { return !IsSolid(volume) && !IsFilm(volume); }

  /// The area around volumes that are solid, but may have been cavities: most of their walls lie between
  /// solids now, and came in turned the other way.
  double GetBuriedArea() const {
    std::vector<double> given(_numbers.size()), turned(_numbers.size());
    for (const auto& [sides, wall] : _walls)
      for (const unsigned volume : {sides.first, sides.second}) {
        given[volume] += wall.given;
        if (IsSolid(sides.first) && IsSolid(sides.second)) turned[volume] += wall.turned;
      }
    double area = 0;
    for (unsigned volume = 0; volume < _numbers.size(); ++volume)
      if (2 * turned[volume] > given[volume]) area += given[volume];
    return area;
  }

 private:
  /// What parts two volumes, in areas.
  struct Wall {
    double given = 0;             ///< of what came in and says what it parts
    std::map<int, double> turns;  ///< of that, by how much more often what came in encloses the higher volume
    double turned = 0;            ///< of what came in turned otherwise than most of its sheet
    double undecided = 0;         ///< of what came in, where its sheet turns both ways
    double closed = 0;            ///< of what came in, where its sheet is closed
    double silent = 0;            ///< of the rest: lids, and places where sheets cancel
    bool isDeclared = false;      ///< some of it bounds a declared volume
  };

  struct Space {
    double size = 0, area = 0;       ///< what the walls enclose, and what they measure
    double thickness = 0;            ///< infinite for what does not lie between others
    bool liesBetweenOthers = false;  ///< it has walls to several volumes besides the outer one
    bool hasSkin = false;            ///< it has a wall to the outer volume
  };

  void MeasureSpaces(const QORPolyBodyOverlay& overlay) {
    std::vector<std::set<unsigned>> neighbours;
    ForEachWallTriangle(overlay, [&](QORPolyOverlayFace* face, int triangle, unsigned back, unsigned front) {
      if (!IsPermanentRef(face, triangle)) return;
      const double area = GetTriangleArea(face, triangle),
                   size = GetTriangleVolumeContribution(overlay, PolyOverlay::Triangle(face, triangle));
      _spaces.resize(std::max<std::size_t>(_spaces.size(), std::max(back, front) + 1));
      neighbours.resize(_spaces.size());
      for (const auto& [own, other, sign] : {std::tuple(back, front, -1), {front, back, 1}}) {
        _spaces[own].size += sign * size;
        _spaces[own].area += area;
        neighbours[own].insert(other);
      }
    });
    for (std::size_t i = 0; i < _spaces.size(); ++i) {
      _spaces[i].thickness = i > OuterVolume && neighbours[i].size() > 1
                                 ? 2 * _spaces[i].size / _spaces[i].area
                                 : std::numeric_limits<double>::infinity();
      _spaces[i].hasSkin = neighbours[i].contains(OuterVolume);
      _spaces[i].liesBetweenOthers = neighbours[i].size() > (_spaces[i].hasSkin ? 2 : 1);
    }
  }

  /// Two lids in one slanted plane lie a rounding apart. What came in between them is no wider than that.
  bool IsRounding(double area, double besides) const { return area <= _rounding * std::sqrt(besides); }

  /// Returns true for a nearly flat sheet that has got a lid over its own border. It bounds nothing, unlike a
  /// thin plate, of which both sides were given.
  static bool IsSheetWithLid(const Wall& wall, double volume) {
    constexpr double Flat = 1e-3;  // the thickness over the width
    return wall.given < SimilarAreas * wall.silent && volume < Flat * std::pow(wall.silent, 1.5);
  }

  /// The sheet in which a triangle came in, or null.
  const Origin* FindOrigin(const QORPolyOverlayFace* face, int triangle) const {
    const auto origins = _owner._origins.find(face->id);
    const int number = face->GetOriginTriangle(triangle);
    return origins == _owner._origins.end() || number < 0 || number >= std::ssize(origins->second) ||
                   origins->second[number].sheet < 0
               ? nullptr
               : &origins->second[number];
  }
  /// Returns true if the triangle was turned over to agree with its sheet, and that may have been wrong. Only
  /// a closed sheet proves that its triangles belong together.
  bool MayBeTurnedWrongly(const QORPolyOverlayFace* face, int triangle) const {
    const Origin* const origin = FindOrigin(face, triangle);
    return origin && origin->wasTurned && !origin->isInClosed;
  }

  /// By how much the number rises towards the volume with the higher index. Each closed surface covers the
  /// whole wall, so a face that is there once more does not count.
  static int GetRise(const Wall& wall) {
    constexpr double Whole = 0.9;  // Slivers may be missing.
    const auto getArea = [&wall](int sign, int least) {
      double area = 0;
      for (const auto& [turn, own] : wall.turns)
        if (sign * turn >= least) area += own;
      return area;
    };
    for (const int sign : {1, -1}) {
      // Where half of a wall contradicts the other half, it parts nothing.
      if (getArea(sign, 1) - getArea(-sign, 1) <= wall.given / 2) continue;
      int rise = 1;
      while (getArea(sign, rise + 1) >= Whole * wall.given) ++rise;
      return sign * rise;
    }
    return 0;
  }

  /// How many triangles came in here, less those that turned the other way. Those of faces that were inside
  /// out count as turned over.
  int CountTurns(QORPolyOverlayFace* face, int triangle) const {
    int copies = 0;
    for (const FiliationEntry& sheet : GetSheetsAt(face, triangle))
      if (sheet.face->origin) copies += _insideOut.contains(sheet.face->id) ? -sheet.second : sheet.second;
    return copies;
  }

  /// Returns true if neither another sheet nor a lid lies on the triangle.
  static bool LiesAlone(QORPolyOverlayFace* face, int triangle) {
    int copies = 0;
    for (const FiliationEntry& sheet : GetSheetsAt(face, triangle))
      copies += sheet.second == 0 ? 2 : std::abs(sheet.second);
    return copies == 1;
  }

  /// Gives volumes that hang together by walls the same number.
  static std::vector<unsigned> FindBodies(const QORPolyBodyOverlay& overlay) {
    std::vector<unsigned> parents{0};
    const auto findRoot = [&](unsigned volume) {
      while (volume >= parents.size()) parents.push_back(static_cast<unsigned>(parents.size()));
      while (parents[volume] != volume) volume = parents[volume] = parents[parents[volume]];
      return volume;
    };
    ForEachWallTriangle(overlay, [&](QORPolyOverlayFace*, int, unsigned back, unsigned front) {
      const unsigned a = findRoot(back), b = findRoot(front);
      if (back != OuterVolume && front != OuterVolume) parents[std::max(a, b)] = std::min(a, b);
    });
    for (unsigned& parent : parents) parent = parents[parent];
    return parents;
  }

  void FindTurns(const QORPolyBodyOverlay& overlay) {
    struct Areas {
      double all = 0, outwards = 0, turned = 0;
      unsigned volume = 0;          // one that it bounds
      std::set<unsigned> sides[2];  // the volumes behind and in front of a sheet
      bool CrossesOthers() const { return sides[0].size() > 1 && sides[1].size() > 1; }
    };
    std::vector<Areas> sheets(_owner._nbSheets);
    const std::vector<unsigned> bodies = FindBodies(overlay);
    std::map<unsigned, Areas> wholes;  // by body
    ForEachWallTriangle(overlay, [&](QORPolyOverlayFace* face, int triangle, unsigned back, unsigned front) {
      const Origin* const origin = FindOrigin(face, triangle);
      if (!origin) return;
      Areas& sheet = sheets[origin->sheet];
      const double area = GetTriangleArea(face, triangle);
      const unsigned volume = back == OuterVolume ? front : back;
      sheet.volume = volume;
      const bool isReversed = CountTurns(face, triangle) < 0;
      sheet.sides[isReversed].insert(back);
      sheet.sides[!isReversed].insert(front);
      Areas& whole = wholes[bodies[volume]];
      // Where sheets lie on each other, one of them may well turn the other way. Blocks with flush sides need
      // this if half of the triangles of one are turned over.
      const bool isTurned = origin->wasTurned && LiesAlone(face, triangle);
      for (Areas* areas : {&sheet, &whole}) {
        areas->all += area;
        if (isTurned) areas->turned += area;
      }
      if ((back != OuterVolume && front != OuterVolume) || CountTurns(face, triangle) == 0) return;
      const double outward = back == OuterVolume ? area : -area;
      if (LiesAlone(face, triangle) && _spaces[volume].thickness > _rounding) sheet.outwards += outward;
      whole.outwards += outward;
    });
    // Where much of the skin turns the other way, the turns of what lies within are no better.
    const auto turnsBothWays = [](const Areas& areas) {
      constexpr double Undecided = 0.25;  // Midway between all triangles alike and as many of either turn.
      return areas.turned > Undecided * areas.all;
    };
    for (const Areas& sheet : sheets) {
      const Areas& whole = wholes[bodies[sheet.volume]];
      const bool isWithin = IsRounding(std::abs(sheet.outwards), sheet.all);
      const double outward = isWithin ? whole.outwards : sheet.outwards;
      // It may be a cavity then, unless it crosses other sheets.
      const bool isUndecided =
          isWithin && !sheet.CrossesOthers() && (turnsBothWays(sheet) || turnsBothWays(whole));
      _turns.push_back(isUndecided ? 0 : outward < 0 ? -1 : 1);
    }
    for (const auto& [face, origins] : _owner._origins)
      if (std::ranges::all_of(
              origins, [this](const Origin& origin) { return origin.sheet < 0 || _turns[origin.sheet] < 0; }))
        _insideOut.insert(face);
  }

  /// By how much the number rises from the back of the triangle to its front: 0 for a wall between declared
  /// volumes, and for a sheet that is folded onto itself. A lid beside a sheet stands for a missing triangle
  /// of another one that turns the same way.
  int GetTurn(QORPolyOverlayFace* face, int triangle) const {
    if (HasVolumeInFiliation(face, triangle)) {
      const int jump = GetTriangleFirstWN(face, triangle, 0);
      return (jump > 0) - (jump < 0);
    }
    const int copies = CountTurns(face, triangle), sign = copies < 0 ? -1 : copies > 0;
    int turn = copies;
    for (const FiliationEntry& sheet : GetSheetsAt(face, triangle))
      if (!sheet.face->origin) turn += sign * std::abs(sheet.second);
    const Origin* const origin = FindOrigin(face, triangle);
    return origin && !_insideOut.contains(face->id) ? turn * _turns[origin->sheet] : turn;
  }

  /// Counts how often the surface encloses each volume. The largest walls speak first. What lies between lids
  /// only goes with the neighbour behind the largest of them. A recess lies in a single volume. So the
  /// skin speaks first for a volume between several others, as between two decks of a ship, however low it
  /// is. For a volume without any skin, closed sheets speak before open ones, since a deck encloses nothing.
  void ComputeNumbers() {
    struct Way {
      double given, silent;
      unsigned from, to;
      int rise;
      bool isUndecided;  ///< solid on one side, space on the other
      bool isClosed;     ///< it leads through closed sheets to a volume without a skin
      bool isFirst = false;
      bool operator<(const Way& other) const {
        return std::tie(isFirst, isClosed, given, silent) <
               std::tie(other.isFirst, other.isClosed, other.given, other.silent);
      }
    };
    std::vector<std::vector<Way>> ways(OuterVolume + 1);
    for (const auto& [sides, wall] : _walls) {
      const auto& [low, high] = sides;
      if (high >= ways.size()) ways.resize(high + 1);
      const int rise = GetRise(wall);
      const bool isUndecided = 2 * wall.undecided > wall.given;
      const bool isClosed = 2 * wall.closed > wall.given;
      const bool isFirst = low == OuterVolume && wall.given > wall.silent && _spaces[high].liesBetweenOthers;
      const auto speaksFirst = [&](unsigned to) { return isClosed && !_spaces[to].hasSkin; };
      ways[low].push_back(
          {wall.given, wall.silent, low, high, rise, isUndecided, speaksFirst(high), isFirst});
      ways[high].push_back({wall.given, wall.silent, high, low, -rise, isUndecided, speaksFirst(low)});
    }
    _numbers.assign(ways.size(), 0);
    std::vector<bool> isKnown(ways.size());
    isKnown[OuterVolume] = true;
    std::priority_queue<Way> open(ways[OuterVolume].begin(), ways[OuterVolume].end());
    while (!open.empty()) {
      const Way way = open.top();
      open.pop();
      if (isKnown[way.to]) continue;
      isKnown[way.to] = true;
      _numbers[way.to] = way.from == OuterVolume && way.given > 0 ? std::max(1, way.rise)
                         : way.isUndecided                        ? !IsSolid(way.from)
                                                                  : _numbers[way.from] + way.rise;
      for (const Way& next : ways[way.to]) open.push(next);
    }
    // Whatever the other walls say, a declared volume lies behind its faces. Overlapping ones need this where
    // half of their triangles are turned over.
    for (const auto& [sides, wall] : _walls)
      if (sides.first == OuterVolume && wall.isDeclared) _numbers[sides.second] = 1;
  }

  /// Returns true for the space between sheets that lie on each other but for the rounding of their points.
  bool IsFilm(unsigned volume) const { return _spaces[volume].thickness <= RoundingOfFloats * _size; }
  /// What lies between volumes that are alike is like them. Otherwise solids that touch or coincide in
  /// slanted planes, with points as files round them, come out in more volumes than they are.
  void SettleFilms() {
    std::vector<std::array<bool, 2>> besides(_spaces.size());
    for (const auto& [sides, wall] : _walls)
      for (const auto& [own, other] : {sides, std::pair(sides.second, sides.first)})
        if (!IsFilm(other)) besides[own][IsSolid(other)] = true;
    for (std::size_t i = 0; i < _spaces.size(); ++i)
      if (IsFilm(i) && besides[i][0] != besides[i][1]) _numbers[i] = besides[i][1];
  }

  const SolidVolumes& _owner;
  std::span<const unsigned> _lids;
  const double _size, _rounding;
  std::vector<Space> _spaces;     ///< by volume
  std::vector<int> _turns;        ///< by sheet: 1 if it turns outwards, -1, or 0 if nobody knows
  std::set<unsigned> _insideOut;  ///< faces of which all sheets turn inwards
  std::map<std::pair<unsigned, unsigned>, Wall> _walls;  ///< by the two volumes, the lower index first
  std::vector<int> _numbers;                             ///< by volume
};

SolidVolumes::SolidVolumes(const QORPolyBodyOverlay& overlay, std::span<const SheetMember> sheets) {
  for (const auto& [triangle, sheet, isTurned, isInClosed] : sheets) {
    const QORPolyOverlayFace* const face = overlay.GetFace(triangle.cellId);
    const int number = face->GetOriginTriangle(triangle.triangle);
    std::vector<Origin>& origins = _origins[face->id];
    if (number >= std::ssize(origins)) origins.resize(number + 1);
    origins[number] = {sheet, isTurned, isInClosed};
    _nbSheets = sheet + 1;
  }
}

HRESULT SolidVolumes::Compute(QORPolyBodyOverlay& overlay, std::span<const unsigned> lids,
                              double& buried) const {
  auto walls = std::make_unique<const Walls>(*this, overlay, lids);
  bool hasOpened = false;
  ForEachWallTriangle(overlay, [&](QORPolyOverlayFace* face, int triangle, unsigned back, unsigned front) {
    if (!walls->IsOpenSpace(back) || !walls->IsOpenSpace(front) || !walls->PartsNothing(face, triangle))
      return;
    SetTriangleForcedWithMates(face, triangle);
    hasOpened = true;
  });
  if (hasOpened) {
    if (const HRESULT code = Compute3DPartition(overlay); FAILED(code)) return code;
    walls = std::make_unique<const Walls>(*this, overlay, lids);
  }
  buried = walls->GetBuriedArea();
  const HRESULT code = ComputeExternalHullFrom3DPartition(overlay);
  ForEachWallTriangle(overlay, [&](QORPolyOverlayFace* face, int triangle, unsigned back, unsigned front) {
    if (!IsDeclared(face, triangle))
      SetTriangleFirstWN(face, triangle, walls->IsSolid(front) - walls->IsSolid(back), 0);
  });
  return code;
}

}  // namespace Poly::HWO
