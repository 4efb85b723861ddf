/*
 * Answers questions about a vertical line through an exact point `_p` that is shifted by an
 * endlessly small step towards `_q`, and by a still smaller one towards `_r`. The shift is never
 * computed: where a sign at `_p` is zero, the sign of the change towards `_q` decides, then that
 * towards `_r`. Both the side tests against edges and the height comparison of two planes follow
 * this order, so they speak of the same line. The ray cast walks the box tree from the top down
 * and leaves the exact tests to its visitor.
 */
#include "PolyMeshArrangementVerticalLine.h"

#include <cfloat>

#include "PolyExactPredicates.h"
#include "PolyMeshArrangementMeshAccess.h"
#include "PolyMeshArrangementTree.h"

namespace Poly::MeshArrangement {

namespace {

/// A plane through three input points, z = corner.z - (nx (x - corner.x) + ny (y - corner.y)) / nz.
template <class Number>
struct Plane {
  explicit Plane(const QORMathPoint& a, const QORMathPoint& b, const QORMathPoint& c) {
    // The differences are taken in `Number`, not in double, so that they are not rounded before
    // the cross product.
    const Number ux = Number(b.x) - Number(a.x), uy = Number(b.y) - Number(a.y),
                 uz = Number(b.z) - Number(a.z);
    const Number vx = Number(c.x) - Number(a.x), vy = Number(c.y) - Number(a.y),
                 vz = Number(c.z) - Number(a.z);
    // The cross product of the two sides. For (0,0,0), (1,0,0), (0,1,0) it is (0,0,1), with z
    // positive for corners that turn left seen from above.
    x = uy * vz - uz * vy, y = uz * vx - ux * vz, z = ux * vy - uy * vx;
  }
  Number x, y, z;
};

/// Returns the sign of the normal's z.
int GetSlope(const MeshAccess& mesh, int triangle) { return mesh.GetTurn(triangle, {0, 1}); }

}  // namespace

// Zero also comes out for a triangle without area, not only for one in a vertical plane.
bool StandsUpright(const MeshAccess& mesh, int triangle) { return GetSlope(mesh, triangle) == 0; }

bool FacesDown(const MeshAccess& mesh, int triangle) { return GetSlope(mesh, triangle) < 0; }

VerticalLine::VerticalLine(const MeshAccess& mesh, const TriangleTree& tree,
                           const std::array<VertexKey, 3>& corners)
    : _mesh(mesh), _tree(tree), _p(mesh, corners[0]), _q(mesh, corners[1]), _r(mesh, corners[2]) {
  const auto at = _p.Get().GetIntervalCoordinates();
  // The intervals enclose the coordinates of `_p`, which need not be doubles, and z is left
  // unbounded.
  _column = QORMathBox({at[0].lower, at[1].lower, -DBL_MAX}, {at[0].upper, at[1].upper, DBL_MAX});
}

// Returns 0 only if neither `_p` nor the steps towards `_q` and `_r` leave the line of the segment
// in xy, as for a segment that is a single point in xy.
int VerticalLine::EdgeSideOfSegment(const Exact::Point& from, const Exact::Point& to) const {
  if (const int side = Exact::Orient2DXY(from, to, _p)) return side;
  const auto turn = [](const auto& from, const auto& to, const auto& p, const auto& q) {
    // The change of the orientation when its third point moves from p to q. With from (0,0), to
    // (1,0), p (2,0) and q (2,1), the side of p is 0 and this gives 1 * 1 - 0 * 0 = 1.
    return (to[0] - from[0]) * (q[1] - p[1]) - (to[1] - from[1]) * (q[0] - p[0]);
  };
  const Exact::Point &p = _p, &q = _q, &r = _r;
  if (const int side = Exact::SignOf(turn, from, to, p, q)) return side;
  return Exact::SignOf(turn, from, to, p, r);
}

bool VerticalLine::CrossesTriangle(const Exact::Point& a, const Exact::Point& b,
                                   const Exact::Point& c) const {
  const int side = EdgeSideOfSegment(a, b);
  // Asking for equal sides, not for positive ones, makes the test work for both windings. An
  // upright triangle gives no common side and is not crossed.
  return side != 0 && side == EdgeSideOfSegment(b, c) && side == EdgeSideOfSegment(c, a);
}

bool VerticalLine::CrossesTriangle(int triangle) const {
  const Exact::UncachedExplicitPoint a(_mesh.Corner(triangle, 0)), b(_mesh.Corner(triangle, 1)),
      c(_mesh.Corner(triangle, 2));
  return CrossesTriangle(a, b, c);
}

// The boxes of the tree are in its own frame, so the column has to be converted before it is
// compared with them.
QORPolyBoxf VerticalLine::GetColumn() const { return _tree.ToFrame(_column.GetLow(), _column.GetHigh()); }

// Neither triangle may stand upright: `slopes` would be 0 and the answer false whatever the
// heights are. Two triangles in one plane are not above each other either way.
bool VerticalLine::IsAbove(int triangle, int other) const {
  const QORMathPoint &a = _mesh.Corner(triangle, 0), &b = _mesh.Corner(other, 0);
  const auto planeOf = [&]<class Number>(int t) {
    return Plane<Number>(_mesh.Corner(t, 0), _mesh.Corner(t, 1), _mesh.Corner(t, 2));
  };
  const int slopes = GetSlope(_mesh, triangle) * GetSlope(_mesh, other);
  const Exact::Point &p = _p, &q = _q, &r = _r;
  const Exact::UncachedExplicitPoint cornerA(a), cornerB(b);
  const int atP = Exact::SignOf(
      [&](const auto& at, const auto& a0, const auto& b0) {
        using Number = std::decay_t<decltype(at[0])>;
        const auto planeA = planeOf.template operator()<Number>(triangle);
        const auto planeB = planeOf.template operator()<Number>(other);
        const Number fallA = planeA.x * (at[0] - a0[0]) + planeA.y * (at[1] - a0[1]);
        const Number fallB = planeB.x * (at[0] - b0[0]) + planeB.y * (at[1] - b0[1]);
        // The height of the first plane minus that of the second, multiplied by both normals' z to
        // avoid a division. This flips the sign if just one of them faces down, which `slopes`
        // undoes. For level planes at 5 and 3 with normal z 1 and -1 it is 2 * 1 * -1 = -2, and -1
        // * -1 > 0 says above.
        return (a0[2] - b0[2]) * planeA.z * planeB.z - fallA * planeB.z + fallB * planeA.z;
      },
      p, static_cast<const Exact::Point&>(cornerA), static_cast<const Exact::Point&>(cornerB));
  if (atP) return atP * slopes > 0;
  const auto climb = [&](const auto& from, const auto& to) {
    using Number = std::decay_t<decltype(to[0])>;
    const auto planeA = planeOf.template operator()<Number>(triangle);
    const auto planeB = planeOf.template operator()<Number>(other);
    const Number x = to[0] - from[0], y = to[1] - from[1];
    // The planes are equally high at p, so the one that climbs faster on the way is above. The
    // difference of the climbs is scaled by both normals' z as before.
    return (planeB.x * x + planeB.y * y) * planeA.z - (planeA.x * x + planeA.y * y) * planeB.z;
  };
  if (const int towardsQ = Exact::SignOf(climb, p, q)) return towardsQ * slopes > 0;
  return Exact::SignOf(climb, p, r) * slopes > 0;
}

// Triangles are not offered strictly by height, so `visit` has to compare a new one with its best
// so far and return true if the ray may end there.
void VerticalLine::CastRayDown(double top, const std::function<bool(int triangle)>& visit) const {
  const QORMathPoint& high = _column.GetHigh();
  QORPolyBoxf ray = _tree.ToFrame(_column.GetLow(), {high.x, high.y, top});

  const auto offer = [&](std::span<const QORBVHItem> items) {
    // Item numbers start at 1, triangles at 0. After a hit the ray ends at the bottom of that
    // triangle's box, as triangles wholly below it cannot be met first.
    for (const QORBVHItem& item : items)
      if (ray.IsIntersecting(item.box) && visit(item.number - 1)) ray.low[2] = item.box.low[2];
  };
  std::vector<const QORBVHNodeConst*> left;
  if (_tree.GetRoot()) left.push_back(_tree.GetRoot());
  // Triangles that the tree keeps apart have to be offered too. Without a tree of their own they
  // are tested one by one before the walk, and a hit among them already shortens the ray.
  if (const QORBVHTree* const apart = _tree.GetTreeOfApart())
    left.push_back(apart->GetRoot());
  else
    offer(_tree.GetApart());
  while (!left.empty()) {
    const QORBVHNodeConst& node = *left.back();
    left.pop_back();
    // Tested when the node is taken off the stack, not when it is put there, because the ray may
    // have become shorter in between.
    if (!ray.IsIntersecting(node.GetBox())) continue;
    for (const QORBVHNodeConst& child : node.GetChildren()) left.push_back(&child);
    // Puts the child that reaches higher on top of the stack, so that it is visited first and a
    // hit in it can rule out the other.
    if (node.GetNbChildren() == 2 && left.back()->GetBox().high[2] < left.end()[-2]->GetBox().high[2])
      std::swap(left.back(), left.end()[-2]);
    if (node.IsLeaf()) offer(node.GetTree().GetItems(node));
  }
}

}  // namespace Poly::MeshArrangement
