#include "DeviationSurface.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "QORIPolyMesh.h"
#include "QORMathConstants.h"
#include "QORPolyBVHAttribute.h"
#include "TreeSlabs.h"

namespace {

const QORPolyBVHAttribute* GetAttribute(const QORBVHNodeConst& node) {
  return node.GetAttribute() ? node.GetAttribute()->CastAsPolyAttribute() : nullptr;
}

inline double SquareDistance(const QORMathPoint& p, const QORPolyBoxf& box) {
  const double x = std::max({0.0, box.low[0] - p.x, p.x - box.high[0]}),
               y = std::max({0.0, box.low[1] - p.y, p.y - box.high[1]}),
               z = std::max({0.0, box.low[2] - p.z, p.z - box.high[2]});
  return x * x + y * y + z * z;
}

/// The box around all corners of the moved one, which float rounding leaves a little wider.
QORPolyBoxf Move(const QORPolyBoxf& box, const QORMathTransformation& placement) {
  QORMathBox moved;
  for (int corner = 0; corner < 8; ++corner)
    moved.AddInside(placement * QORMathPoint((corner & 1 ? box.high : box.low)[0],
                                             (corner & 2 ? box.high : box.low)[1],
                                             (corner & 4 ? box.high : box.low)[2]));
  return QORPolyBoxf(moved);
}

/// Compares along the way from the first corner to the point: far less work than the distance, and enough for
/// most triangles.
bool IsFarther(const DeviationSurface::Util::TriangleData& triangle, const QORMathPoint& p, double square) {
  const QORMathVector way = p - triangle.corners[0];
  const double length = way.SquareNorm();
  const double gap = std::min({length, way * (p - triangle.corners[1]), way * (p - triangle.corners[2])});
  return gap > 0 && gap * gap >= square * length;
}

}  // namespace

DeviationSurface::DeviationSurface(const QORBVHTree& tree, const QORMathTransformation& placement)
    : _tree(tree), _position(placement), _triangles(tree.GetNbNodes()) {
  const QORBVHNodeConst* const root = tree.GetRoot();
  if (!root) return;
  // Boxes contain the position that the tree was built with, bodies do not.
  const QORPolyBVHAttribute* const body = GetAttribute(*root);
  if (body && body->GetPosition()) _position = placement * *body->GetPosition();
  if (placement == QORMathTransformation())
    _slabs = &GetSlabs(tree);
  else
    for (int i = 0; i < tree.GetNbNodes(); ++i) _boxes.push_back(Move(tree.GetNode(i).GetBox(), placement));

  const QORPolyBoxf& box = GetBox(*root);
  double largest = 0;
  for (int axis = 0; axis < 3; ++axis)
    largest = std::max({largest, std::abs(double(box.low[axis])), std::abs(double(box.high[axis]))});
  _rounding = 16 * std::numeric_limits<double>::epsilon() * largest;
}

DeviationSurface::Triangles DeviationSurface::Read(const QORBVHNodeConst& leaf) const {
  const QORPolyBVHAttribute* const attribute = GetAttribute(leaf);
  const QORIPolyMesh* const mesh = attribute ? QORIPolyMesh::Cast(attribute->GetSurface(true)) : nullptr;
  if (!mesh) return {};
  const bool isMoved = _position != QORMathTransformation(), isMirrored = _position.IsReflection();
  Triangles triangles;
  triangles.reserve(_tree.GetItems(leaf).size());
  for (const QORBVHItem& item : _tree.GetItems(leaf)) {
    QORMathPoint p[3];
    mesh->GetTrianglePoints(item.number, p[0], p[1], p[2]);
    if (isMoved)
      for (QORMathPoint& corner : p) corner = _position * corner;
    if (isMirrored) std::swap(p[1], p[2]);  // a solid stays one
    triangles.emplace_back(p);
  }
  return triangles;
}

/// Boxes alone say little about surfaces that run aslant: seen from afar, many would seem as near as the
/// nearest one. So nodes are compared along the way from their centre to the point as well.
bool DeviationSurface::IsFarther(const QORBVHNodeConst& node, const QORMathPoint& p, double square) const {
  if (!_slabs) return false;
  const QORPolyBoxf& box = node.GetBox();
  const QORBVHSlab& slab = (*_slabs)[_tree.GetIndex(node)];
  const QORMathPoint center((box.low[0] + box.high[0]) * 0.5, (box.low[1] + box.high[1]) * 0.5,
                            (box.low[2] + box.high[2]) * 0.5);
  const QORMathVector way = p - center;
  // How far the node reaches that way: its slab limits it along the normal, its box across.
  const double along = way * slab.normal;
  const QORMathVector across = way - slab.normal * along;
  const double reach = along * ((along > 0 ? slab.high : slab.low) - slab.normal * center.ToVector()) +
                       std::abs(across.x) * (box.high[0] - center.x) +
                       std::abs(across.y) * (box.high[1] - center.y) +
                       std::abs(across.z) * (box.high[2] - center.z);
  const double length = way.SquareNorm(), gap = length - reach;
  return gap > 0 && gap * gap >= square * length;
}

