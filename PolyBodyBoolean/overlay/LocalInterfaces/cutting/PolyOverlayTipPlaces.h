#pragma once

#include <cstdint>
#include <unordered_map>

#include "PolyOverlayTrackers.h"
#include "PolySet.h"

namespace PolyOverlay {

/// Finds the implicit tip at a place of an element. A large triangle may hold thousands of tips, so the
/// points on an element are filed by their places as soon as somebody asks for one there.
class TipPlaces : public ScopedObserver {
 public:
  using ScopedObserver::ScopedObserver;

  /// Returns the first tip in the list of the side's support that lies at the place of the side, or null.
  /// The side may be that of a prototype.
  QORPolyOverlayTip* Find(const QORPolyCopoint& side);

  /// The same without an index.
  static QORPolyOverlayTip* FindInList(const QORPolyCopoint& side);

  void AddPoint(QORPolyOverlayPoint* point) override;
  void RemovePoint(QORPolyOverlayPoint* point) override;
  void PrepareUpdatePoint(QORPolyCopoint* side, QORPolyOverlayElement* newSupport) override;
  void ReactUpdatePoint(QORPolyOverlayPoint* point) override { AddPoint(point); }

 private:
  void File(const QORPolyCopoint& side);

  Poly::Set<const QORPolyOverlayElement*> _filed;  ///< the elements whose points are all in `_places`
  std::unordered_multimap<std::uint64_t, const QORPolyCopoint*> _places;
};

}  // namespace PolyOverlay
