#pragma once

#include "QORPolyUseIterator.h"
#include "QORPolyVolume.h"

/// The faces of one orbit of a volume, in order of adding: of its outer shell, of all its inner shells, or
/// those that it has on both sides.
class QORPolyVolumeOrbitCellIterator : public QORPolyUseIterator<QORPolyVolume::FaceUse> {
 public:
  QORPolyVolumeOrbitCellIterator(const QORPolyVolume* volume, Poly::OrbitQualifier orbit)
      : QORPolyUseIterator(volume ? volume->GetFaceUses() : std::span<const QORPolyVolume::FaceUse>()),
        _orbit(orbit) {
    Settle();
  }

  void Begin() {
    QORPolyUseIterator::Begin();
    Settle();
  }
  QORPolyVolumeOrbitCellIterator& operator++() {
    QORPolyUseIterator::operator++();
    Settle();
    return *this;
  }
  QORPolyFace* GetFace() const { return Current().face; }
  int GetFaceOrientation() const { return Current().orientation; }  ///< as in QORPolyVolume::FaceUse

 private:
  void Settle() {
    while (!End() && Current().qualifier != _orbit) QORPolyUseIterator::operator++();
  }

  int _orbit;
};
