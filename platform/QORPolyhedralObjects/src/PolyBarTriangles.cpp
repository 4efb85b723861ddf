/*
 * Files the sides of triangles by the bar they lie on, lower vertex first, so that the triangles
 * at one bar stand next to each other. ReadCorners gives corner lists indexed by triangle number,
 * the constructor sorts their sides, and FindMateOfFirst pairs sides where two sheets lie back to
 * back.
 */
#include "PolyBarTriangles.h"

#include <algorithm>
#include <numeric>

#include "PolyIndexLoops.h"
#include "QORIPolyMeshTriangleIterator.h"

namespace Poly {

TriangleList ReadCorners(const QORIPolyMesh& mesh, std::span<const int> points) {
  TriangleList corners(mesh.GetMaxTriangleIndex() + 1);
  for (int triangle = 1; triangle < static_cast<int>(corners.size()); ++triangle)
    if (SUCCEEDED(mesh.GetTriangle(triangle, corners[triangle].data())) && !points.empty())
      for (int& vertex : corners[triangle]) vertex = points[vertex];
  return corners;
}

BarTriangles::BarTriangles(std::span<const std::array<int, 3>> corners, int maxVertex,
                           const std::vector<bool>* isWanted, ThreadMode mode)
    : _corners(corners), _start(maxVertex + 3) {
  // Counted, filed by lower end and then sorted by the higher one.
  const auto forEachSide = [&](auto act) {
    for (int t = 0; t < static_cast<int>(corners.size()); ++t) {
      const auto& [a, b, c] = corners[t];
      if ((a | b | c) == 0) continue;
      for (signed char i = 0; i < 3; ++i) {
        const int from = corners[t][i], to = corners[t][i == 2 ? 0 : i + 1];
        if (!isWanted || ((*isWanted)[from] && (*isWanted)[to]))
          act(std::min(from, to), Side{std::max(from, to), t, i, from < to});
      }
    }
  };
  // Counts go two places up because filing advances each start by its own number of sides. With
  // lower ends 1, 1, 2 and maxVertex 3, the sums {0, 0, 0, 2, 3, 3} end as {0, 0, 2, 3, 3, 3}, so
  // the sides of `low` then begin at _start[low].
  forEachSide([&](int low, const Side&) { ++_start[low + 2]; });
  std::partial_sum(_start.begin(), _start.end(), _start.begin());
  _sides = LargeUnsetArray<Side>(_start.back(), mode);
  forEachSide([&](int low, const Side& side) { _sides[_start[low + 1]++] = side; });
  const auto isBefore = [](const Side& a, const Side& b) {
    return a.high != b.high ? a.high < b.high : a.triangle < b.triangle;
  };
  ForEachIndex(_start.size() - 2, VerticesPerTask, mode, [&](int low) {
    std::sort(_sides.begin() + _start[low], _sides.begin() + _start[low + 1], isBefore);
  });
}

// Needs four sides at one bar. The mate runs against side 0 and has another apex, and the
// remaining two sides are the backs of this pair; 0 means there is none. Forward 5, backward 8,
// backward 5, forward 8, as direction and apex, gives 1.
int BarTriangles::FindMateOfFirst(Sides sides) const {
  const auto apexOf = [&](int i) { return _corners[sides[i].triangle][(sides[i].corner + 2) % 3]; };
  // They cover the same triangle from both sides.
  const auto isBackOf = [&](int i, int j) {
    return sides[i].isForward != sides[j].isForward && apexOf(i) == apexOf(j);
  };
  for (int mate = 1; mate < 4; ++mate) {
    const int other = mate % 3 + 1, last = other % 3 + 1;
    if (sides[mate].isForward == sides[0].isForward || apexOf(mate) == apexOf(0)) continue;
    if ((isBackOf(0, other) && isBackOf(mate, last)) || (isBackOf(0, last) && isBackOf(mate, other)))
      return mate;
  }
  return 0;
}

}  // namespace Poly
