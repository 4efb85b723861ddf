#pragma once

#include <optional>
#include <span>
#include <unordered_map>

#include "PolyHubView.h"
#include "PolyPointMap.h"
#include "PolySet.h"

class QORBVHNodeConst;

namespace Poly {

/// Leaves of a tree, each with all its triangles around one hub, as in the flat end of a cylinder.
///
/// Where the hubs of two fans lie on each other, all their leaves meet there. The first leaf at each hub
/// finds that, so that the others need not be compared: this would take the square of their number.
class HubLeaves {
 public:
  /// Returns true if the leaf was added, whether or not it has a hub.
  bool Contains(const QORBVHNodeConst& leaf) const { return _views.contains(&leaf); }
  /// Looks for the hub of a new leaf. Leaves with different owners never count as being at the same hub.
  void Add(const QORBVHNodeConst& leaf, std::span<const HubView::Triangle> triangles, unsigned owner = 0);

  /// Returns true if it is proven that two leaves come within the distance of each other only at their hubs,
  /// and if neither of them is the first one there.
  bool MeetOnlyAtHub(const QORBVHNodeConst& own, const HubLeaves& others, const QORBVHNodeConst& other,
                     double distance) const;

 private:
  /// Nothing for those without a hub, and for the first one at each.
  std::unordered_map<const QORBVHNodeConst*, std::optional<HubView>> _views;
  std::unordered_map<unsigned, Set<QORMathPoint, PointComparator>> _hubs;  ///< by owner
};

}  // namespace Poly
