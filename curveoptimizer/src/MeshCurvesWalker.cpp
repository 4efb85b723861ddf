/*
 * Moves points over a triangle mesh towards targets in space, and translates between mesh point
 * definitions and locations. A location with one vertex sits on it, with two it lies on a bar,
 * with three inside a triangle. `Locate` makes a location, `StrongProjection` or
 * `SlideAlongBoundary` moves it step by step, and `Define` turns it back into weights. The moves
 * must keep the triangle in step with the vertices, because `Define` reads only triangle and
 * position. The triangle queries share one list, which the next query overwrites.
 */
#include "MeshCurvesWalker.h"

#include <algorithm>
#include <cmath>
#include <ostream>

#include "QORIPolyMesh.h"
#include "QORMathConstants.h"
#include "QORPolyBarycentricUtil.h"
#include "QORPolyComputeTriangleNormal.h"
#include "QORTolerance.h"
#include "QORZULOutput.h"

namespace Poly::MeshCurves {

namespace {

constexpr int MostMoves = 1000;     ///< of one point in one projection
// With a resolution of 0.001, moves shorter than 1e-6 count as no move.
constexpr double MoveShare = 1e-3;  ///< of the resolution
/// Weights of a point in its triangle, shares of a bar and angles that differ by less are equal. None of them
/// has a unit, so the resolution says nothing about them.
constexpr double ShareTolerance = 1e-6;
// A crossing that misses the bar is put this far inside the end it missed, and so not on a vertex.
constexpr double ClampedShare = 0.05;  ///< of a bar
constexpr double LargestMiss = 1e-4;   ///< of a projection, before it is reported

}  // namespace

QORMathPoint CrossBar(const QORMathPoint& from, const QORMathPoint& to, const QORMathPoint& first,
                      const QORMathPoint& second, bool& isClamped) {
  // Both lines meet where first + t * bar = from + s * way. The cross product with `way` removes s
  // and leaves t * across = (from - first) ^ way, which the dot product with `across` solves for
  // t. As `way` has unit length, the epsilon test compares the sine of the angle between the
  // lines. Parallel lines have no single crossing and give the middle of the bar.
  const QORMathVector way = (to - from).Normalized(), bar = second - first, across = bar ^ way;
  const double epsilon = QORGetDefaultTolerance().GetNumericEpsilon();
  const double t =
      across.Norm() > epsilon * bar.Norm() ? ((from - first) ^ way) * across / across.SquareNorm() : 0.5;
  isClamped = t < 0 || t > 1;
  // For example, t = -0.2 becomes 0.05 and t = 1.3 becomes 0.95, while 0 and 1 themselves stay.
  return first + bar * (t < 0 ? ClampedShare : t > 1 ? 1 - ClampedShare : t);
}

QORMathPoint ProjectOnTrianglePlane(const QORMathPoint& point, const QORMathPoint& a, const QORMathPoint& b,
                                    const QORMathPoint& c) {
  const QORMathVector normal = QORPolyComputeTriangleNormal(a, b, c);
  // Taking away the part along the normal lands in the plane only if the normal has unit length.
  // The check below measures what is left; a miss is reported, but the point is returned all the
  // same.
  const QORMathPoint projected = point - normal * ((point - a) * normal);
  if (const double miss = std::abs((projected - a) * normal); miss > LargestMiss)
    QORZULOutput::GetOut() << "PLANE PROJECTION FAILED! Dist = " << miss << '\n';
  return projected;
}

Walker::Walker(const QORIPolyMesh& mesh, const QORTolerance& tolerance)
    : _mesh(mesh),
      _resolution(tolerance.GetResolution()),
      _moveTolerance(MoveShare * tolerance.GetResolution()) {}

// ---- the mesh ----

QORMathPoint Walker::At(int vertex) const {
  QORMathPoint position;
  _mesh.GetVertexPosition(vertex, position);
  return position;
}

/// Those on a bar, or around `a` when `b` is 0. The list is valid until the next call.
const QORRawCollint& Walker::GetTriangles(int a, int b) const {
  // Vertex number 0 stands for no vertex. A failed query leaves an empty list, so that callers
  // find no triangle instead of those of an earlier query.
  if (FAILED(b ? _mesh.GetTriangleNeighborsOfBar(a, b, _triangles)
               : _mesh.GetTriangleNeighborsOfVertex(a, _triangles)))
    _triangles.RemoveAll();
  return _triangles;
}

// Turns the corners without changing their sense: triangle (4, 7, 9) seen from 7 is (7, 9, 4).
// That keeps the direction of its normal. If the vertex is not a corner, the order stays as it
// was.
std::array<int, 3> Walker::GetCornersFrom(int triangle, int vertex) const {
  std::array<int, 3> corners = {};
  _mesh.GetTriangle(triangle, corners.data());
  std::rotate(corners.begin(), std::find(corners.begin(), corners.end(), vertex), corners.end());
  return corners;
}

// With a third vertex of 0 the first triangle on the bar will do, and the result is 0 if there is
// none. The third corner comes from a sum: from 7, triangle (4, 7, 9) has the others 9 and 4, and
// beside 4 that leaves 9 + 4 - 4 = 9.
int Walker::FindTriangle(const std::array<int, 3>& vertices) const {
  for (const int triangle : GetTriangles(vertices[0], vertices[1])) {
    const std::array<int, 3> corners = GetCornersFrom(triangle, vertices[0]);
    if (!vertices[2] || vertices[2] == corners[1] + corners[2] - vertices[1]) return triangle;
  }
  return 0;
}

std::vector<int> Walker::FindTriangles(const std::array<int, 3>& vertices) const {
  if (vertices[2]) {
    const int triangle = FindTriangle(vertices);
    return triangle ? std::vector{triangle} : std::vector<int>();
  }
  // The result is a copy, so it stays valid when a later query overwrites the shared list.
  const QORRawCollint& triangles = GetTriangles(vertices[0], vertices[1]);
  return {triangles.begin(), triangles.end()};
}

// A bar on the border has a triangle on one side only. `b` must not be 0, or the triangles around
// `a` would be counted instead.
bool Walker::IsBoundaryBar(int a, int b) const { return a != b && GetTriangles(a, b).Size() == 1; }

// A point inside a triangle is never on the border, even if the triangle has a side there. A
// vertex is on it as soon as one of its bars is.
bool Walker::IsOnBoundary(const PointLocation& location) const {
  const auto [a, b, c] = location.vertices;
  if (b) return !c && IsBoundaryBar(a, b);
  // A list of its own is needed here, because `IsBoundaryBar` overwrites the shared one in each
  // round of the loop.
  QORRawCollint neighbours;
  _mesh.GetVertexNeighborsOfVertex(a, neighbours);
  for (const int neighbour : neighbours)
    if (IsBoundaryBar(a, neighbour)) return true;
  return false;
}

QORMathVector Walker::ComputeNormal(const PointLocation& location) const {
  const auto normalOf = [&](const std::array<int, 3>& v) {
    return QORPolyComputeTriangleNormal(At(v[0]), At(v[1]), At(v[2]));
  };
  // Inside a triangle the order of the location's own vertices sets the direction of the normal,
  // and `MoveFromFacet` counts on that. On a bar or a vertex the normals of the triangles around
  // it are added up.
  if (location.vertices[2]) return normalOf(location.vertices);
  QORMathVector sum;
  for (const int triangle : GetTriangles(location.vertices[0], location.vertices[1]))
    sum += normalOf(GetCornersFrom(triangle, location.vertices[0]));
  return sum.Normalized();
}

// ---- definitions ----

HRESULT Walker::RedefineMeshPoint(QORPolyMeshPointDef& point) const {
  // Rewrites the point as three corners of one triangle with their weights. It fails without a
  // first vertex, with a third but no second, or if no triangle holds the vertices. The point may
  // already be changed when it fails.
  int(&v)[3] = point.vertices;
  if (!v[0] || (!v[1] && v[2])) return E_FAIL;
  std::array<int, 3> corners = GetCornersFrom(point.triangle, v[0]);
  const auto isCorner = [&](int vertex) {
    return !vertex || std::find(corners.begin(), corners.end(), vertex) != corners.end();
  };
  if (!std::all_of(v, v + 3, isCorner)) {
    point.triangle = FindTriangle({v[0], v[1], v[2]});
    if (!point.triangle) return E_FAIL;
    corners = GetCornersFrom(point.triangle, v[0]);
  }
  // The order of these three lines matters. An unused third weight is cleared while the missing
  // vertex still shows; a lone vertex then gets all corners and the weight 1; only a point on a
  // bar still lacks its third corner in the last line.
  if (!v[2]) point.weights[2] = 0;
  if (!v[1]) point = {point.triangle, v[0], corners[1], corners[2], 1, 0, 0};
  if (!v[2]) v[2] = corners[1] + corners[2] - v[1];
  QORMathPoint position;
  const bool isCarried = std::max({point.weights[0], point.weights[1], point.weights[2]}) > ShareTolerance;
  return isCarried && SUCCEEDED(point.GetPosition(_mesh, position)) && position.IsFinite() ? S_OK : E_FAIL;
}

// Snaps the point to a vertex or bar less than the resolution away. Vertices go first and rule out
// the bars: at a resolution of 0.001, a point 0.0008 from a corner and 0.0002 from a side goes to
// the corner.
void Walker::ApproximateMeshPoint(QORPolyMeshPointDef& point) const {
  QORMathPoint position;
  point.GetPosition(_mesh, position);
  QORPolyMeshPointDef nearest = point;
  double least = _resolution;
  const auto offer = [&](const QORMathPoint& place, const QORPolyMeshPointDef& definition) {
    if (const double distance = place.DistanceTo(position); distance < least)
      least = distance, nearest = definition;
  };
  const int(&v)[3] = point.vertices;
  for (const int vertex : v) offer(At(vertex), QORPolyMeshPointDef(vertex));
  const bool isAtVertex = least < _resolution;
  for (int i = 0; i < 3 && !isAtVertex; ++i) {
    const int a = v[i], b = v[(i + 1) % 3];
    const QORMathVector bar = At(b) - At(a);
    if (const double t = (position - At(a)) * bar / bar.SquareNorm(); t > 0 && t < 1)
      offer(At(a) + bar * t, QORPolyMeshPointDef(a, b, 1 - t, t));
  }
  // The shorter definitions are made from vertices alone, so the triangle has to be put back.
  nearest.triangle = point.triangle;
  point = nearest;
}

PointLocation Walker::Locate(QORPolyMeshPointDef point) const {
  // The result is not looked at, so the point must be one that `RedefineMeshPoint` accepts. The
  // position is read before the snapping below: the vertices may name a corner while the position
  // keeps its small distance from it.
  RedefineMeshPoint(point);
  PointLocation location;
  point.GetPosition(_mesh, location.position);
  ApproximateMeshPoint(point);
  std::copy_n(point.vertices, 3, location.vertices.begin());
  location.triangle = point.triangle;
  return location;
}

QORPolyMeshPointDef Walker::Define(const PointLocation& location) const {
  int a = 0, b = 0, c = 0;
  // The weights follow the mesh's own order of the corners, not that of `location.vertices`.
  _mesh.GetTriangle(location.triangle, a, b, c);
  const QORMathPoint weights = QORPolyBarycentricUtil::GetCoords(At(a), At(b), At(c), location.position);
  return {location.triangle, a, b, c, weights.x, weights.y, weights.z};
}

double Walker::MeshPointDistance(const QORPolyMeshPointDef& first, const QORPolyMeshPointDef& second) const {
  // This is the straight distance through space, not the way over the mesh.
  return Locate(first).position.DistanceTo(Locate(second).position);
}

// ---- moves ----
// Wherever a mesh of equal triangles gives ties, the tolerance decides them, so that rounding does not.

Walker::Shadow Walker::Project(const QORMathPoint& target, int a, int b, int c) const {
  // The shadow may fall outside the triangle. A negative weight then tells which side it is
  // beyond: c < 0 means across the bar from a to b.
  const QORMathPoint point = ProjectOnTrianglePlane(target, At(a), At(b), At(c));
  const QORMathPoint weights = QORPolyBarycentricUtil::GetCoords(At(a), At(b), At(c), point);
  // A triangle without area has no plane, and holds only the points of its longest side.
  return {At(a) + (At(b) - At(a)) * weights.y + (At(c) - At(a)) * weights.z, weights.x, weights.y, weights.z};
}

/// Goes towards a point until the bar between a and b stops it.
void Walker::CrossTo(PointLocation& location, const QORMathPoint& to, int a, int b) const {
  bool isClamped;
  location.position = CrossBar(location.position, to, At(a), At(b), isClamped);
  // The triangle stays the one just crossed, which has this bar as a side. The next move can enter
  // the neighbour from here.
  location.vertices = {a, b, 0};
}

/// Goes to the parameter t of the bar from a to b, or to the end that comes before it.
void Walker::SlideTo(PointLocation& location, int a, int b, double t) const {
  // A parameter beyond the bar stops at its end, so t = 1.2 gives vertex b. Callers that want a
  // vertex itself pass it as `a` with t = 0, and then `b` is not used.
  const int end = t <= ShareTolerance ? a : t >= 1 - ShareTolerance ? b : 0;
  location.position = end ? At(end) : At(a) + (At(b) - At(a)) * t;
  location.vertices = {end ? end : a, end ? 0 : b, 0};
}

/// Goes to the place on the bar that is nearest to the target.
void Walker::SlideTowards(PointLocation& location, const QORMathPoint& target, int a, int b) const {
  const QORMathVector bar = At(b) - At(a);
  // Both sides carry the factor of the bar's length, which saves a division. With a bar of length
  // 2 and a target 0.5 along it, the parameter is 0.5 * 2 / 4 = 0.25.
  if (std::abs((target - location.position) * bar) >= _moveTolerance * bar.Norm())
    SlideTo(location, a, b, (target - At(a)) * bar / bar.SquareNorm());
}

void Walker::MoveFromFacet(PointLocation& location, const QORMathPoint& target) const {
  const std::array<int, 3> v = location.vertices;
  const Shadow shadow = Project(target, v[0], v[1], v[2]);
  const QORMathVector way = shadow.point - location.position;
  if (way.Norm() < _moveTolerance) return;
  if (std::min({shadow.a, shadow.b, shadow.c}) > ShareTolerance) {
    location.position = shadow.point;
    return;
  }
  // The directions to the corners, by their angles from that to the first, tell where the way leaves.
  const QORMathVector normal = ComputeNormal(location), first = At(v[0]) - location.position;
  // The angle 2 pi stands for the first corner again, hence `i % 3` below. The normal follows the
  // order of v, so the angles rise from corner to corner whichever way round the vertices are
  // listed.
  const double angles[] = {0, first.GetAngleTo(At(v[1]) - location.position, normal),
                           first.GetAngleTo(At(v[2]) - location.position, normal), QOR2PI};
  const double angle = first.GetAngleTo(way, normal);
  for (int i = 0; i < 4; ++i)
    if (std::abs(angle - angles[i]) < ShareTolerance) return SlideTo(location, v[i % 3], 0, 0);
  // With corners at angles 0, 2 and 4, a way at angle 3 leaves through side 1, the bar from v[1]
  // to v[2].
  const int side = angle < angles[1] ? 0 : angle < angles[2] ? 1 : 2;
  CrossTo(location, shadow.point, v[side], v[(side + 1) % 3]);
}

/// Enters the triangle in whose plane the way is longest. On a ridge the target can be beyond the bar for all
/// of them; then the point follows it along the bar.
void Walker::MoveFromBar(PointLocation& location, const QORMathPoint& target) const {
  const int a = location.vertices[0], b = location.vertices[1];
  int c = 0;
  double longest = 0;
  for (const int triangle : GetTriangles(a, b)) {
    const std::array<int, 3> corners = GetCornersFrom(triangle, a);
    const Shadow shadow = Project(target, a, b, corners[1] + corners[2] - b);
    const double length = (shadow.point - location.position).Norm();
    // Leaves out triangles that have the target behind the bar, and ways too short to count.
    // Between ways that are equal within the tolerance, the later triangle wins.
    if (shadow.c < -ShareTolerance || length < std::max(_moveTolerance, longest - _moveTolerance)) continue;
    longest = length;
    location.triangle = triangle;
    c = corners[1] + corners[2] - b;
  }
  if (!c) return SlideTowards(location, target, a, b);

  const Shadow shadow = Project(target, a, b, c);
  // The target is on the bar itself. Half of the tiny weight of c goes to b, the rest to a.
  if (shadow.c < ShareTolerance) return SlideTo(location, a, b, shadow.b + shadow.c / 2);
  const QORMathVector bar = At(b) - At(a);
  const QORMathVector way = shadow.point - location.position;
  const QORMathVector toApex = At(c) - location.position;
  // Both angles are taken from the direction towards b. With the apex at 60 degrees, a way at 100
  // passes it on the side of a and can leave only through the bar from a to c. If it ends before
  // that bar, the point stays inside the triangle.
  const double beyondApex = bar.GetAngleTo(way) - bar.GetAngleTo(toApex);
  if (std::abs(beyondApex) < ShareTolerance) {
    if (toApex.Norm() <= way.Norm() + _moveTolerance) return SlideTo(location, c, 0, 0);
  } else if ((beyondApex > 0 ? shadow.b : shadow.a) <= ShareTolerance) {
    return CrossTo(location, shadow.point, beyondApex > 0 ? a : b, c);
  }
  location.position = shadow.point;
  location.vertices = {a, b, c};
}

/// Follows the target along the bar on which the point gets furthest.
void Walker::SlideFromVertex(PointLocation& location, const QORMathPoint& target,
                             bool staysOnBoundary) const {
  const int a = location.vertices[0];
  int b = 0;
  double longest = 0;
  QORRawCollint neighbours;
  _mesh.GetVertexNeighborsOfVertex(a, neighbours);
  for (const int neighbour : neighbours) {
    const double length = (target - At(a)) * (At(neighbour) - At(a)).Normalized();
    // Bars that lead away from the target have a negative length and drop out. The first of
    // several equal bars wins.
    if (length < longest + _moveTolerance || (staysOnBoundary && !IsBoundaryBar(a, neighbour))) continue;
    longest = length;
    b = neighbour;
  }
  if (!b) return;
  // The old triangle need not touch the new bar, and `Define` needs one that does.
  location.triangle = FindTriangle({a, b, 0});
  SlideTowards(location, target, a, b);
}

/// Enters the triangle in whose corner the way is longest. The target can be in no corner, as on a ridge.
void Walker::MoveFromVertex(PointLocation& location, const QORMathPoint& target) const {
  const int a = location.vertices[0];
  int b = 0, c = 0;
  double longest = 0;
  for (const int triangle : GetTriangles(a, 0)) {
    const std::array<int, 3> corners = GetCornersFrom(triangle, a);
    const Shadow shadow = Project(target, a, corners[1], corners[2]);
    const double length = (shadow.point - location.position).Norm();
    if (std::min(shadow.b, shadow.c) < -ShareTolerance || length < longest + _moveTolerance) continue;
    longest = length;
    location.triangle = triangle;
    b = corners[1];
    c = corners[2];
  }
  if (!b) return SlideFromVertex(location, target, /*staysOnBoundary=*/false);

  const Shadow shadow = Project(target, a, b, c);
  // The two bars at the vertex are tried before the one opposite, so a crossing is computed only
  // for a way that runs between them. A target far along a bar ends at its other vertex.
  if (shadow.b < ShareTolerance) return SlideTo(location, a, c, shadow.c + shadow.b / 2);
  if (shadow.c < ShareTolerance) return SlideTo(location, a, b, shadow.b + shadow.c / 2);
  if (shadow.a <= ShareTolerance) return CrossTo(location, shadow.point, b, c);
  location.position = shadow.point;
  location.vertices = {a, b, c};
}

void Walker::SlideAlongBoundary(PointLocation& location, const QORMathPoint& target, double stop) const {
  // A point that starts on a bar must be on one of the border, since only the choice at a vertex
  // checks for it. Each move ends at the next vertex at the latest.
  for (int move = 0; move < MostMoves && target.IsFinite(); ++move) {
    const QORMathPoint last = location.position;
    if (location.GetNbVertices() == 1)
      SlideFromVertex(location, target, /*staysOnBoundary=*/true);
    else
      SlideTowards(location, target, location.vertices[0], location.vertices[1]);
    if (!((location.position - last).Norm() > stop)) return;
  }
}

void Walker::StrongProjection(PointLocation& location, const QORMathPoint& target, double stop) const {
  // One move goes no further than the edge of one triangle, so a long way alternates between
  // triangles and bars. The negated test below also stops when the distance is NaN.
  for (int move = 0; move < MostMoves && target.IsFinite(); ++move) {
    const QORMathPoint last = location.position;
    switch (location.GetNbVertices()) {
      case 1:
        MoveFromVertex(location, target);
        break;
      case 2:
        MoveFromBar(location, target);
        break;
      default:
        MoveFromFacet(location, target);
    }
    if (!((location.position - last).Norm() > stop)) return;
  }
}

}  // namespace Poly::MeshCurves
