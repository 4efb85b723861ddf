#pragma once

#include "QORPolyInterfCrossingOper.h"

/// Finds the pairs of objects that collide, each with contact points for a simulation of motion. A point lies
/// on the second object; its direction and depth say how the first one has to move. The two numbers of a
/// point are the positions of the faces in their bodies; for the first object it is the number of the face's
/// surface, where that has one. Made for objects that have not sunk deep into each other.
class QOR_EXPORT QORPolyInterfCollisionOper : public QORPolyInterfCrossingOper {
 public:
  explicit QORPolyInterfCollisionOper(const QORTolerance& tolerance = QORGetDefaultTolerance());
  QORPolyInterfCollisionOper(const QORPolyInterfCollisionOper&) = default;

  QORPolyInterfCollisionOper* CastToCollisionOper() override { return this; }
  /// Null before the first run.
  virtual zul::SharedPtr<QORPolyCollisionInterfList> GetCollisions();

 protected:
  const char* GetOperatorName() const override { return "QORPolyInterfCollisionOper"; }
};
