#pragma once

#include <array>
#include <vector>

#include "PolyOverlayGeometryRecords.h"

namespace PolyOverlay {

/// Knows the vertices of an overlay around which the triangles are proven to go exactly once, side by side.
/// Two triangles at such a vertex have no contact, which spares a search within one operand most of its
/// pairs.
class SimpleFanCorners {
 public:
  /// For each corner a number that names its vertex in all faces; negative where nothing is proven.
  using Corners = std::array<int, 3>;

  /// Knows of none.
  SimpleFanCorners() = default;
  explicit SimpleFanCorners(const QORPolyBodyOverlay& overlay);

  Corners Get(const TriangleGeometryRecord& triangle) const;
  static bool HaveOneInCommon(const Corners& a, const Corners& b) {
    bool any = false;
    for (const int corner : a) any |= corner >= 0 && (corner == b[0] || corner == b[1] || corner == b[2]);
    return any;
  }

 private:
  std::vector<std::vector<int>> _numbers;  ///< by the id of a face, then by its vertex
};

}  // namespace PolyOverlay
