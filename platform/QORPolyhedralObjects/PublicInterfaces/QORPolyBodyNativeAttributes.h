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
};
using QORPolyBodyDefaultAttributes = QORPolyBodyNativeAttributes;
