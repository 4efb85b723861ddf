#include "PolyHWOLooseSheets.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <functional>
#include <map>
#include <numbers>
#include <optional>
#include <vector>

#include "PolyDisjointSets.h"
#include "PolyOverlayCracks.h"
#include "PolyOverlayGapCurves.h"
#include "PolyOverlayIterators.h"
#include "PolyOverlayKeyQueries.h"
#include "PolyOverlayPermanentClusters.h"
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
};

/// Triangles that hang together along bars which are on no solid.
struct Piece {
  /// Returns true if the piece hangs on a solid, and is flat or narrower than the distance. A sheet that
  /// bends may have enclosed something with the solid, like a box that has lost a side. So may a flat one
  /// that hardly ends anywhere, like the top of a plate round a post that has lost its narrow sides. One that
  /// stands over a lid may have been in its place.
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
  double lidBorder = 0;               ///< of the bars where it alone meets a lid of the solid
  bool hangsOnSolid = false;
  bool standsOverLid = false;  ///< and does not just lie on the solid
  double areaCutOff = 0;       ///< of the triangles that lids within the width of the piece cut off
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

  void AddSolid(const Tip corners[3], bool isLid) {
    for (int side = 0; side < 3; ++side)
      if (const auto bar = _bars.find(GetKey(corners, side)); bar != _bars.end()) {
        bar->second.isOnSolid = true;
        bar->second.isOnLid |= isLid;
      }
  }

  /// Measures the fins that lids cut off, and all pieces but the fins and the lids. Call it once all solids
  /// were added. `liesOnSolid` says whether a triangle is within the distance of their surface, `isCutOff`
  /// whether a lid within a height cuts it off.
  void MeasurePieces(double distance, const std::function<bool(const SheetTriangle&)>& liesOnSolid,
                     const std::function<bool(const SheetTriangle&, double)>& isCutOff, LooseSheets& found) {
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
        if (bar.isOnLid && bar.count == 1) piece.lidBorder += start.DistanceTo(end);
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
      // A lid from one side of a crack to the other is hardly wider than that.
      if (piece.lidBorder > 2 * distance && !piece.standsOverLid)
        piece.standsOverLid = !liesOnSolid(_triangles[i]);
      if (piece.hangsOnSolid && isCutOff(_triangles[i], std::sqrt(piece.area)))
        piece.areaCutOff += _triangles[i].area;
    }
    for (const Piece& piece : pieces)
      if (!piece.IsFin(distance))
        found.withoutFins += piece.area - piece.areaOfLids;
      else if (piece.areaCutOff > piece.area / 2)
        found.cutOff += piece.area;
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

/// Returns true for a triangle that stands in the outer space, unless it is a wall whose two sides are one.
bool IsLooseSheet(QORPolyOverlayFace* face, int triangle, unsigned back, unsigned front) {
  if (back != OuterVolume || front != OuterVolume || IsTriangleKept(face, triangle) ||
      !IsPermanentRef(face, triangle))
    return false;
  const QORPolyOverlayTriangle* const record = face->GetTriangle(triangle);
  return !record || record->Patches().begin() == record->Patches().end();
}

/// Returns true if the triangle lies in a lid, and in no other face.
bool IsOnlyLid(QORPolyOverlayFace* face, int triangle, std::span<const unsigned> lids) {
  if (lids.empty()) return false;
  FiliationList faces;
  GetTriangleFiliation(face, triangle, faces);
  return std::ranges::all_of(faces, [lids](const FiliationEntry& entry) {
    return std::ranges::find(lids, entry.face->id) != lids.end();
  });
}

/// Finds what lies near the surface of the solids. It collects that when it is first asked.
class SolidSearch {
 public:
  SolidSearch(const QORPolyBodyOverlay& overlay, std::span<const unsigned> lids)
      : _overlay(overlay), _lids(lids) {}

