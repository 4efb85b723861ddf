#pragma once

#include "QORIPolyMesh.h"
#include "QORIPolySurfaceVertexLine.h"
#include "QORMathConstants.h"
#include "QORTolerance.h"

/// Finds places where curves and surfaces turn back too sharply. A straight line and a flat surface have the
/// angle 0, what lies back on itself has pi. Bars and triangles without extent have no direction and are
/// passed over.
class QOR_EXPORT QORPolyFoldsDetectionTool {
 public:
  explicit QORPolyFoldsDetectionTool(const QORTolerance& tolerance) : _tolerance(tolerance) {}

  /// Radians. Larger angles are folds.
  void SetAngularThresholds(double insideCurve, double insideSurface, double betweenSurfaces) {
    _insideCurve = insideCurve, _insideSurface = insideSurface, _betweenSurfaces = betweenSurfaces;
  }

  /// Vertices of the curve, in its order.
  HRESULT DetectFoldPointsOnCurve(const QORIPolyCurve& curve, QORRawCollint& points) const;
  /// Bar i runs between the vertices bars[0][i] and bars[1][i].
  HRESULT DetectFoldBarsOnSurface(const QORIPolyMesh& mesh, QORRawCollint (&bars)[2]) const;
  /// The lines are those of one edge. Bar i runs between the vertices bars[k][0][i] and bars[k][1][i] of line
  /// k's surface.
  HRESULT DetectFoldBarsBetweenSurfaces(const QORIPolySurfaceVertexLine* const (&lines)[2],
                                        QORRawCollint (&bars)[2][2]) const;

 private:
  bool IsFold(const QORMathVector& before, const QORMathVector& after, double threshold) const;
  HRESULT GetHeight(const QORIPolyMesh& mesh, int triangle, int a, int b, QORMathVector& height) const;

  QORTolerance _tolerance;
  double _insideCurve = QORPIBY2, _insideSurface = QORPIBY2, _betweenSurfaces = QORPIBY2;
};
