#pragma once

#include "QORMathTransformation.h"
#include "QORPolyRefCounted.h"
#include "QORSharedPtr.h"

/// Restricts where a moving part may go, whatever it would touch there.
class QOR_EXPORT QORPolyPPConfigurationFilter : public QORPolyRefCounted {
 public:
  enum FilterTypeEnum { Box = 0, Pipe = 1, Other = 3 };

  /// Returns true if the part may stand there.
  virtual bool Filter(const QORMathTransformation& placement) = 0;
  virtual zul::SharedPtr<QORPolyPPConfigurationFilter> Clone() const = 0;
  /// Tells which guiding path is in use, counted from 0; -1 stands for none.
  virtual void SetGuidingSegment(int /*segment*/) {}
  virtual FilterTypeEnum GetType() const { return Other; }
};
