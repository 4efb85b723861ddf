/*
 * Fits a plane through the mean of the points, with axes taken from the eigenvectors of their
 * spread about that mean; on failure the plane is left as it was.
 */
#include "QORPolyFitPlaneToPointsOper.h"

#include "QORMath3x3SymMatrix.h"

HRESULT QORPolyFitPlaneToPointsOper::Fit(const QORMathPoint* points, int count, QORMathPlane& plane) {
  if (count < 1) return E_FAIL;
  QORMathVector sum;
  // Differences from the first point stay small when the points lie far from the origin, so the
  // sum loses fewer digits.
  for (int i = 0; i < count; ++i) sum += points[i] - points[0];
  const QORMathPoint mean = points[0] + sum / static_cast<double>(count);

  QORMathVector squares, mixed;
  for (int i = 0; i < count; ++i) {
    const QORMathVector v = points[i] - mean;
    squares += {v.x * v.x, v.y * v.y, v.z * v.z};
    mixed += {v.x * v.y, v.x * v.z, v.y * v.z};
  }
  double values[3];
  bool isValid[3];
  QORMathVector axes[3];
  const QORMath3x3SymMatrix spread(squares.x, mixed.x, mixed.y, squares.y, mixed.z, squares.z);
  if (spread.EigenVectors(values, isValid, axes) < 3) return E_FAIL;
  plane = QORMathPlane(mean, axes[2], axes[1]);
  return S_OK;
}
