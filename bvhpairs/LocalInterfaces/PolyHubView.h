#pragma once

#include <array>
#include <optional>
#include <span>

#include "QORMathBox.h"

namespace Poly {

/// Triangles around one common corner, the hub, as they are seen from there.
///
/// Where the hubs of two fans lie on each other, the boxes of all their triangles meet. Most of these have
/// nothing else in common, which only their directions tell.
class HubView {
 public:
  using Triangle = std::array<QORMathPoint, 3>;

  /// Returns nothing for triangles without a common corner or without a direction.
  static std::optional<HubView> Create(std::span<const Triangle> triangles);

  const QORMathPoint& GetHub() const { return _hub; }

  /// Returns true if it is proven that no two triangles, one of each, come within the distance of each other
  /// but for places near the hubs, which coincide within that distance, too. The answer may always be false.
  bool MeetsOnlyAtHub(const HubView& other, double distance) const;

 private:
  QORMathPoint _hub;
  double _reach;           ///< no opposite side comes nearer to the hub than this
  QORMathBox _directions;  ///< of all that lies beyond the hub, on the unit sphere
};

}  // namespace Poly
