#include "PolyOverlayBorders.h"

#include <algorithm>
#include <mutex>
#include <vector>

#include "PolyForEachRange.h"
#include "PolyOverlayElementLookups.h"
#include "PolyOverlayIncidentCells.h"
#include "PolyOverlayIterators.h"
#include "PolyOverlayPermanentClusters.h"
#include "PolyOverlayPermanentTriangles.h"
#include "PolyOverlayTriangleState.h"
#include "PolyOverlayVolumeFiliation.h"
#include "PolySmallVector.h"
#include "PolySortUnique.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayFace.h"

namespace PolyOverlay {

namespace {

constexpr std::size_t TipsPerTask = 100;

/// A bar, and whether it has just one triangle.
using BorderBar = std::pair<Bar, bool>;

/// Returns true if it is sure that every bar at the tip has an even number of triangles. That is seen from
/// the face alone where nothing has been recorded at the tip: what is tied to the far end of a bar adds to
/// the number of triangles there, but again an even one.
bool HasOnlyEvenBars(const QORPolyBodyOverlay& overlay, const Tip& tip,
                     Poly::FunctionRef<bool(const Triangle&)> accept) {
  const QORPolyOverlayFace* const face = overlay.GetFace(tip.cellId);
  if (!face || face->GetTip(tip.vertex)) return false;
  thread_local QORRawCollint triangles;
  face->mesh->GetTriangleNeighborsOfVertex(tip.vertex, triangles);
  Poly::SmallVector<int, 32> ends;
  for (const int triangle : triangles) {
    int corners[3];
    if (IsTriangleOneSided(face, triangle) || !accept(Triangle(face->id, triangle))) continue;
    face->mesh->GetTriangle(triangle, corners);
    for (const int corner : corners)
      if (corner != tip.vertex) ends.push_back(corner);
  }
  std::sort(ends.begin(), ends.end());
  for (std::size_t i = 0; i < ends.size(); i += 2)
    if (i + 1 == ends.size() || ends[i] != ends[i + 1]) return false;
  return true;
}

/// Appends the border bars from a tip's cluster to clusters with a larger key, so that each is found from one
/// end only.
HRESULT RegisterBorderBars(const QORPolyBodyOverlay& overlay, const Tip& tip,
                           Poly::FunctionRef<bool(const Triangle&)> accept, bool oddCounts,
                           std::vector<BorderBar>& borders) {
  if (HasOnlyEvenBars(overlay, tip, accept)) return S_OK;
  const Tip reference = GetPermanentRefKey(overlay, tip);
  Poly::SmallVector<Tip, 32> farEnds;
  const auto count = [&](const Triangle& triangle, const Tip& b, const Tip& c) {
    if (!accept(triangle)) return S_OK;
    for (const Tip& end : {b, c})
      if (reference < end) farEnds.push_back(end);
    return S_OK;
  };
  const HRESULT code = IterateThroughRefPermanentTriangles(overlay, tip, count);

  std::sort(farEnds.begin(), farEnds.end());
  for (Tip* first = farEnds.begin(); first != farEnds.end();) {
    Tip* const end = std::upper_bound(first, farEnds.end(), *first);
    const bool isSingle = end - first == 1;
    if (isSingle || (oddCounts && (end - first) % 2 == 1))
      borders.emplace_back(GetPermanentRef(overlay, tip, *first), isSingle);
    first = end;
  }
  return code;
}

}  // namespace

HRESULT NewGoThroughBorders(const QORPolyBodyOverlay& overlay,
                            Poly::FunctionRef<bool(QORPolyOverlayFace*)> faceFilter,
                            Poly::FunctionRef<bool(const Triangle&)> triangleFilter, BorderCallback callback,
                            bool oddCounts) {
  const auto hasAcceptedFace = [&](const QORPolyOverlayCell* cell) {
    const auto stopAtAccepted = [&](QORPolyOverlayFace* face) { return faceFilter(face) ? E_ABORT : S_OK; };
    return FAILED(IterateOnIncidentFaceCells(overlay.GetCell(cell->id), stopAtAccepted));
  };
  const auto accept = [&](const Triangle& triangle) {
    return faceFilter(overlay.GetFace(triangle.cellId)) && triangleFilter(triangle);
  };
  const std::vector<Tip> tips = OverlayTipIterator(overlay, hasAcceptedFace);

  std::vector<BorderBar> borders;
  HRESULT code = S_OK;
  std::mutex mutex;
  const auto registerRange = [&](std::size_t first, std::size_t end, unsigned) {
    std::vector<BorderBar> found;
    HRESULT rangeCode = S_OK;
    for (std::size_t i = first; i < end && SUCCEEDED(rangeCode); ++i)
      rangeCode = RegisterBorderBars(overlay, tips[i], accept, oddCounts, found);
    const std::lock_guard lock(mutex);
    borders.insert(borders.end(), found.begin(), found.end());
    if (FAILED(rangeCode)) code = E_FAIL;
  };
  Poly::ForEachRange(tips.size(), TipsPerTask, registerRange, overlay.GetThreadMode());

  // Every member of a cluster has found the same bars.
  Poly::SortUnique(borders);
  for (const auto& [bar, isSingle] : borders) {
    Tip a, b;
    if (SUCCEEDED(code)) code = GetBarTipHandles(overlay, bar, a, b);
    if (SUCCEEDED(code)) code = callback(a, b, isSingle);
  }
  return code;
}

HRESULT GoThroughBorders(const QORPolyBodyOverlay& overlay, bool outsideOnly,
                         Poly::FunctionRef<bool(QORPolyOverlayFace*)> faceFilter, BorderCallback callback,
                         bool oddCounts) {
  const auto accept = [&](const Triangle& key) {
    if (!outsideOnly) return true;
    unsigned back = 0, front = 0;
    GetTriangleSideVolumes(overlay.GetFace(key.cellId), key.triangle, back, front);
    return back <= OuterVolume && front <= OuterVolume;
  };
  return NewGoThroughBorders(overlay, faceFilter, accept, callback, oddCounts);
}

}  // namespace PolyOverlay
