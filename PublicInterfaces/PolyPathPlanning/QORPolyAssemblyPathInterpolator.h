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
  /// A derived class that brings a space and conversions of its own passes true for `noSpaces`.
  QORPolyAssemblyPathInterpolator(const QORMathAxis& translationFrame, const QORMathAxis& rotationFrame,
                                  QORPolyPPTopologicalSpaceSO3::RotationType type, bool noSpaces = false);
  QORPolyAssemblyPathInterpolator& operator=(const QORPolyAssemblyPathInterpolator&) = delete;
  /// Returns an independent interpolator for another thread, which the caller deletes. Only derived classes
  /// have one; the base returns null.
  virtual QORPolyAssemblyPathInterpolator* Clone() const { return nullptr; }

  /// Returns the configuration of a placement, or null without a space. Of a placement that changes lengths
  /// only the translation is kept.
  virtual QORPolyPPPositionPtr Convert(const QORMathTransformation& placement) const;
  /// Returns the placement of a configuration. Without a rotation only the first three coordinates count.
  virtual QORMathTransformation Convert(const QORPolyPPPosition& configuration) const;
  QORPolyPPPositionPtr ConvertToPP(const QORMathTransformation& placement) const override {
    return Convert(placement);
  }
  QORMathTransformation ConvertTo3D(const QORPolyPPPosition& configuration) const override {
    return Convert(configuration);
  }
  /// Returns the translations that a box stands for. Only derived classes know them; the base returns an
  /// empty box.
  virtual QORMathBox ConvertToConfigSpace(const QORMathBox& /*box*/) const { return {}; }
  /// Returns the way from the frame of the model to that of the placements. The two are the same here.
  QORMathTransformation GetModelConversionMatrix() const { return {}; }
  /// Returns the placement at `t` of the way from a (0) to b (1), and the identity if the two have no
  /// configurations. Free motion keeps inside the limits once there are any; that in a plane or without
  /// rotation does not.
  QORMathTransformation Interpolate(const QORMathTransformation& a, const QORMathTransformation& b,
                                    double t) const;

  /// Limits a coordinate: 1 to 3 are translations, 4 to 6 rotations. Returns E_FAIL without a space. Limits
  /// that the space refuses change nothing.
  virtual HRESULT SetLimits(int coordinate, double low, double high);
  /// Fails on a frame without volume and changes nothing.
  HRESULT SetAxisForTranslations(const QORMathAxis& frame);
  HRESULT SetAxisForRotations(const QORMathAxis& frame);
  /// Its origin is (0, 0, 0).
  const QORMathAxis& GetAxisForTranslations() const { return _translationFrame; }
  const QORMathAxis& GetAxisForRotations() const { return _rotationFrame; }
  /// Sets the box of the moving part, by which rotations know how far they carry it.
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
  /// Sets the space of a derived class. Unless that is a translation and a rotation in space, the class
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
