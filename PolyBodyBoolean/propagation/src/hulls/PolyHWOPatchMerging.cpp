#include <algorithm>
#include <map>
#include <set>

#include "PolyComparePoints.h"
#include "PolyDisjointSets.h"
#include "PolyHWOPatches.h"
#include "PolyOverlayConformalQueries.h"
#include "PolyOverlayContactClusters.h"
#include "PolyOverlayEdgeOrbit.h"
#include "PolyOverlayFaceWalks.h"
#include "PolyOverlayMarks.h"
#include "PolyOverlayRecords.h"
#include "PolyOverlayTriangleState.h"
#include "PolyOverlayTrianglesAroundBarOrder.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayFace.h"

namespace Poly::HWO {

using namespace PolyOverlay;

namespace {

/// Merges patches across the bars at which they end. A patch *ends* at a bar when it has just one triangle
/// there.
class PatchMerger {
 public:
  explicit PatchMerger(TrianglePatchLayerLocal& layer)
      : _layer(layer), _merged(static_cast<int>(layer.patches.size())), _barsOfPatch(layer.patches.size()) {}

  HRESULT OptimizePatchesFromCompleteBarPatch(const QORPolyBodyOverlay& overlay, bool useWinding) {
    BuildReduceBar(overlay);
    for (const ReducedBar& reduced : _bars) {
      const std::size_t count = reduced.patches.size();
      if (count == 2) MergePatchCascade(*reduced.patches.begin(), *reduced.patches.rbegin());
      if (useWinding && count >= 4 && count % 2 == 0)
        if (const HRESULT code = PairAcrossBar(reduced.bar); FAILED(code)) return code;
    }
    for (std::vector<int>& ofFace : _layer.map.ofFaces)
      for (int& patch : ofFace)
        if (patch >= 0) patch = _merged.Find(patch);
    return S_OK;
  }

 private:
  /// Stands for a chain of bars with the same patches around them.
  struct ReducedBar {
    QORPolyOverlayBar* bar;
    std::set<int> patches;  ///< those that end here
  };

  /// Returns the number of triangles that each patch has around the bar.
  std::map<int, int> CollectBarPatches(QORPolyOverlayBar* bar) const {
    std::map<int, int> counts;
    for (const OrientedTriangle& around : EdgeOrbit(bar))
      if (const int patch = _layer.GetPatchOf(around.GetKey()); patch >= 0) ++counts[patch];
    return counts;
  }

  void BuildReduceBar(const QORPolyBodyOverlay& overlay) {
    Marks visited;
    for (QORPolyOverlayBar* bar : overlay.Bars().ToVector()) {
      if (visited.Has(bar)) continue;
      const std::map<int, int> counts = CollectBarPatches(bar);
      std::set<int> ending;
      for (const auto& [patch, count] : counts)
        if (count == 1) ending.insert(patch);
      if (ending.size() < 2) continue;

      const auto isAlike = [&](QORPolyOverlayBar* next) { return CollectBarPatches(next) == counts; };
      WalkBarChain(bar, {}, isAlike, [&](QORPolyOverlayBar* next, int) {
        for (const QORPolyOverlayElement* member : BarClusterIterator(next)) visited.Set(member);
        return S_OK;
      });
      for (const int patch : ending) _barsOfPatch[patch].insert(_bars.size());
      _bars.push_back({bar, std::move(ending)});
    }
  }

  /// Merges two patches, and then all pairs that this leaves alone at some bar.
  void MergePatchCascade(int p, int q) {
    std::set<std::pair<int, int>> queue{std::minmax(p, q)};
    while (!queue.empty()) {
      const auto [a, b] = queue.extract(queue.begin()).value();
      PatchConnexePerBarManifold &kept = _layer.patches[a], &absorbed = _layer.patches[b];
      if (!kept.active || !absorbed.active) continue;
      if (CompareBelowAbove(absorbed.lowestPoint, kept.lowestPoint) < 0) {
        kept.lowestCell = absorbed.lowestCell;
        kept.lowestVertex = absorbed.lowestVertex;
        kept.lowestPoint = absorbed.lowestPoint;
      }
      kept.box.AddInside(absorbed.box);
      absorbed.active = false;
      _merged.Unite(a, b);

      for (const std::size_t index : _barsOfPatch[b]) {
        std::set<int>& ending = _bars[index].patches;
        ending.erase(b);
        // Where both ended, the merged patch runs through.
        if (ending.erase(a)) {
          _barsOfPatch[a].erase(index);
        } else {
          ending.insert(a);
          _barsOfPatch[a].insert(index);
        }
        if (ending.size() == 2) queue.emplace(*ending.begin(), *ending.rbegin());
      }
      _barsOfPatch[b].clear();
    }
  }

  /// Merges the patch of one triangle with that of the next one around the bar that continues its surface.
  HRESULT PairAcrossBar(QORPolyOverlayBar* bar) {
    std::vector<OrientedTriangle> around;
    const auto hasPatchAndJump = [&](QORPolyOverlayFace* face, int triangle) {
      return GetTriangleFirstWN(face, triangle, 0) != 0 && _layer.GetPatchOf(Triangle(face, triangle)) >= 0;
    };
    CollectTrianglesAroundBar(bar, hasPatchAndJump, around);
    if (around.empty()) return E_FAIL;
    if (around.front().IsReversed())
      for (OrientedTriangle& triangle : around) triangle.Permute(1, 0, 2);

    const OrientedTriangle& first = around.front();
    const int firstJump = GetTriangleFirstWN(first.face, first.triangle, 0);
    const TrianglesAroundBarOrder order(around);
    for (int i = 1; i < order.GetCount(); i += 2) {
      const OrientedTriangle& other = order[i];
      // Two triangles turn alike when they run along their bar in opposite directions.
      if (-other.GetOrientation() * GetTriangleFirstWN(other.face, other.triangle, 0) * firstJump < 1)
        continue;
      const int a = _merged.Find(_layer.GetPatchOf(first.GetKey()));
      const int b = _merged.Find(_layer.GetPatchOf(other.GetKey()));
      if (a == b) return E_FAIL;
      MergePatchCascade(a, b);
      return S_OK;
    }
    return E_FAIL;
  }

  TrianglePatchLayerLocal& _layer;
  DisjointSets _merged;
  std::vector<ReducedBar> _bars;
  std::vector<std::set<std::size_t>> _barsOfPatch;  ///< the places in `_bars` at which each patch ends
};

template <class Elements>
HRESULT RemoveElementWithNoCocontact(QORPolyBodyOverlay& overlay, const Elements& elements) {
  for (QORPolyOverlayElement* element : elements)
    if (!element->HasContacts())
      if (const HRESULT code = overlay.RemoveElement(element); FAILED(code)) return code;
  return S_OK;
}

}  // namespace

HRESULT OptimizePatches(QORPolyBodyOverlay& overlay, TrianglePatchLayerLocal& layer, bool useWinding) {
  HRESULT code = RemoveElementWithNoCocontact(overlay, overlay.Tips());
  if (SUCCEEDED(code)) code = RemoveElementWithNoCocontact(overlay, overlay.Bars());
  if (FAILED(code) || layer.patches.empty()) return code;
  return PatchMerger(layer).OptimizePatchesFromCompleteBarPatch(overlay, useWinding);
}

}  // namespace Poly::HWO