DeviationSurface::Place DeviationSurface::FindNearest(const QORMathPoint& p, double square,
                                                      const Place& ofNeighbour) const {
  Place nearest;
  nearest.square = square;
  const auto measure = [&](const QORBVHNodeConst& leaf, const Util::TriangleData& triangle, int position) {
    const Util::TrianglePoint found = Util::ClosestPoint(p, triangle);
    const double distance = p.SquareDistanceTo(found.point);
    if (distance < nearest.square) nearest = {&leaf, position, distance, found.point, found.corners};
  };
  if (ofNeighbour.leaf) measure(*ofNeighbour.leaf, GetTriangleData(ofNeighbour), ofNeighbour.position);

  // Each level leaves one node behind at most.
  std::pair<const QORBVHNodeConst*, double> left[64];
  int count = 0;
  const auto push = [&](const QORBVHNodeConst& node, double atLeast) {
    if (atLeast < nearest.square) left[count++] = {&node, atLeast};
  };
  if (_tree.GetRoot()) push(*_tree.GetRoot(), 0);
  while (count > 0) {
    const auto [node, atLeast] = left[--count];
    if (atLeast >= nearest.square || IsFarther(*node, p, nearest.square)) continue;
    if (node->IsLeaf()) {
      const Triangles& triangles = GetTriangles(*node);
      const std::span<const QORBVHItem> items = _tree.GetItems(*node);
      for (std::size_t i = 0; i < triangles.size(); ++i)
        if ((!_boxes.empty() || SquareDistance(p, items[i].box) < nearest.square) &&
            !::IsFarther(triangles[i], p, nearest.square))
          measure(*node, triangles[i], static_cast<int>(i));
    } else if (node->GetNbChildren() == 1) {
      push(*node->GetChild(1), atLeast);
    } else {
      const QORBVHNodeConst &a = *node->GetChild(1), &b = *node->GetChild(2);
      const double toA = SquareDistance(p, GetBox(a)), toB = SquareDistance(p, GetBox(b));
      if (toA < toB)
        push(b, toB), push(a, toA);
      else
        push(a, toA), push(b, toB);
    }
  }
  return nearest;
}

bool DeviationSurface::IsBehind(const QORMathPoint& p, const Place& place) const {
  const Util::TriangleData& triangle = GetTriangleData(place);
  if (place.corners == 0) return triangle.normal * (p - triangle.corners[0]) < 0;
  // On an edge or a corner one triangle may have the point before it and the next one behind. A place close
  // to a corner is moved there: else triangles that only meet the edge at its end would seem to lie on it.
  QORMathPoint onSurface = place.point;
  const double near = std::sqrt(_rounding * (_rounding + std::sqrt(place.square)));
  for (const QORMathPoint& corner : triangle.corners)
    if (onSurface.DistanceTo(corner) <= near) onSurface = corner;
  return GetNormal(onSurface) * (p - onSurface) < 0;
}

/// The angle that a triangle takes around a point, and 0 when it does not hold the point.
double DeviationSurface::GetAngle(const Util::TriangleData& triangle, const QORMathPoint& p) const {
  const Util::TrianglePoint closest = Util::ClosestPoint(p, triangle);
  if (closest.point.DistanceTo(p) > _rounding) return 0;
  for (int k = 0; k < 3; ++k)
    if (triangle.corners[k].DistanceTo(p) <= _rounding)
      return triangle.edges[k].GetAngleTo(-triangle.edges[(k + 2) % 3]);
  return closest.corners ? QORPI : 2 * QORPI;
}

/// The normals of all triangles there, each as long as the angle that it takes around the point: the side to
/// which their sum points is the outer one for every point that has its nearest place there.
QORMathVector DeviationSurface::GetNormal(const QORMathPoint& onSurface) const {
  const double near = _rounding * _rounding;
  QORMathVector sum;
  const QORBVHNodeConst* left[64] = {_tree.GetRoot()};
  for (int count = 1; count > 0;) {
    const QORBVHNodeConst& node = *left[--count];
    if (SquareDistance(onSurface, GetBox(node)) > near) continue;
    for (const QORBVHNodeConst& child : node.GetChildren()) left[count++] = &child;
    if (!node.IsLeaf()) continue;
    const Triangles& triangles = GetTriangles(node);
    const std::span<const QORBVHItem> items = _tree.GetItems(node);
    for (std::size_t i = 0; i < triangles.size(); ++i)
      if (!_boxes.empty() || SquareDistance(onSurface, items[i].box) <= near)
        sum += triangles[i].normal * GetAngle(triangles[i], onSurface);
  }
  return sum;
}
