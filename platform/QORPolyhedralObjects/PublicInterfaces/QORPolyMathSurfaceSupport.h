#pragma once

#include "QORIPolyObject.h"
#include "QORPolyMathSurface.h"

/// Says on which analytic surface a mesh or a curve lies, and under which number its maker knows it.
class QOR_EXPORT QORPolyMathSurfaceSupport final : public QORIPolyLayer {
 public:
  static constexpr QORPolyClassId ClassId{"5B0C1A52-7E0F-4C5A-9A51-2A0B6D1E0006"};

  zul::SharedPtr<QORPolyMathSurface> surface;  ///< may be null
  unsigned identifier = 0;                     ///< 0: none
  int orientation = 0;  ///< of a curve: 1 the surface is on its left, -1 on its right, 0 both or unknown

  QORPolyClassId GetClassId() const override { return ClassId; }
  zul::SharedPtr<QORIPolyLayer> Clone() const override {
    return zul::SharedPtr<QORIPolyLayer>::Attach(new QORPolyMathSurfaceSupport(*this));
  }
  zul::SharedPtr<QORIPolyLayer> Extract(std::span<const int>, std::span<const int>) const override {
    return Clone();
  }

  /// The newest one on the surface or curve, or null.
  static zul::SharedPtr<QORPolyMathSurfaceSupport> Find(const QORIPolyObject& object) {
    return dynamic_cast<QORPolyMathSurfaceSupport*>(object.GetLayer(ClassId).get());
  }
};
