#pragma once

#include "QORPolyFace.h"
#include "QORPolyUseIterator.h"

/// The volumes that a face bounds, in order of adding.
class QORPolyFaceVolumeIterator : public QORPolyUseIterator<QORPolyFace::VolumeUse> {
 public:
  explicit QORPolyFaceVolumeIterator(const QORPolyFace* cell)
      : QORPolyUseIterator(cell ? cell->GetVolumeUses() : std::span<const QORPolyFace::VolumeUse>()) {}
  QORPolyVolume* GetVolume() const { return Current().volume; }
  int GetFaceOrientation() const { return Current().orientation; }  ///< as in QORPolyVolume::FaceUse
  int GetQualifier() const { return Current().qualifier; }          ///< Poly::OrbitQualifier
};
