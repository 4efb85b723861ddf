/*
 * Finds the piece of an arrangement next below a given piece along a vertical line, deciding by
 * the signs of expressions instead of comparing rounded heights. The line goes through the piece's
 * first corner, but counts as shifted by a vanishing amount towards the second corner and by a far
 * smaller one towards the third, so that it runs inside the piece and meets no edge.
 * FindTriangleBelow gets candidates from CastRayDown, tests them with RayCrossesTriangle and
 * IsAboveAlongRay, and lets FindPieceOf pick the piece. The given piece must not be upright, or
 * the shifts would stay in one vertical plane.
 */
#include "PolyBoolean3DVerticalLine.h"

#include <cfloat>

#include "PolyExactPredicates.h"
#include "QORPolyExactArithmetic.h"

namespace Poly::Boolean3D {

namespace {

/// A plane through three input points, z = corner.z - (nx (x - corner.x) + ny (y - corner.y)) / nz.
template <class Number>
struct Plane {
  explicit Plane(const QORMathPoint& a, const QORMathPoint& b, const QORMathPoint& c) {
    // Coordinates are converted before they are subtracted, so that the difference is formed in
    // Number and not rounded as a double first.
    const Number ux = Number(b.x) - Number(a.x), uy = Number(b.y) - Number(a.y),
                 uz = Number(b.z) - Number(a.z);
    const Number vx = Number(c.x) - Number(a.x), vy = Number(c.y) - Number(a.y),
                 vz = Number(c.z) - Number(a.z);
    x = uy * vz - uz * vy, y = uz * vx - ux * vz, z = ux * vy - uy * vx;
  }
  Number x, y, z;
};

/// Returns the sign of the normal's z.
int GetSlope(const MeshArrangement::MeshAccess& triangles, int triangle) {
  const QORMathPoint &a = triangles.Corner(triangle, 0), &b = triangles.Corner(triangle, 1),
                     &c = triangles.Corner(triangle, 2);
  // The z of the normal is twice the signed area of the triangle seen from above: positive if the
  // corners run counterclockwise, 0 if they fall in one line.
  return QORPolyExactArithmetic(QORPolyExactArithmetic::Floating).Orientation2D(a.x, a.y, b.x, b.y, c.x, c.y);
}

}  // namespace

bool StandsUpright(const MeshArrangement::MeshAccess& triangles, int triangle) {
  return GetSlope(triangles, triangle) == 0;
}

bool FacesDown(const MeshArrangement::MeshAccess& triangles, int triangle) {
  return GetSlope(triangles, triangle) < 0;
}

VerticalLine::VerticalLine(const QORPolyMeshArrangement& arrangement, int piece)
    : _arrangement(arrangement),
      _p(arrangement, arrangement.GetPiece(piece).corners[0]),
      _q(arrangement, arrangement.GetPiece(piece).corners[1]),
      _r(arrangement, arrangement.GetPiece(piece).corners[2]) {}

int VerticalLine::EdgeSideOfSegment(const Exact::Point& from, const Exact::Point& to) const {
  // The corner itself decides unless it lies on the line through the segment. Then the shift
  // towards q does, and if that runs along the segment, the shift towards r. For a segment from
  // (0,0) to (4,0) with p = (2,0), q = (3,0), r = (2,1) the three values are 0, 0 and 4, so the
  // side is positive. The result is 0 if the segment is upright.
  if (const int side = Exact::Orient2DXY(from, to, _p)) return side;
  const auto turn = [](const auto& from, const auto& to, const auto& p, const auto& q) {
    return (to[0] - from[0]) * (q[1] - p[1]) - (to[1] - from[1]) * (q[0] - p[0]);
  };
  const Exact::Point &p = _p, &q = _q, &r = _r;
  if (const int side = Exact::SignOf(turn, from, to, p, q)) return side;
  return Exact::SignOf(turn, from, to, p, r);
}

bool VerticalLine::RayCrossesTriangle(const Exact::Point& a, const Exact::Point& b,
                                      const Exact::Point& c) const {
  const int side = EdgeSideOfSegment(a, b);
  // Either sign will do as long as the three agree, so triangles facing up and down are both hit.
  // Of two triangles side by side, the shifted line hits just one, even if p lies on their common
  // edge.
  return side != 0 && side == EdgeSideOfSegment(b, c) && side == EdgeSideOfSegment(c, a);
}

int VerticalLine::FindPieceOf(int triangle) const {
  using ExactPoint = QORPolyMeshArrangement::ExactPoint;
  const auto at = static_cast<const Exact::Point&>(_p).GetIntervalCoordinates();
  // The box covers p without the shifts, which is enough: a piece that holds the shifted line has
  // p inside it or on its border. The cheap box test spares most pieces the exact one.
  const QORMathBox line({at[0].lower, at[1].lower, -DBL_MAX}, {at[0].upper, at[1].upper, DBL_MAX});
  for (int piece = _arrangement.GetFirstPiece(triangle); piece < _arrangement.GetFirstPiece(triangle + 1);
       ++piece) {
    const auto [a, b, c] = _arrangement.GetPiece(piece).corners;
    // Rounding keeps the order of coordinates, so the box of the rounded corners meets all that the piece
    // meets.
    const QORMathBox box(_arrangement.GetPosition(a), _arrangement.GetPosition(b),
                         _arrangement.GetPosition(c));
    if (box.IsIntersecting(line) &&
        RayCrossesTriangle(ExactPoint(_arrangement, a), ExactPoint(_arrangement, b),
                           ExactPoint(_arrangement, c)))
      return piece;
  }
  return -1;
}

bool VerticalLine::IsAboveAlongRay(int triangleA, int triangleB) const {
  const MeshArrangement::MeshAccess& triangles = _arrangement.GetTriangles();
  const QORMathPoint &a = triangles.Corner(triangleA, 0), &b = triangles.Corner(triangleB, 0);
  const auto planeOf = [&]<class Number>(int triangle) {
    return Plane<Number>(triangles.Corner(triangle, 0), triangles.Corner(triangle, 1),
                         triangles.Corner(triangle, 2));
  };
  // The expressions below are differences in height multiplied by the z of both normals, which
  // avoids a division. That turns the sign if just one triangle faces down, and `slopes` turns it
  // back. It is 0 for an upright triangle, and the answer is then false.
  const int slopes = GetSlope(triangles, triangleA) * GetSlope(triangles, triangleB);
  const Exact::Point &p = _p, &q = _q, &r = _r;
  const Exact::UncachedExplicitPoint cornerA(a), cornerB(b);
  const int atP = Exact::SignOf(
      [&](const auto& at, const auto& a0, const auto& b0) {
        using Number = std::decay_t<decltype(at[0])>;
        const auto planeA = planeOf.template operator()<Number>(triangleA);
        const auto planeB = planeOf.template operator()<Number>(triangleB);
        const Number fallA = planeA.x * (at[0] - a0[0]) + planeA.y * (at[1] - a0[1]);
        const Number fallB = planeB.x * (at[0] - b0[0]) + planeB.y * (at[1] - b0[1]);
        // For A in z = 5 with normal z 2 and B in z = 3 with normal z -1 this is 2 * 2 * -1 = -4;
        // `slopes` is -1, so A is above.
        return (a0[2] - b0[2]) * planeA.z * planeB.z - fallA * planeB.z + fallB * planeA.z;
      },
      p, static_cast<const Exact::Point&>(cornerA), static_cast<const Exact::Point&>(cornerB));
  if (atP) return atP * slopes > 0;
  // Where the planes meet in p, the one that climbs faster in the direction of the shift is above,
  // q before r as in EdgeSideOfSegment. Two triangles of the same plane give 0 throughout, so
  // neither is above the other.
  const auto climb = [&](const auto& from, const auto& to) {
    using Number = std::decay_t<decltype(to[0])>;
    const auto planeA = planeOf.template operator()<Number>(triangleA);
    const auto planeB = planeOf.template operator()<Number>(triangleB);
    const Number x = to[0] - from[0], y = to[1] - from[1];
    return (planeB.x * x + planeB.y * y) * planeA.z - (planeA.x * x + planeA.y * y) * planeB.z;
  };
  if (const int towardsQ = Exact::SignOf(climb, p, q)) return towardsQ * slopes > 0;
  return Exact::SignOf(climb, p, r) * slopes > 0;
}

/// Offers the input triangles near the line below `top` to `visit`, the higher ones rather first. Once it has
/// accepted one, those that lie wholly under that one are passed over.
template <class Visit>
void VerticalLine::CastRayDown(double top, const Visit& visit) const {
  const MeshArrangement::TriangleTree& tree = _arrangement.GetTree();
  const auto at = static_cast<const Exact::Point&>(_p).GetIntervalCoordinates();
  QORPolyBoxf ray = tree.ToFrame({at[0].lower, at[1].lower, -DBL_MAX}, {at[0].upper, at[1].upper, top});

  std::vector<const QORBVHNodeConst*> left{tree.GetRoot()};
  while (!left.empty()) {
    const QORBVHNodeConst& node = *left.back();
    left.pop_back();
    if (!ray.IsIntersecting(node.GetBox())) continue;
    for (const QORBVHNodeConst& child : node.GetChildren()) left.push_back(&child);
    // The last entry is taken next, so the child that reaches higher goes there. An early high hit
    // lets more boxes be skipped.
    if (node.GetNbChildren() == 2 && left.back()->GetBox().high[2] < left.end()[-2]->GetBox().high[2])
      std::swap(left.back(), left.end()[-2]);
    if (!node.IsLeaf()) continue;
    // Item numbers start at 1, triangles at 0. The ray is cut at the bottom of the accepted box,
    // not at its top, because the hit may lie anywhere in that box.
    for (const QORBVHItem& item : tree.GetItems(node))
      if (ray.IsIntersecting(item.box) && visit(item.number - 1)) ray.low[2] = item.box.low[2];
  }
}

int VerticalLine::FindTriangleBelow(int piece) const {
  const MeshArrangement::MeshAccess& triangles = _arrangement.GetTriangles();
  const int above = _arrangement.GetPiece(piece).origin;
  const double top =
      std::max({triangles.Corner(above, 0).z, triangles.Corner(above, 1).z, triangles.Corner(above, 2).z});
  int best = -1;
  CastRayDown(top, [&](int triangle) {
    const bool hasPieces = _arrangement.GetFirstPiece(triangle) < _arrangement.GetFirstPiece(triangle + 1);
    // Upright triangles must go before the heights are compared, since IsAboveAlongRay cannot
    // order them.
    if (!hasPieces || triangle == above || StandsUpright(triangles, triangle)) return false;
    const Exact::UncachedExplicitPoint a(triangles.Corner(triangle, 0)), b(triangles.Corner(triangle, 1)),
        c(triangles.Corner(triangle, 2));
    if (!RayCrossesTriangle(a, b, c) || !IsAboveAlongRay(above, triangle)) return false;
    // Candidates come only roughly from the top, so a later one still has to beat the best so far.
    // If it has no piece on the line, the ray is not shortened for it.
    if (best >= 0 && !IsAboveAlongRay(triangle, _arrangement.GetPiece(best).origin)) return false;
    // Where triangles of one plane overlap, only one of them has the piece.
    const int found = FindPieceOf(triangle);
    if (found >= 0) best = found;
    return found >= 0;
  });
  // This is the number of a piece, not of a triangle, or -1 if nothing lies below.
  return best;
}

}  // namespace Poly::Boolean3D
