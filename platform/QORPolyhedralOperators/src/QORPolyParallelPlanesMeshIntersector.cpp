/*
 * Cuts a mesh with one of a family of parallel planes and hands the section to a 2D boolean as
 * bars. A Cut judges each triangle by the sides its corners lie on and adds the bars it
 * contributes; bars of neighbouring triangles meet because vertices are looked up by mesh bar or
 * corner, not by position. The first call looks at all triangles. Later ones use the list built by
 * Sort, ordered by height along _normal, to skip triangles out of reach of the plane.
 */
#include "QORPolyParallelPlanesMeshIntersector.h"

#include <algorithm>

#include "PolyMap.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyPlaneSides.h"

/// One section under way.
class QORPolyParallelPlanesMeshIntersector::Cut {
 public:
  using Placed = QORPolyPlaneSides::Placed;

  Cut(const QORPolyParallelPlanesMeshIntersector& intersector, const QORMathPlane& plane,
      QORPolyBooleanOper2D& boolean, QORPolyPolygonVertex3DPositionLayer& positions,
      QORPolyPolygonBarSurfaceLayer& surfaces)
      : _mesh(*intersector._mesh),
        _role(intersector._role),
        _plane(plane),
        sides(plane, intersector._transformation, intersector._halfThickness),
        _boolean(boolean),
        _positions(positions),
        _surfaces(surfaces) {}

  void AddTriangle(int triangle) {
    QORMathPoint points[3];
    if (FAILED(_mesh.GetTrianglePoints(triangle, points[0], points[1], points[2]))) return;
    const Placed corners[3] = {sides(points[0]), sides(points[1]), sides(points[2])};
    // Sides 1, 0, -1 make a crossing, and 1, 0, 0 a side in the plane. Sides 1, 1, 0 touch the
    // plane at a point only and add nothing, and a triangle wholly in the plane counts only for a
    // Sheet.
    int above = 0, below = 0;
    for (const Placed& corner : corners) above += corner.side > 0, below += corner.side < 0;
    if (above == 3 || below == 3) return;
    _mesh.GetTriangle(triangle, _numbers);
    if (above && below)
      AddCrossing(corners);
    else if (above + below == 1)
      AddSide(corners);
    else if (above + below == 0 && _role == Sheet)
      AddRegion(triangle);
  }

 private:
  /// A point of the section on a bar of the mesh, or on a corner, which stands twice.
  struct Place {
    QORMathPoint point;
    std::pair<int, int> bar;
  };
  Place AtCorner(const Placed (&corners)[3], int i) const {
    return {corners[i].point, {_numbers[i], _numbers[i]}};
  }
  // The smaller number goes first: triangles that pass the bar as 8, 5 and as 5, 8 both find the
  // vertex under {5, 8}.
  Place Between(const Placed (&corners)[3], int i, int j) const {
    return {CrossPlane(corners[i], corners[j]), std::minmax(_numbers[i], _numbers[j])};
  }

  /// The triangle runs through the plane.
  void AddCrossing(const Placed (&corners)[3]) {
    Place down, up;  // where the way around the triangle passes the plane
    // Sides 1, -1, -1 set down between corners 0 and 1, and up between 2 and 0. A corner in the
    // plane takes the place of a crossing and is judged by the side the way comes from.
    for (int i = 0; i < 3; ++i) {
      const int next = (i + 1) % 3, previous = (i + 2) % 3;
      if (corners[i].side == 0)
        (corners[previous].side > 0 ? down : up) = AtCorner(corners, i);
      else if (corners[i].side == -corners[next].side)
        (corners[i].side > 0 ? down : up) = Between(corners, i, next);
    }
    AddBar(down, up, _role, _role);
  }

  /// One side of the triangle lies in the plane. It bounds what is on the triangle's side of the plane only.
  void AddSide(const Placed (&corners)[3]) {
    int apex = 0;
    while (corners[apex].side == 0) ++apex;
    // The direction agrees with AddCrossing for a plane moved a little towards the apex. With
    // corner 0 above, that plane sees sides 1, -1, -1, and its bar runs from near corner 1 to near
    // corner 2.
    const Place first = AtCorner(corners, (apex + 1) % 3), second = AtCorner(corners, (apex + 2) % 3);
    if (corners[apex].side > 0)
      AddBar(first, second, _role, 0);
    else
      AddBar(second, first, 0, _role);
  }

  /// The whole triangle lies in the plane. Its region ends at bars beyond which no other one goes on.
  void AddRegion(int triangle) {
    const int turn = Turn(_numbers[0], _numbers[1], _numbers[2]);
    for (int i = 0; i < 3 && turn != 0; ++i) {
      const int a = _numbers[i], b = _numbers[(i + 1) % 3];
      if (!GoesOn(triangle, a, b, turn))
        AddBar({GetPlaced(a).point, {a, a}}, {GetPlaced(b).point, {b, b}}, turn, 0);
    }
  }
  bool GoesOn(int triangle, int a, int b, int turn) const {
    int t1, t2, c[3];
    if (FAILED(_mesh.GetTriangleNeighborsOfBar(a, b, t1, t2)) || !t2) return false;
    _mesh.GetTriangle(t1 == triangle ? t2 : t1, c);
    const int beyond = c[0] + c[1] + c[2] - a - b;
    // The neighbour continues the region only if it lies across the bar. For corners (0,0), (1,0),
    // (0,1) and the bar along the first two, a third corner at (0,-1) turns by -1 and goes on; one
    // at (0,1) is folded back, and the bar stays.
    return GetPlaced(beyond).side == 0 && Turn(a, b, beyond) == -turn;
  }
  int Turn(int a, int b, int c) const {
    const QORMathPoint2D p = Flatten(GetPlaced(a).point);
    const QORMathPoint2D q = Flatten(GetPlaced(b).point);
    const QORMathPoint2D r = Flatten(GetPlaced(c).point);
    const double area = (q - p) ^ (r - p);
    return (area > 0) - (area < 0);
  }
  Placed GetPlaced(int vertex) const {
    QORMathPoint point;
    _mesh.GetVertexPosition(vertex, point);
    return sides(point);
  }

