// The part of a triangle a that is within the distance of another triangle b is where a cuts the *offset
// solid* of b, its Minkowski sum with a ball. Both are convex, and so is the part: the convex hull of the
// corners of a that are near enough and of the points where a cuts the facets of the solid. The facets are as
// fine as the accuracy of the other body asks for. The parts from all triangles b are united in the plane,
// two by two.
//
// All this is done in the parameters (u, v) of a: the place a0 + u e1 + v e2, where e1 and e2 are the sides
// from its first corner. The solid has some hundred facets or more, but most are dismissed by their boxes.

#include "QORPolyInterfRefinedAreaComputer.h"

#include <algorithm>
#include <memory>

#include "NormalClusters.h"
#include "QORPolyBooleanOper2D.h"
#include "QORPolyConvexHullOper2D.h"
#include "QORPolyFaceIter2D.h"
#include "QORPolyInterfDecoratedPolyBody.h"
#include "QORPolyInterfDecoratedTree.h"
#include "QORPolyInterferenceDecoratedMesh.h"
#include "QORPolyMathGeoDistanceUtil.h"
#include "QORPolyMeshImpl.h"
#include "QORPolyPolygonTools2D.h"
#include "QORPolyTriangleClashSegment.h"
#include "QORPolyTriangulateOper2D.h"

using Util = QORPolyMathGeoDistanceUtil;

namespace {

const QORPolyExactArithmetic& GetArithmetic() {
  static const QORPolyExactArithmetic arithmetic(QORPolyExactArithmetic::Floating);
  return arithmetic;
}

// How many steps the offset solid of a body without an accuracy takes around an edge, and around a corner.
constexpr int DefaultEdgeSteps = 16, DefaultCornerSteps = 8;

double ArcCosine(double cosine) { return std::acos(std::clamp(cosine, -1.0, 1.0)); }

/// Into how many steps of at most twice `halfStep` an angle is cut.
int CountSteps(double angle, double halfStep) {
  constexpr double Fewest = 2, Most = 64;
  return static_cast<int>(halfStep > 0 ? std::clamp(std::ceil(angle / (2 * halfStep)), Fewest, Most) : Most);
}

/// For a triangle without area, any direction across its longest edge.
QORMathVector GetNormal(const std::array<QORMathPoint, 3>& corners) {
  const QORMathVector normal = Poly::Interferences::GetUnitNormal(corners.data());
  if (normal != QORMathVector()) return normal;
  const QORMathVector along = corners[1] == corners[0] ? corners[2] - corners[0] : corners[1] - corners[0];
  return QORMathDirection(
      along ^ (std::abs(along.x) > std::abs(along.y) ? QORMathVector(0, 1, 0) : QORMathVector(1, 0, 0)));
}

std::vector<QORMathPoint2D> GetConvexHull(const std::vector<QORMathPoint2D>& points) {
  QORPolyPolygon2D polygon;
  QORPolyVertex2D* vertex;
  for (const QORMathPoint2D& point : points) polygon.AddVertex(point, vertex);
  std::vector<QORPolyVertex2D*> corners;
  QORPolyConvexHullOper2D(GetArithmetic()).Run(polygon, corners);
  std::vector<QORMathPoint2D> hull;
  for (const QORPolyVertex2D* const corner : corners) hull.push_back(corner->position);
  return hull;
}

/// The sides of a region, each with the region on its left.
using Outline = std::vector<std::array<QORMathPoint2D, 2>>;

/// Makes the polygon the region that any of the sides wind around.
HRESULT Unite(const Outline& sides, QORPolyPolygon2D& polygon) {
  polygon.Clear();
  QORPolyBooleanOper2D oper(GetArithmetic());
  HRESULT result = oper.Set(polygon);
  for (const std::array<QORMathPoint2D, 2>& side : sides) {
    QORPolyVertex2D* ends[2] = {};
    QORPolyBar2D* bar;
    for (int end = 0; end < 2; ++end) result = FirstFailure(result, oper.AddVertex(0, side[end], ends[end]));
    if (SUCCEEDED(result)) result = oper.AddBar(0, ends[0], ends[1], bar);
  }
  return FAILED(result) ? result : oper.Run(QORPolyBooleanOper2D::Union);
}

Outline GetOutline(const QORPolyPolygon2D& polygon) {
  Outline sides;
  for (int number = 1; number <= polygon.GetMaxBarIndex(); ++number) {
    const QORPolyBar2D* const bar = polygon.GetBar(number);
    for (int end = 0; bar && end < 2; ++end) {
      const QORPolyVertex2D* const from = polygon.GetVertex(bar->ends[end].vertex);
      const QORPolyFace2D* const left = QORPolyPolygonTools2D::GetFace(from, bar);
      if (left && !left->isHole)
        sides.push_back({from->position, polygon.GetVertex(bar->ends[1 - end].vertex)->position});
    }
  }
  return sides;
}

/// Unites two by two, pass after pass, so that the crossings deep inside the region are never computed.
HRESULT UniteAll(const std::vector<std::vector<QORMathPoint2D>>& polygons, QORPolyPolygon2D& result) {
  std::vector<Outline> regions;
  for (const std::vector<QORMathPoint2D>& corners : polygons) {
    Outline& sides = regions.emplace_back();
    for (std::size_t i = 0; i < corners.size(); ++i)
      sides.push_back({corners[i], corners[(i + 1) % corners.size()]});
  }
  for (std::size_t stride = 1; stride < regions.size(); stride *= 2)
    for (std::size_t i = 0; i + stride < regions.size(); i += 2 * stride) {
      regions[i].insert(regions[i].end(), regions[i + stride].begin(), regions[i + stride].end());
      if (Unite(regions[i], result) == S_OK) regions[i] = GetOutline(result);
    }
  return Unite(regions[0], result);
}

void AddTriangles(const QORPolyPolygon2D& polygon, const std::array<QORMathPoint, 3>& corners,
                  QORIPolyMesh& mesh) {
  std::vector<int> numbers(polygon.GetMaxVertexIndex() + 1);
  for (QORPolyFaceIter2D face(polygon, true); !face.End(); ++face) {
    std::array<QORPolyVertex2D*, 3> vertices;
    if (!QORPolyPolygonTools2D::GetTriangularFace(*face, vertices)) continue;
    for (const QORPolyVertex2D* const vertex : vertices) {
      const double u = vertex->position.x, v = vertex->position.y;
      if (!numbers[vertex->index])
        mesh.AddVertex(corners[0] * (1 - u - v) + corners[1] * u + corners[2] * v, numbers[vertex->index]);
    }
    int triangle;
    mesh.AddTriangle(numbers[vertices[0]->index], numbers[vertices[1]->index], numbers[vertices[2]->index],
                     triangle);
  }
}

}  // namespace

