#include "PolyRemeshingBorder.h"

#include <algorithm>

#include "QORPolyMeshBorderLoops.h"
#include "QORPolySurfaceBorderLoopsExtractor.h"

HRESULT QORPolyMeshBorderLoops::Run() {
  _loops.clear();
  if (!_mesh) return S_OK;
  QORPolySurfaceBorderLoopsExtractor extractor(*_mesh);
  if (SUCCEEDED(extractor.Run())) _loops = extractor.GetLoops();
  return S_OK;
}

namespace Poly::Remeshing {

Border::Border(const QORIPolyMesh& mesh) {
  QORPolyMeshBorderLoops loops(&mesh);
  loops.Run();
  for (const QORRawCollint& loop : loops.GetLoops())
    for (int k = 1; k <= loop.Size(); ++k) _bars.emplace_back(loop[k], loop[k % loop.Size() + 1]);
  std::sort(_bars.begin(), _bars.end());
}

std::vector<int> Border::FindStretch(int from, int to, const std::function<bool(int)>& isPassable) const {
  const auto firstBarFrom = [&](int vertex) {
    return std::lower_bound(_bars.begin(), _bars.end(), Bar(vertex, 0));
  };
  // Several bars leave a vertex at which loops touch. Such a vertex is never removed or made, so it can only
  // be an end of the stretch.
  for (auto bar = firstBarFrom(from); bar != _bars.end() && bar->first == from; ++bar) {
    std::vector<int> stretch{from, bar->second};
    while (stretch.back() != to && isPassable(stretch.back()) && stretch.size() <= _bars.size())
      stretch.push_back(firstBarFrom(stretch.back())->second);
    if (stretch.back() == to) return stretch;
  }
  return {};
}

}  // namespace Poly::Remeshing
