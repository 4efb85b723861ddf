/*
 * Finds the piece of a triangle that lies next below a given piece, along a vertical line through
 * that piece. The line stands at the first corner p, moved by an infinitely small step towards q
 * and a far smaller one towards r, so that it runs inside the piece and avoids ties at corners and
 * edges. The search walks down the box tree, keeps triangles the line runs through, compares their
 * heights by exact signs, and then looks up which piece of the triangle is met.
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
    const Number ux = Number(b.x) - Number(a.x), uy = Number(b.y) - Number(a.y),
                 uz = Number(b.z) - Number(a.z);
    const Number vx = Number(c.x) - Number(a.x), vy = Number(c.y) - Number(a.y),
                 vz = Number(c.z) - Number(a.z);
    // The normal as a cross product; its z is twice the signed area seen from above, so it has the
    // sign of GetSlope and is 0 for a vertical triangle.
    x = uy * vz - uz * vy, y = uz * vx - ux * vz, z = ux * vy - uy * vx;
  }
  Number x, y, z;
};

}  // namespace

int GetSlope(const MeshArrangement::MeshAccess& triangles, int triangle) {
  const QORMathPoint &a = triangles.Corner(triangle, 0), &b = triangles.Corner(triangle, 1),
                     &c = triangles.Corner(triangle, 2);
  return QORPolyExactArithmetic(QORPolyExactArithmetic::Floating).Orientation2D(a.x, a.y, b.x, b.y, c.x, c.y);
}

VerticalLine::VerticalLine(const QORPolyMeshArrangement& arrangement, int piece)
    : _arrangement(arrangement),
      _p(arrangement, arrangement.GetPiece(piece).corners[0]),
      _q(arrangement, arrangement.GetPiece(piece).corners[1]),
      _r(arrangement, arrangement.GetPiece(piece).corners[2]) {}

// The sign at p decides; only on a tie does the step towards q count, and after that the one
// towards r. For an edge from (0, 0) to (4, 0) with p = (1, 0), q = (3, 0), r = (2, 1), the first
// two give 0 and the last gives 4, so the result is 1.
int VerticalLine::SideOf(const Exact::Point& from, const Exact::Point& to) const {
  if (const int side = Exact::Orient2DXY(from, to, _p)) return side;
  const auto turn = [](const auto& from, const auto& to, const auto& p, const auto& q) {
    return (to[0] - from[0]) * (q[1] - p[1]) - (to[1] - from[1]) * (q[0] - p[0]);
  };
  const Exact::Point &p = _p, &q = _q, &r = _r;
  if (const int side = Exact::SignOf(turn, from, to, p, q)) return side;
  return Exact::SignOf(turn, from, to, p, r);
}

bool VerticalLine::RunsThrough(const Exact::Point& a, const Exact::Point& b, const Exact::Point& c) const {
  const int side = SideOf(a, b);
  // All three sides must agree, but either sign will do, so triangles seen from below count as
  // well.
  return side != 0 && side == SideOf(b, c) && side == SideOf(c, a);
}

int VerticalLine::FindPieceOf(int triangle) const {
  using ExactPoint = QORPolyMeshArrangement::ExactPoint;
  // The corner may have no exact floating-point position, so the line becomes a thin box around
  // the interval of its x and y, without limit in z.
  const auto at = static_cast<const Exact::Point&>(_p).GetIntervalCoordinates();
  const QORMathBox line({at[0].lower, at[1].lower, -DBL_MAX}, {at[0].upper, at[1].upper, DBL_MAX});
  // The pieces of one triangle have consecutive numbers and end where those of the next triangle
  // begin.
  for (int piece = _arrangement.GetFirstPiece(triangle); piece < _arrangement.GetFirstPiece(triangle + 1);
       ++piece) {
    const auto [a, b, c] = _arrangement.GetPiece(piece).corners;
    // Rounding keeps the order of coordinates, so the box of the rounded corners meets all that the piece
    // meets.
    const QORMathBox box(_arrangement.GetPosition(a), _arrangement.GetPosition(b),
                         _arrangement.GetPosition(c));
    if (box.IsIntersecting(line) &&
        RunsThrough(ExactPoint(_arrangement, a), ExactPoint(_arrangement, b), ExactPoint(_arrangement, c)))
      return piece;
  }
  return -1;
}

// Above 0 when A is higher than B at the line. It is 0 when both planes agree there and along both
// steps, and also when one of the triangles is vertical.
int VerticalLine::CompareHeights(int triangleA, int triangleB) const {
  const MeshArrangement::MeshAccess& triangles = _arrangement.GetTriangles();
  const QORMathPoint &a = triangles.Corner(triangleA, 0), &b = triangles.Corner(triangleB, 0);
  const auto planeOf = [&]<class Number>(int triangle) {
    return Plane<Number>(triangles.Corner(triangle, 0), triangles.Corner(triangle, 1),
                         triangles.Corner(triangle, 2));
  };
  // The signs below are those of a height difference multiplied by both normals' z. If these are
  // -2 and 3 and A is higher by 1, the value is -6, and the slopes' product of -1 turns the result
  // back to 1.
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
        // The difference of the two plane heights, multiplied by planeA.z * planeB.z so that
        // nothing is divided.
        return (a0[2] - b0[2]) * planeA.z * planeB.z - fallA * planeB.z + fallB * planeA.z;
      },
      p, static_cast<const Exact::Point&>(cornerA), static_cast<const Exact::Point&>(cornerB));
  if (atP) return atP * slopes;
  // Planes that meet at p are told apart by which one rises faster along the step, again
  // multiplied by both z.
  const auto climb = [&](const auto& from, const auto& to) {
    using Number = std::decay_t<decltype(to[0])>;
    const auto planeA = planeOf.template operator()<Number>(triangleA);
    const auto planeB = planeOf.template operator()<Number>(triangleB);
    const Number x = to[0] - from[0], y = to[1] - from[1];
    return (planeB.x * x + planeB.y * y) * planeA.z - (planeA.x * x + planeA.y * y) * planeB.z;
  };
  if (const int towardsQ = Exact::SignOf(climb, p, q)) return towardsQ * slopes;
  return Exact::SignOf(climb, p, r) * slopes;
}

int VerticalLine::FindBelow(int piece) const {
  const MeshArrangement::MeshAccess& triangles = _arrangement.GetTriangles();
  const int above = _arrangement.GetPiece(piece).origin;
  const auto at = static_cast<const Exact::Point&>(_p).GetIntervalCoordinates();
  // Whatever is below the piece at the line has a point there no higher than this, so boxes wholly
  // above it can be left out.
  const double top =
      std::max({triangles.Corner(above, 0).z, triangles.Corner(above, 1).z, triangles.Corner(above, 2).z});
  const MeshArrangement::TriangleTree& tree = _arrangement.GetTree();
  QORPolyBoxf line = tree.ToFrame({at[0].lower, at[1].lower, -DBL_MAX}, {at[0].upper, at[1].upper, top});

  int best = -1;
  const auto look = [&](int triangle) {
    if (triangle == above || GetSlope(triangles, triangle) == 0) return;
    const Exact::UncachedExplicitPoint a(triangles.Corner(triangle, 0)), b(triangles.Corner(triangle, 1)),
        c(triangles.Corner(triangle, 2));
    // A triangle at equal height is not below, so coplanar ones drop out here. If the piece itself
    // comes from a vertical triangle, each comparison gives 0 and the answer is -1.
    if (!RunsThrough(a, b, c) || CompareHeights(triangle, above) >= 0) return;
    if (best >= 0 && CompareHeights(triangle, _arrangement.GetPiece(best).origin) <= 0) return;
    // Where triangles of one plane overlap, only one of them has the piece.
    const int found = FindPieceOf(triangle);
    if (found < 0) return;
    best = found;
    const double bottom = std::min({a.GetPosition().z, b.GetPosition().z, c.GetPosition().z});
    // A better triangle must reach above the best one at the line, hence above its lowest corner.
    // The limit may sink again when a steeper triangle becomes the best, which only costs time.
    line.low[2] = tree.ToFrame({0, 0, bottom}, {0, 0, bottom}).low[2];  // nothing lower matters any more
  };
  std::vector<const QORBVHNodeConst*> left{tree.GetRoot()};
  while (!left.empty()) {
    const QORBVHNodeConst& node = *left.back();
    left.pop_back();
    // Tested when taken out rather than when put in, because the line may have become shorter in
    // between.
    if (!line.IsIntersecting(node.GetBox())) continue;
    for (const QORBVHNodeConst& child : node.GetChildren()) left.push_back(&child);
    // Finding a high triangle early shortens the line and spares the lower boxes.
    if (node.GetNbChildren() == 2 && left.back()->GetBox().high[2] < left.end()[-2]->GetBox().high[2])
      std::swap(left.back(), left.end()[-2]);  // the higher one first
    if (!node.IsLeaf()) continue;
    // Item numbers count from one, triangles from zero.
    for (const QORBVHItem& item : tree.GetItems(node))
      if (line.IsIntersecting(item.box)) look(item.number - 1);
  }
  return best;
}

}  // namespace Poly::Boolean3D