void QORPolyInterfRefinedAreaComputer::Reset() {
  for (auto& entries : _entries) entries.RemoveAll();
}

QORPolyInterfRefinedAreaComputer::Entry& QORPolyInterfRefinedAreaComputer::GetEntry(
    int side, const Triangle& triangle) {
  _entries[side].Insert(&triangle, {});
  return *_entries[side].Find(&triangle);
}

void QORPolyInterfRefinedAreaComputer::MarkWholeTriangle(int side, const Triangle& triangle) {
  GetEntry(side, triangle) = {true, {}};
}

void QORPolyInterfRefinedAreaComputer::ComputeAreas(const Triangle& first, const Triangle& second) {
  ComputeTriangleArea(0, first, second);
  ComputeTriangleArea(1, second, first);
}

void QORPolyInterfRefinedAreaComputer::ComputeTriangleArea(int side, const Triangle& triangle,
                                                           const Triangle& other) {
  Entry& entry = GetEntry(side, triangle);
  if (entry.isWhole) return;
  const Corners a = triangle.mesh->GetCorners(triangle), b = other.mesh->GetCorners(other);
  std::vector<QORMathPoint2D> points;
  for (int k = 0; k < 3; ++k)
    if (Util::SqDistanceMin_PointTriangle(a[k], b.data()) <= _distance * _distance)
      points.emplace_back(k == 1 ? 1.0 : 0.0, k == 2 ? 1.0 : 0.0);
  if (points.size() == 3) return MarkWholeTriangle(side, triangle);

  const QORMathVector e1 = a[1] - a[0], e2 = a[2] - a[0], normal = e1 ^ e2;
  if (!(normal.SquareNorm() > 0)) return;
  // An accuracy that is mere rounding, of the distance or of the body, would ask for thousands of facets.
  const QORPolyInterfDecoratedPolyBody& body = other.mesh->GetBody();
  const double size = std::max(_distance, body.GetTree().GetRadius());
  _cuts.clear();
  CutOffsetSolid(a, b, body.GetAccuracy() > size * _tolerance.GetRelativeFactor() ? body.GetAccuracy() : 0.0);
  for (const QORMathPoint& cut : _cuts) {
    const QORMathVector w = cut - a[0];
    points.emplace_back((w ^ e2) * normal / normal.SquareNorm(), (e1 ^ w) * normal / normal.SquareNorm());
  }
  if (points.size() < 3) return;
  if (std::vector<QORMathPoint2D> hull = GetConvexHull(points); hull.size() >= 3)
    entry.polygons.push_back(std::move(hull));
}

