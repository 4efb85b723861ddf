#pragma once

#include "QORPolyFastMinimalDistance.h"

class QORPolyBody;

/// The smallest distance between the triangles of two bodies, as a length. Who measures the same bodies often
/// builds their trees once and asks QORPolyFastMinimalDistance.
class QOR_EXPORT QORPolyBodyDistanceMin {
 public:
  explicit QORPolyBodyDistanceMin(const QORTolerance& tolerance = QORGetDefaultTolerance())
      : _measure(tolerance) {}

  /// E_FAIL without a body, when one has no triangles, and when there are bodies already: `Reboot` first.
  HRESULT Initialize(QORPolyBody* first, QORPolyBody* second);
  HRESULT Run() { return _measure.Run(); }
  void Reboot();

  double GetMinimalDistance() const;  ///< -1 before a run
  /// The closest points lie on the first and on the second body. E_FAIL, and the distance -1, before a run.
  HRESULT GetResults(double& distance, QORMathPoint& first, QORMathPoint& second) const;

 private:
  QORPolyFastMinimalDistance _measure;
  bool _isInitialized = false;
};
