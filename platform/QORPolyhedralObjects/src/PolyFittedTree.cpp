#include "PolyFittedTree.h"

#include <algorithm>
#include <vector>

#include "QORMath3x3SymMatrix.h"

using namespace Poly::Clashes;

namespace {

using Box = PolyFittedTree::Box;

/// Nodes with more triangles keep their boxes along the axes. There are few of them, so fitting them would
/// prune little, and it would make the first question to a large body cost as much as reading all of it.
constexpr std::size_t MostFitted = 1024;

QORMathVector InFrame(const QORMathVector (&axes)[3], const QORMathVector& v) {
  return {axes[0] * v, axes[1] * v, axes[2] * v};
}

/// `local` is the box in the frame of the axes, seen from `origin`.
Box ToBox(const QORMathVector (&axes)[3], const QORMathPoint& origin, const QORMathBox& local) {
  const QORMathPoint middle = local.GetBoxCenter();
  const QORMathVector half = local.GetDiagonal() / 2;
  return {{axes[0], axes[1], axes[2]},
          origin + (axes[0] * middle.x + axes[1] * middle.y + axes[2] * middle.z),
          half,
          half.x * half.y + half.y * half.z + half.z * half.x,
          nullptr};
}

Box AlongTheAxes(const QORMathBox& box) { return ToBox({{1, 0, 0}, {0, 1, 0}, {0, 0, 1}}, {}, box); }

/// Along the principal axes of the points, unless the box along the axes of the tree is smaller.
Box Fit(const std::vector<QORMathPoint>& points) {
  const QORMathPoint& origin = points[0];
  QORMathBox plain;
  QORMathVector sum, squares, mixed;
  for (const QORMathPoint& point : points) {
    const QORMathVector v = point - origin;
    plain.AddInside(point);
    sum += v;
    squares += {v.x * v.x, v.y * v.y, v.z * v.z};
    mixed += {v.x * v.y, v.x * v.z, v.y * v.z};
  }
  const QORMathVector mean = sum / static_cast<double>(points.size());
  const QORMath3x3SymMatrix scatter(squares.x - sum.x * mean.x, mixed.x - sum.x * mean.y,
                                    mixed.y - sum.x * mean.z, squares.y - sum.y * mean.y,
                                    mixed.z - sum.y * mean.z, squares.z - sum.z * mean.z);
  double values[3];
  bool valid[3];
  QORMathVector axes[3];
  Box aligned = AlongTheAxes(plain);
  if (scatter.EigenVectors(values, valid, axes) < 3) return aligned;
  // The test of two boxes counts on frames that are right-handed, and orthonormal to the last places.
  axes[0].Normalize();
  axes[2] = (axes[0] ^ axes[1]).Normalized();
  axes[1] = axes[2] ^ axes[0];
  QORMathBox local;
  for (const QORMathPoint& point : points) local.AddInside(QORMathPoint() + InFrame(axes, point - origin));
  Box turned = ToBox(axes, origin, local);
  return std::move(turned.area < aligned.area ? turned : aligned);
}

void SetPlanes(const QORMathVector (&corners)[3], int t, PolyFittedTree::Triangles& triangles) {
  const QORMathVector up = ((corners[1] - corners[0]) ^ (corners[2] - corners[0])).Normalized();
  for (int plane = 0; plane < PolyFittedTree::Triangles::NbPlanes; ++plane) {
    QORMathVector normal = up;
    if (plane > 0) {
      // The normal of a sliver may point anywhere, also along an edge.
      const QORMathVector across = (corners[plane % 3] - corners[plane - 1]).Normalized() ^ up;
      normal = across.SquareNorm() > 0.5 ? across.Normalized() : QORMathVector();
    }
    const auto [low, high] = std::minmax({normal * corners[0], normal * corners[1], normal * corners[2]});
    for (int axis = 0; axis < 3; ++axis) triangles.normals[t][plane][axis] = static_cast<float>(normal[axis]);
    triangles.offsets[t][plane] = static_cast<float>(high);
    if (plane == 0) triangles.bottoms[t] = static_cast<float>(low);
  }
}

std::unique_ptr<PolyFittedTree::Triangles> MakeTriangles(const Box& box,
                                                         const std::vector<QORMathPoint>& points) {
  auto triangles = std::make_unique<PolyFittedTree::Triangles>();
  triangles->count = static_cast<int>(points.size() / 3);
  for (int t = 0; t < PolyFittedTree::LeafSize; ++t) {
    QORMathVector corners[3];
    for (int k = 0; k < 3; ++k) {
      corners[k] = InFrame(box.axes, points[(t < triangles->count ? 3 * t : 0) + k] - box.center);
      for (int axis = 0; axis < 3; ++axis)
        triangles->corners[k][axis][t] = static_cast<float>(corners[k][axis]);
    }
    if (t < triangles->count) SetPlanes(corners, t, *triangles);
  }
  return triangles;
}

}  // namespace

void PolyFittedTree::AppendBelow(const QORBVHNodeConst& node, std::vector<QORMathPoint>& corners) const {
  for (const QORBVHNodeConst& child : node.GetChildren()) AppendBelow(child, corners);
  if (node.IsLeaf()) _appendCorners(node, corners);
}

const Box& PolyFittedTree::MakeBox(const QORBVHNodeConst& node) const {
  return _boxes[_tree.GetIndex(node)].Get([&] {
    const std::size_t count = _tree.GetItems(node).size();
    if (count > MostFitted) return AlongTheAxes(QORMathBox(node.GetBox()));
    std::vector<QORMathPoint> corners;
    corners.reserve(3 * count);
    AppendBelow(node, corners);
    Box box = Fit(corners);
    if (node.IsLeaf()) box.triangles = MakeTriangles(box, corners);
    return box;
  });
}
