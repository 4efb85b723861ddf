#pragma once

#include "QORMath3x3Matrix.h"
#include "QORMathPoint.h"

class QORMathTransformation;
class QORPolyBody;
class QORPolyVolume;
class QORTolerance;

/// Sees what a QORPolyBodyVolume is asked and what it answers. A computation without result calls only the
/// first three of `OnInputs` to `OnComputeEnd`.
class QOR_EXPORT QORPolyBodyVolumeObserver {
 public:
  virtual ~QORPolyBodyVolumeObserver() = default;

  /// It was given to a measure.
  virtual void OnConstruction(unsigned char computesInertia) = 0;
  virtual void OnInputs(const QORPolyBody& body, const QORPolyVolume* volume,
                        const QORMathTransformation* transformation) = 0;
  virtual void OnTolerance(const QORTolerance& tolerance) = 0;
  virtual void OnComputeBegin() = 0;
  virtual void OnVolume(double volume) = 0;
  virtual void OnCenterOfGravity(const QORMathPoint& center) = 0;
  virtual void OnInertiaMatrix(const QORMath3x3Matrix& inertia) = 0;  ///< only when it was asked for
  virtual void OnComputeEnd() = 0;
  virtual void OnDestruction() = 0;  ///< the measure goes, and the observer with it
};
