#pragma once

#include "QORPolyBodySetDetection.h"
#include "QORPolyInterfACMOper.h"

/// Finds, among the objects of a scene, the triangles that have entered another object.
class QORPolyBodySetACMDetection
    : public QORPolyBodySetDetection<QORPolyInterfACMOper, QORPolyACMInterfList> {
 public:
  using QORPolyBodySetDetection::QORPolyBodySetDetection;
};
