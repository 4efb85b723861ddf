#pragma once

#include "QORListValQORMathPoint.h"
#include "QORMathPoint2D.h"
#include "QORPolyBody.h"
#include "QORPolyObserver.h"

/// Gets every defect that a geometric check finds, on the thread that called the check. A triangle is named
/// by its face, the face's mesh and its number there.
class QOR_EXPORT QORPolyBodyGeoCheckerObserver : public QORPolyObserver<QORPolyBodyGeoCheckerObserver> {
 public:
  /// Its corners lie on one line.
  virtual void AddDegenerateTriangle(QORPolyFace* /*face*/, QORIPolyMesh* /*mesh*/, int /*triangle*/) {}
  /// Two triangles that meet where they are not joined. The points are those of
  /// QORPolyBodySelfClearanceObserver.
  virtual void AddIntersection(QORPolyFace* /*firstFace*/, QORIPolyMesh* /*firstMesh*/, int /*firstTriangle*/,
                               QORPolyFace* /*secondFace*/, QORIPolyMesh* /*secondMesh*/,
                               int /*secondTriangle*/, const QORListValQORMathPoint& /*points*/) {}
  /// One of its sides is no longer than the tolerance.
  virtual void AddNeedle(QORPolyFace* /*face*/, QORIPolyMesh* /*mesh*/, int /*triangle*/) {}
  /// It is nearly flat without being a needle.
  virtual void AddCap(QORPolyFace* /*face*/, QORIPolyMesh* /*mesh*/, int /*triangle*/) {}
  /// Two triangles closer than the tolerance, where they come closest and how close that is.
  virtual void AddClearance(QORPolyFace* /*firstFace*/, QORIPolyMesh* /*firstMesh*/, int /*firstTriangle*/,
                            const QORMathPoint& /*firstPoint*/, QORPolyFace* /*secondFace*/,
                            QORIPolyMesh* /*secondMesh*/, int /*secondTriangle*/,
                            const QORMathPoint& /*secondPoint*/, double /*distance*/) {}
  /// At least half of its vertex normals point away from its triangles.
  virtual void AddFaceWithNonMatchingVertexNormals(QORPolyFace*, QORIPolyMesh*) {}
  /// Anything but 0 stops the check.
  virtual int Progress(int /*done*/, int /*total*/) { return 0; }

  // The same for bars of edges, each named by its edge, its curve and its number there. QORPolyBodyGeoChecker
  // itself only compares triangles.
  virtual void AddIntersection(QORPolyEdge*, QORIPolyCurve*, int, QORPolyEdge*, QORIPolyCurve*, int,
                               const QORListValQORMathPoint&) {}
  virtual void AddIntersection(QORPolyEdge*, QORIPolyCurve*, int, QORPolyFace*, QORIPolyMesh*, int,
                               const QORListValQORMathPoint&) {}
  virtual void AddClearance(QORPolyEdge*, QORIPolyCurve*, int, const QORMathPoint2D&, QORPolyEdge*,
                            QORIPolyCurve*, int, const QORMathPoint2D&, double) {}
  virtual void AddClearance(QORPolyEdge*, QORIPolyCurve*, int, const QORMathPoint2D&, QORPolyFace*,
                            QORIPolyMesh*, int, const QORMathPoint&, double) {}
};
