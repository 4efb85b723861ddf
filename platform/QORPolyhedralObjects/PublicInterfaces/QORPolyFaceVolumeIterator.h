#pragma once

#include "QORPolyFace.h"
#include "QORPolyUseIterator.h"

/// The volumes that use a face, in the order in which it was added to them.
class QORPolyFaceVolumeIterator : public QORPolyUseIterator<QORPolyFace::VolumeUse> {
 public:
  explicit QORPolyFaceVolumeIterator(const QORPolyFace* cell)
      : QORPolyUseIterator(cell ? cell->GetVolumeUses() : std::span<const QORPolyFace::VolumeUse>()) {}
  QORPolyVolume* GetVolume() const { return Current().volume; }
  int GetFaceOrientation() const {
    return Current().orientation;
  }  ///< +1: the face's normal points out of the volume
  int GetQualifier() const { return Current().qualifier; }
};
