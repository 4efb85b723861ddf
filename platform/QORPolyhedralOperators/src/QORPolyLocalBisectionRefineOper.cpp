/*
 * Splits bars longer than _longest, each once. All bars are listed before the first split, so bars
 * made on the way wait for another Run: with _longest 3, a bar of 10 leaves two halves of 5.
 */
#include "QORPolyLocalBisectionRefineOper.h"

#include <algorithm>
#include <functional>
#include <vector>

#include "PolySortUnique.h"
#include "QORIPolyMeshTriangleIterator.h"

HRESULT QORPolyLocalBisectionRefineOper::Run() {
  struct Bar {
    double length;
    int a, b;
    auto operator<=>(const Bar&) const = default;
  };
  std::vector<Bar> bars;
  for (const int triangle : QORIPolyMeshTriangleIterator(_mesh)) {
    int v[3];
    QORMathPoint p[3];
    _mesh.GetTriangle(triangle, v);
    _mesh.GetTrianglePoints(triangle, p[0], p[1], p[2]);
    for (int k = 0; k < 3; ++k) {
      const int next = (k + 1) % 3;
      // Ordered ends make the entries from both triangles at a bar equal, so that SortUnique keeps
      // one.
      if (const double length = p[k].DistanceTo(p[next]); length > _longest)
        bars.push_back({length, std::min(v[k], v[next]), std::max(v[k], v[next])});
    }
  }
  // The longest go first: then all new bars are clearly shorter than the longest old one.
  Poly::SortUnique(bars, std::greater<>());
  bool hasHalved = false;
  for (const Bar& bar : bars) {
    int middle;
    hasHalved |= SUCCEEDED(_mesh.SplitBar(bar.a, bar.b, middle));
  }
  return hasHalved ? S_OK : S_FALSE;
}
