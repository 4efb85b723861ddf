#include "QORPolyVoxelPartitionTriangleIntersector.h"

namespace {

/// Returns the sign that all of them have, or 0.
template <std::size_t Count>
int CommonSign(const int (&signs)[Count]) {
  return std::all_of(signs, signs + Count, [&](int sign) { return sign == signs[0]; }) ? signs[0] : 0;
}

}  // namespace

/// Triangle and box overlap unless they lie apart along an axis, along the triangle's normal, or in the view
/// along an axis on two sides of a side of the triangle (the separating axis theorem).
bool QORPolyVoxelPartitionTriangleIntersector::IsCrossing(const QORMathPoint (&corners)[3],
                                                          const QORMathBox& box) const {
  const QORMathPoint limits[2] = {box.GetLow(), box.GetHigh()};
  int sides[8];
  for (int i = 0; i < 8; ++i)
    sides[i] = _arithmetic.Orientation3D(corners[0], corners[1], corners[2],
                                         {limits[i & 1].x, limits[i >> 1 & 1].y, limits[i >> 2].z});
  if (CommonSign(sides) != 0) return false;

  for (int axis = 0; axis < 3; ++axis) {
    const int u = (axis + 1) % 3, v = (axis + 2) % 3;
    for (int k = 0; k < 3; ++k) {
      const QORMathPoint &a = corners[k], &b = corners[(k + 1) % 3], &apex = corners[(k + 2) % 3];
      const auto sideOf = [&](double x, double y) {
        return _arithmetic.Orientation2D(a[u], a[v], b[u], b[v], x, y);
      };
      int boxSides[4];
      for (int i = 0; i < 4; ++i) boxSides[i] = sideOf(limits[i & 1][u], limits[i >> 1][v]);
      const int boxSide = CommonSign(boxSides);
      if (boxSide != 0 && boxSide != sideOf(apex[u], apex[v])) return false;
    }
  }
  return true;
}

void QORPolyVoxelPartitionTriangleIntersector::Run(const QORMathPoint& p0, const QORMathPoint& p1,
                                                   const QORMathPoint& p2, double tolerance,
                                                   std::vector<std::int64_t>& voxels) const {
  voxels.clear();
  const QORMathPoint corners[3] = {p0, p1, p2};
  const QORMathBox own(p0, p1, p2);
  QORMathBox reach = own;
  reach.Inflate(tolerance);
  int low[3], high[3];
  _partition.GetVoxel(reach.GetLow(), low[0], low[1], low[2]);
  _partition.GetVoxel(reach.GetHigh(), high[0], high[1], high[2]);
  for (int k = low[2]; k <= high[2]; ++k)
    for (int j = low[1]; j <= high[1]; ++j)
      for (int i = low[0]; i <= high[0]; ++i) {
        QORMathBox voxel = _partition.GetVoxelBox(i, j, k);
        voxel.Inflate(tolerance);
        if (!voxel.IsIntersecting(own)) continue;
        // Only what lies in the triangle's own box matters, and that is finite.
        QORMathPoint from = voxel.GetLow(), to = voxel.GetHigh();
        for (int axis = 0; axis < 3; ++axis) {
          from[axis] = std::max(from[axis], own.GetLow()[axis]);
          to[axis] = std::min(to[axis], own.GetHigh()[axis]);
        }
        if (IsCrossing(corners, {from, to})) voxels.push_back(_partition.GetVoxelNumber(i, j, k));
      }
}
