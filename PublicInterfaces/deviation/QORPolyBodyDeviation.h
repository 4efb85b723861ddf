#pragma once

#include <cmath>

#include "QORPolyDeviation.h"

/// The signed distance of many points to the surface of a body, without observer and behaviour levels. Other
/// than with QORPolyDeviation, a point exactly as far away as the infinite value keeps its distance.
class QOR_EXPORT QORPolyBodyDeviation : private QORPolyDeviation {
 public:
  explicit QORPolyBodyDeviation(const QORTolerance& tolerance = QORGetDefaultTolerance())
      : QORPolyDeviation(tolerance) {}

  void SetInfiniteValue(double distance) {
    QORPolyDeviation::SetInfiniteValue(std::nextafter(distance, HUGE_VAL));
  }
  using QORPolyDeviation::GetMax;
  using QORPolyDeviation::GetMin;
  using QORPolyDeviation::GetResult;
  using QORPolyDeviation::Initialize;
  using QORPolyDeviation::MatchVertices;
  using QORPolyDeviation::Reboot;
  using QORPolyDeviation::Run;
};
