#pragma once

#include <algorithm>
#include <array>
#include <map>
#include <set>
#include <utility>
#include <vector>

#include "PolyOverlayForward.h"
#include "QORMathPoint.h"
#include "QORResult.h"

// Cracks: places where the borders of sheets run along each other.
namespace PolyOverlay {

/// The bars at which sheets end, by the numbers of their two points, the smaller first.
class BorderBars {
 public:
  void Add(const QORMathPoint& a, const QORMathPoint& b) {
    bars.push_back(std::minmax({GetNumber(a), GetNumber(b)}));
  }

  std::vector<QORMathPoint> points;
  std::vector<std::pair<int, int>> bars;

 private:
  /// Points in the same place are one.
  int GetNumber(const QORMathPoint& point) {
    const auto [entry, isNew] =
        _numbers.try_emplace({point.x, point.y, point.z}, static_cast<int>(points.size()));
    if (isNew) points.push_back(point);
    return entry->second;
  }

  std::map<std::array<double, 3>, int> _numbers;
};
/// Returns true if two border bars end in one point.
inline bool HaveCommonEnd(const std::pair<int, int>& a, const std::pair<int, int>& b) {
  return a.first == b.first || a.first == b.second || a.second == b.first || a.second == b.second;
}
/// Adds the free bars of all sheets. Two bars in the same place are no border, even if nothing ties them yet.
HRESULT AddBorderBars(const QORPolyBodyOverlay& overlay, BorderBars& border);

/// Where a whole border is known, this share of its length is how wide a crack in it may be. Anything wider
/// looks like a hole.
inline constexpr double WidestCrack = 0.05;

/// Finds for each bar the nearest one across a crack, or -1 where the middle of the bar has none within the
/// distance. Neighbours along the border do not count.
std::vector<int> FindBarsAcross(const BorderBars& border, double distance);
/// The same with a distance for each bar, 0 for one that is of no interest. `points` gets the point across
/// that is nearest to the middle of the bar.
std::vector<int> FindBarsAcross(const BorderBars& border, const std::vector<double>& distances,
                                std::vector<QORMathPoint>& points);

/// Returns true if there is a border of which most runs along others within the distance.
bool HasBorderInCrack(const QORPolyBodyOverlay& overlay, double distance);

/// Returns the triangles that close the cracks within the distance. A wider hole stays open.
std::vector<std::array<int, 3>> ZipCracks(const BorderBars& border, double distance);

/// Closes the cracks of an overlay with one new face, which only shares the places of its corners with the
/// sheets. Returns S_FALSE if there is no crack.
HRESULT CloseCracks(QORPolyBodyOverlay& overlay, double distance);

/// Cuts closed lines of sides into loops that pass no point twice. Sides that lead nowhere are left out.
std::vector<std::vector<int>> FindLoops(const std::set<std::pair<int, int>>& sides);

}  // namespace PolyOverlay
