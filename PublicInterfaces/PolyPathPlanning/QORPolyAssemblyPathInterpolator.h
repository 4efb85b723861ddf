#pragma once

#include "QORMathBox.h"
#include "QORPPPositionTo3DConverterInterface.h"
#include "QORPolyPPCartesianProduct.h"
#include "QORPolyPPTopologicalSpaceSO3.h"
#include "QORPolyUniformRandomGenerator.h"

/// Free motion of a rigid part, as a translation along the axes of one frame and a rotation about those of
/// another, and the motion between two placements. Owns the configuration space; the configurations that it
/// makes must not be sampled from after it is gone.
class QOR_EXPORT QORPolyAssemblyPathInterpolator : public QORPPPositionTo3DConverterInterface {
 public:
  QORPolyAssemblyPathInterpolator(const QORMathAxis& translationFrame, const QORMathAxis& rotationFrame,
                                  QORPolyPPTopologicalSpaceSO3::RotationType type);
  QORPolyAssemblyPathInterpolator(const QORPolyAssemblyPathInterpolator&) = delete;
  QORPolyAssemblyPathInterpolator& operator=(const QORPolyAssemblyPathInterpolator&) = delete;

  /// A placement that changes lengths keeps its translation only.
  QORPolyPPPositionPtr ConvertToPP(const QORMathTransformation& placement) const override;
  QORMathTransformation ConvertTo3D(const QORPolyPPPosition& configuration) const override;
  /// The placement at `t` of the way from a (0) to b (1), inside the limits once there are any.
  QORMathTransformation Interpolate(const QORMathTransformation& a, const QORMathTransformation& b,
                                    double t) const;

  /// Coordinates 1 to 3 are translations, 4 to 6 rotations.
  HRESULT SetLimits(int coordinate, double low, double high);
  /// Fails on a frame without volume and changes nothing.
  HRESULT SetAxisForTranslations(const QORMathAxis& frame);
  HRESULT SetAxisForRotations(const QORMathAxis& frame);
  const QORMathAxis& GetAxisForTranslations() const {
    return _translationFrame;
  }  ///< its origin is (0, 0, 0)
  const QORMathAxis& GetAxisForRotations() const { return _rotationFrame; }
  /// The box of the moving part, from which rotations know how far they carry it.
  void SetMovingBox(const QORMathBox& box);
  const QORMathBox& GetMovingBox() const { return _movingBox; }

  const QORPolyPPCartesianProduct& GetSpace() const { return *_space; }
  QORPolyUniformRandomGenerator& GetBaseRandomGenerator() { return _generator; }

 private:
  /// Carries the standard frame onto another one, and back.
  struct FrameChange {
    QORMathTransformation to, from;
    HRESULT Set(const QORMathAxis& frame);
  };

  QORPolyUniformRandomGenerator _generator{0, 2};
  zul::SharedPtr<QORPolyPPCartesianProduct> _space;  ///< a translation, then a rotation
  QORPolyPPTopologicalSpaceSO3* _rotationSpace;      ///< the second factor
  QORMathAxis _translationFrame, _rotationFrame;
  FrameChange _translation, _rotation;
  QORMathBox _movingBox;
  bool _clampToLimits = false;
};
