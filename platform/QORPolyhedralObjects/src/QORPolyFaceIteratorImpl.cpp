#include "QORPolyFaceIteratorImpl.h"

bool QORPolyFaceIteratorImpl::End() const {
  return _position >= (_volume ? _volume->GetFaceUses().size() : _body ? _body->GetFaces().size() : 0);
}

QORPolyFace* QORPolyFaceIteratorImpl::GetFace() const {
  return _volume ? _volume->GetFaceUses()[_position].face : _body->GetFaces()[_position];
}

int QORPolyFaceIteratorImpl::GetFaceOrientation() const {
  if (_volume) return _volume->GetFaceUses()[_position].orientation;
  const auto uses = GetFace()->GetVolumeUses();
  return uses.empty() ? 1 : uses.size() > 1 ? 0 : uses.front().orientation;
}

int QORPolyFaceIteratorImpl::GetQualifier() const {
  if (_volume) return _volume->GetFaceUses()[_position].qualifier;
  const auto uses = GetFace()->GetVolumeUses();
  return uses.size() == 1 ? uses.front().qualifier : uses.empty() ? Poly::NoOrbit : Poly::BothSidesOrbit;
}
