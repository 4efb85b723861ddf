#pragma once

#include "QORPolyBVHMinimalDistance.h"

/// The smallest distance between the triangles of two bodies, as a length. Edges and vertices in the trees do
/// not count. Operands and codes are those of QORPolyBVHMinimalDistance.
class QOR_EXPORT QORPolyFastMinimalDistance {
 public:
  explicit QORPolyFastMinimalDistance(const QORTolerance& tolerance = QORGetDefaultTolerance())
      : _measure(tolerance) {
    _measure._readsOnlyTriangles = true;
  }

  HRESULT SetFirstOperand(QORBVHTree* tree, const QORMathTransformation* position = nullptr) {
    return _measure.SetFirstOperand(tree, position);
  }
  HRESULT SetSecondOperand(QORBVHTree* tree, const QORMathTransformation* position = nullptr) {
    return _measure.SetSecondOperand(tree, position);
  }
  void Reboot() { _measure.Reboot(); }
  /// Looks only for triangles closer than this distance, until an operand is set.
  void ForceInitCeilingMeasure(double distance);

  HRESULT Run() { return _measure.Run(); }
  /// Gives the distance and the two closest points. Returns S_FALSE, with the distance -1, if nothing was
  /// found.
  HRESULT GetResult(double& distance, QORMathPoint& first, QORMathPoint& second) const;
  const QORTolerance& GetTol() const { return _measure.GetTol(); }

 private:
  QORPolyBVHMinimalDistance _measure;
};
