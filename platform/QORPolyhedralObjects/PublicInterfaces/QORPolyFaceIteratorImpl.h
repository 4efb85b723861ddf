#pragma once

#include "QORPolyBody.h"

/// The faces of a body or of one volume, each with its orientation.
class QOR_EXPORT QORPolyFaceIteratorImpl {
 public:
  /// Without a volume: all faces of the body.
  explicit QORPolyFaceIteratorImpl(const QORPolyBody* body, const QORPolyVolume* volume = nullptr)
      : _body(body), _volume(volume) {}

  void Begin() { _position = 0; }
  bool End() const;
  QORPolyFaceIteratorImpl& operator++() {
    ++_position;
    return *this;
  }
  QORPolyFace* GetFace() const;
  /// +1: the normal points out of the volume, -1: into it, 0: the face bounds nothing. Without a volume it is
  /// the body's material that counts: +1 for a face without volumes, 0 between two volumes that hold some.
  int GetFaceOrientation() const;
  int GetQualifier() const;  ///< Poly::OrbitQualifier; 3: both sides

  /// How a face bounds its body's material, as a walk without a volume tells it.
  static QORPolyFace::VolumeUse GetBodyUse(const QORPolyFace& face);

 private:
  QORPolyFace::VolumeUse GetUse() const;

  const QORPolyBody* _body;
  const QORPolyVolume* _volume;
  std::size_t _position = 0;
};
