#pragma once

#include "PolyOverlayForward.h"
#include "QORMathPoint.h"
#include "QORMathPoint2D.h"
#include "QORRawColl.h"
#include "QORResult.h"

class QORMathPlane;
class QORPolyOBB;

// Small signs and measures of bars and triangles.
namespace PolyOverlay {

struct OrientedTriangle;

/// The sign of the dot product of the bar, from its first end to its second, with the vector.
int SignOfBarDirectionDot(const QORPolyOverlayBar* bar, const QORMathVector& vector);
/// The exact sign of (a x b) . c.
int SignOfTripleProduct(const QORMathVector& a, const QORMathVector& b, const QORMathVector& c);
/// For two triangles around one bar, or around bars that coincide: +1 if they run along it in opposite
/// directions, as neighbours on an oriented surface do, else -1. E_FAIL when b has no face.
HRESULT GetRelativeOrientation(const OrientedTriangle& a, const OrientedTriangle& b, int& sign);
/// +1 if the triangle turns counter-clockwise seen from above, -1 if clockwise, 0 if it is vertical.
HRESULT GetTriangleOrientation2D(const QORPolyOverlayFace* face, int triangle, int& orientation);  // spare
/// The number of the face's triangles that have both vertices. `around` receives all triangles around a.
int CountTrianglesOnBar(const QORPolyOverlayFace* face, int a, int b, QORRawCollint& around);  // spare
/// The index of the point that comes first by z, then y, then x; of equal ones the last.
int GetLowestOfThreePoints(const QORMathPoint& p0, const QORMathPoint& p1, const QORMathPoint& p2);  // spare
/// The coordinates in the plane of the point's projection.
QORMathPoint2D GetPlaneParameters(const QORMathPlane& plane, const QORMathPoint& point);
/// The triangle's share of the volume that a closed surface encloses; 0 when there is no such triangle.
double GetTriangleVolumeContribution(const QORPolyBodyOverlay& overlay, const Triangle& triangle);

/// An oriented box around the corners of the triangles. E_FAIL without triangles.
HRESULT ComputeTrianglesTipsOBB(const QORPolyBodyOverlay& overlay, const KeySet<Triangle>& triangles,
                                QORPolyOBB& box);
/// The smallest extent of that box; 0 after a failure.
HRESULT ComputeTrianglesTipsThickness(const QORPolyBodyOverlay& overlay, const KeySet<Triangle>& triangles,
                                      double& thickness);

/// A sphere around a number of points, whose centre is their mean.
struct WeightedSphere {
  QORMathPoint center;
  int count = 0;
  double radius = 0;

  /// Grows to hold the points of the other as well.
  void Merge(const WeightedSphere& other);
};

}  // namespace PolyOverlay
