#include "PolyHWOLooseSheets.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <functional>
#include <limits>
#include <map>
#include <numbers>
#include <utility>
#include <vector>

#include "PolyDisjointSets.h"
#include "PolyHWOFillHoles.h"
#include "PolyLineDepths.h"
#include "PolyOverlayCracks.h"
#include "PolyOverlayIterators.h"
#include "PolyOverlayKeyQueries.h"
#include "PolyOverlayPermanentClusters.h"
#include "PolyOverlayShapes.h"
#include "PolyOverlayTriangleQueries.h"
#include "PolyOverlayTriangleState.h"
#include "PolyOverlayVolumeFiliation.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayTriangle.h"

namespace Poly::HWO {

using namespace PolyOverlay;

namespace {

struct SheetTriangle {
  SheetTriangle(QORPolyOverlayFace* face, int triangle) : area(GetTriangleArea(face, triangle)) {
    GetTrianglePermanentRefKeys(face, triangle, corners);
    for (int i = 0; i < 3; ++i) points[i] = GetTipHandlePosition(face->GetOverlay(), corners[i]);
  }
  QORMathVector GetAreaVector() const { return ((points[1] - points[0]) ^ (points[2] - points[0])) / 2; }
  QORMathPoint GetCenter() const {
    return points[0] + ((points[1] - points[0]) + (points[2] - points[0])) / 3;
  }

  Tip corners[3];
  QORMathPoint points[3];
  double area = 0;
  bool isLid = false;
  bool isLoose = false;  ///< otherwise it is a side of a solid, and turns outwards
};

/// Looks from a place of a sheet along its normal.
class Outlook {
 public:
  using Triangles = std::vector<SheetTriangle>;

  /// Begins with the lids and the loose sheets. Of a scan these are few, and hardly ever face each other.
  /// Only where they do, what else there is may lie between them: `addOthers` adds the other outer sides of
  /// solids.
  Outlook(Triangles lidsAndSheets, std::function<void(Triangles&)> addOthers)
      : _triangles(std::move(lidsAndSheets)), _addOthers(std::move(addOthers)) {
    Build();
  }

  /// Returns true if there is a side of a solid within the distance, before or behind the triangle.
  bool LiesOnSolid(const SheetTriangle& triangle, double distance) {
    AddOthers();
    bool isNear = false;
    _lines.ForEachCrossing(
        triangle.GetCenter(), triangle.GetAreaVector(),
        [&](const Lines::Crossing& crossing) { isNear |= !_triangles[crossing.triangle].isLoose; }, distance);
    return isNear;
  }

  /// Looks outwards from all lids of solids.
  void MeasureLids(double distance, LooseSheets& found) {
    for (std::size_t i = 0; i < _triangles.size(); ++i) {
      if (!_triangles[i].isLid || _triangles[i].isLoose || _triangles[i].area == 0) continue;
      double height = 0;
      if (!FindNext(_triangles[i], height)) continue;
      AddOthers();
      const SheetTriangle& lid = _triangles[i];
      const SheetTriangle* const next = FindNext(lid, height);
      if (!next || (!next->isLid && !next->isLoose)) continue;
      if (height <= distance)
        found.lidsInCracks += lid.area;
      else if (next->isLoose || AreMisfits(lid, *next, height))
        found.overLids += lid.area * height;
    }
  }

 private:
  using Lines = Poly::LineDepths<int>;

  void Build() {
    _lines = {};
    for (const SheetTriangle& triangle : _triangles) _lines.Add(std::to_array(triangle.points), 0);
    _lines.Build(Poly::CallingThread);
  }
  void AddOthers() {
    if (!_addOthers) return;
    std::exchange(_addOthers, nullptr)(_triangles);
    Build();
  }

  /// Returns what lies next in front of the lid, and how far away, or null.
  const SheetTriangle* FindNext(const SheetTriangle& lid, double& height) const {
    const SheetTriangle* next = nullptr;
    height = std::numeric_limits<double>::infinity();
    _lines.ForEachCrossing(lid.GetCenter(), lid.GetAreaVector(), [&](const Lines::Crossing& crossing) {
      if (crossing.height <= 0 || crossing.height >= height || !_lines.IsClear(crossing)) return;
      height = crossing.height;
      next = &_triangles[crossing.triangle];
    });
    return next;
  }

  /// The lids of the two sides of a crack have nearly the same border, but may bend along different
  /// diagonals. Those of two holes that face each other are parallel, or farther apart than they are wide.
  static bool AreMisfits(const SheetTriangle& lid, const SheetTriangle& other, double height) {
    constexpr double CosineOfParallels = 0.999;  // 2.5 degrees, more than most slots widen
    return height * height < lid.area &&
           std::abs(lid.GetAreaVector() * other.GetAreaVector()) < CosineOfParallels * lid.area * other.area;
  }

