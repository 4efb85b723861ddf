#include "OpenBarCache.h"

#include "CheckedEditorImpl.h"

namespace Poly::CheckedEditor {

void OpenBarCache::Rebuild() {
  const std::vector<Bar> bars = _editor.FindOpenBars();
  _openBars = {bars.begin(), bars.end()};
  _isStale = false;
}

void OpenBarCache::Invalidate() {
  _openBars.clear();
  _isStale = true;
}

void OpenBarCache::Update(const Point* points) {
  if (_isStale) return;
  // Observers are told when a whole flip or merge is done, so counting up and down would go astray.
  for (int k = 0; k < 3; ++k) {
    const Bar bar = MakeBar(points[k], points[(k + 1) % 3]);
    if (_editor.GetTriangleNbrsOfBar(bar).size() == 1)
      _openBars.insert(bar);
    else
      _openBars.erase(bar);
  }
}

}  // namespace Poly::CheckedEditor
