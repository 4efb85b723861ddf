/*
 * Interpolates between two placements by turning both into configurations, interpolating in a
 * product of a translation and a rotation space, and turning the result back. The two Convert
 * methods are inverse to each other for rigid placements and share the frame changes, so a change
 * to one needs its mirror image in the other. Spaces come from the constructor or from SetSpace;
 * without them Interpolate returns a default transformation.
 */
#include "QORPolyAssemblyPathInterpolator.h"

#include "QORPolyPPTopologicalSpaceR3.h"

QORPolyAssemblyPathInterpolator::QORPolyAssemblyPathInterpolator(
    const QORMathAxis& translationFrame, const QORMathAxis& rotationFrame,
    QORPolyPPTopologicalSpaceSO3::RotationType type, bool noSpaces) {
  if (noSpaces) return;
  auto rotations = std::make_unique<QORPolyPPTopologicalSpaceSO3>(_generator, type);
  // The raw pointer is taken before ownership moves into the factors; it stays valid only as long
  // as _space keeps the product alive.
  _rotationSpace = rotations.get();
  QORPolyPPCartesianProduct::Factors factors;
  // The order is fixed: Convert expects translations at coordinates 0 to 2 and the rotation as
  // factor 1, from coordinate 3 on.
  factors.push_back(std::make_unique<QORPolyPPTopologicalSpaceR3>(_generator));
  factors.push_back(std::move(rotations));
  _space = zul::MakeShared<QORPolyPPCartesianProduct>(std::move(factors));
  SetAxisForTranslations(translationFrame);
  SetAxisForRotations(rotationFrame);
}

// Frames and box are copied but not the spaces, so the copy needs SetSpace before it can
// interpolate.
QORPolyAssemblyPathInterpolator::QORPolyAssemblyPathInterpolator(const QORPolyAssemblyPathInterpolator& other)
    : _translationFrame(other._translationFrame),
      _rotationFrame(other._rotationFrame),
      _translation(other._translation),
      _rotation(other._rotation),
      _movingBox(other._movingBox) {}

HRESULT QORPolyAssemblyPathInterpolator::FrameChange::Set(const QORMathAxis& frame) {
  const HRESULT result = from.SetFromAxisToOIJK(frame);
  if (SUCCEEDED(result)) to.SetFromOIJKToAxis(frame);
  return result;
}

QORPolyPPPositionPtr QORPolyAssemblyPathInterpolator::Convert(const QORMathTransformation& placement) const {
  if (!_rotationSpace) return {};
  auto configuration = zul::MakeShared<QORPolyPPPosition>(*_space);
  // Expresses the placement relative to the rotation frame, so that a turn about its origin brings
  // no shift. With the origin at (10, 0, 0), a half turn about the parallel to z through it gives
  // translation 0, not 20.
  const QORMathTransformation moved = _rotation.from * placement * _rotation.to;
  const QORMathVector translation = _translation.from * (_rotation.to * moved.GetVector());
  for (int i = 0; i < 3; ++i) (*configuration)[i] = translation[i];
  // A placement that is no isometry has no usable rotation; a default matrix stands in while the
  // translation is kept.
  _rotationSpace->Convert(moved.IsIsometry() ? moved.GetMatrix() : QORMath3x3Matrix(),
                          configuration->GetTopoPoint(1));
  return configuration;
}

QORMathTransformation QORPolyAssemblyPathInterpolator::Convert(const QORPolyPPPosition& configuration) const {
  QORMathVector translation;
  for (unsigned i = 0; i < 3 && i < configuration.Dimension(); ++i) translation[i] = configuration[i];
  if (!_rotationSpace) return QORMathTransformation(_translation.to * translation);
  QORMath3x3Matrix rotation;
  // The rotation is read only from a configuration of full dimension; a shorter one yields a
  // translation with the default matrix.
  if (configuration.Dimension() == _space->Dimension()) _rotationSpace->Convert(&configuration[3], rotation);
  // Undoes the steps of the other Convert in reverse order: first the translation frame, then the
  // rotation frame.
  const QORMathTransformation moved(rotation, _rotation.from * (_translation.to * translation));
  return _rotation.to * moved * _rotation.from;
}

QORMathTransformation QORPolyAssemblyPathInterpolator::Interpolate(const QORMathTransformation& a,
                                                                   const QORMathTransformation& b,
                                                                   double t) const {
  const QORPolyPPPositionPtr from = Convert(a), to = Convert(b);
  if (!_space || !from || !to) return {};
  const auto configuration = _space->Interpolate(*from, *to, t);
  // Clamping also applies at the ends, so t = 0 need not give back a placement that lies outside
  // the limits.
  if (_clampToLimits) _space->ClampToLimits(*configuration);
  return Convert(*configuration);
}

HRESULT QORPolyAssemblyPathInterpolator::SetLimits(int coordinate, double low, double high) {
  if (!_space) return E_FAIL;
  // Coordinates count from 1 here, but from 0 in the Convert methods.
  if (coordinate < 1 || coordinate > 6) return E_INVALIDARG;
  const HRESULT result = _space->SetSpaceLimits(coordinate, low, high);
  if (SUCCEEDED(result)) _clampToLimits = _rotationSpace != nullptr;
  return result;
}

HRESULT QORPolyAssemblyPathInterpolator::SetAxisForTranslations(const QORMathAxis& frame) {
  const HRESULT result = _translation.Set(frame);
  // Only the directions of this frame describe a shift, so the stored copy drops the origin. The
  // rotation frame keeps its own, as the centre of turning.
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
  // A box of 4 by 2 by 6 gives the radii 2, 1 and 3. They reach the current spaces only; SetSpace
  // does not hand them on to a new one.
  const QORMathVector half = box.GetDiagonal() / 2;
  if (!_rotationSpace) return;
  // The radii only serve samplers, which turn lengths into angles by them. They are no weights of a distance.
  _rotationSpace->SetMaximumRadius(half.x, half.y, half.z);
  // Translations need them, too: a sample at a given distance shares it between shift and turn.
  const auto translations =
      dynamic_cast<QORPolyPPTopologicalSpaceR3*>(_space->GetListOfTopoSpaces().front().get());
  if (translations) translations->SetMaximumRadius(half.x, half.y, half.z);
}

void QORPolyAssemblyPathInterpolator::SetSpace(zul::SharedPtr<QORPolyPPCartesianProduct> space) {
  _space = std::move(space);
  // Cleared first, since the old pointer belongs to the product just replaced. It stays null
  // unless the new one has two factors with an SO3 space starting at coordinate 3.
  _rotationSpace = nullptr;
  if (_space && _space->GetListOfTopoSpaces().size() == 2 && _space->FirstCoordinate(1) == 3)
    _rotationSpace = dynamic_cast<QORPolyPPTopologicalSpaceSO3*>(_space->GetListOfTopoSpaces()[1].get());
}
