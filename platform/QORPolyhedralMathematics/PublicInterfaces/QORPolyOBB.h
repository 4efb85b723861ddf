#pragma once

#include "QORMathOBB.h"
#include "QORPolyBoundingVolume.h"

/// A box that lies freely in space, as a volume to ask trees with.
class QOR_EXPORT QORPolyOBB : public QORPolyBoundingVolume, public QORMathOBB {
 public:
  QORPolyOBB() : QORPolyBoundingVolume(OBB) {}
  QORPolyOBB(const QORMathOBB& box) : QORPolyBoundingVolume(OBB), QORMathOBB(box) {}
};
