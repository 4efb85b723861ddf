// A surface is closed if it has an even number of triangles at each of its bars. Triangles that hang together
// along bars of two are either all in it or all out, so they are one patch. Each bar at which other numbers
// meet gives an equation modulo 2: the patches there that are in the surface add up to 0. A patch can be in a
// closed surface unless the equations say that it is 0.

#include "PolyHWOClosedSurfaces.h"

#include <algorithm>
#include <iterator>
#include <set>
#include <unordered_map>
#include <utility>

#include "PolyDisjointSets.h"
#include "PolyOverlayKeys.h"

namespace Poly::HWO {

using PolyOverlay::Tip;

namespace {

using PatchSum = std::vector<int>;  // of different patches, in increasing order

/// Equations modulo 2, each of which says that the sum of some patches is 0.
class PatchEquations {
 public:
  void Add(PatchSum sum) {
    Reduce(sum);
    if (sum.empty()) return;
    const int first = sum.front();
    _sums.emplace(first, std::move(sum));
  }

  /// Returns true if the equations leave no choice but 0 for the patch.
  bool IsZero(int patch) const {
    PatchSum sum{patch};
    Reduce(sum);
    return sum.empty();
  }

 private:
  void Reduce(PatchSum& sum) const {
    while (!sum.empty()) {
      const auto known = _sums.find(sum.front());
      if (known == _sums.end()) return;
      PatchSum rest;
      std::ranges::set_symmetric_difference(sum, known->second, std::back_inserter(rest));
      sum = std::move(rest);
    }
  }

  std::unordered_map<int, PatchSum> _sums;  ///< by their first patch
};

}  // namespace

std::vector<bool> FindClosedSurfaces(std::span<const std::array<Tip, 3>> triangles) {
  struct Side {
    std::pair<Tip, Tip> bar;
    int triangle;
  };
  std::vector<Side> sides;
  for (int i = 0; i < static_cast<int>(triangles.size()); ++i)
    for (int side = 0; side < 3; ++side)
      sides.push_back({std::minmax(triangles[i][side], triangles[i][(side + 1) % 3]), i});
  std::ranges::sort(sides, {}, [](const Side& side) { return std::pair(side.bar, side.triangle); });

  const auto forEachBar = [&sides](const auto& visit) {
    for (auto from = sides.begin(); from != sides.end();) {
      const auto to =
          std::find_if(from, sides.end(), [&](const Side& side) { return side.bar != from->bar; });
      visit(std::span(from, to));
      from = to;
    }
  };
  Poly::DisjointSets patches(static_cast<int>(triangles.size()));
  forEachBar([&patches](std::span<const Side> bar) {
    if (bar.size() == 2) patches.Unite(bar[0].triangle, bar[1].triangle);
  });

  // All bars of a curve along which patches meet give the same equation.
  std::set<PatchSum> curves;
  forEachBar([&](std::span<const Side> bar) {
    if (bar.size() == 2) return;
    PatchSum sum;
    for (const Side& side : bar) {
      const int patch = patches.Find(side.triangle);
      const auto place = std::ranges::lower_bound(sum, patch);
      if (place != sum.end() && *place == patch)
        sum.erase(place);
      else
        sum.insert(place, patch);
    }
    if (!sum.empty()) curves.insert(std::move(sum));
  });
  constexpr int MostCurves = 2000;  // Solving costs up to the cube of their number.
  const auto joinsPatches = [](const PatchSum& sum) { return sum.size() > 1; };  // It is no free border.
  if (std::ranges::count_if(curves, joinsPatches) > MostCurves)
    return std::vector<bool>(triangles.size(), true);

  PatchEquations equations;
  for (const PatchSum& sum : curves) equations.Add(sum);
  std::vector<bool> isClosed(triangles.size());
  for (int i = 0; i < static_cast<int>(triangles.size()); ++i) {
    const int patch = patches.Find(i);  // the first triangle of the patch
    isClosed[i] = patch < i ? isClosed[patch] : !equations.IsZero(patch);
  }
  return isClosed;
}

}  // namespace Poly::HWO
