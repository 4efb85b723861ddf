/*
 * Finds where the bars of a placed curve, the straight stretches between its consecutive vertices,
 * cross the triangles of placed faces. The curve becomes a list of world points, and these a small
 * tree that is descended together with the tree of the faces. Leaf pairs that remain are tested
 * triangle against bar in the world. Crossings are appended to the caller's list, and only the new
 * ones are sorted.
 */
#include "PolyEdgeCrossing.h"

#include <algorithm>
#include <cmath>
#include <tuple>

#include "QORIPolyMesh.h"
#include "QORPolyBVHAttribute.h"
#include "QORPolyConstruction.h"
#include "QORPolyTriangleSegmentIntersector.h"

using namespace Poly::Clashes;

namespace {

/// Tests bars against triangles.
class QORPolyEdgeTriangleCrossing {
 public:
  QORPolyEdgeTriangleCrossing() { _intersector.IgnoreCoplanarTriangles(); }

  // Gives the one point where the bar from start to end crosses the triangle, or nothing where the
  // number of points is not 1. A crossing at an end of the bar or at a corner gives back that very
  // point, not a computed one, so that it can be compared with ==.
  std::optional<QORMathPoint> Find(const QORMathPoint (&t)[3], const QORMathPoint& start,
                                   const QORMathPoint& end) {
    if (_intersector.Intersect(t[0], t[1], t[2], start, end) != 1) return {};
    int count;
    const QORPolyIntersectionPoint& place = *_intersector.GetIntersectionPoints(count);
    const int i = place.GetNumber(0);
    if (place.GetKind(1) == QORPolyIntersectionPoint::Corner) return place.GetNumber(1) == 0 ? start : end;
    if (place.GetKind(0) == QORPolyIntersectionPoint::Corner) return t[i];
    QORMathPoint point;  // what crosses is not parallel
    // Edge i runs from corner i to the next one, so edge 2 lies between t[2] and t[0].
    if (place.GetKind(0) == QORPolyIntersectionPoint::Edge)
      QORPolyConstruction::ConstructIntersection(t[i], t[(i + 1) % 3], start, end, point);
    else
      QORPolyConstruction::ConstructIntersection(start, end, t[0], t[1], t[2], point);
    return point;
  }

 private:
  QORPolyTriangleSegmentIntersector _intersector{QORPolyExactArithmetic(QORPolyExactArithmetic::Floating)};
};

/// The points of a curve where it is placed; of a closed one the first once more.
HRESULT GetPoints(const QORIPolyCurve& curve, const QORMathTransformation& placement,
                  std::vector<QORMathPoint>& points) {
  for (const int vertex : QORPolyCurveVertexIterator(curve)) {
    QORMathPoint point;
    if (const HRESULT result = curve.GetVertexPosition(vertex, point); FAILED(result)) return result;
    points.push_back(placement * point);
    if (!points.back().IsFinite()) return E_INVALIDARG;
  }
  // Four vertices of a closed curve thus make five points and four bars.
  if (curve.IsClosed() && points.size() > 1) points.push_back(points[0]);
  return S_OK;
}

/// A tree over the bars, numbered from 1, so that a long curve costs no more than what it crosses.
zul::SharedPtr<QORBVHTree> MakeBars(const std::vector<QORMathPoint>& points) {
  std::vector<QORBVHItem> items;
  // Bar n joins points[n - 1] and points[n]: four points make bars 1 to 3.
  for (std::size_t bar = 1; bar < points.size(); ++bar)
    items.push_back({QORPolyBoxf(QORMathBox(points[bar - 1], points[bar])), static_cast<int>(bar)});
  return zul::SharedPtr<QORBVHTree>::Attach(QORBVHTree::New(std::move(items), 8, 0.0, Poly::CallingThread));
}

}  // namespace

HRESULT PolyEdgeCrossing::Find(const PolyPlacedBody& edge, const PolyPlacedBody& faces,
                               bool excludeExtremities, std::vector<PolyEdgeCrossing>& crossings) {
  const QORPolyBVHAttribute* const attribute = QORPolyBVHAttribute::Get(edge.root);
  const QORIPolyCurve* const curve = attribute ? attribute->GetPolyCurve() : nullptr;
  if (!curve || faces.GetCellDimension() != 2) return E_INVALIDARG;

  std::vector<QORMathPoint> points;
  const HRESULT result = GetPoints(*curve, edge.GetCellPlacement(), points);
  // A single point makes no bar, which is a success without crossings.
  if (FAILED(result) || points.size() < 2) return result;
  const zul::SharedPtr<QORBVHTree> bars = MakeBars(points);
  if (!bars || !std::isfinite(faces.GetRounding())) return E_INVALIDARG;

  // Relies on crossing.Find returning the ends of a bar unchanged. With four points the last bar
  // is 3, as 3 + 1 is their number.
  const auto isExcluded = [&](int bar, const QORMathPoint& point) {
    return excludeExtremities && !curve->IsClosed() &&
           ((bar == 1 && point == points.front()) ||
            (bar + 1 == std::ssize(points) && point == points.back()));
  };
  // The boxes of the bars are in the world already, those of the faces in the frame of their tree.
  // Triangles come in the frame of the mesh and so need the cell placement instead.
  const Poly::BoxOverlap overlap(faces.GetRounding(), &faces.placement);
  const QORMathTransformation placeTriangles = faces.GetCellPlacement();
  // One intersector serves all leaf pairs, so the descent below has to stay on the calling thread.
  QORPolyEdgeTriangleCrossing crossing;
  using Crossings = std::vector<PolyEdgeCrossing>;
  const auto testLeaves = [&](const QORBVHNodeConst& a, const QORBVHNodeConst& b, Crossings& found) {
    const QORPolyBVHAttribute& leaf = *QORPolyBVHAttribute::Get(b);
    QORPolyFace* const face = leaf.GetOwnerFace();
    for (const QORBVHItem& triangle : leaf.GetItems()) {
      if (!overlap(a.GetBox(), triangle.box)) continue;
      QORMathPoint t[3];
      face->GetMesh()->GetTrianglePoints(triangle.number, t[0], t[1], t[2]);
      for (QORMathPoint& corner : t) corner = placeTriangles * corner;
      for (const QORBVHItem& bar : bars->GetItems(a))
        if (const auto point = crossing.Find(t, points[bar.number - 1], points[bar.number]);
            point && !isExcluded(bar.number, *point))
          found.push_back({*point, bar.number, triangle.number, face});
    }
  };

  const std::size_t nbBefore = crossings.size();
  for (const Crossings& part :
       Poly::DescendPairs<Crossings>(*bars->GetRoot(), faces.root, overlap, testLeaves, Poly::CallingThread))
    crossings.insert(crossings.end(), part.begin(), part.end());
  // Makes the order depend on tags and numbers, not on the path of the descent.
  std::ranges::sort(crossings.begin() + nbBefore, crossings.end(), {}, [](const PolyEdgeCrossing& c) {
    return std::tuple(c.face->GetTag(), c.bar, c.triangle);
  });
  return S_OK;
}
