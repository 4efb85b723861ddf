#pragma once

#include <optional>

#include "QORPolyRefCounted.h"

/// What a body tells about itself as a whole. What was never set is unknown.
class QOR_EXPORT QORPolyBodyNativeAttributes final : public QORPolyRefCounted {
 public:
  std::optional<double> sag;          ///< largest distance between the facets and the true shape
  std::optional<double> tolerance;    ///< below which points count as one
  std::optional<bool> dimensions[4];  ///< whether it has points, wires, skins, solids

  /// Outcome of the last geometric check; forgotten when the body gains or loses a face.
  struct Check {
    bool valid;
    double tolerance;
  };
  std::optional<Check> check;

  /// Who last vouched for the body's shape or examined it, and under which settings.
  struct Certificate {
    int originLabel;    ///< 1: the check of readiness for conversion
    int level;          ///< of the software configuration; 0 without one
    int scaleCategory;  ///< of the tolerance set
  };
  std::optional<Certificate> certificate;
};
using QORPolyBodyDefaultAttributes = QORPolyBodyNativeAttributes;
