#include "PolyOverlayNearbyTriangles.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>

#include "PolyIndexLoops.h"
#include "PolyOverlayIterators.h"
#include "QORMathBox.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayFace.h"

namespace PolyOverlay {

namespace {

/// Which cells of a grid some boxes reach into.
class CoveredCells {
 public:
  /// The grid spans the box `range`. All boxes to be added lie in it.
  explicit CoveredCells(const QORMathBox& range) : _range(range) {
    for (int axis = 0; axis < 3; ++axis) {
      const double length = range.GetHigh()[axis] - range.GetLow()[axis];
      _perCell[axis] = std::isnormal(length) && std::isfinite(Size / length) ? Size / length : 0;
    }
  }

  void Add(const QORMathBox& box) {
    ForEachRow(box, [](std::uint64_t& row, std::uint64_t cells) {
      row |= cells;
      return false;
    });
  }
  /// Returns true for every box that meets an added one.
  bool MayMeet(const QORMathBox& box) {
    return _range.IsIntersecting(box, 0) &&
           ForEachRow(box, [](std::uint64_t row, std::uint64_t cells) { return (row & cells) != 0; });
  }

 private:
  static constexpr int Size = 64;  ///< cells along an axis, so that a row fits into one word

  /// The cell of a coordinate. It never falls as the coordinate grows, and so boxes that meet share a cell.
  int GetCell(double coordinate, int axis) const {
    return static_cast<int>(
        std::clamp((coordinate - _range.GetLow()[axis]) * _perCell[axis], 0.0, Size - 1.0));
  }
  /// Visits the rows of cells that the box reaches into until `visit` returns true.
  template <class Visit>
  bool ForEachRow(const QORMathBox& box, const Visit& visit) {
    int low[3], high[3];
    for (int axis = 0; axis < 3; ++axis) {
      low[axis] = GetCell(box.GetLow()[axis], axis);
      high[axis] = GetCell(box.GetHigh()[axis], axis);
    }
    const std::uint64_t cells = ~std::uint64_t{0} >> (Size - 1 - high[0] + low[0]) << low[0];
    for (int z = low[2]; z <= high[2]; ++z)
      for (int y = low[1]; y <= high[1]; ++y)
        if (visit(_rows[z * Size + y], cells)) return true;
    return false;
  }

  QORMathBox _range;
  double _perCell[3];
  std::array<std::uint64_t, Size * Size> _rows{};
};

bool GetBox(const QORPolyOverlayFace* face, int triangle, QORMathBox& box) {
  QORMathPoint a, b, c;
  if (!face || FAILED(face->mesh->GetTrianglePoints(triangle, a, b, c))) return false;
  box = QORMathBox(a, b, c);
  return true;
}

}  // namespace

std::vector<Triangle> CollectNearbyTriangles(const QORPolyBodyOverlay& overlay,
                                             std::span<const Triangle> triangles) {
  QORMathBox range, box;
  for (const Triangle& key : triangles)
    if (GetBox(overlay.GetFace(key.cellId), key.triangle, box)) range.AddInside(box);
  std::vector<Triangle> near;
  if (range.IsEmpty()) return near;
  CoveredCells covered(range);
  for (const Triangle& key : triangles)
    if (GetBox(overlay.GetFace(key.cellId), key.triangle, box)) covered.Add(box);

  for (const QORPolyOverlayFace* face : CollectFaceCells(overlay)) {
    const std::vector<Triangle> ofFace = Poly::Gather<Triangle>(
        face->mesh->GetMaxTriangleIndex(), overlay.GetThreadMode(), [&](int i, std::vector<Triangle>& found) {
          QORMathBox own;
          if (GetBox(face, i + 1, own) && covered.MayMeet(own)) found.emplace_back(face, i + 1);
        });
    near.insert(near.end(), ofFace.begin(), ofFace.end());
  }
  std::sort(near.begin(), near.end());
  return near;
}

}  // namespace PolyOverlay
