#include "PolyHWOSolidVolumes.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <map>
#include <memory>
#include <set>
#include <tuple>
#include <utility>
#include <vector>

#include "PolyDisjointSets.h"
#include "PolyHWOEngineOptions.h"
#include "PolyHWOFillHoles.h"
#include "PolyHWOSpacePartition.h"
#include "PolyHWOWallTable.h"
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

/// Reads the table of walls off the triangles, and keeps what is decided on it.
class SolidVolumes::Survey {
 public:
  Survey(const SolidVolumes& owner, const QORPolyBodyOverlay& overlay, std::span<const unsigned> lids)
      : _owner(owner), _lids(lids), _size(overlay.GetBox().GetDiagonal().Norm()) {
    _table.rounding = RoundingOfFiles * _size;
    MeasureVolumes(overlay);
    FindTurns(overlay);
    MeasureWalls(overlay);
    _decision = FindSolids(_table);
  }

  /// Returns true if the triangle says nothing of what it parts: a lid, or a place where sheets cancel. That
  /// is where a tolerance joins the skin and a cavity, and where solids overlap of which one is inside out.
  bool PartsNothing(QORPolyOverlayFace* face, int triangle) const {
    return IsOnlyLid(face, triangle, _lids) ||
           (!HasVolumeInFiliation(face, triangle) && CountCopies(face, triangle) == 0);
  }
  bool IsSolid(unsigned volume) const {
    return volume < _decision.enclosures.size() && _decision.enclosures[volume] > 0;
  }
  /// Returns true if the volume is neither solid nor a mere film.
  bool IsOpenSpace(unsigned volume) const { return !IsSolid(volume) && !_table.volumes[volume].isFilm; }
  double GetBuriedArea() const { return _decision.buriedArea; }

 private:
  void MeasureVolumes(const QORPolyBodyOverlay& overlay) {
    std::vector<double> areas;
    std::vector<std::set<unsigned>> neighbours;
    ForEachWallTriangle(overlay, [&](QORPolyOverlayFace* face, int triangle, unsigned back, unsigned front) {
      if (!IsPermanentRef(face, triangle)) return;
      const double area = GetTriangleArea(face, triangle),
                   size = GetTriangleVolumeContribution(overlay, PolyOverlay::Triangle(face, triangle));
      if (const std::size_t most = std::max(back, front) + 1; most > areas.size()) {
        _table.volumes.resize(most, {.size = 0});
        areas.resize(most);
        neighbours.resize(most);
      }
      for (const auto& [own, other, sign] : {std::tuple(back, front, -1), {front, back, 1}}) {
        _table.volumes[own].size += sign * size;
        areas[own] += area;
        neighbours[own].insert(other);
      }
    });
    _thicknesses.assign(areas.size(), std::numeric_limits<double>::infinity());
    for (std::size_t i = OuterVolume + 1; i < areas.size(); ++i) {
      if (neighbours[i].size() > 1) _thicknesses[i] = 2 * _table.volumes[i].size / areas[i];
      _table.volumes[i].isFilm = _thicknesses[i] <= RoundingOfFloats * _size;
    }
  }

  void MeasureWalls(const QORPolyBodyOverlay& overlay) {
    ForEachWallTriangle(overlay, [&](QORPolyOverlayFace* face, int triangle, unsigned back, unsigned front) {
      if (!IsPermanentRef(face, triangle)) return;
      WallTable::Wall& wall = _table.walls[std::minmax(back, front)];
      const double area = GetTriangleArea(face, triangle);
      if (PartsNothing(face, triangle)) {
        wall.silent += area;
        return;
      }
      wall.telling += area;
      wall.jumps[GetJump(face, triangle) * (back < front ? 1 : -1)] += area;
      wall.isDeclared |= IsDeclared(face, triangle);
      const Origin* const origin = FindOrigin(face, triangle);
      if (!origin) return;
      if (_turns[origin->sheet] == 0) wall.undecided += area;
      if (origin->isInClosed)
        wall.closed += area;
      else if (origin->wasTurned)
        wall.turnedOver += area;
    });
  }

  /// The sheet in which a triangle came in, or null.
  const Origin* FindOrigin(const QORPolyOverlayFace* face, int triangle) const {
    const auto origins = _owner._origins.find(face->id);
    const int number = face->GetOriginTriangle(triangle);
    if (origins == _owner._origins.end() || number < 0 || number >= std::ssize(origins->second))
      return nullptr;
    const Origin& origin = origins->second[number];
    return origin.sheet < 0 ? nullptr : &origin;
  }

