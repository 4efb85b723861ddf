#pragma once

#include "QORPolyBVHMinimalDistance.h"

/// The smallest distance between the triangles of two bodies, as a length.
class QOR_EXPORT QORPolyFastMinimalDistance {
 public:
  explicit QORPolyFastMinimalDistance(const QORTolerance& tolerance = QORGetDefaultTolerance())
      : _measure(tolerance) {}

  HRESULT SetFirstOperand(QORBVHTree* tree, const QORMathTransformation* position = nullptr) {
    return _measure.SetFirstOperand(tree, position);
  }
  HRESULT SetSecondOperand(QORBVHTree* tree, const QORMathTransformation* position = nullptr) {
    return _measure.SetSecondOperand(tree, position);
  }
  void Reboot() { _measure.Reboot(); }
  /// Only what is not farther than this is looked for. Forgotten when an operand is set.
  void ForceInitCeilingMeasure(double distance) { _measure.ForceInitCeilingMeasure(distance * distance); }

  HRESULT Run() { return _measure.Run(); }
  /// S_FALSE, and the distance -1, when nothing was found; edges do not count.
  HRESULT GetResult(double& distance, QORMathPoint& first, QORMathPoint& second) const;
  const QORTolerance& GetTol() const { return _measure.GetTol(); }

 private:
  QORPolyBVHMinimalDistance _measure;
};