  Triangles _triangles;
  Lines _lines;                                ///< through the same ones
  std::function<void(Triangles&)> _addOthers;  ///< null once they are there
};

/// Triangles that hang together along bars which are on no solid.
struct Piece {
  /// Returns true if the piece hangs on a solid, and is flat or narrower than the distance. A sheet that
  /// bends may have enclosed something with the solid, like a box that has lost a side. So may a flat one
  /// that hardly ends anywhere, like the top of a plate round a post that has lost its narrow sides.
  bool IsFin(double distance) const {
    constexpr double LeastProjection = 0.9;
    // Of all flat sheets on a straight line, half a disc has the largest area for its free border.
    const double largestFin = freeBorder * freeBorder / (2 * std::numbers::pi);
    const bool isNarrow = area <= border * distance / 2;
    const bool isFlat = projection >= LeastProjection * area && area <= largestFin;
    return hangsOnSolid && (isNarrow || (isFlat && !standsOverLid));
  }

  double area = 0;
  double areaOfLids = 0;
  double projection = 0;  ///< the area as seen along the normal of the largest triangle
  const SheetTriangle* largest = nullptr;
  double border = 0, freeBorder = 0;  ///< lengths; no border that runs along another one counts as free
  bool hangsOnSolid = false;
  bool meetsLid = false;       ///< of a solid, on a bar where nothing else ends
  bool standsOverLid = false;  ///< and does not just lie on the solid
};

class SheetBars {
 public:
  explicit SheetBars(const std::vector<SheetTriangle>& triangles)
      : _triangles(triangles), _pieces(static_cast<int>(triangles.size())) {
    for (int i = 0; i < GetNb(); ++i)
      for (int side = 0; side < 3; ++side) {
        Bar& bar = _bars[GetKey(triangles[i].corners, side)];
        bar.any = i;
        ++bar.count;
      }
  }

  void AddSolid(const SheetTriangle& triangle) {
    for (int side = 0; side < 3; ++side)
      if (const auto bar = _bars.find(GetKey(triangle.corners, side)); bar != _bars.end()) {
        bar->second.isOnSolid = true;
        bar->second.isOnLid |= triangle.isLid;
      }
  }

  /// Returns the area of all pieces but the fins and the lids. Call it once all solids were added.
  double MeasureWithoutFins(double distance, Outlook& outlook) {
    for (int i = 0; i < GetNb(); ++i)
      for (int side = 0; side < 3; ++side)
        if (const Bar& bar = _bars[GetKey(_triangles[i].corners, side)]; !bar.isOnSolid)
          _pieces.Unite(i, bar.any);

    std::vector<Piece> pieces(_triangles.size());
    BorderBars border;
    std::vector<int> pieceOfBar;
    for (int i = 0; i < GetNb(); ++i) {
      const SheetTriangle& triangle = _triangles[i];
      Piece& piece = pieces[_pieces.Find(i)];
      piece.area += triangle.area;
      if (triangle.isLid) piece.areaOfLids += triangle.area;
      if (!piece.largest || triangle.area > piece.largest->area) piece.largest = &triangle;
      for (int side = 0; side < 3; ++side) {
        const Bar& bar = _bars[GetKey(triangle.corners, side)];
        const QORMathPoint &start = triangle.points[side], &end = triangle.points[(side + 1) % 3];
        piece.hangsOnSolid |= bar.isOnSolid;
        piece.meetsLid |= bar.isOnLid && bar.count == 1;
        if (bar.isOnSolid || bar.count == 1) piece.border += start.DistanceTo(end);
        if (bar.isOnSolid || bar.count != 1) continue;
        border.Add(start, end);
        pieceOfBar.push_back(_pieces.Find(i));
      }
    }
    // Pieces that lie along each other may have been sides of one solid.
    constexpr int MostBars = 300;  // With more, such a wide search takes too long.
    std::vector<int> nbBars(pieces.size());
    for (const int piece : pieceOfBar) ++nbBars[piece];
    std::vector<double> distances;
    for (const int piece : pieceOfBar)
      distances.push_back(nbBars[piece] > MostBars ? distance
                                                   : std::max(distance, WidestCrack * pieces[piece].border));
    std::vector<QORMathPoint> points;
    const std::vector<int> across = FindBarsAcross(border, distances, points);
    for (std::size_t bar = 0; bar < across.size(); ++bar) {
      const QORMathPoint& a = border.points[border.bars[bar].first];
      const QORMathPoint& b = border.points[border.bars[bar].second];
      // Fins that meet in a corner are near each other there.
      if (across[bar] < 0 || (HaveCommonEnd(border.bars[bar], border.bars[across[bar]]) &&
                              points[bar].DistanceTo(a + (b - a) / 2) > distance))
        pieces[pieceOfBar[bar]].freeBorder += a.DistanceTo(b);
    }
    for (int i = 0; i < GetNb(); ++i) {
      Piece& piece = pieces[_pieces.Find(i)];
      if (piece.area == 0) continue;
      const QORMathVector normal = piece.largest->GetAreaVector().Normalized();
      piece.projection += std::abs(_triangles[i].GetAreaVector() * normal);
      if (piece.meetsLid && !piece.standsOverLid)
        piece.standsOverLid = !outlook.LiesOnSolid(_triangles[i], distance);
    }
    double area = 0;
    for (const Piece& piece : pieces)
      if (!piece.IsFin(distance)) area += piece.area - piece.areaOfLids;
    return area;
  }