void QORPolyInterfRefinedAreaComputer::CutOffsetSolid(const Corners& triangle, const Corners& other,
                                                      double accuracy) {
  const QORMathVector up = GetNormal(other);
  for (const double height : {_distance, -_distance})
    CutFacet(triangle, {other[0] + up * height, other[1] + up * height, other[2] + up * height});

  const double chordCosine = 1 - accuracy / _distance;
  const int nbSteps = accuracy > 0 ? CountSteps(QORPI, ArcCosine(chordCosine)) : DefaultEdgeSteps;
  std::vector<QORMathPoint2D> arc;  // from the upper cap to the lower one: how far up, and how far out
  for (int i = 0; i <= nbSteps; ++i) {
    const double angle = QORPI * i / nbSteps;
    arc.emplace_back(_distance * std::cos(angle), i == nbSteps ? 0.0 : _distance * std::sin(angle));
  }
  const auto makeRow = [&](const QORMathPoint& center, const QORMathVector& out,
                           std::vector<QORMathPoint>& row) {
    row.clear();
    for (const QORMathPoint2D& point : arc) row.push_back(center + (up * point.x + out * point.y));
  };

  QORMathVector outwards[3];
  for (int k = 0; k < 3; ++k) outwards[k] = ((other[(k + 1) % 3] - other[k]) ^ up).Normalized();
  const double square = _distance * _distance;
  std::vector<QORMathPoint> from, to;
  for (int k = 0; k < 3; ++k) {
    if (Util::SqDistanceMin_SegmentTriangle({other[k], other[(k + 1) % 3]}, triangle.data()) <= square) {
      makeRow(other[k], outwards[k], from);
      makeRow(other[(k + 1) % 3], outwards[k], to);
      CutStrip(triangle, from, to);
    }
    if (Util::SqDistanceMin_PointTriangle(other[k], triangle.data()) > square) continue;
    const QORMathVector &before = outwards[(k + 2) % 3], ahead = up ^ before;
    const double angle = before.GetAngleTo(outwards[k]);
    const int nbTurns = accuracy > 0
                            ? CountSteps(angle, ArcCosine(chordCosine / std::cos(QORPIBY2 / nbSteps)))
                            : DefaultCornerSteps;
    makeRow(other[k], before, from);
    for (int turn = 1; turn <= nbTurns; ++turn, from.swap(to)) {
      const double reached = angle * turn / nbTurns;
      makeRow(other[k],
              turn == nbTurns ? outwards[k] : before * std::cos(reached) + ahead * std::sin(reached), to);
      CutStrip(triangle, from, to);
    }
  }
}

void QORPolyInterfRefinedAreaComputer::CutStrip(const Corners& triangle,
                                                const std::vector<QORMathPoint>& from,
                                                const std::vector<QORMathPoint>& to) {
  const QORMathBox around(triangle[0], triangle[1], triangle[2]);
  for (std::size_t i = 0; i + 1 < from.size(); ++i) {
    QORMathBox box(from[i], from[i + 1], to[i]);
    box.AddInside(to[i + 1]);
    if (!box.IsIntersecting(around)) continue;
    // At the poles of a wedge both rows have the same point.
    if (from[i] != to[i]) CutFacet(triangle, {from[i], from[i + 1], to[i]});
    if (from[i + 1] != to[i + 1]) CutFacet(triangle, {to[i], from[i + 1], to[i + 1]});
  }
}

void QORPolyInterfRefinedAreaComputer::CutFacet(const Corners& triangle, const Corners& facet) {
  const QORPolyTriangleClashSegment cut(triangle.data(), facet.data(), _intersector);
  if (const QORMathPoint* const ends = cut.GetSegment()) _cuts.insert(_cuts.end(), ends, ends + 2);
}

zul::SharedPtr<QORIPolyMesh> QORPolyInterfRefinedAreaComputer::MakeAreaMesh(int side) const {
  const auto& entries = _entries[side];
  if (entries.IsEmpty()) return nullptr;
  const auto mesh = zul::SharedPtr<QORIPolyMesh>::Attach(QORPolyMeshImpl::New());
  QORPolyPolygon2D polygon;
  for (unsigned i = 0; i < entries.Size(); ++i) {
    const Corners corners = entries.GetKey(i)->mesh->GetCorners(*entries.GetKey(i));
    const Entry& entry = entries.GetValue(i);
    if (entry.isWhole) {
      int vertices[3], triangle;
      for (int k = 0; k < 3; ++k) mesh->AddVertex(corners[k], vertices[k]);
      mesh->AddTriangle(vertices[0], vertices[1], vertices[2], triangle);
    } else if (!entry.polygons.empty() && UniteAll(entry.polygons, polygon) == S_OK &&
               QORPolyTriangulateOper2D(GetArithmetic()).Run(polygon) == S_OK) {
      AddTriangles(polygon, corners, *mesh);
    }
  }
  return mesh;
}
