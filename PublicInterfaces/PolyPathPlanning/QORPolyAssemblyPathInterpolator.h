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
  /// `noSpaces` is for derived classes that bring a space and conversions of their own.
  QORPolyAssemblyPathInterpolator(const QORMathAxis& translationFrame, const QORMathAxis& rotationFrame,
                                  QORPolyPPTopologicalSpaceSO3::RotationType type, bool noSpaces = false);
  QORPolyAssemblyPathInterpolator& operator=(const QORPolyAssemblyPathInterpolator&) = delete;
  /// An independent one for another thread; the caller deletes it. Null unless a derived class has one.
  virtual QORPolyAssemblyPathInterpolator* Clone() const { return nullptr; }

  /// A placement that changes lengths keeps its translation only. Null without a space.
  virtual QORPolyPPPositionPtr Convert(const QORMathTransformation& placement) const;
  /// Without a rotation only the first three coordinates count.
  virtual QORMathTransformation Convert(const QORPolyPPPosition& configuration) const;
  QORPolyPPPositionPtr ConvertToPP(const QORMathTransformation& placement) const override {
    return Convert(placement);
  }
  QORMathTransformation ConvertTo3D(const QORPolyPPPosition& configuration) const override {
    return Convert(configuration);
  }
  /// What a box covers of the translations; empty unless a derived class knows.
  virtual QORMathBox ConvertToConfigSpace(const QORMathBox& /*box*/) const { return {}; }
  /// From the model's frame to that of the placements, which is the same.
  QORMathTransformation GetModelConversionMatrix() const { return {}; }
  /// The placement at `t` of the way from a (0) to b (1), inside the limits once there are any. The identity
  /// when they have no configurations.
  QORMathTransformation Interpolate(const QORMathTransformation& a, const QORMathTransformation& b,
                                    double t) const;

  /// Coordinates 1 to 3 are translations, 4 to 6 rotations. E_FAIL without a space; limits that it refuses
  /// change nothing.
  virtual HRESULT SetLimits(int coordinate, double low, double high);
  /// Fails on a frame without volume and changes nothing.
  HRESULT SetAxisForTranslations(const QORMathAxis& frame);
  HRESULT SetAxisForRotations(const QORMathAxis& frame);
  /// Its origin is (0, 0, 0).
  const QORMathAxis& GetAxisForTranslations() const { return _translationFrame; }
  const QORMathAxis& GetAxisForRotations() const { return _rotationFrame; }
  /// The box of the moving part, from which rotations know how far they carry it.
  void SetMovingBox(const QORMathBox& box);
  const QORMathBox& GetMovingBox() const { return _movingBox; }

  const QORPolyPPCartesianProduct* GetSpace() const { return _space.get(); }  ///< may be null
  QORPolyUniformRandomGenerator& GetBaseRandomGenerator() { return _generator; }
  void ResetBaseRandomGenerator(unsigned seed, QORPolyUniformRandomGenerator::Type type) {
    _generator.Reset(seed, type);
  }

 protected:
  /// Takes over frames and box, but no space.
  QORPolyAssemblyPathInterpolator(const QORPolyAssemblyPathInterpolator& other);
  /// For a derived class that brings its own space. Unless that is a translation and a rotation in space, it
  /// overrides both `Convert`.
  void SetSpace(zul::SharedPtr<QORPolyPPCartesianProduct> space);
  const QORPolyPPTopologicalSpaceSO3* GetRotationSpace() const { return _rotationSpace; }

  /// Carries the standard frame onto another one, and back.
  struct FrameChange {
    QORMathTransformation to, from;
    HRESULT Set(const QORMathAxis& frame);
  };
  const FrameChange& GetTranslationChange() const { return _translation; }
  const FrameChange& GetRotationChange() const { return _rotation; }

 private:
  QORPolyUniformRandomGenerator _generator{0, 2};
  zul::SharedPtr<QORPolyPPCartesianProduct> _space;        ///< a translation, then a rotation
  QORPolyPPTopologicalSpaceSO3* _rotationSpace = nullptr;  ///< the second factor; null in any other space
  QORMathAxis _translationFrame, _rotationFrame;
  FrameChange _translation, _rotation;
  QORMathBox _movingBox;
  bool _clampToLimits = false;
};
