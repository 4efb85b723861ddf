#pragma once

#include "QORPolyInterferenceDecoratedSurface.h"
#include "QORPolyMathSurface.h"
#include "QORSharedPtr.h"

/// The analytic surface of a face without a mesh, in the world. It is not cut off at the border of the face.
class QOR_EXPORT QORPolyInterferenceDecoratedCanonic final : public QORPolyInterferenceDecoratedSurface {
 public:
  QORPolyInterferenceDecoratedCanonic(QORPolyInterfDecoratedPolyBody& body, const QORBVHNodeConst& leaf,
                                      const QORIPolySurface& surface, QORPolyFace* face)
      : QORPolyInterferenceDecoratedSurface(body, leaf, face), _surface(surface) {}

  QORPolyInterferenceDecoratedCanonic* CastAsDecoCanonic() override { return this; }
  void Accept(QORPolyInterfDecoratedObjectsVisitor& visitor) override;

  /// Returns the surface where it stands. It is null, and the box empty, if the face has none or if the
  /// position makes it a surface of another kind.
  const QORPolyMathSurface* GetMathSurface() {
    PositionSurface();
    return _analytic.get();
  }

 private:
  void RestorePosition() override;
  void ActualPositionSurface(const QORMathTransformation& position) override;
  void ActualPositionSurface(const QORMathVector& way) override;
  HRESULT ComputeBox();

  const QORIPolySurface& _surface;
  zul::SharedPtr<const QORPolyMathSurface> _analytic;
};
