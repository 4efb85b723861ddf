// Finds the point of a surface that is nearest to a given point, and on which side of the surface that one
// lies. The search is a branch and bound over the tree of boxes: the nearer child first, and no node that is
// farther away than the best triangle so far. Callers ask for points in the order of a tree of their own. So
// the triangle that was found for the last point is tried first, and then most nodes are dropped at once.
// Slabs along a direction, where the tree has them, drop nodes of slanted surfaces whose boxes overlap.
//
// On an edge or a corner the nearest triangle alone does not tell the side. There the normals of all
// triangles at the place are summed up with their angles as weights, the pseudonormal of Baerentzen and
// Aanaes. Where triangles are so small that rounding cannot tell which of them hold the place, their areas
// within a tiny ball around it are the weights instead.

#include "Deviation_Surface.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

#include "QORAssert.h"
#include "QORMathConstants.h"
#include "QORPolyFaceIteratorImpl.h"
#include "TreeContent.h"
#include "TreeSlabs.h"

namespace {

using Util = QORPolyMathGeoDistanceUtil;

/// Searches keep a node for each level of the tree: fewer than 32 down to the faces, and again below them.
constexpr int MostLevels = 64;

/// A node that waits to be searched.
struct Deviation_Node {
  const QORBVHNodeConst* node;
  double atLeast;  ///< its square distance
};

inline double SquareDistance(const QORMathPoint& p, const QORPolyBoxf& box) {
  const double x = std::max(0.0, std::max(box.low[0] - p.x, p.x - box.high[0])),
               y = std::max(0.0, std::max(box.low[1] - p.y, p.y - box.high[1])),
               z = std::max(0.0, std::max(box.low[2] - p.z, p.z - box.high[2]));
  return x * x + y * y + z * z;
}

/// Returns the box around all corners of a moved box. Rounding to floats leaves it a little wider.
QORPolyBoxf Move(const QORPolyBoxf& box, const QORMathTransformation& placement) {
  QORMathBox moved;
  for (int corner = 0; corner < 8; ++corner)
    moved.AddInside(placement * QORMathPoint((corner & 1 ? box.high : box.low)[0],
                                             (corner & 2 ? box.high : box.low)[1],
                                             (corner & 4 ? box.high : box.low)[2]));
  return QORPolyBoxf(moved);
}

/// Returns true if the triangle is surely farther away than the root of `square`. It only compares along the
/// way from the first corner to the point: far less work than the distance, and enough for most triangles.
bool IsFarther(const QORMathPoint (&corners)[3], const QORMathPoint& p, double square) {
  const QORMathVector way = p - corners[0];
  const double squareLength = way.SquareNorm();
  const double gap = std::min({squareLength, way * (p - corners[1]), way * (p - corners[2])});
  return gap > 0 && gap * gap >= square * squareLength;
}

/// Counts the edges of the triangle that, taken as lines, pass a point of it within the radius.
int CountEdgesNear(const Util::TriangleData& triangle, const QORMathPoint& p, double radius) {
  int count = 0;
  for (int k = 0; k < 3; ++k)
    count += (triangle.edges[k] ^ (p - triangle.corners[k])).SquareNorm() <=
             radius * radius * triangle.edges[k].SquareNorm();
  return count;
}

/// Returns the area of the triangle that lies within a ball. The ball cuts a disc from the plane of the
/// triangle. Between the centre of the disc and each edge lies a triangle where the edge runs inside, and
/// sectors where it runs outside.
double GetAreaInBall(const Util::TriangleData& triangle, const QORMathPoint& closest,
                     const QORMathPoint& center, double radius) {
  const double above = triangle.normal * (center - closest);  // the normal of a sliver is off along it
  const double square = std::max(0.0, radius * radius - above * above);  // of the disc's radius
  double twice = 0;
  for (int k = 0; k < 3; ++k) {
    const double length = triangle.edges[k].Norm();
    const QORMathVector way = center - triangle.corners[k];
    const double inside = triangle.inwards[k] * way / length;
    if (!(std::abs(inside) > 0)) continue;
    const double start = -(triangle.edges[k] * way) / length, end = start + length;
    const double half = std::sqrt(std::max(0.0, square - inside * inside));  // of the chord
    const double in = std::clamp(start, -half, half), out = std::clamp(end, -half, half);
    const auto angle = [inside](double along) { return std::atan(along / inside); };
    twice += inside * (out - in) + square * (angle(in) - angle(start) + angle(end) - angle(out));
  }
  return twice / 2;
}

void Measure(const QORMathPoint& p, const QORBVHNodeConst& leaf, int item, const Util::TriangleData& data,
             Deviation_Surface::Place& place) {
  const Util::TrianglePoint found = Util::ClosestPoint(p, data);
  const double square = p.SquareDistanceTo(found.point);
  if (!(square < place.square)) return;
  place.leaf = &leaf, place.item = item, place.data = data;
  place.square = square, place.point = found.point, place.corners = found.corners;
}

}  // namespace

