#include "DeviationSurface.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

#include "QORIPolyMesh.h"
#include "QORMathConstants.h"
#include "QORPolyBVHAttribute.h"
#include "TreeSlabs.h"

namespace {

const QORPolyBVHAttribute* GetAttribute(const QORBVHNodeConst& node) {
  return node.GetAttribute() ? node.GetAttribute()->CastAsPolyAttribute() : nullptr;
}

inline double SquareDistance(const QORMathPoint& p, const QORPolyBoxf& box) {
  const double x = std::max(0.0, std::max(box.low[0] - p.x, p.x - box.high[0])),
               y = std::max(0.0, std::max(box.low[1] - p.y, p.y - box.high[1])),
               z = std::max(0.0, std::max(box.low[2] - p.z, p.z - box.high[2]));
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
bool IsFarther(const QORMathPoint (&corners)[3], const QORMathPoint& p, double square) {
  const QORMathVector way = p - corners[0];
  const double length = way.SquareNorm();
  const double gap = std::min({length, way * (p - corners[1]), way * (p - corners[2])});
  return gap > 0 && gap * gap >= square * length;
}

}  // namespace

DeviationSurface::DeviationSurface(const QORBVHTree& tree, const QORMathTransformation& placement)
    : _tree(tree), _position(placement) {
  const QORBVHNodeConst* const root = tree.GetRoot();
  if (!root) return;
  // Boxes contain the position that the tree was built with, bodies do not.
  const QORPolyBVHAttribute* const body = GetAttribute(*root);
  if (body && body->GetPosition()) _position = placement * *body->GetPosition();
  _isMoved = _position != QORMathTransformation(), _isMirrored = _position.IsReflection();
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

const QORIPolyMesh* DeviationSurface::GetMesh(const QORBVHNodeConst& leaf) const {
  const QORPolyBVHAttribute* const attribute = GetAttribute(leaf);
  return attribute ? QORIPolyMesh::Cast(attribute->GetSurface(true)) : nullptr;
}

void DeviationSurface::GetCorners(const QORIPolyMesh& mesh, int triangle, QORMathPoint (&corners)[3]) const {
  mesh.GetTrianglePoints(triangle, corners[0], corners[1], corners[2]);
  if (!_isMoved) return;
  for (QORMathPoint& corner : corners) corner = _position * corner;
  if (_isMirrored) std::swap(corners[1], corners[2]);  // a solid stays one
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

void DeviationSurface::FindNearest(const QORMathPoint& p, double square, Place& place) const {
  const QORBVHNodeConst* const leafOfNeighbour = std::exchange(place.leaf, nullptr);
  place.square = square;
  const auto measure = [&](const QORBVHNodeConst& leaf, int triangle, const Util::TriangleData& data) {
    const Util::TrianglePoint found = Util::ClosestPoint(p, data);
    const double distance = p.SquareDistanceTo(found.point);
    if (distance >= place.square) return;
    place.leaf = &leaf, place.triangle = triangle, place.data = data;
    place.square = distance, place.point = found.point, place.corners = found.corners;
  };
  if (leafOfNeighbour) measure(*leafOfNeighbour, place.triangle, place.data);

  // Each level leaves one node behind at most.
  std::pair<const QORBVHNodeConst*, double> left[64];
  int count = 0;
  const auto push = [&](const QORBVHNodeConst& node, double atLeast) {
    if (atLeast < place.square) left[count++] = {&node, atLeast};
  };
  if (_tree.GetRoot()) push(*_tree.GetRoot(), 0);
  while (count > 0) {
    const auto [node, atLeast] = left[--count];
    if (atLeast >= place.square || (atLeast > 0 && IsFarther(*node, p, place.square))) continue;
    if (node->IsLeaf()) {
      const QORIPolyMesh* const mesh = GetMesh(*node);
      if (!mesh) continue;
      const std::span<const QORBVHItem> items = _tree.GetItems(*node);
      for (std::size_t i = 0; i < items.size(); ++i) {
        if (_boxes.empty() && SquareDistance(p, items[i].box) >= place.square) continue;
        QORMathPoint corners[3];
        GetCorners(*mesh, items[i].number, corners);
        if (!::IsFarther(corners, p, place.square))
          measure(*node, items[i].number, Util::TriangleData(corners));
      }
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
}

bool DeviationSurface::IsBehind(const QORMathPoint& p, Place& place) const {
  const Util::TriangleData& triangle = place.data;
  if (place.corners == 0) return triangle.normal * (p - triangle.corners[0]) < 0;
  // On an edge or a corner one triangle may have the point before it and the next one behind. A place close
  // to a corner is moved there: else triangles that only meet the edge at its end would seem to lie on it.
  QORMathPoint onSurface = place.point;
  const double near = std::sqrt(_rounding * (_rounding + std::sqrt(place.square)));
  for (const QORMathPoint& corner : triangle.corners)
    if (onSurface.DistanceTo(corner) <= near) onSurface = corner;
  if (onSurface != place.normalAt) place.normalAt = onSurface, place.normal = GetNormal(onSurface);
  return place.normal * (p - onSurface) < 0;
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
    const QORIPolyMesh* const mesh = GetMesh(node);
    for (const QORBVHItem& item : _tree.GetItems(node)) {
      if (_boxes.empty() && SquareDistance(onSurface, item.box) > near) continue;
      QORMathPoint corners[3];
      GetCorners(*mesh, item.number, corners);
      const Util::TriangleData triangle(corners);
      sum += triangle.normal * GetAngle(triangle, onSurface);
    }
  }
  return sum;
}
