/*
 * Computes signs and measures for bars, triangles and sets of triangles of an overlay, largely in
 * helpers that do not depend on each other. Signs of products and turns come from one shared exact
 * arithmetic, while volumes and spheres are computed in plain doubles. The thickness of a set is
 * read from its box, which is built from the positions of its tips.
 */
#include "PolyOverlayShapes.h"

#include <algorithm>

#include "PolyComparePoints.h"
#include "PolyOverlayConformalQueries.h"
#include "PolyOverlayKeyQueries.h"
#include "PolyOverlayKeySet.h"
#include "PolyOverlayOrientedTriangle.h"
#include "QORMathPlane.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyExactArithmetic.h"
#include "QORPolyOBB.h"
#include "QORPolyOverlayFace.h"

namespace PolyOverlay {

namespace {

/// Signs do not depend on the grid.
const QORPolyExactArithmetic& GetExactSigns() {
  static const QORPolyExactArithmetic arithmetic(QORPolyExactArithmetic::Floating);
  return arithmetic;
}

}  // namespace

int SignOfBarDirectionDot(const QORPolyOverlayBar* bar, const QORMathVector& vector) {
  return GetExactSigns().DotSign(bar->end[0], bar->end[1], vector);
}

int SignOfTripleProduct(const QORMathVector& a, const QORMathVector& b, const QORMathVector& c) {
  const QORMathPoint origin;
  return GetExactSigns().Orientation3D(origin, origin + a, origin + b, origin + c);
}

// Only the first vertices and IsReversed count. If both agree, true != true gives -1; if just one
// of them differs, the result is 1. Without a face the sign is left as it was.
HRESULT GetRelativeOrientation(const OrientedTriangle& a, const OrientedTriangle& b, int& sign) {
  if (!a.face || !b.face) return E_FAIL;
  const QORPolyOverlayTip* const tipA = a.face->GetTip(a.vertex[0]);
  const QORPolyOverlayTip* const tipB = b.face->GetTip(b.vertex[0]);
  // If a tip is missing, the beginnings are alike only when both are missing.
  const bool beginAlike = tipA && tipB ? AreTipsCoincident(tipA, tipB) : tipA == tipB;
  sign = beginAlike != (a.IsReversed() == b.IsReversed()) ? 1 : -1;
  return S_OK;
}

HRESULT GetTriangleOrientation2D(const QORPolyOverlayFace* face, int triangle, int& orientation) {
  QORMathPoint a, b, c;
  const HRESULT result = face->mesh->GetTrianglePoints(triangle, a, b, c);
  if (SUCCEEDED(result)) orientation = GetExactSigns().Orientation2D(a.x, a.y, b.x, b.y, c.x, c.y);
  return result;
}

// A triangle around a that also has b as a corner lies on the bar between them, so counting b is
// enough.
int CountTrianglesOnBar(const QORPolyOverlayFace* face, int a, int b, QORRawCollint& around) {
  face->mesh->GetTriangleNeighborsOfVertex(a, around);
  int count = 0, corners[3];
  for (const int triangle : around)
    if (SUCCEEDED(face->mesh->GetTriangle(triangle, corners)))
      count += static_cast<int>(std::count(corners, corners + 3, b));
  return count;
}

int GetLowestOfThreePoints(const QORMathPoint& p0, const QORMathPoint& p1, const QORMathPoint& p2) {
  const auto isBelow = [](const QORMathPoint& p, const QORMathPoint& q) {
    return Poly::CompareBelowAbove(p, q) < 0;
  };
  if (isBelow(p0, p1)) return isBelow(p0, p2) ? 0 : 2;
  return isBelow(p1, p2) ? 1 : 2;
}

QORMathPoint2D GetPlaneParameters(const QORMathPlane& plane, const QORMathPoint& point) {
  QORMathPoint2D parameters;
  plane.Project(point, parameters.x, parameters.y);
  return parameters;
}

// The signed volume between the triangle and the plane at the low x of the box, as projected area
// times mean height. With u = (0,1,0), v = (0,0,1) and all corners 1 above that plane, it is 1 * 3
// / 6 = 0.5. A triangle whose positions cannot be had adds 0.
double GetTriangleVolumeContribution(const QORPolyBodyOverlay& overlay, const Triangle& triangle) {
  QORMathPoint p[3];
  if (FAILED(GetTrianglePositions(overlay, triangle, p))) return 0;
  const QORMathVector u = p[1] - p[0], v = p[2] - p[0];
  const double x = overlay.GetBox().GetLow().x;  // far from the origin the shares would drown in rounding
  return (u.y * v.z - u.z * v.y) * ((p[0].x - x) + (p[1].x - x) + (p[2].x - x)) / 6;
}

HRESULT ComputeTrianglesTipsOBB(const QORPolyBodyOverlay& overlay, const KeySet<Triangle>& triangles,
                                QORPolyOBB& box) {
  KeySet<Tip> tips;
  std::vector<QORMathPoint> positions;
  for (const Triangle& triangle : triangles) {
    Tip corners[3];
    if (const HRESULT result = GetTriangleReferenceTipHandles(overlay, triangle, corners); FAILED(result))
      return result;
    // A corner shared by several triangles gives its position once.
    for (const Tip& corner : corners)
      if (tips.Insert(corner) == S_OK) positions.push_back(GetTipHandlePosition(overlay, corner));
  }
  if (positions.empty()) return E_FAIL;
  box = QORMathOBB(positions);
  return S_OK;
}

HRESULT ComputeTrianglesTipsThickness(const QORPolyBodyOverlay& overlay, const KeySet<Triangle>& triangles,
                                      double& thickness) {
  QORPolyOBB box;
  const HRESULT result = ComputeTrianglesTipsOBB(overlay, triangles, box);
  const QORMathVector& half = box.GetHalfExtents();
  // Twice the smallest half extent: 5, 2 and 0.5 give 1. Flat sets also give 0, so only the result
  // tells a failure.
  thickness = SUCCEEDED(result) ? 2 * std::min({half.x, half.y, half.z}) : 0;
  return result;
}

void WeightedSphere::Merge(const WeightedSphere& other) {
  count += other.count;
  // The count already includes the other one here. Two empty spheres get a share of 0, which
  // avoids a division by zero and leaves the centre in place.
  const double share = count > 0 ? static_cast<double>(other.count) / count : 0;
  const QORMathPoint mean = center + (other.center - center) * share;
  // Has to come before the centre moves, as it measures from both old centres. Counts 1 and 3 at x
  // = 0 and 4, each with radius 1, give a share of 0.75, a mean of 3 and a radius of max(3 + 1, 1
  // + 1) = 4.
  radius = std::max(center.DistanceTo(mean) + radius, other.center.DistanceTo(mean) + other.radius);
  center = mean;
}

}  // namespace PolyOverlay