Deviation_Surface::Deviation_Surface(const QORBVHNodeConst& root, const QORMathTransformation& placement)
    : _root(root),
      _tree(root.GetTree()),
      _position(placement * GetBodyPosition(_tree)),
      _isMoved(_position != QORMathTransformation()),
      _isMirrored(_position.IsReflection()) {
  if (placement == QORMathTransformation())
    _slabs = &GetSlabs(_tree);
  else
    for (int i = 0; i < _tree.GetNbNodes(); ++i) _boxes.push_back(Move(_tree.GetNode(i).GetBox(), placement));

  const QORPolyBoxf& box = GetBVHNodeBV(root);
  double largest = 0;
  for (int axis = 0; axis < 3; ++axis)
    largest = std::max({largest, std::abs(double(box.low[axis])), std::abs(double(box.high[axis]))});
  _rounding = 16 * std::numeric_limits<double>::epsilon() * largest;
}

void Deviation_Surface::GetCorners(const QORIPolyMesh& mesh, int triangle, QORMathPoint (&corners)[3]) const {
  mesh.GetTrianglePoints(triangle, corners[0], corners[1], corners[2]);
  if (!_isMoved) return;
  for (QORMathPoint& corner : corners) corner = _position * corner;
}

/// Boxes alone say little about surfaces that run aslant. Long triangles side by side have nearly the same
/// one, so a point in the box is compared along the normal of the slab. Seen from afar, many would seem as
/// near as the nearest one, so a point outside is compared along its way from the centre of the box.
bool Deviation_Surface::IsFarther(const QORBVHNodeConst& node, const QORMathPoint& p, bool isInBox,
                                  double square) const {
  if (!_slabs) return false;
  const QORPolyBoxf& box = node.GetBox();
  const QORBVHSlab& slab = (*_slabs)[_tree.GetIndex(node)];
  if (isInBox) {
    const double height = slab.normal * p.ToVector();
    const double outside = std::max(height - slab.high, slab.low - height) - _rounding;
    return outside > 0 && outside * outside >= square;
  }
  const QORMathPoint center = QORMathBox(box).GetBoxCenter();  // the sum of two floats would be rounded
  const QORMathVector way = p - center;
  // How far the node reaches that way: its slab limits it along the normal, its box across.
  const double along = way * slab.normal;
  const QORMathVector across = way - slab.normal * along;
  const double reach = along * ((along > 0 ? slab.high : slab.low) - slab.normal * center.ToVector()) +
                       std::abs(across.x) * (box.high[0] - center.x) +
                       std::abs(across.y) * (box.high[1] - center.y) +
                       std::abs(across.z) * (box.high[2] - center.z);
  const double squareLength = way.SquareNorm(), gap = squareLength - reach;
  return gap > 0 && gap * gap >= square * squareLength;
}

void Deviation_Surface::ElementToElementDistance(const QORBVHNodeConst& leaf, const QORMathPoint& p,
                                                 Place& place) const {
  const QORIPolyMesh* mesh = nullptr;
  const std::span<const QORBVHItem> items = _tree.GetItems(leaf);
  for (std::size_t i = 0; i < items.size(); ++i) {
    if (_boxes.empty() && SquareDistance(p, items[i].box) >= place.square) continue;
    if (!mesh && !(mesh = GetMesh(leaf))) return;
    QORMathPoint corners[3];
    GetCorners(*mesh, items[i].number, corners);
    if (!::IsFarther(corners, p, place.square))
      Measure(p, leaf, static_cast<int>(i), Util::TriangleData(corners), place);
  }
}

void Deviation_Surface::FindNearest(const QORMathPoint& p, double square, Place& place) const {
  const QORBVHNodeConst* const leafOfNeighbour = std::exchange(place.leaf, nullptr);
  place.square = square;
  if (leafOfNeighbour) Measure(p, *leafOfNeighbour, place.item, place.data, place);

  Deviation_Node left[MostLevels];
  int count = 0;
  const auto push = [&](const QORBVHNodeConst& node, double atLeast) {
    if (atLeast < place.square) left[count++] = {&node, atLeast};
  };
  push(_root, 0);
  while (count > 0) {
    const auto [node, atLeast] = left[--count];
    if (atLeast >= place.square || IsFarther(*node, p, atLeast == 0, place.square)) continue;
    if (node->IsLeaf()) {
      ElementToElementDistance(*node, p, place);
    } else if (node->GetNbChildren() == 1) {
      push(*node->GetChild(1), atLeast);
    } else {
      const QORBVHNodeConst &a = *node->GetChild(1), &b = *node->GetChild(2);
      const double toA = SquareDistance(p, GetBVHNodeBV(a)), toB = SquareDistance(p, GetBVHNodeBV(b));
      if (toA < toB)
        push(b, toB), push(a, toA);
      else
        push(a, toA), push(b, toB);
    }
  }
}

