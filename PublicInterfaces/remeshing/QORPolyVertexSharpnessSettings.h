#pragma once

#include <algorithm>

#include "QORMathConstants.h"

/// When the remeshing operators take a vertex for a corner or a point of a crease, which smoothing leaves
/// where it is. They look at the angles, in radians, between the normals of the triangles around it.
class QORPolyVertexSharpnessSettings {
 public:
  /// On at first. Either value sets both thresholds back to their defaults.
  void ActivateVertexSharpnessDetection(bool activate) {
    _sharpness = {};
    _sharpness.isDetected = activate;
  }
  /// A vertex is sharp from this largest angle on; pi / 4 at first. Both setters keep the value between 0 and
  /// pi / 2, and switch the detection on.
  void SetMaxVertexSharpnessThreshold(const double& angle) { Set(_sharpness.largest, angle); }
  /// It is also sharp when the largest angle exceeds the smallest by this much; pi / 2.5 at first.
  void SetMaxMinVertexSharpnessThreshold(const double& angle) { Set(_sharpness.spread, angle); }

 protected:
  struct Sharpness {
    bool isDetected = true;
    double largest = QORPIBY4, spread = QORPI / 2.5;

    /// Returns the angle from which on something is sharp. Many chamfers have exactly 45 degrees, and files
    /// have rounded their points.
    double GetLeast() const {
      constexpr double Rounding = 0.01;
      return largest - Rounding;
    }
  };

  /// Gives another operator the same settings.
  void PassSharpnessTo(QORPolyVertexSharpnessSettings& other) const { other._sharpness = _sharpness; }

  Sharpness _sharpness;

 private:
  void Set(double& threshold, double angle) {
    threshold = std::clamp(angle, 0.0, QORPIBY2);
    _sharpness.isDetected = true;
  }
};
