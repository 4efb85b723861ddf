#pragma once

#include "QORIPolyCurve.h"

class QORMathTransformation;

/// Walk over the curves of a result, each with its own placement.
class QOR_EXPORT QORIPolyCurveIterator {
 public:
  virtual ~QORIPolyCurveIterator() = default;
  virtual void Begin() = 0;
  virtual bool End() const = 0;
  virtual QORIPolyCurveIterator& operator++() = 0;
  virtual QORIPolyCurve* Get() const = 0;  ///< no reference added; null past the end
  /// The same with a reference, so that the curve outlives the walk.
  zul::SharedPtr<QORIPolyCurve> GetAndRelease() const { return Get(); }
  virtual const QORMathTransformation* GetPositionMatrix() const { return nullptr; }  ///< null: identity
};