  /// How many triangles came in here, less those that turned the other way. Those of faces that were inside
  /// out count as turned over.
  int CountCopies(QORPolyOverlayFace* face, int triangle) const {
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

  /// Unites the volumes that hang together by walls.
  static Poly::DisjointSets FindBodies(const QORPolyBodyOverlay& overlay) {
    Poly::DisjointSets bodies(OuterVolume + 1);
    ForEachWallTriangle(overlay, [&](QORPolyOverlayFace*, int, unsigned back, unsigned front) {
      while (bodies.Size() <= static_cast<int>(std::max(back, front))) bodies.Add();
      if (back != OuterVolume && front != OuterVolume) bodies.Unite(back, front);
    });
    return bodies;
  }

  /// Finds out which way each sheet turns. One that has a part in the outer skin turns outwards there, and
  /// one that lies within turns as the skin around it does, unless so many triangles were turned over that
  /// this says nothing.
  void FindTurns(const QORPolyBodyOverlay& overlay) {
    struct Areas {
      double all = 0;
      double outwards = 0;    // of the skin, less what turns inwards
      double turnedOver = 0;  // to agree with its sheet
      bool TurnBothWays() const {
        constexpr double Undecided = 0.25;  // Midway between all triangles alike and as many of either turn.
        return turnedOver > Undecided * all;
      }
    };
    struct Sheet : Areas {
      int volume = 0;               // one that it bounds
      std::set<unsigned> sides[2];  // the volumes behind and in front of it
      bool CrossesOthers() const { return sides[0].size() > 1 && sides[1].size() > 1; }
    };
    std::vector<Sheet> sheets(_owner._nbSheets);
    const Poly::DisjointSets bodies = FindBodies(overlay);
    std::map<int, Areas> wholes;  // by body
    ForEachWallTriangle(overlay, [&](QORPolyOverlayFace* face, int triangle, unsigned back, unsigned front) {
      const Origin* const origin = FindOrigin(face, triangle);
      if (!origin) return;
      const double area = GetTriangleArea(face, triangle);
      const int copies = CountCopies(face, triangle);
      // Where sheets lie on each other, one of them may well turn the other way. Blocks with flush sides need
      // this if half of the triangles of one are turned over.
      const bool liesAlone = LiesAlone(face, triangle);
      Sheet& sheet = sheets[origin->sheet];
      sheet.volume = static_cast<int>(back == OuterVolume ? front : back);
      sheet.sides[copies < 0].insert(back);
      sheet.sides[copies >= 0].insert(front);
      Areas& whole = wholes[bodies.Find(sheet.volume)];
      for (Areas* areas : {static_cast<Areas*>(&sheet), &whole}) {
        areas->all += area;
        if (origin->wasTurned && liesAlone) areas->turnedOver += area;
      }
      if ((back != OuterVolume && front != OuterVolume) || copies == 0) return;
      const double outwards = back == OuterVolume ? area : -area;
      // A thinner volume parts sheets that lie on each other but for rounding.
      if (liesAlone && _thicknesses[sheet.volume] > _table.rounding) sheet.outwards += outwards;
      whole.outwards += outwards;
    });
    for (const Sheet& sheet : sheets) {
      const Areas& whole = wholes[bodies.Find(sheet.volume)];
      const bool isWithin = std::abs(sheet.outwards) <= _table.rounding * std::sqrt(sheet.all);
      // It may be a cavity then, unless it crosses other sheets.
      const bool isUndecided =
          isWithin && !sheet.CrossesOthers() && (sheet.TurnBothWays() || whole.TurnBothWays());
      _turns.push_back(isUndecided ? 0 : (isWithin ? whole : sheet).outwards < 0 ? -1 : 1);
    }
    for (const auto& [face, origins] : _owner._origins)
      if (std::ranges::all_of(
              origins, [this](const Origin& origin) { return origin.sheet < 0 || _turns[origin.sheet] < 0; }))
        _insideOut.insert(face);
  }

  /// By how much more often the surface encloses what lies in front of the triangle than what lies behind it:
  /// 0 for a wall between declared volumes, and for a sheet that is folded onto itself. A lid beside a sheet
  /// stands for a missing triangle of another one that turns the same way.
  int GetJump(QORPolyOverlayFace* face, int triangle) const {
    if (HasVolumeInFiliation(face, triangle)) {
      const int jump = GetTriangleFirstWN(face, triangle, 0);
      return (jump > 0) - (jump < 0);
    }
    const int copies = CountCopies(face, triangle), sign = (copies > 0) - (copies < 0);
    int jump = copies;
    for (const FiliationEntry& sheet : GetSheetsAt(face, triangle))
      if (!sheet.face->origin) jump += sign * std::abs(sheet.second);
    const Origin* const origin = FindOrigin(face, triangle);
    return origin && !_insideOut.contains(face->id) ? jump * _turns[origin->sheet] : jump;
  }

  const SolidVolumes& _owner;
  std::span<const unsigned> _lids;
  const double _size;
  WallTable _table;
  std::vector<double> _thicknesses;  ///< by volume, infinite for what does not lie between others
  std::vector<int> _turns;           ///< by sheet: 1 if it turns outwards, -1, or 0 if nobody knows
  std::set<unsigned> _insideOut;     ///< faces of which all sheets turn inwards
  SolidDecision _decision;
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
  auto survey = std::make_unique<const Survey>(*this, overlay, lids);
  bool hasOpened = false;
  ForEachWallTriangle(overlay, [&](QORPolyOverlayFace* face, int triangle, unsigned back, unsigned front) {
    if (!survey->IsOpenSpace(back) || !survey->IsOpenSpace(front) || !survey->PartsNothing(face, triangle))
      return;
    SetTriangleForcedWithMates(face, triangle);
    hasOpened = true;
  });
  if (hasOpened) {
    if (const HRESULT code = Compute3DPartition(overlay); FAILED(code)) return code;
    survey = std::make_unique<const Survey>(*this, overlay, lids);
  }
  buried = survey->GetBuriedArea();
  const HRESULT code = ComputeExternalHullFrom3DPartition(overlay);
  ForEachWallTriangle(overlay, [&](QORPolyOverlayFace* face, int triangle, unsigned back, unsigned front) {
    if (!IsDeclared(face, triangle))
      SetTriangleFirstWN(face, triangle, survey->IsSolid(front) - survey->IsSolid(back), 0);
  });
  return code;
}

}  // namespace Poly::HWO