 private:
  struct Bar {
    int count = 0;
    int any = 0;  ///< one of its triangles
    bool isOnSolid = false;
    bool isOnLid = false;
  };
  using Key = std::pair<Tip, Tip>;

  static Key GetKey(const Tip corners[3], int side) {
    return std::minmax(corners[side], corners[(side + 1) % 3]);
  }
  int GetNb() const { return static_cast<int>(_triangles.size()); }

  const std::vector<SheetTriangle>& _triangles;
  std::map<Key, Bar> _bars;
  Poly::DisjointSets _pieces;
};

template <class Visitor>
void ForEachTriangle(const QORPolyBodyOverlay& overlay, const Visitor& visit) {
  for (QORPolyOverlayFace* face : CollectFaceCells(overlay))
    for (const int triangle : QORIPolyMeshTriangleIterator(*face->mesh)) {
      unsigned back = 0, front = 0;
      GetTriangleSideVolumes(face, triangle, back, front);
      visit(face, triangle, back, front);
    }
}

template <class Visitor>
void ForEachSolidSide(const QORPolyBodyOverlay& overlay, const Visitor& visit) {
  ForEachTriangle(overlay, [&](QORPolyOverlayFace* face, int triangle, unsigned back, unsigned front) {
    if (back != front && IsInPlay(face, triangle) && IsPermanentRef(face, triangle))
      visit(face, triangle, back, front);
  });
}

/// Returns true for a triangle that stands in the outer space, unless it is a wall whose two sides are one.
bool IsLooseSheet(QORPolyOverlayFace* face, int triangle, unsigned back, unsigned front) {
  if (back != OuterVolume || front != OuterVolume || !IsInPlay(face, triangle) ||
      !IsPermanentRef(face, triangle))
    return false;
  const QORPolyOverlayTriangle* const record = face->GetTriangle(triangle);
  return !record || record->Patches().begin() == record->Patches().end();
}

}  // namespace

LooseSheets FindLooseSheets(const QORPolyBodyOverlay& overlay, std::span<const unsigned> lids,
                            double distance, double leastShare) {
  LooseSheets found;
  bool hasSheets = false;
  ForEachTriangle(overlay, [&](QORPolyOverlayFace* face, int triangle, unsigned back, unsigned front) {
    if (!IsLooseSheet(face, triangle, back, front)) return;
    hasSheets = true;
    if (!IsOnlyLid(face, triangle, lids)) found.all += GetTriangleArea(face, triangle);
  });
  if (!hasSheets && lids.empty()) return found;
  ForEachSolidSide(overlay, [&](QORPolyOverlayFace* face, int triangle, unsigned back, unsigned front) {
    if (back == OuterVolume || front == OuterVolume) found.surface += GetTriangleArea(face, triangle);
  });
  if (found.surface <= leastShare * found.all) {
    found.withoutFins = found.all;  // There is hardly anything on which they could hang.
    return found;
  }

  std::vector<SheetTriangle> sheets;
  ForEachTriangle(overlay, [&](QORPolyOverlayFace* face, int triangle, unsigned back, unsigned front) {
    if (!IsLooseSheet(face, triangle, back, front)) return;
    SheetTriangle& sheet = sheets.emplace_back(face, triangle);
    sheet.isLid = IsOnlyLid(face, triangle, lids);
    sheet.isLoose = true;
  });
  SheetBars bars(sheets);
  std::vector<SheetTriangle> lidsAndSheets = sheets;
  ForEachSolidSide(overlay, [&](QORPolyOverlayFace* face, int triangle, unsigned back, unsigned front) {
    SheetTriangle side(face, triangle);
    const bool isOutside = back == OuterVolume || front == OuterVolume;
    side.isLid = isOutside && IsOnlyLid(face, triangle, lids);
    bars.AddSolid(side);
    if (!isOutside) return;
    const double share = GetTriangleVolumeContribution(overlay, PolyOverlay::Triangle(face, triangle));
    found.volume += back == OuterVolume ? share : -share;
    if (front == OuterVolume) std::swap(side.points[1], side.points[2]);
    if (side.isLid) lidsAndSheets.push_back(side);
  });
  Outlook outlook(std::move(lidsAndSheets), [&](std::vector<SheetTriangle>& triangles) {
    ForEachSolidSide(overlay, [&](QORPolyOverlayFace* face, int triangle, unsigned back, unsigned front) {
      if ((back == OuterVolume || front == OuterVolume) && !IsOnlyLid(face, triangle, lids))
        triangles.emplace_back(face, triangle);
    });
  });
  outlook.MeasureLids(distance, found);
  found.withoutFins = bars.MeasureWithoutFins(distance, outlook);
  return found;
}

}  // namespace Poly::HWO
