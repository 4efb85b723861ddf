#pragma once

#include "QORPolyBodySetDetection.h"
#include "QORPolyInterfCollisionOper.h"

/// Finds the contact points among the objects of a scene.
class QORPolyBodySetCollisionDetection
    : public QORPolyBodySetDetection<QORPolyInterfCollisionOper, QORPolyCollisionInterfList> {
 public:
  using QORPolyBodySetDetection::QORPolyBodySetDetection;
};
