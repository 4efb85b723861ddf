/*
 * Builds a box tree over the triangles in a frame centred on the mesh and scaled to about unit
 * size, which suits single precision boxes. Every box is rounded outwards, so it may report a
 * needless pair but does not lose a real one.
 */
#include "PolyMeshArrangementTree.h"

#include <cmath>

#include "PolyForEachRange.h"
#include "PolyMeshArrangementMeshAccess.h"

namespace Poly::MeshArrangement {

TriangleTree::TriangleTree(const MeshAccess& triangles, ThreadMode mode) {
  if (triangles.Size() == 0) return;
  QORMathBox box(triangles.points[0], triangles.points[0]);
  for (const QORMathPoint& point : triangles.points) box.AddInside(point);
  // Halving before adding keeps very large coordinates from overflowing.
  _middle = box.GetLow() * 0.5 + box.GetHigh() * 0.5;
  double size = 0;
  for (int axis = 0; axis < 3; ++axis)
    size = std::max(size, 0.5 * box.GetHigh()[axis] - 0.5 * box.GetLow()[axis]);
  // A power of two scales without rounding, short of underflow. A half size of 6 has exponent 2,
  // so the scale is 0.25 and coordinates reach 1.5.
  _scale = std::ldexp(1.0, -std::ilogb(size));

  std::vector<QORBVHItem> items(triangles.Size());
  ForEachRange(
      items.size(), 4096,
      [&](std::size_t begin, std::size_t end, unsigned) {
        for (std::size_t t = begin; t < end; ++t) {
          const auto& corners = triangles.corners[t];
          QORMathBox around(triangles.points[corners[0]], triangles.points[corners[1]]);
          around.AddInside(triangles.points[corners[2]]);
          // Item numbers start at 1; the search subtracts 1 again.
          items[t] = {ToFrame(around.GetLow(), around.GetHigh()), static_cast<int>(t) + 1};
        }
      },
      mode);
  _tree = zul::SharedPtr<QORBVHTree>::Attach(QORBVHTree::New(std::move(items), LeafSize, 0.0, mode));
}

QORPolyBoxf TriangleTree::ToFrame(const QORMathPoint& low, const QORMathPoint& high) const {
  QORPolyBoxf box;
  for (int axis = 0; axis < 3; ++axis) {
    // The subtraction rounds, the scaling at most where it underflows.
    box.low[axis] = QORPolyBoxf::RoundDown(std::nextafter((low[axis] - _middle[axis]) * _scale, -HUGE_VAL));
    box.high[axis] = QORPolyBoxf::RoundUp(std::nextafter((high[axis] - _middle[axis]) * _scale, HUGE_VAL));
  }
  return box;
}

}  // namespace Poly::MeshArrangement
