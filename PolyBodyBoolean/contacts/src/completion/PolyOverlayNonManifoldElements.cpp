/*
 * Finds the places where a face's mesh is not a manifold and gives them records in the overlay:
 * bars with more than two triangles in play, and vertices whose triangles do not form a single
 * fan. The search runs over ranges of vertices and only gathers keys; records are created
 * afterwards, in ascending order of the keys, so their order does not depend on how the ranges
 * were scheduled. Bars are completed before vertices, and the first failure ends the work.
 */
#include "PolyOverlayNonManifoldElements.h"

#include <algorithm>
#include <array>
#include <vector>

#include "PolyExceptionHR.h"
#include "PolyForEachRange.h"
#include "PolyOverlayCellQueries.h"
#include "PolyOverlayElementLookups.h"
#include "PolyOverlayElementQueries.h"
#include "PolyOverlayIterators.h"
#include "PolyOverlayMeshRings.h"
#include "PolyOverlayRecords.h"
#include "PolyOverlayTriangleState.h"
#include "PolySmallVector.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayFace.h"

namespace PolyOverlay {

namespace {

constexpr std::size_t VerticesPerTask = 10000;

/// Returns, in ascending order, the keys that `test(face, vertex, keys)` appends for all vertices of all
/// faces.
template <class Key, class Test>
std::vector<Key> SearchVertices(const QORPolyBodyOverlay& overlay, const Test& test) {
  std::vector<Key> all;
  for (QORPolyOverlayFace* face : CollectFaceCells(overlay)) {
    const std::size_t count = face->mesh->GetMaxVertexIndex();
    // One list for each range, so that tasks share none and need no lock: 25000 vertices give 3
    // lists. The index `begin / VerticesPerTask` relies on ranges that start at multiples of that
    // size.
    std::vector<std::vector<Key>> found(count / VerticesPerTask + 1);
    const auto search = [&](std::size_t begin, std::size_t end, unsigned) {
      // Slots count from 1, and an empty one yields vertex 0, which is skipped.
      for (std::size_t i = begin; i < end; ++i)
        if (const int vertex = face->mesh->GetVertexInSlot(static_cast<int>(i) + 1))
          test(face, vertex, found[begin / VerticesPerTask]);
    };
    Poly::ForEachRange(count, VerticesPerTask, search, overlay.GetThreadMode());
    for (const std::vector<Key>& keys : found) all.insert(all.end(), keys.begin(), keys.end());
  }
  std::sort(all.begin(), all.end());
  all.erase(std::unique(all.begin(), all.end()), all.end());
  return all;
}

/// Appends the crowded bars from a vertex to those with a higher number.
void FindCrowdedBars(QORPolyOverlayFace* face, int vertex, std::vector<Bar>& bars) {
  Poly::SmallVector<int, 32> ends;
  for (const int triangle : GetTrianglesAtVertex(face, vertex)) {
    int corners[3];
    if (!IsInPlay(face, triangle) || FAILED(face->mesh->GetTriangle(triangle, corners))) continue;
    for (const int corner : corners)
      if (corner > vertex) ends.push_back(corner);
  }
  std::sort(ends.begin(), ends.end());
  // In sorted order, an end equal to the one two places before it occurs at least three times: 7 7
  // 7 9 9 reports only 7. Four occurrences report it twice, which SearchVertices undoes.
  for (std::size_t i = 2; i < ends.size(); ++i) {
    if (ends[i] != ends[i - 2]) continue;
    const Bar key = MakeBarKey(face, vertex, ends[i]);
    // A bar whose key names another cell is not reported from this face.
    if (key.cellId == face->id) bars.push_back(key);
  }
}

}  // namespace

// The chain may be open or closed, and a vertex without triangles passes.
bool HasSingleFan(const QORPolyOverlayFace* face, int vertex) {
  // The link of the vertex, which consists of the sides opposite to it, has to be one chain.
  Poly::SmallVector<std::array<int, 2>, 16> link;
  for (const int triangle : GetTrianglesAtVertex(face, vertex)) {
    int corners[3];
    face->mesh->GetTriangle(triangle, corners);
    // Picks the two corners other than `vertex`: for vertex 7 in (4, 7, 9), indices 0 and 2 give 4
    // and 9.
    link.push_back({corners[corners[0] == vertex], corners[2 - (corners[2] == vertex)]});
  }
  std::size_t nbChained = std::min<std::size_t>(1, link.size());
  // The chain grows from one end of the first side, then from the other. Sides {1,2}, {2,3}, {0,1}
  // take up {0,1} first and {2,3} in the second round.
  for (int direction = 0; direction < 2 && nbChained < link.size(); ++direction) {
    for (int end = link[0][direction]; nbChained < link.size(); ++nbChained) {
      const auto hasEnd = [end](const std::array<int, 2>& side) { return side[0] == end || side[1] == end; };
      const auto next = std::find_if(link.begin() + nbChained, link.end(), hasEnd);
      if (next == link.end()) break;
      // Three sides with a common end mean three triangles on one edge from the vertex.
      if (std::count_if(link.begin(), link.end(), hasEnd) > 2) return false;
      end = (*next)[(*next)[0] == end];
      // Chained sides are kept at the front of `link`; the first one never moves, so its other end
      // is still there for the second round.
      std::swap(*next, link[nbChained]);
    }
  }
  return nbChained == link.size();
}

void AddNonManifoldBars(QORPolyBodyOverlay& overlay) {
  for (const Bar& key : SearchVertices<Bar>(overlay, FindCrowdedBars)) {
    QORPolyOverlayBar* const bar = GetOrCreateBar(overlay, key);
    // A record alone is not enough: the bar must also yield a segment, or the whole pass fails.
    if (!bar || !GetBarSegment(bar)) Poly::ThrowExceptionHR(E_FAIL);
  }
}

void AddNonManifoldVertices(QORPolyBodyOverlay& overlay) {
  const auto test = [](QORPolyOverlayFace* face, int vertex, std::vector<Tip>& tips) {
    if (!HasSingleFan(face, vertex) && MakeTipKey(face, vertex).cellId == face->id)
      tips.emplace_back(face, vertex);
  };
  for (const Tip& key : SearchVertices<Tip>(overlay, test)) {
    QORPolyOverlayTip* const tip = GetOrCreateTip(overlay, key);
    if (!tip || !GetTipPoint(tip)) Poly::ThrowExceptionHR(E_FAIL);
  }
}

HRESULT AddNonManifoldElements(QORPolyBodyOverlay& overlay) {
  return Poly::CodeOf([&] {
    AddNonManifoldBars(overlay);
    AddNonManifoldVertices(overlay);
  });
}

}  // namespace PolyOverlay
