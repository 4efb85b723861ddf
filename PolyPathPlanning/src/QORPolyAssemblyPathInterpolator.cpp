/*
 * Interpolates between two placements by turning them into configurations, three translations
 * followed by a rotation, and turning the result back into a placement. The translations are
 * measured along one frame and the rotation about another, and each frame is kept as a pair of
 * opposite changes. ConvertToPP and ConvertTo3D apply these in reverse order to each other, so a
 * change to one needs the matching change in the other.
 */
#include "QORPolyAssemblyPathInterpolator.h"

#include "QORPolyPPTopologicalSpaceR3.h"

QORPolyAssemblyPathInterpolator::QORPolyAssemblyPathInterpolator(
    const QORMathAxis& translationFrame, const QORMathAxis& rotationFrame,
    QORPolyPPTopologicalSpaceSO3::RotationType type) {
  auto rotations = std::make_unique<QORPolyPPTopologicalSpaceSO3>(_generator, type);
  // The product space owns the rotations after the move below, so this pointer is good only as
  // long as `_space` keeps them. Their place as second factor is what GetTopoPoint(1) relies on.
  _rotationSpace = rotations.get();
  QORPolyPPCartesianProduct::Factors factors;
  factors.push_back(std::make_unique<QORPolyPPTopologicalSpaceR3>(_generator));
  factors.push_back(std::move(rotations));
  _space = zul::MakeShared<QORPolyPPCartesianProduct>(std::move(factors));
  SetAxisForTranslations(translationFrame);
  SetAxisForRotations(rotationFrame);
}

HRESULT QORPolyAssemblyPathInterpolator::FrameChange::Set(const QORMathAxis& frame) {
  const HRESULT result = from.SetFromAxisToOIJK(frame);
  if (SUCCEEDED(result)) to.SetFromOIJKToAxis(frame);
  return result;
}

QORPolyPPPositionPtr QORPolyAssemblyPathInterpolator::ConvertToPP(
    const QORMathTransformation& placement) const {
  auto configuration = zul::MakeShared<QORPolyPPPosition>(*_space);
  const QORMathTransformation moved = _rotation.from * placement * _rotation.to;
  const QORMathVector translation = _translation.from * (_rotation.to * moved.GetVector());
  for (int i = 0; i < 3; ++i) (*configuration)[i] = translation[i];
  // A placement that is no isometry, such as one that scales, has no rotation to convert; a
  // default matrix takes its place, and only the translation is kept.
  _rotationSpace->Convert(moved.IsIsometry() ? moved.GetMatrix() : QORMath3x3Matrix(),
                          configuration->GetTopoPoint(1));
  return configuration;
}

QORMathTransformation QORPolyAssemblyPathInterpolator::ConvertTo3D(
    const QORPolyPPPosition& configuration) const {
  const QORMathVector translation(configuration[0], configuration[1], configuration[2]);
  QORMath3x3Matrix rotation;
  _rotationSpace->Convert(configuration.GetTopoPoint(1), rotation);
  const QORMathTransformation moved(rotation, _rotation.from * (_translation.to * translation));
  return _rotation.to * moved * _rotation.from;
}

QORMathTransformation QORPolyAssemblyPathInterpolator::Interpolate(const QORMathTransformation& a,
                                                                   const QORMathTransformation& b,
                                                                   double t) const {
  const auto configuration = _space->Interpolate(*ConvertToPP(a), *ConvertToPP(b), t);
  if (_clampToLimits) _space->ClampToLimits(*configuration);
  return ConvertTo3D(*configuration);
}

HRESULT QORPolyAssemblyPathInterpolator::SetLimits(int coordinate, double low, double high) {
  // Coordinates count from 1 here, but from 0 in a configuration. The first limit that is accepted
  // turns on clamping in Interpolate.
  if (coordinate < 1 || coordinate > 6) return E_INVALIDARG;
  const HRESULT result = _space->SetSpaceLimits(coordinate, low, high);
  if (SUCCEEDED(result)) _clampToLimits = true;
  return result;
}

HRESULT QORPolyAssemblyPathInterpolator::SetAxisForTranslations(const QORMathAxis& frame) {
  const HRESULT result = _translation.Set(frame);
  // The changes are applied to vectors, for which an origin has no meaning, so the stored frame
  // drops it. The rotation frame keeps its own.
  if (SUCCEEDED(result)) _translationFrame = frame, _translationFrame.SetOrigin({});
  return result;
}

HRESULT QORPolyAssemblyPathInterpolator::SetAxisForRotations(const QORMathAxis& frame) {
  const HRESULT result = _rotation.Set(frame);
  if (SUCCEEDED(result)) _rotationFrame = frame;
  return result;
}

void QORPolyAssemblyPathInterpolator::SetMovingBox(const QORMathBox& box) {
  _movingBox = box;
  // Only the size of the box counts, not its position: one of 4 by 2 by 6 gives 2, 1 and 3.
  const QORMathVector half = box.GetDiagonal() / 2;
  _rotationSpace->SetMaximumRadius(half.x, half.y, half.z);
}
