#include "QORPolySurfaceBorderLoopsExtractor.h"

#include <algorithm>
#include <unordered_map>

#include "QORIPolyMeshTriangleIterator.h"

namespace {

struct BorderBar {
  int triangle, from, to;  ///< as the triangle runs
  bool walked = false;
};

int OppositeCorner(const int (&corners)[3], int a, int b) {
  for (const int corner : corners)
    if (corner != a && corner != b) return corner;
  return 0;
}

}  // namespace

HRESULT QORPolySurfaceBorderLoopsExtractor::Run() {
  _loops.clear();
  _passes.clear();
  std::vector<BorderBar> bars;
  QORRawCollint onBar;
  for (const int triangle : QORIPolyMeshTriangleIterator(_mesh.get())) {
    int corners[3];
    if (FAILED(_mesh->GetTriangle(triangle, corners))) return E_FAIL;
    for (int i = 0; i < 3; ++i) {
      const int a = corners[i], b = corners[(i + 1) % 3];
      if (FAILED(_mesh->GetTriangleNeighborsOfBar(a, b, onBar))) return E_FAIL;
      if (onBar.Size() == 1) bars.push_back({triangle, a, b});
    }
  }
  const auto findBar = [&](int triangle, int a, int b) -> BorderBar* {
    auto bar = std::lower_bound(bars.begin(), bars.end(), triangle,
                                [](const BorderBar& held, int wanted) { return held.triangle < wanted; });
    for (; bar != bars.end() && bar->triangle == triangle; ++bar)
      if ((bar->from == a && bar->to == b) || (bar->from == b && bar->to == a)) return &*bar;
    return nullptr;
  };

  std::vector<int> path;
  std::unordered_map<int, std::size_t> placeInPath;
  for (BorderBar& start : bars) {
    if (start.walked) continue;
    path.clear();
    placeInPath.clear();
    int from = start.from, at = start.to;
    BorderBar* bar = &start;
    do {
      bar->walked = true;
      if (const auto met = placeInPath.find(at); met != placeInPath.end()) {
        const std::size_t first = met->second;
        QORRawCollint& loop = _loops.emplace_back();
        for (std::size_t i = first; i < path.size(); ++i) {
          loop.Append(path[i]);
          if (i > first) placeInPath.erase(path[i]);
        }
        path.resize(first + 1);
      } else {
        placeInPath[at] = path.size();
        path.push_back(at);
      }
      // Turn through the triangles around `at` to the next border bar.
      int triangle = bar->triangle, behind = from;
      for (;;) {
        int corners[3];
        if (FAILED(_mesh->GetTriangle(triangle, corners))) return E_FAIL;
        const int ahead = OppositeCorner(corners, at, behind);
        int t1, t2;
        if (FAILED(_mesh->GetTriangleNeighborsOfBar(at, ahead, t1, t2))) return E_FAIL;
        if (t2 == 0) {
          bar = findBar(triangle, at, ahead);
          from = at;
          at = ahead;
          break;
        }
        triangle = t1 == triangle ? t2 : t1;
        behind = ahead;
      }
    } while (!bar->walked);
    if (bar != &start) return E_FAIL;
    if (path.size() > 1) {
      QORRawCollint& loop = _loops.emplace_back();
      for (const int vertex : path) loop.Append(vertex);
    }
  }
  for (const QORRawCollint& loop : _loops) _passes.insert(_passes.end(), loop.begin(), loop.end());
  std::sort(_passes.begin(), _passes.end());
  return S_OK;
}

int QORPolySurfaceBorderLoopsExtractor::GetNbPasses(int vertex) const {
  const auto [from, to] = std::equal_range(_passes.begin(), _passes.end(), vertex);
  return static_cast<int>(to - from);
}
