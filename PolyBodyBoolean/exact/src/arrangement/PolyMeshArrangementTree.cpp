#include "PolyMeshArrangementTree.h"

#include <algorithm>
#include <cfloat>
#include <cmath>

#include "PolyIndexLoops.h"
#include "PolyMeshArrangementMeshAccess.h"

namespace Poly::MeshArrangement {

TriangleTree::TriangleTree(const MeshAccess& triangles, ThreadMode mode) {
  if (triangles.Size() == 0) return;
  QORMathBox box(triangles.points[0], triangles.points[0]);
  for (const QORMathPoint& point : triangles.points) box.AddInside(point);
  _middle = box.GetLow() * 0.5 + box.GetHigh() * 0.5;
  double size = DBL_MIN;  // the scale has to stay finite
  for (int axis = 0; axis < 3; ++axis)
    size = std::max(size, 0.5 * box.GetHigh()[axis] - 0.5 * box.GetLow()[axis]);
  _scale = std::ldexp(1.0, -std::ilogb(size));

  auto items = LargeArray<QORBVHItem>(triangles.Size(), mode);
  ForEachIndex(items.size(), mode, [&](int t) {
    const QORMathBox around(triangles.Corner(t, 0), triangles.Corner(t, 1), triangles.Corner(t, 2));
    items[t] = {ToFrame(around.GetLow(), around.GetHigh()), t + 1};
  });
  _tree = zul::SharedPtr<QORBVHTree>::Attach(QORBVHTree::New(std::move(items), LeafSize, 0.0, mode));
}

QORPolyBoxf TriangleTree::ToFrame(const QORMathPoint& low, const QORMathPoint& high) const {
  // All triangles lie between -2 and 2. The margin covers the roundings, of which that to a float is the
  // largest.
  const auto bound = [this](double coordinate, int axis, double outwards) {
    const double x = std::clamp((coordinate - _middle[axis]) * _scale, -4.0, 4.0);
    return static_cast<float>(x + outwards * (std::fabs(x) * (2 * FLT_EPSILON) + FLT_MIN));
  };
  QORPolyBoxf box;
  for (int axis = 0; axis < 3; ++axis) {
    box.low[axis] = bound(low[axis], axis, -1);
    box.high[axis] = bound(high[axis], axis, 1);
  }
  return box;
}

}  // namespace Poly::MeshArrangement
