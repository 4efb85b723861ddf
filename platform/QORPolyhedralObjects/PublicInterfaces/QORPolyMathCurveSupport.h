#pragma once

#include "QORIPolyObject.h"

/// Says under which number the maker of a curve knows it.
class QOR_EXPORT QORPolyMathCurveSupport final : public QORIPolyLayer {
 public:
  static constexpr QORPolyClassId ClassId{"5B0C1A52-7E0F-4C5A-9A51-2A0B6D1E0041"};

  unsigned identifier = 0;  ///< 0: none

  QORPolyClassId GetClassId() const override { return ClassId; }
  zul::SharedPtr<QORIPolyLayer> Clone() const override {
    return zul::SharedPtr<QORIPolyLayer>::Attach(new QORPolyMathCurveSupport(*this));
  }
  zul::SharedPtr<QORIPolyLayer> Extract(std::span<const int>, std::span<const int>) const override {
    return Clone();
  }

  /// The newest one on the curve, or null.
  static zul::SharedPtr<QORPolyMathCurveSupport> Find(const QORIPolyObject& curve) {
    return dynamic_cast<QORPolyMathCurveSupport*>(curve.GetLayer(ClassId).get());
  }
};
