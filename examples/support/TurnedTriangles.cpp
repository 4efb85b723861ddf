#include "TurnedTriangles.h"

#include <algorithm>
#include <cstdlib>
#include <map>
#include <set>
#include <utility>
#include <vector>

#include "MeshSides.h"
#include "PolyDisjointSets.h"

namespace {

/// Pieces of surface whose triangles agree with each other. They end at *seams*: sides where a triangle faces
/// the wrong way, or where more than two meet, as around the wall between two solids.
class Patches {
 public:
  explicit Patches(const Mesh& mesh);

  /// Turns the smallest patch by which more sides of triangles answer each other, as long as there is one.
  void Agree() {
    while (!_useful.empty()) Turn(_useful.begin()->second);
  }
  bool IsTurned(int triangle) { return _isTurned[_sets.Find(triangle)]; }

 private:
  /// Tells for each patch that ends there how often its triangles run forwards, less how often back.
  using Seam = std::map<int, int>;

  void Turn(int patch) {
    _isTurned[patch] = !_isTurned[patch];
    for (const int seam : _seamsOf[patch]) {
      Count(_seams[seam], -1);
      _seams[seam][patch] *= -1;
      Count(_seams[seam], 1);
    }
  }

  /// Adds to the gain of each patch at the seam, or takes away, how many more sides would be answered there
  /// if it were turned.
  void Count(const Seam& seam, int sign) {
    int unanswered = 0;
    for (const auto& [patch, sum] : seam) unanswered += sum;
    for (const auto& [patch, sum] : seam) {
      const int before = _gains[patch];
      _gains[patch] += sign * (std::abs(unanswered) - std::abs(unanswered - 2 * sum));
      if (before <= 0 && _gains[patch] > 0) _useful.emplace(_sizes[patch], patch);
      if (before > 0 && _gains[patch] <= 0) _useful.erase({_sizes[patch], patch});
    }
  }

  Poly::DisjointSets _sets;  ///< a patch has the number of the first triangle of its set
  std::vector<Seam> _seams;
  std::vector<std::vector<int>> _seamsOf;  ///< by patch
  std::vector<int> _sizes, _gains;         ///< by patch
  std::vector<bool> _isTurned;             ///< by patch
  std::set<std::pair<int, int>> _useful;   ///< the sizes and numbers of patches with a gain
};

Patches::Patches(const Mesh& mesh)
    : _sets(static_cast<int>(mesh.triangles.size())),
      _seamsOf(mesh.triangles.size()),
      _sizes(mesh.triangles.size()),
      _gains(mesh.triangles.size()),
      _isTurned(mesh.triangles.size()) {
  struct Side {
    std::pair<int, int> points;
    int triangle, direction;
  };
  std::vector<Side> sides;
  for (int t = 0; t < static_cast<int>(mesh.triangles.size()); ++t)
    for (int i = 0; i < 3; ++i) {
      const int from = mesh.triangles[t][i], to = mesh.triangles[t][(i + 1) % 3];
      sides.push_back({std::minmax(from, to), t, from < to ? 1 : -1});
    }
  std::ranges::stable_sort(sides, {}, &Side::points);
  const auto forEachGroup = [&](const auto& act) {
    for (auto first = sides.begin(), last = first; first != sides.end(); first = last) {
      last = std::find_if(first, sides.end(), [&](const Side& side) { return side.points != first->points; });
      act(first, last);
    }
  };
  forEachGroup([&](auto first, auto last) {
    if (last - first == 2 && first->direction != first[1].direction)
      _sets.Unite(first->triangle, first[1].triangle);
  });
  for (int t = 0; t < static_cast<int>(mesh.triangles.size()); ++t) ++_sizes[_sets.Find(t)];
  forEachGroup([&](auto first, auto last) {
    Seam seam;
    for (; first != last; ++first) seam[_sets.Find(first->triangle)] += first->direction;
    std::erase_if(seam, [](const auto& entry) { return entry.second == 0; });
    if (seam.empty()) return;
    for (const auto& [patch, sum] : seam) _seamsOf[patch].push_back(static_cast<int>(_seams.size()));
    _seams.push_back(std::move(seam));
  });
  for (const Seam& seam : _seams) Count(seam, 1);
}

}  // namespace

void TurnToAgree(Mesh& mesh) {
  Patches patches(mesh);
  patches.Agree();
  for (int t = 0; t < static_cast<int>(mesh.triangles.size()); ++t)
    if (patches.IsTurned(t)) std::swap(mesh.triangles[t][1], mesh.triangles[t][2]);
}

bool TurnUntilClosed(Mesh& mesh) {
  Mesh turned = mesh;
  TurnToAgree(turned);
  if (!IsClosed(turned)) return false;
  mesh = std::move(turned);
  return true;
}
