#include "QORPolyBodyEdgeFaceClashOper.h"

#include <algorithm>
#include <cmath>
#include <tuple>

#include "PolyDescendPairs.h"
#include "PolyFaceClashes.h"
#include "QORIPolyMesh.h"
#include "QORPolyBVHAttribute.h"
#include "QORPolyConstruction.h"
#include "QORPolyTriangleSegmentIntersector.h"

namespace {

QORMathPoint FindPoint(const QORPolyIntersectionPoint& place, const QORMathPoint triangle[3],
                       const QORMathPoint& start, const QORMathPoint& end) {
  const int i = place.GetNumber(0);
  if (place.GetKind(1) == QORPolyIntersectionPoint::Corner) return place.GetNumber(1) == 0 ? start : end;
  if (place.GetKind(0) == QORPolyIntersectionPoint::Corner) return triangle[i];
  QORMathPoint point;  // what crosses is not parallel
  if (place.GetKind(0) == QORPolyIntersectionPoint::Edge)
    QORPolyConstruction::ConstructIntersection(triangle[i], triangle[(i + 1) % 3], start, end, point);
  else
    QORPolyConstruction::ConstructIntersection(start, end, triangle[0], triangle[1], triangle[2], point);
  return point;
}

}  // namespace

QORPolyBodyEdgeFaceClashOper::QORPolyBodyEdgeFaceClashOper(const QORMathTransformation* placeEdge,
                                                           const QORMathTransformation* placeFaces)
    : _placeEdge(placeEdge ? *placeEdge : QORMathTransformation()),
      _placeFaces(placeFaces ? *placeFaces : QORMathTransformation()) {}

HRESULT QORPolyBodyEdgeFaceClashOper::ClashEdgeAgainstFaces(const QORIPolyCurve& edge,
                                                            const QORBVHTree& faces,
                                                            std::vector<Crossing>& crossings,
                                                            bool excludeExtremities) const {
  std::vector<QORMathPoint> points;
  for (const int vertex : QORPolyCurveVertexIterator(edge)) {
    QORMathPoint point;
    if (const HRESULT result = edge.GetVertexPosition(vertex, point); FAILED(result)) return result;
    points.push_back(_placeEdge * point);
    if (!points.back().IsFinite()) return E_INVALIDARG;
  }
  if (points.size() < 2 || !faces.GetRoot()) return S_OK;
  if (edge.IsClosed()) points.push_back(points[0]);

  // A tree over the bars, so that a long curve costs no more than what it crosses.
  const int nbBars = static_cast<int>(points.size()) - 1;
  std::vector<QORBVHItem> items;
  for (int bar = 1; bar <= nbBars; ++bar)
    items.push_back({QORPolyBoxf(QORMathBox(points[bar - 1], points[bar])), bar});
  const auto bars = zul::SharedPtr<QORBVHTree>::Attach(QORBVHTree::New(std::move(items), 8));

  const PolyPlacedBody body{faces, _placeFaces};
  const double margin = PolyPlacedBody::Rounding * body.GetReach();
  if (!bars || !std::isfinite(margin)) return E_INVALIDARG;
  const Poly::BoxOverlap overlap(margin, &_placeFaces);
  const QORMathTransformation placeTriangles = body.GetCellPlacement();
  using Crossings = std::vector<Crossing>;
  const auto testLeaves = [&](const QORBVHNodeConst& a, const QORBVHNodeConst& b, Crossings& found) {
    const QORPolyBVHAttribute& leaf = *b.GetAttribute()->CastAsPolyAttribute();
    const QORIPolyMesh& mesh = *leaf.GetSurface(true)->CastToTriMesh();
    QORPolyTriangleSegmentIntersector intersector{QORPolyExactArithmetic(QORPolyExactArithmetic::Floating)};
    intersector.IgnoreCoplanarTriangles();
    for (const QORBVHItem& triangle : faces.GetItems(b)) {
      if (!overlap(a.GetBox(), triangle.box)) continue;
      QORMathPoint t[3];
      mesh.GetTrianglePoints(triangle.number, t[0], t[1], t[2]);
      for (QORMathPoint& corner : t) corner = placeTriangles * corner;
      for (const QORBVHItem& bar : bars->GetItems(a)) {
        const QORMathPoint &start = points[bar.number - 1], &end = points[bar.number];
        if (intersector.Intersect(t[0], t[1], t[2], start, end) != 1) continue;
        int count;
        const QORMathPoint point = FindPoint(*intersector.GetIntersectionPoints(count), t, start, end);
        const bool isExtremity = !edge.IsClosed() && ((bar.number == 1 && point == start) ||
                                                      (bar.number == nbBars && point == end));
        if (excludeExtremities && isExtremity) continue;
        found.push_back({{point, bar.number, triangle.number}, leaf.GetOwnerFace()});
      }
    }
  };
  const std::size_t nbBefore = crossings.size();
  for (const Crossings& part : Poly::DescendPairs<Crossings>(*bars->GetRoot(), body.GetRoot(), overlap,
                                                             testLeaves, Poly::CallingThread))
    crossings.insert(crossings.end(), part.begin(), part.end());
  const auto key = [](const Crossing& c) { return std::tuple(c.face->GetTag(), c.bar, c.triangle); };
  std::sort(crossings.begin() + nbBefore, crossings.end(),
            [&](const Crossing& a, const Crossing& b) { return key(a) < key(b); });
  return S_OK;
}