  QORMathPoint2D Flatten(const QORMathPoint& point) const {
    QORMathPoint2D flat;
    _plane.Project(point, flat.x, flat.y);
    return flat;
  }
  QORPolyVertex2D* AddVertex(const Place& place) {
    if (QORPolyVertex2D** const known = _vertices.Find(place.bar)) return *known;
    QORPolyVertex2D* vertex;
    result = FirstFailure(result, _boolean.AddVertex(0, Flatten(place.point), vertex));
    result = FirstFailure(result, _vertices.Insert(place.bar, vertex));
    if (vertex) _positions.Set(vertex, place.point);
    return vertex;
  }
  void AddBar(const Place& from, const Place& to, int multiplicityAbove, int multiplicityBelow) {
    if (from.point == to.point) return;
    QORPolyVertex2D *const start = AddVertex(from), *const end = AddVertex(to);
    if (FAILED(result)) return;
    QORPolyBar2D* bar;
    // The same bar stands in both operands: 0 holds the section just above the plane, 1 the one
    // just below.
    result = FirstFailure(result, _boolean.AddBar(0, start, end, bar, multiplicityAbove));
    if (!bar) return;
    _boolean.AddBar(1, bar, multiplicityBelow);
    _surfaces.Set(bar, &_mesh);
    hasBars = true;
  }

  const QORIPolyMesh& _mesh;
  const int _role;  ///< the multiplicity of its bars as well
  const QORMathPlane& _plane;
  int _numbers[3];  ///< corners of the present triangle
  Poly::Map<std::pair<int, int>, QORPolyVertex2D*> _vertices;

 public:
  const QORPolyPlaneSides sides;
  HRESULT result = S_OK;
  bool hasBars = false;

 private:
  QORPolyBooleanOper2D& _boolean;
  QORPolyPolygonVertex3DPositionLayer& _positions;
  QORPolyPolygonBarSurfaceLayer& _surfaces;
};

HRESULT QORPolyParallelPlanesMeshIntersector::Intersect(const QORMathPlane& plane,
                                                        QORPolyBooleanOper2D& boolean,
                                                        QORPolyPolygonVertex3DPositionLayer& positions,
                                                        QORPolyPolygonBarSurfaceLayer& surfaces) {
  Cut cut(*this, plane, boolean, positions, surfaces);
  if (!_wasCut) {
    _wasCut = true;
    for (const int triangle : QORIPolyMeshTriangleIterator(*_mesh)) cut.AddTriangle(triangle);
  } else {
    // Sort also sets _size, so it has to come before the reach is computed.
    if (_triangles.empty()) Sort();
    // Too wide a reach only costs time, as AddTriangle tests the corners itself; too narrow a one
    // would lose bars to rounding.
    const double height = plane.GetOrigin().ToVector() * _normal,
                 reach = _halfThickness + 2 * cut.sides.GetNoise(_size);
    const std::size_t end = std::upper_bound(_lows.begin(), _lows.end(), height + reach) - _lows.begin();
    // From end on, each triangle starts above the reach of the plane. Before it, a whole block is
    // skipped if even its highest point is below.
    for (std::size_t first = 0; first < end; first += BlockSize)
      if (_highs[first / BlockSize] >= height - reach)
        for (std::size_t i = first; i < std::min(first + BlockSize, end); ++i) cut.AddTriangle(_triangles[i]);
  }
  // S_FALSE if there are bars, S_OK if there are none.
  return FAILED(cut.result) ? cut.result : cut.hasBars;
}

// The heights hold for the present _mesh, _transformation and _normal, so the lists have to be
// emptied if one of these changes.
void QORPolyParallelPlanesMeshIntersector::Sort() {
  struct Span {
    double low, high;
    int triangle;
  };
  std::vector<Span> spans;
  spans.reserve(_mesh->GetNbTriangles());
  for (const int triangle : QORIPolyMeshTriangleIterator(*_mesh)) {
    QORMathPoint points[3];
    _mesh->GetTrianglePoints(triangle, points[0], points[1], points[2]);
    double heights[3];
    for (int i = 0; i < 3; ++i) {
      _size = std::max(_size, QORPolyPlaneSides::OneNorm(points[i].ToVector()));
      heights[i] = (_transformation ? *_transformation * points[i] : points[i]).ToVector() * _normal;
    }
    const auto [low, high] = std::minmax({heights[0], heights[1], heights[2]});
    spans.push_back({low, high, triangle});
  }
  std::sort(spans.begin(), spans.end(), [](const Span& a, const Span& b) {
    return a.low < b.low || (a.low == b.low && a.triangle < b.triangle);
  });
  _triangles.reserve(spans.size()), _lows.reserve(spans.size());
  for (const Span& span : spans) {
    // The first triangle of a block opens its entry, and the others can only raise it: highs 3, 7,
    // 5 leave 7.
    if (_triangles.size() % BlockSize == 0) _highs.push_back(span.high);
    _highs.back() = std::max(_highs.back(), span.high);
    _triangles.push_back(span.triangle), _lows.push_back(span.low);
  }
}
