#include "PolyHWOCloseTips.h"

#include <algorithm>
#include <atomic>
#include <bit>
#include <cmath>
#include <cstdint>

#include "PolyHWOEngineOptions.h"
#include "PolyIndexLoops.h"
#include "PolyOverlayIterators.h"
#include "PolyOverlayKeyQueries.h"
#include "QORPolyBodyOverlay.h"

namespace Poly::HWO {

using namespace PolyOverlay;

namespace {

/// Counts the points in each cell of a grid, up to two. Cells share places in a table, so that a count may be
/// too high. Any number of threads may add points.
class CellCounts {
 public:
  CellCounts(std::size_t nbPoints, double reach, Poly::ThreadMode mode)
      : _reach(reach),
        _perCell(1 / (CellSize * reach)),
        _counts(Poly::LargeArray<std::uint8_t>(std::bit_ceil(PlacesPerPoint * nbPoints), mode)) {}

  void Add(const QORMathPoint& point) {
    ForEachPlace(point, [](std::uint8_t& place) {
      std::atomic_ref<std::uint8_t> count(place);
      if (count.fetch_or(One, std::memory_order_relaxed)) count.store(Two, std::memory_order_relaxed);
      return false;
    });
  }
  /// Returns false if no other point lies within the reach. No point may be added any more.
  bool MayHaveNeighbour(const QORMathPoint& point) {
    return ForEachPlace(point, [](std::uint8_t count) { return count == Two; });
  }

 private:
  /// In reaches: so large that few points reach into a second cell, and so small that few share one.
  static constexpr double CellSize = 256;
  static constexpr std::size_t PlacesPerPoint = 8;
  static constexpr std::uint8_t One = 1, Two = 3;  ///< a bit is set for each

  /// Visits all cells within the reach until `visit` returns true.
  template <class Visit>
  bool ForEachPlace(const QORMathPoint& point, const Visit& visit) {
    std::int64_t low[3], high[3];
    for (int axis = 0; axis < 3; ++axis) {
      low[axis] = static_cast<std::int64_t>(std::floor((point[axis] - _reach) * _perCell));
      high[axis] = static_cast<std::int64_t>(std::floor((point[axis] + _reach) * _perCell));
    }
    for (std::int64_t x = low[0]; x <= high[0]; ++x)
      for (std::int64_t y = low[1]; y <= high[1]; ++y)
        for (std::int64_t z = low[2]; z <= high[2]; ++z)
          if (visit(_counts[GetPlace(x, y, z)])) return true;
    return false;
  }
  std::size_t GetPlace(std::uint64_t x, std::uint64_t y, std::uint64_t z) const {
    std::uint64_t code = x * 0x9e3779b97f4a7c15u + y;
    code = (code ^ code >> 32) * 0xbf58476d1ce4e5b9u + z;
    code = (code ^ code >> 29) * 0x94d049bb133111ebu;
    return (code ^ code >> 32) & (_counts.size() - 1);
  }

  double _reach, _perCell;
  std::vector<std::uint8_t> _counts;
};

/// Leaves only the tips that have another one within the reach, if that does not take too many tests.
void RemoveLonelyTips(const QORPolyBodyOverlay& overlay, double reach, std::vector<Tip>& tips) {
  // Close tips are close along any line. Along this one hardly any others are.
  const QORMathVector line = QORMathVector(0.7512, 0.5377, 0.3833).Normalized();
  struct Place {
    double along;
    std::size_t tip;
  };
  std::vector<QORMathPoint> positions(tips.size());
  std::vector<Place> places(tips.size());
  for (std::size_t i = 0; i < tips.size(); ++i) {
    if (FAILED(GetTipPosition(overlay, tips[i], positions[i]))) return;
    places[i] = {(positions[i] - QORMathPoint()) * line, i};
  }
  std::sort(places.begin(), places.end(), [](const Place& a, const Place& b) { return a.along < b.along; });

  constexpr std::size_t MostTestsPerTip = 32;
  std::size_t nbTestsLeft = MostTestsPerTip * tips.size();
  std::vector<bool> isClose(tips.size());
  for (std::size_t i = 0; i < places.size(); ++i)
    for (const int step : {1, -1})
      for (std::size_t j = i + step; j < places.size() && !isClose[places[i].tip]; j += step) {
        if (std::abs(places[j].along - places[i].along) > reach) break;
        if (nbTestsLeft-- == 0) return;
        if (positions[places[i].tip].DistanceTo(positions[places[j].tip]) <= reach)
          isClose[places[i].tip] = isClose[places[j].tip] = true;
      }
  std::size_t next = 0;
  std::erase_if(tips, [&](const Tip&) { return !isClose[next++]; });
}

}  // namespace

std::vector<Tip> CollectCloseTips(const QORPolyBodyOverlay& overlay, double distance) {
  std::vector<Tip> tips = OverlayTipIterator(overlay);
  if (tips.empty()) return tips;
  const Poly::ThreadMode mode = overlay.GetThreadMode();
  std::vector<double> farthest(tips.size() / Poly::IndexGrain + 1);
  Poly::ForEachIndex(tips.size(), mode, [&](int i) {
    QORMathPoint position;
    GetTipPosition(overlay, tips[i], position);
    double& most = farthest[i / Poly::IndexGrain];
    most = std::max(most, position.DistanceTo(QORMathPoint()));
  });
  const double reach = distance + RoundingOfDoubles * *std::max_element(farthest.begin(), farthest.end());
  if (!std::isnormal(reach)) return tips;

  CellCounts counts(tips.size(), reach, mode);
  Poly::ForEachIndex(tips.size(), mode, [&](int i) {
    QORMathPoint position;
    if (SUCCEEDED(GetTipPosition(overlay, tips[i], position))) counts.Add(position);
  });
  tips = Poly::Gather<Tip>(tips.size(), mode, [&](int i, std::vector<Tip>& close) {
    QORMathPoint position;
    if (FAILED(GetTipPosition(overlay, tips[i], position)) || counts.MayHaveNeighbour(position))
      close.push_back(tips[i]);
  });
  RemoveLonelyTips(overlay, reach, tips);
  return tips;
}

}  // namespace Poly::HWO