  /// Returns true if the corners and the center of the triangle are so near the surface of a solid.
  bool IsNear(const SheetTriangle& triangle, double distance) {
    if (!_surface) _surface.emplace(_overlay, Collect(/*lidsOnly=*/false), distance);
    const auto& [a, b, c] = triangle.points;
    return std::ranges::all_of(std::array{a, b, c, triangle.GetCenter()}, [&](const QORMathPoint& point) {
      const auto closest = _surface->ClosestPoint(point);
      return closest && closest->DistanceTo(point) <= distance;
    });
  }

  /// Returns true if a lid within the height cuts off what the triangle would have enclosed: the nearest one
  /// lies over or under it, and slants against it. A parallel one has just taken its place.
  bool IsCutOff(const SheetTriangle& triangle, double height) {
    // The lid over two sides that meet at an edge slants against both.
    constexpr double LeastCosine = 0.5, CosineOfParallels = 0.999;
    if (_lids.empty()) return false;
    if (!_surfaceOfLids) {
      const Region region = Collect(/*lidsOnly=*/true);
      for (const PolyOverlay::Triangle& lid : region)
        _normalsOfLids.push_back(
            SheetTriangle(_overlay.GetFace(lid.cellId), lid.triangle).GetAreaVector().Normalized());
      _surfaceOfLids.emplace(_overlay, region, 0);
    }
    const QORMathPoint center = triangle.GetCenter();
    int lid = 0;
    const auto closest = _surfaceOfLids->ClosestPoint(center, &lid);
    if (!closest || closest->DistanceTo(center) > height) return false;
    const QORMathVector normal = triangle.GetAreaVector().Normalized(), way = *closest - center;
    const double cosine = std::abs(_normalsOfLids[lid - 1] * normal);
    return std::abs(way * normal) >= LeastCosine * way.Norm() && cosine >= LeastCosine &&
           cosine < CosineOfParallels;
  }

 private:
  Region Collect(bool lidsOnly) const {
    Region region;
    ForEachTriangle(_overlay, [&](QORPolyOverlayFace* face, int number, unsigned back, unsigned front) {
      if (back != front && (back == OuterVolume || front == OuterVolume) && !IsTriangleKept(face, number) &&
          (!lidsOnly || IsOnlyLid(face, number, _lids)))
        region.emplace(face, number);
    });
    return region;
  }

  const QORPolyBodyOverlay& _overlay;
  const std::span<const unsigned> _lids;
  std::optional<MeshDistanceQuery> _surface, _surfaceOfLids;
  std::vector<QORMathVector> _normalsOfLids;
};

}  // namespace

LooseSheets FindLooseSheets(const QORPolyBodyOverlay& overlay, std::span<const unsigned> lids,
                            double distance) {
  LooseSheets found;
  std::vector<SheetTriangle> sheets;
  ForEachTriangle(overlay, [&](QORPolyOverlayFace* face, int triangle, unsigned back, unsigned front) {
    if (!IsLooseSheet(face, triangle, back, front)) return;
    SheetTriangle& sheet = sheets.emplace_back(face, triangle);
    sheet.isLid = IsOnlyLid(face, triangle, lids);
    if (!sheet.isLid) found.all += sheet.area;
  });
  if (sheets.empty()) return found;

  SheetBars bars(sheets);
  SolidSearch solids(overlay, lids);
  ForEachTriangle(overlay, [&](QORPolyOverlayFace* face, int triangle, unsigned back, unsigned front) {
    if (back == front || IsTriangleKept(face, triangle) || !IsPermanentRef(face, triangle)) return;
    Tip corners[3];
    GetTrianglePermanentRefKeys(face, triangle, corners);
    const bool isOutside = back == OuterVolume || front == OuterVolume;
    bars.AddSolid(corners, isOutside && IsOnlyLid(face, triangle, lids));
    if (isOutside) found.ofSolids += GetTriangleArea(face, triangle);
  });
  bars.MeasurePieces(
      distance, [&](const SheetTriangle& triangle) { return solids.IsNear(triangle, distance); },
      [&](const SheetTriangle& triangle, double height) { return solids.IsCutOff(triangle, height); }, found);
  return found;
}

}  // namespace Poly::HWO
