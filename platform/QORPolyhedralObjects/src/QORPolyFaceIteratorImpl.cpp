/*
 * Walks over the faces of a volume or, without one, of a whole body, and tells on which side of
 * each face the material lies. A volume stores this with its face uses; for a body it is derived
 * from all volumes that use the face. With neither, the walk is at its end from the start, and
 * `GetFace` must not be called.
 */
#include "QORPolyFaceIteratorImpl.h"

bool QORPolyFaceIteratorImpl::End() const {
  return _position >= (_volume ? _volume->GetFaceUses().size() : _body ? _body->GetFaces().size() : 0);
}

QORPolyFace* QORPolyFaceIteratorImpl::GetFace() const {
  return _volume ? _volume->GetFaceUses()[_position].face : _body->GetFaces()[_position];
}

int QORPolyFaceIteratorImpl::GetFaceOrientation() const { return GetUse().orientation; }
int QORPolyFaceIteratorImpl::GetQualifier() const { return GetUse().qualifier; }

QORPolyFace::VolumeUse QORPolyFaceIteratorImpl::GetUse() const {
  if (_volume) {
    const QORPolyVolume::FaceUse& use = _volume->GetFaceUses()[_position];
    return {nullptr, use.orientation, use.qualifier};
  }
  return GetBodyUse(*GetFace());
}

QORPolyFace::VolumeUse QORPolyFaceIteratorImpl::GetBodyUse(const QORPolyFace& face) {
  const auto uses = face.GetVolumeUses();
  // A face that bounds no volume counts as seen from its front.
  if (uses.empty()) return {nullptr, 1, Poly::NoOrbit};
  const QORPolyFace::VolumeUse* material = nullptr;
  for (const auto& use : uses) {
    if (use.volume->GetFlags() & Poly::VoidVolume) continue;
    // Material on both sides leaves no side to prefer, so the orientation is 0.
    if (material) return {nullptr, 0, Poly::BothSidesOrbit};
    material = &use;
  }
  if (material) return *material;
  // Only the cavity beyond it is a volume: the material lies on the other side.
  if (uses.size() == 1) return {nullptr, -uses[0].orientation, uses[0].qualifier};
  // Two or more uses, and all of them by void volumes.
  return {nullptr, 0, Poly::BothSidesOrbit};
}
