#pragma once

#include <span>
#include <vector>

#include "PolyMeshArrangementTriangulatorWithFiliation.h"
#include "PolyOverlayNonTolerantContactInfo.h"

class QORPolyOverlayPermanentMesh;

namespace PolyOverlay {

/// The contacts between triangles of a permanent mesh, as the triangulator of the exact arrangement takes
/// them.
struct ArrangementConstraints {
  /// Overlaps in one plane become groups; with `bordersOnly` they become points and segments where a group
  /// ends, and every triangle is a group of its own. Throws E_FAIL for an overlap whose corners are out of
  /// order.
  ArrangementConstraints(std::span<const Poly::Overlay::NonTolerantContactInfo> contacts,
                         const QORPolyOverlayPermanentMesh& mesh, bool bordersOnly);

  std::vector<Poly::MeshIntersection64> points;  ///< the ends of the segments are not repeated here
  std::vector<Poly::MeshArrangement::TriangulatorWithFiliation::Segment> segments;
  std::vector<int> groups;  ///< at t - 1: the smallest triangle of the group of t
};

}  // namespace PolyOverlay
