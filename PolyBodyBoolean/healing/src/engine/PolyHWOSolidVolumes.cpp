#include "PolyHWOSolidVolumes.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <memory>
#include <queue>
#include <tuple>
#include <utility>
#include <vector>

#include "PolyHWOSpacePartition.h"
#include "PolyOverlayIterators.h"
#include "PolyOverlayPermanentClusters.h"
#include "PolyOverlayShapes.h"
#include "PolyOverlaySheetTurns.h"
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
      if (back != front && !IsTriangleKept(face, triangle)) visit(face, triangle, back, front);
    }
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
      : _owner(owner), _lids(lids), _rounding(RoundingOfFiles * overlay.GetBox().GetDiagonal().Norm()) {
    FindTurns(overlay);
    std::map<unsigned, double> sizes;
    ForEachWallTriangle(overlay, [&](QORPolyOverlayFace* face, int triangle, unsigned back, unsigned front) {
      if (!IsPermanentRef(face, triangle)) return;
      Wall& wall = _walls[std::minmax(back, front)];
      const double area = GetTriangleArea(face, triangle),
                   size = GetTriangleVolumeContribution(overlay, PolyOverlay::Triangle(face, triangle));
      sizes[front] += size;
      sizes[back] -= size;
      if (IsLid(face, triangle)) {
        wall.lids += area;
      } else {
        wall.given += area;
        wall.isDeclared |= IsDeclared(face, triangle);
        wall.rising += area * GetTurn(face, triangle) * (back < front ? 1 : -1);
      }
    });
    for (auto& [sides, wall] : _walls)
      if (IsRounding(wall.given, wall.lids) ||
          (sides.first == OuterVolume && IsSheetWithLid(wall, sizes[sides.second])))
        wall.given = wall.rising = 0;
    ComputeNumbers();
  }

  /// Returns true if the triangle lies in a lid, and in no other face.
  bool IsLid(QORPolyOverlayFace* face, int triangle) const {
    if (_lids.empty()) return false;
    bool isLid = true;
    IterateOnTriangleFiliation(face, triangle, [&](const QORPolyOverlayFace* origin, int, int) {
      isLid = isLid && std::ranges::find(_lids, origin->id) != _lids.end();
      return S_OK;
    });
    return isLid;
  }
  /// Returns true if the triangle bounds nothing by itself: a lid, or where the skin and a cavity cancel.
  bool IsFilm(QORPolyOverlayFace* face, int triangle) const {
    return IsLid(face, triangle) || CountTurns(face, triangle) == 0;
  }
  bool IsSolid(unsigned volume) const { return volume < _numbers.size() && _numbers[volume] > 0; }

 private:
  /// What parts two volumes, in areas.
  struct Wall {
    double given = 0;   ///< of what came in
    double rising = 0;  ///< of that, what has the solid on the side of the volume with the higher index, less
                        ///< what has it on the other
    double lids = 0;    ///< of the rest
    bool isDeclared = false;  ///< some of it bounds a declared volume
  };

  /// Two lids in one slanted plane lie a rounding apart. What came in between them is no wider than that.
  bool IsRounding(double area, double besides) const { return area <= _rounding * std::sqrt(besides); }

  /// Returns true for a nearly flat sheet that has got a lid over its own border. It bounds nothing.
  static bool IsSheetWithLid(const Wall& wall, double volume) {
    constexpr double SimilarAreas = 1.1, Flat = 1e-3;  // as a share of the width
    return wall.given < SimilarAreas * wall.lids && volume < Flat * std::pow(wall.lids, 1.5);
  }

  /// The number of the sheet in which a triangle came in, with its sign, or 0.
  int GetSheet(const QORPolyOverlayFace* face, int triangle) const {
    const auto sheets = _owner._sheets.find(face->id);
    const int origin = face->GetOriginTriangle(triangle);
    return sheets == _owner._sheets.end() || origin < 0 || origin >= std::ssize(sheets->second)
               ? 0
               : sheets->second[origin];
  }

  /// How many triangles came in here, less those that turned the other way.
  static int CountTurns(QORPolyOverlayFace* face, int triangle) {
    int copies = 0;
    IterateOnTriangleFiliation(face, triangle, [&](const QORPolyOverlayFace* origin, int, int count) {
      copies += origin->origin ? count : 0;
      return S_OK;
    });
    return copies;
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
      double all = 0, outwards = 0;
      unsigned volume = 0;  // one that it bounds
    };
    std::vector<Areas> sheets(_owner._nbSheets + 1);
    const std::vector<unsigned> bodies = FindBodies(overlay);
    std::map<unsigned, double> outwards;  // by body
    ForEachWallTriangle(overlay, [&](QORPolyOverlayFace* face, int triangle, unsigned back, unsigned front) {
      const int sheet = GetSheet(face, triangle);
      if (sheet == 0) return;
      const double area = GetTriangleArea(face, triangle);
      sheets[std::abs(sheet)].all += area;
      const unsigned volume = back == OuterVolume ? front : back;
      sheets[std::abs(sheet)].volume = volume;
      if ((back != OuterVolume && front != OuterVolume) || CountTurns(face, triangle) == 0) return;
      const double outward = (back == OuterVolume) == (sheet > 0) ? area : -area;
      sheets[std::abs(sheet)].outwards += outward;
      outwards[bodies[volume]] += outward;
    });
    for (const Areas& sheet : sheets) {
      const double outward =
          IsRounding(std::abs(sheet.outwards), sheet.all) ? outwards[bodies[sheet.volume]] : sheet.outwards;
      _turns.push_back(outward < 0 ? -1 : 1);
    }
  }

  /// By how much the number rises from the back of the triangle to its front: 0 for a wall between declared
  /// volumes, and for a sheet that is folded onto itself.
  int GetTurn(QORPolyOverlayFace* face, int triangle) const {
    if (HasVolumeInFiliation(face, triangle)) {
      const int jump = GetTriangleFirstWN(face, triangle, 0);
      return (jump > 0) - (jump < 0);
    }
    const int copies = CountTurns(face, triangle), turn = copies < 0 ? -1 : copies > 0,
              sheet = GetSheet(face, triangle);
    return sheet == 0 ? turn : (sheet > 0 ? turn : -turn) * _turns[std::abs(sheet)];
  }

  /// Counts how often the surface encloses each volume. The largest walls speak first. What lies between lids
  /// only goes with the neighbour behind the largest of them.
  void ComputeNumbers() {
    struct Way {
      double given, lids;
      unsigned from, to;
      int rise;
      bool operator<(const Way& other) const {
        return std::tie(given, lids) < std::tie(other.given, other.lids);
      }
    };
    std::vector<std::vector<Way>> ways(OuterVolume + 1);
    for (const auto& [sides, wall] : _walls) {
      const auto& [low, high] = sides;
      if (high >= ways.size()) ways.resize(high + 1);
      // Where half of a wall contradicts the other half, it parts nothing.
      const int rise = 2 * std::abs(wall.rising) <= wall.given ? 0 : wall.rising > 0 ? 1 : -1;
      ways[low].push_back({wall.given, wall.lids, low, high, rise});
      ways[high].push_back({wall.given, wall.lids, high, low, -rise});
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
      const bool isBehindSkin = way.from == OuterVolume && way.given > 0;
      _numbers[way.to] = isBehindSkin ? 1 : _numbers[way.from] + way.rise;
      for (const Way& next : ways[way.to]) open.push(next);
    }
    // Whatever the other walls say, a declared volume lies behind its faces.
    for (const auto& [sides, wall] : _walls)
      if (sides.first == OuterVolume && wall.isDeclared) _numbers[sides.second] = 1;
  }

  static constexpr double RoundingOfFiles = 1e-5;  // as a share of the size; many files give six digits

  const SolidVolumes& _owner;
  std::span<const unsigned> _lids;
  double _rounding;
  std::vector<int> _turns;                               ///< by sheet: 1 if it turns outwards, or -1
  std::map<std::pair<unsigned, unsigned>, Wall> _walls;  ///< by the two volumes, the lower index first
  std::vector<int> _numbers;                             ///< by volume
};