/// Returns +1 if the normals of the leaf's placed triangles point out of the body, -1 if they point into it,
/// and 0 for a wall within it.
int Deviation_Surface::GetOrientation(const QORBVHNodeConst& leaf) const {
  const int mirror = _isMirrored ? -1 : 1;  // a solid stays one
  const QORPolyFace* const face = QORPolyBVHAttribute::Get(leaf)->GetOwnerFace();
  if (!face) return mirror;
  const QORPolyFace::VolumeUse use = QORPolyFaceIteratorImpl::GetBodyUse(*face);
  return use.qualifier == Poly::BothSidesOrbit ? 0 : use.orientation * mirror;
}

bool Deviation_Surface::IsBehind(const QORMathPoint& p, Place& place) const {
  QOR_ASSERT(place.leaf);  // `FindNearest` has found a triangle
  const Util::TriangleData& triangle = place.data;
  const int orientation = GetOrientation(*place.leaf);
  // Within this radius, rounded distances do not tell which place is the nearest.
  const double radius = std::sqrt(_rounding * (_rounding + std::sqrt(place.square)));
  if (place.corners == 0 && CountEdgesNear(triangle, place.point, radius) < 2)
    return orientation == 0 || orientation * (triangle.normal * (p - place.point)) < 0;

  // On an edge or a corner one triangle may have the point before it and the next one behind. A place close
  // to a corner is moved there: else triangles that only meet the edge at its end would seem to lie on it.
  QORMathPoint onSurface = place.point;
  for (const QORMathPoint& corner : triangle.corners)
    if (onSurface.SquareDistanceTo(corner) <= radius * radius) onSurface = corner;
  Place::Normal& known = place.normal;
  if (onSurface != known.at || radius > 2 * known.radius || known.radius > 2 * radius)
    known = {onSurface, radius, GetNormal(onSurface, radius)};
  return known.direction == QORMathVector() ? orientation == 0 : known.direction * (p - onSurface) < 0;
}

template <class Visit>
void Deviation_Surface::ForEachTriangleNear(const QORMathPoint& p, double radius, const Visit& visit) const {
  const double square = radius * radius;
  const QORBVHNodeConst* left[MostLevels];
  left[0] = &_root;
  for (int count = 1; count > 0;) {
    const QORBVHNodeConst& node = *left[--count];
    if (SquareDistance(p, GetBVHNodeBV(node)) > square) continue;
    for (const QORBVHNodeConst& child : node.GetChildren()) left[count++] = &child;
    const QORIPolyMesh* const mesh = node.IsLeaf() ? GetMesh(node) : nullptr;
    if (!mesh) continue;
    for (const QORBVHItem& item : _tree.GetItems(node)) {
      if (_boxes.empty() && SquareDistance(p, item.box) > square) continue;
      QORMathPoint corners[3];
      GetCorners(*mesh, item.number, corners);
      const Util::TriangleData triangle(corners);
      const Util::TrianglePoint closest = Util::ClosestPoint(p, triangle);
      if (closest.point.SquareDistanceTo(p) <= square) visit(triangle, closest, GetOrientation(node));
    }
  }
}

/// Returns the sum of the normals of all triangles at a point, each as long as the angle that its triangle
/// takes there. The side to which that sum points is the outer one for every point that has its nearest place
/// there.
///
/// A sliver takes half a turn with a normal that means nothing, and hides the triangle beyond it. So where
/// the surface has detail finer than the radius, areas within the radius stand for the angles; they are the
/// same on a plain corner, but less precise.
QORMathVector Deviation_Surface::GetNormal(const QORMathPoint& onSurface, double radius) const {
  using Triangle = Util::TriangleData;
  const auto isHere = [&](const QORMathPoint& p) {
    return p.SquareDistanceTo(onSurface) <= _rounding * _rounding;
  };
  QORMathVector byAngles, byAreas;
  bool isPlain = true;
  const auto addAngle = [&](const Triangle& triangle, const Util::TrianglePoint& closest, int orientation) {
    const auto k = std::ranges::find_if(triangle.corners, isHere) - triangle.corners;
    int nbEdges = closest.corners ? 1 : 0;  // that hold the point
    double angle = closest.corners ? QORPI : 2 * QORPI;
    if (k < 3) nbEdges = 2, angle = triangle.edges[k].GetAngleTo(-triangle.edges[(k + 2) % 3]);
    byAngles += triangle.normal * (orientation * angle);
    isPlain &= isHere(closest.point) && CountEdgesNear(triangle, onSurface, radius) == nbEdges;
  };
  const auto addArea = [&](const Triangle& triangle, const Util::TrianglePoint& closest, int orientation) {
    byAreas += triangle.normal * (orientation * GetAreaInBall(triangle, closest.point, onSurface, radius));
  };
  ForEachTriangleNear(onSurface, radius, addAngle);
  if (isPlain) return byAngles;
  ForEachTriangleNear(onSurface, radius, addArea);
  return byAreas;
}
