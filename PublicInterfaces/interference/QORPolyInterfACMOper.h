#pragma once

#include "QORPolyInterfCrossingOper.h"

/// Finds the pairs of objects that collide, each with the triangles that cross the other object or lie in it.
class QOR_EXPORT QORPolyInterfACMOper : public QORPolyInterfCrossingOper {
 public:
  explicit QORPolyInterfACMOper(const QORTolerance& tolerance = QORGetDefaultTolerance());
  QORPolyInterfACMOper(const QORPolyInterfACMOper&) = default;

  QORPolyInterfACMOper* CastToACMOper() override { return this; }
  /// Null before the first run.
  virtual zul::SharedPtr<QORPolyACMInterfList> GetCollisions();

 protected:
  const char* GetOperatorName() const override { return "QORPolyInterfACMOper"; }
};