SolidVolumes::SolidVolumes(const QORPolyBodyOverlay& overlay) {
  for (const auto& [triangle, sheet, isTurned] : FindSheets(overlay)) {
    const QORPolyOverlayFace* const face = overlay.GetFace(triangle.cellId);
    const int origin = face->GetOriginTriangle(triangle.triangle);
    std::vector<int>& sheets = _sheets[face->id];
    if (origin >= std::ssize(sheets)) sheets.resize(origin + 1);
    sheets[origin] = isTurned ? -sheet - 1 : sheet + 1;
    _nbSheets = sheet + 1;
  }
}

HRESULT SolidVolumes::Compute(QORPolyBodyOverlay& overlay, std::span<const unsigned> lids) const {
  auto walls = std::make_unique<const Walls>(*this, overlay, lids);
  bool hasOpened = false;
  ForEachWallTriangle(overlay, [&](QORPolyOverlayFace* face, int triangle, unsigned back, unsigned front) {
    if (walls->IsSolid(back) || walls->IsSolid(front) || !walls->IsFilm(face, triangle)) return;
    SetTriangleForcedWithMates(face, triangle);
    hasOpened = true;
  });
  if (hasOpened) {
    if (const HRESULT code = Compute3DPartition(overlay); FAILED(code)) return code;
    walls = std::make_unique<const Walls>(*this, overlay, lids);
  }
  const HRESULT code = ComputeExternalHullFrom3DPartition(overlay);
  ForEachWallTriangle(overlay, [&](QORPolyOverlayFace* face, int triangle, unsigned back, unsigned front) {
    if (!IsDeclared(face, triangle))
      SetTriangleFirstWN(face, triangle, walls->IsSolid(front) - walls->IsSolid(back), 0);
  });
  return code;
}

}  // namespace Poly::HWO
