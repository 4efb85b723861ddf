#include "QORPolySurfaceBorderLoopsExtractor.h"

#include <algorithm>

#include "PolySet.h"
#include "QORIPolyMeshTriangleIterator.h"

namespace {

struct BorderBar {
  int triangle, from, to;  ///< as the triangle runs
  bool walked = false;

  int OtherEnd(int end) const { return end == from ? to : from; }
};

int OppositeCorner(const int (&corners)[3], int a, int b) {
  for (const int corner : corners)
    if (corner != a && corner != b) return corner;
  return 0;
}

/// In the order of their triangles.
HRESULT FindBorderBars(const QORIPolyMesh& mesh, std::vector<BorderBar>& bars) {
  QORRawCollint onBar;
  for (const int triangle : QORIPolyMeshTriangleIterator(mesh)) {
    int corners[3];
    if (FAILED(mesh.GetTriangle(triangle, corners))) return E_FAIL;
    for (int i = 0; i < 3; ++i) {
      const int a = corners[i], b = corners[(i + 1) % 3];
      if (FAILED(mesh.GetTriangleNeighborsOfBar(a, b, onBar))) return E_FAIL;
      if (onBar.Size() == 1) bars.push_back({triangle, a, b});
    }
  }
  return S_OK;
}

/// The border bar that follows at one end of another, found by turning through the triangles there; null at a
/// bar with more than two.
BorderBar* FindNext(const QORIPolyMesh& mesh, std::vector<BorderBar>& bars, const BorderBar& bar, int at) {
  int triangle = bar.triangle, end = bar.OtherEnd(at);
  for (;;) {
    int corners[3], t1, t2;
    if (FAILED(mesh.GetTriangle(triangle, corners))) return nullptr;
    end = OppositeCorner(corners, at, end);
    if (FAILED(mesh.GetTriangleNeighborsOfBar(at, end, t1, t2))) return nullptr;
    if (t2 == 0) break;
    triangle = t1 == triangle ? t2 : t1;
  }
  auto next = std::ranges::lower_bound(bars, triangle, {}, &BorderBar::triangle);
  for (; next != bars.end() && next->triangle == triangle; ++next)
    if (std::minmax(next->from, next->to) == std::minmax(at, end)) return &*next;
  return nullptr;
}

/// Whenever a vertex comes twice in a closed walk, what lies between is a loop of its own.
void CutIntoLoops(const std::vector<int>& walk, std::vector<QORRawCollint>& loops) {
  Poly::Set<int> path;  // keeps its order while only the last vertex is removed
  const auto addLoop = [&](const int* first) {
    QORRawCollint& loop = loops.emplace_back();
    for (const int* vertex = first; vertex != path.end(); ++vertex) loop.Append(*vertex);
  };
  for (const int vertex : walk) {
    const int* met;
    if (path.Insert(vertex, &met) != S_FALSE) continue;
    addLoop(met);
    while (path.end()[-1] != vertex) path.Remove(path.end()[-1]);
  }
  if (path.Size() > 1) addLoop(path.begin());
}

}  // namespace

HRESULT QORPolySurfaceBorderLoopsExtractor::Run() {
  _loops.clear();
  _passes.clear();
  std::vector<BorderBar> bars;
  if (FAILED(FindBorderBars(*_mesh, bars))) return E_FAIL;

  for (BorderBar& start : bars) {
    if (start.walked) continue;
    std::vector<int> walk;
    BorderBar* bar = &start;
    for (int at = start.from; bar && !bar->walked; bar = FindNext(*_mesh, bars, *bar, at)) {
      bar->walked = true;
      walk.push_back(at = bar->OtherEnd(at));
    }
    if (bar != &start) return E_FAIL;
    CutIntoLoops(walk, _loops);
  }

  for (const QORRawCollint& loop : _loops) _passes.insert(_passes.end(), loop.begin(), loop.end());
  std::sort(_passes.begin(), _passes.end());
  return S_OK;
}

int QORPolySurfaceBorderLoopsExtractor::GetNbPasses(int vertex) const {
  const auto [from, to] = std::equal_range(_passes.begin(), _passes.end(), vertex);
  return static_cast<int>(to - from);
}
