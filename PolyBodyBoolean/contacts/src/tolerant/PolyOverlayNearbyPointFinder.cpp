/*
 * Takes a snapshot of the overlay's points at construction and builds a search tree over their
 * places in it. A lookup collects the entries within the tolerance, drops the outdated ones and
 * returns the nearest. Points added later are not found.
 */
#include "PolyOverlayNearbyPointFinder.h"

#include <numeric>

#include "QORPolyBodyOverlay.h"

namespace PolyOverlay {

NearbyPointFinder::NearbyPointFinder(const QORPolyBodyOverlay& overlay, double tolerance)
    : _tree([this](const std::size_t& place, QORMathPoint& position) {
        position = _entries[place].position;
        return S_OK;
      }),
      _tolerance(tolerance) {
  for (QORPolyOverlayPoint* point : overlay.Points())
    _entries.push_back({point, point->serial, point->GetPosition()});
  std::vector<std::size_t> places(_entries.size());
  std::iota(places.begin(), places.end(), 0);
  _tree.Build(places);
}

QORPolyOverlayPoint* NearbyPointFinder::FindNearest(const QORPolyOverlayPoint& point,
                                                    double& squareDistance) const {
  std::vector<std::pair<std::size_t, double>> found;
  _tree.FindInRadius(point.GetPosition(), _tolerance, found);
  // Reads the serial from the point itself, so its memory must outlive its removal.
  std::erase_if(found, [this](const auto& near) {
    return _entries[near.first].point->serial != _entries[near.first].serial;
  });
  const auto nearest = std::min_element(found.begin(), found.end(), [](const auto& a, const auto& b) {
    // Equal distances fall back on the place, so the earlier entry wins.
    return std::pair(a.second, a.first) < std::pair(b.second, b.first);
  });
  // 0 also comes with null, so callers must test the pointer.
  squareDistance = found.empty() ? 0 : nearest->second;
  return found.empty() ? nullptr : _entries[nearest->first].point;
}

}  // namespace PolyOverlay
