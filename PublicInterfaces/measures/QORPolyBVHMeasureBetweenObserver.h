#pragma once

#include "QORExport.h"

/// Hears why a measure between two trees could not read one of them. The run ends with E_FAIL afterwards.
class QOR_EXPORT QORPolyBVHMeasureBetweenObserver {
 public:
  enum ErrorType { LeafOfNoBody = 0 };           ///< the tree stands for other things than a body's cells
  enum WarningType { LeafWithoutGeometry = 0 };  ///< neither triangles, nor a curve, nor a point

  virtual ~QORPolyBVHMeasureBetweenObserver() = default;

  virtual void LogError(ErrorType) {}
  virtual void LogWarning(WarningType) {}
};
