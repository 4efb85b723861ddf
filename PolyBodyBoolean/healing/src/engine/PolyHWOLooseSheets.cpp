#include "PolyHWOLooseSheets.h"

#include <map>
#include <vector>

#include "PolyDisjointSets.h"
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
  Tip corners[3];
  double area = 0;
};

class SheetBars {
 public:
  explicit SheetBars(const std::vector<SheetTriangle>& triangles)
      : _triangles(triangles), _pieces(static_cast<int>(triangles.size())) {
    for (int i = 0; i < GetNb(); ++i)
      for (int side = 0; side < 3; ++side) {
        Bar& bar = _bars[GetKey(triangles[i].corners, side)];
        if (bar.count > 0) _pieces.Unite(i, bar.any);
        bar.any = i;
        bar.left ^= i;
        ++bar.count;
      }
  }

  void AddSolid(const Tip corners[3]) {
    for (int side = 0; side < 3; ++side)
      if (const auto bar = _bars.find(GetKey(corners, side)); bar != _bars.end())
        bar->second.isOnSolid = true;
  }

  double GetAreaApart() const {
    std::vector<bool> hangsOnSolid(_triangles.size());
    for (const auto& [key, bar] : _bars)
      if (bar.isOnSolid) hangsOnSolid[_pieces.Find(bar.any)] = true;
    double area = 0;
    for (int i = 0; i < GetNb(); ++i)
      if (!hangsOnSolid[_pieces.Find(i)]) area += _triangles[i].area;
    return area;
  }

  /// Takes away triangles with a free side for as long as there are any.
  double GetAreaWithoutFreeBorder() {
    double area = 0;
    std::vector<int> free;
    const auto note = [&free](const Bar& bar) {
      if (bar.count == 1 && !bar.isOnSolid) free.push_back(bar.left);
    };
    for (const auto& [key, bar] : _bars) note(bar);
    std::vector<bool> isGone(_triangles.size());
    while (!free.empty()) {
      const int triangle = free.back();
      free.pop_back();
      if (isGone[triangle]) continue;
      isGone[triangle] = true;
      for (int side = 0; side < 3; ++side) {
        Bar& bar = _bars[GetKey(_triangles[triangle].corners, side)];
        bar.left ^= triangle;
        --bar.count;
        note(bar);
      }
    }
    for (int i = 0; i < GetNb(); ++i)
      if (!isGone[i]) area += _triangles[i].area;
    return area;
  }

 private:
  struct Bar {
    int count = 0;
    int any = 0;   ///< one of its triangles
    int left = 0;  ///< all combined by "exclusive or", so that this is the last one when only one is left
    bool isOnSolid = false;
  };
  using Key = std::pair<Tip, Tip>;

  static Key GetKey(const Tip corners[3], int side) {
    return std::minmax(corners[side], corners[(side + 1) % 3]);
  }
  int GetNb() const { return static_cast<int>(_triangles.size()); }

  const std::vector<SheetTriangle>& _triangles;
  std::map<Key, Bar> _bars;
  Poly::DisjointSets _pieces;  ///< of triangles that hang together along bars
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

}  // namespace

LooseSheets FindLooseSheets(const QORPolyBodyOverlay& overlay) {
  LooseSheets found;
  std::vector<SheetTriangle> sheets;
  ForEachTriangle(overlay, [&](QORPolyOverlayFace* face, int triangle, unsigned back, unsigned front) {
    if (back != OuterVolume || front != OuterVolume || IsTriangleKept(face, triangle) ||
        !IsPermanentRef(face, triangle))
      return;
    const QORPolyOverlayTriangle* const record = face->GetTriangle(triangle);
    if (record && record->Patches().begin() != record->Patches().end()) return;
    SheetTriangle& sheet = sheets.emplace_back();
    GetTrianglePermanentRefKeys(face, triangle, sheet.corners);
    sheet.area = GetTriangleArea(face, triangle);
    found.all += sheet.area;
  });
  if (sheets.empty()) return found;

  SheetBars bars(sheets);
  ForEachTriangle(overlay, [&](QORPolyOverlayFace* face, int triangle, unsigned back, unsigned front) {
    if (back == front || IsTriangleKept(face, triangle) || !IsPermanentRef(face, triangle)) return;
    Tip corners[3];
    GetTrianglePermanentRefKeys(face, triangle, corners);
    bars.AddSolid(corners);
    if (back == OuterVolume || front == OuterVolume) found.ofSolids += GetTriangleArea(face, triangle);
  });
  found.apart = bars.GetAreaApart();
  found.leaking = bars.GetAreaWithoutFreeBorder();
  return found;
}

}  // namespace Poly::HWO
