/*
 * Decorates a face that has an analytic surface instead of a mesh, keeping a moved copy of that
 * surface and a box around it.
 */
#include "QORPolyInterferenceDecoratedCanonic.h"

#include "QORPolyInterfDecoratedObjectsVisitor.h"
#include "QORPolyMathSurfaceBVComputeVisitor.h"
#include "QORPolySurfaceQueries.h"

void QORPolyInterferenceDecoratedCanonic::Accept(QORPolyInterfDecoratedObjectsVisitor& visitor) {
  visitor.Visit(*this);
}

// Starts again from the original surface, so that earlier movements do not add up.
void QORPolyInterferenceDecoratedCanonic::RestorePosition() { _analytic = QORPolyGetMathSurface(_surface); }

void QORPolyInterferenceDecoratedCanonic::ActualPositionSurface(const QORMathTransformation& position) {
  if (_analytic) _analytic = QORPolyGetMovedMathSurface(*_analytic, position);
  ComputeBox();
}

void QORPolyInterferenceDecoratedCanonic::ActualPositionSurface(const QORMathVector& way) {
  ActualPositionSurface(QORMathTransformation(way));
}

HRESULT QORPolyInterferenceDecoratedCanonic::ComputeBox() {
  constexpr double MarginBySquare = 1e-6;
  _box = {};
  QORMathBox box;
  if (const HRESULT result = QORPolyMathSurfaceBVComputeVisitor(0.0).ComputeAABB(_analytic.get(), box);
      FAILED(result))
    return result;
  // The margin grows with the square of the size: a diagonal of 100 gives 0.01. Unbounded boxes
  // are left as they are.
  if (const double size = box.GetDiagonal().Norm(); size < QORPolyMathSurfaceBVComputeVisitor::Unbounded)
    box.Inflate(MarginBySquare * size * size);
  _box = QORPolyBoxf(box);
  return S_OK;
}
