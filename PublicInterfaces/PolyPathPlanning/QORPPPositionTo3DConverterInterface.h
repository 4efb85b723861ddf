#pragma once

#include "QORMathTransformation.h"
#include "QORPolyPPPosition.h"

/// Goes between placements of a moving part and configurations.
class QOR_EXPORT QORPPPositionTo3DConverterInterface {
 public:
  virtual ~QORPPPositionTo3DConverterInterface() = default;
  /// Returns the configuration of a placement, or null if there is none.
  virtual QORPolyPPPositionPtr ConvertToPP(const QORMathTransformation& placement) const = 0;
  virtual QORMathTransformation ConvertTo3D(const QORPolyPPPosition& configuration) const = 0;
};
