/*
 * Answers the questions of a planar triangulation about points in the plane of one triangle, the
 * owner, seen along a coordinate axis. Rounded coordinates with an error bound decide the clear
 * cases, and exact predicates the others. Reset must come first for each owner, as it chooses the
 * axes and drops the former vertices; Define then appends vertices, which the other methods
 * address by index. The lines noted by PutOn, and gathered by Merge, spare exact arithmetic for
 * points known to be collinear.
 */
#include "PolyMeshArrangementCoordinateInterface.h"

#include <algorithm>
#include <cfloat>
#include <cmath>

#include "PolyExactPredicates.h"
#include "PolyMeshArrangementContact.h"
#include "QORExpShewchuk.h"
#include "QORPolyPolygon2D.h"

namespace Poly::MeshArrangement {

bool CoordinateInterface::Vertex::LiesOn(BarSupport line) const {
  return std::find(lines.begin(), lines.end(), line) != lines.end();
}

void CoordinateInterface::Reset(int owner) {
  _owner = owner;
  _axes = _mesh.ChooseProjection(owner);
  _vertices.clear();
}

// Keeps the lower bounds as coordinates and the summed widths of both intervals as error. A point
// with x in [1, 1.25] and y exactly 2 would get (1, 2) and 0.25, so each true coordinate is within
// the error.
void CoordinateInterface::Define(const VertexKey& key) {
  Vertex& vertex = _vertices.emplace_back(_mesh, key);
  const Exact::IntervalCoordinates bounds = vertex.point.Get().GetIntervalCoordinates();
  vertex.error = 0;
  for (int i = 0; i < 2; ++i) {
    const auto& [lower, upper] = bounds[_axes[i]];
    vertex.at[i] = lower;
    vertex.error += upper - lower;
  }
}

void CoordinateInterface::PutOn(int vertex, BarSupport line) {
  Vertex& v = At(vertex);
  // A line beyond the capacity is dropped. GetOrientation then merely loses its shortcut and asks
  // the exact predicate.
  if (v.nbLines < std::ssize(v.lines) && !v.LiesOn(line)) v.lines[v.nbLines++] = line;
}

void CoordinateInterface::Merge(int kept, int gone) {
  Vertex &a = At(kept), &b = At(gone);
  // The smaller key wins, so the name does not depend on which vertex is kept. The rounded
  // coordinates may stay, because both vertices must be the same point.
  if (b.key < a.key) a.key = b.key, a.point = b.point;
  for (int i = 0; i < b.nbLines; ++i) PutOn(kept, b.lines[i]);
  b.mergedInto = kept;
}

// Follows chains: if 5 went into 3 and 3 into 2, the survivor of 5 is 2. Zero ends a chain, so no
// vertex may be merged into index 0.
int CoordinateInterface::GetSurvivor(int vertex) const {
  while (At(vertex).mergedInto) vertex = At(vertex).mergedInto;
  return vertex;
}

int CoordinateInterface::GetOrientation(int a, int b, int c) const {
  const Vertex &p = At(a), &q = At(b), &r = At(c);
  const double ux = q.at[0] - p.at[0], uy = q.at[1] - p.at[1], vx = r.at[0] - p.at[0], vy = r.at[1] - p.at[1];
  const double turn = ux * vy - uy * vx;
  // For the exact points (0, 0), (1, 0) and (0, 1), `turn` is 1 and `size` is 2; the bound is
  // barely above 0x1p-47, so the answer is 1 at once.
  const double size = std::fabs(ux) + std::fabs(uy) + std::fabs(vx) + std::fabs(vy);
  // The first term covers the errors of the points, the second one all roundings, whatever their direction.
  if (std::fabs(turn) > 2 * size * (p.error + q.error + r.error) + size * size * 0x1p-49 + DBL_MIN)
    return turn > 0 ? 1 : -1;
  // Collinear points never pass the bound above, so a line known to carry all three saves the
  // costly exact test.
  for (int i = 0; i < p.nbLines; ++i)
    if (q.LiesOn(p.lines[i]) && r.LiesOn(p.lines[i])) return 0;
  return Orient(p.point, q.point, r.point);
}

int CoordinateInterface::Orient(const Exact::Point& a, const Exact::Point& b, const Exact::Point& c) const {
  // Covers the axis pairs (0, 1), (0, 2) and (1, 2), and thus relies on ascending axes.
  const auto orient = _axes[1] == 1   ? Exact::Orient2DXY
                      : _axes[0] == 0 ? Exact::Orient2DXZ
                                      : Exact::Orient2DYZ;
  return orient(a, b, c);
}

// Tests in the projection only, so the point must lie in the plane of the triangle. Points on the
// border count as on it, since a turn of 0 is not `outside`.
bool CoordinateInterface::IsOnTriangle(const Exact::Point& point, int triangle) const {
  const int outside = -GetTurn(triangle);
  for (int k = 0; k < 3; ++k) {
    const Exact::UncachedExplicitPoint from(_mesh.Corner(triangle, k)),
        to(_mesh.Corner(triangle, (k + 1) % 3));
    if (Orient(from, to, point) == outside) return false;
  }
  return true;
}

int CoordinateInterface::GetTurn(const Contact& overlap) const {
  // The overlap is convex and lies on the inner side of the edges that carry its sides. Its first two sides
  // run either both along these edges, taken counter-clockwise, or both against them: they turn like those.
  double from[2][2], to[2][2];
  int turn = 1;
  for (int i = 0; i < 2; ++i) {
    // A side of the overlap may be carried by an edge of either triangle; the second one is asked
    // only if the first has none.
    const int side = overlap.GetCommonEdge(0, i, i + 1) >= 0 ? 0 : 1,
              k = overlap.GetCommonEdge(side, i, i + 1);
    const int triangle = side == 0 ? overlap.first : overlap.second;
    for (int j = 0; j < 2; ++j) {
      from[i][j] = _mesh.Corner(triangle, k)[_axes[j]];
      to[i][j] = _mesh.Corner(triangle, (k + 1) % 3)[_axes[j]];
    }
    // Edges of a triangle that is clockwise in the projection run the other way. Reversing one
    // direction flips the turn between the two, reversing both leaves it.
    turn *= GetTurn(triangle);
  }
  return turn * static_cast<int>(QORExpShewchuk::orient2d(to[0], to[1], from[0], from[1]));
}

int CoordinateInterface::CompareAlong(int a, int b, int axis) const {
  const Vertex &p = At(a), &q = At(b);
  const double difference = p.at[axis] - q.at[axis], error = p.error + q.error;
  if (std::fabs(difference) > 2 * error) return difference > 0 ? 1 : -1;
  // Without error both coordinates are exact, and any difference would have been decided above, so
  // they are equal.
  return error == 0 ? 0 : Exact::CompareAlongAxis(_axes[axis], p.point, q.point);
}

int CoordinateInterface::CompareX(QORPolyVertex2D* a, QORPolyVertex2D* b) {
  return CompareAlong(a->index, b->index, 0);
}

int CoordinateInterface::CompareY(QORPolyVertex2D* a, QORPolyVertex2D* b) {
  return CompareAlong(a->index, b->index, 1);
}

int CoordinateInterface::Orientation(QORPolyVertex2D* a, QORPolyVertex2D* b, QORPolyVertex2D* c) {
  return GetOrientation(a->index, b->index, c->index);
}

QORPolyVertex2D* CoordinateInterface::IsIntersecting(const Bar& lower, const Bar& upper) {
  QORPolyVertex2D* crossing = QORPolyExactCoordinateInterface2D::IsIntersecting(lower, upper);
  if (!crossing) return nullptr;
  const BarSupport first = BarSupport::FromWord(lower.bar->word);
  const BarSupport second = BarSupport::FromWord(upper.bar->word);
  // The vertex appended here must get the index that the base class gave to `crossing`, because
  // the next lines address it by that.
  Define(VertexKey::OfCrossing(_owner, first, second));
  PutOn(crossing->index, first);
  PutOn(crossing->index, second);
  return crossing;
}

bool CoordinateInterface::Estimate(QORPolyVertex2D* vertex, QORMathPoint2D& position) {
  const Exact::IntervalCoordinates at = GetPoint(vertex->index).GetIntervalCoordinates();
  // Takes the middle of each interval, unlike Define, which keeps the lower end.
  for (int i = 0; i < 2; ++i) position[i] = 0.5 * (at[_axes[i]].lower + at[_axes[i]].upper);
  return true;
}

}  // namespace Poly::MeshArrangement
