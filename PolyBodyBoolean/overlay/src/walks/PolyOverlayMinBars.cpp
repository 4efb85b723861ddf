/*
 * Finds the bars that directly join two vertices, and shortest paths between vertices that are not
 * neighbours. IterateThroughMinBars pairs up the faces around both tips and passes each adjacent
 * pair to BuildMinBars, which calls the visitor with the cell that owns the bar and then with any
 * twin edges. GetShortestPathPermanent is a separate A* search over permanent neighbours.
 */
#include "PolyOverlayMinBars.h"

#include "PolyAStar.h"
#include "PolyOverlayCellQueries.h"
#include "PolyOverlayCellWalks.h"
#include "PolyOverlayKeyQueries.h"
#include "PolyOverlayMeshRings.h"
#include "PolyOverlayPermanentClusters.h"
#include "PolyOverlayPermanentMates.h"
#include "PolyOverlayTipFaceCellIterator.h"
#include "QORPolyBodyOverlay.h"

namespace PolyOverlay {

HRESULT BuildMinBars(QORPolyOverlayCell* cell, int i, int j, CellBarVisitor visitor) {
  QORPolyOverlayCell* const owner = GetOverlayCellOfBar(cell, i, j);
  if (!owner) return S_OK;
  HRESULT result = visitor(owner, i, j);
  const QORPolyOverlayEdge* const edge = owner != cell ? owner->AsEdge() : nullptr;
  // Only an edge whose first vertex is followed by its last can have twins. A curve 1-2 goes on,
  // while 1-2-3 returns here, because each of its bars ends at a vertex inside the edge.
  if (!edge || edge->curve->GetNextVertex(edge->curve->GetFirstVertex()) != edge->curve->GetLastVertex())
    return result;

  // An edge of one bar may have twins between the same two vertices.
  const QORPolyOverlayVertex* const atI = GetOverlayCellOfVertex(edge, i)->AsVertex();
  const QORPolyOverlayVertex* const atJ = GetOverlayCellOfVertex(edge, j)->AsVertex();
  for (QORPolyOverlayEdge* const twin : VertexEdgeCellIterator(atI)) {
    // The edge itself has been reported already. A twin must also end at the other vertex and lie
    // on the given cell.
    if (FAILED(result) || twin == edge || !IsSubCellOf(atJ, twin) || !IsSubCellOf(twin, cell)) continue;
    const int first = twin->GetEndVertexIndex(atI), second = twin->GetEndVertexIndex(atJ);
    // An edge that takes a detour through further vertices has no bar straight from one end to the
    // other.
    if (IsNextVertexOnEdge(twin, first, second)) result = visitor(twin, first, second);
  }
  return result;
}

HRESULT IterateThroughMinBars(const QORPolyBodyOverlay& overlay, const Tip& a, const Tip& b,
                              BarKeyVisitor visitor) {
  return IterateThroughMinBars(
      overlay, a, b, [&](QORPolyOverlayCell* cell, int i, int j) { return visitor(Bar(cell, i, j)); });
}

HRESULT IterateThroughMinBars(const QORPolyBodyOverlay& overlay, const Tip& a, const Tip& b,
                              CellBarVisitor visitor) {
  QORPolyOverlayCell *const cellA = overlay.GetCell(a.cellId), *const cellB = overlay.GetCell(b.cellId);
  if (!cellA) return S_OK;
  // Tips of different operands share no bar, but the result must still tell whether the first one
  // touches a face.
  if (!cellB || cellA->operand != cellB->operand) return GetIncidentFaceCell(cellA) ? S_FALSE : S_OK;

  const TipFaceCellIterator aroundA(cellA, a.vertex), aroundB(cellB, b.vertex);
  for (const FaceVertex& atA : aroundA)
    for (const FaceVertex& atB : aroundB) {
      if (atA.face != atB.face || !AreAdjacentVertices(atA.face, atA.vertex, atB.vertex)) continue;
      // A bar on an edge between two faces is found once from each of them, so the visitor must
      // bear repeats.
      const HRESULT result = BuildMinBars(atA.face, atA.vertex, atB.vertex, visitor);
      if (FAILED(result)) return result;
    }
  // S_FALSE says that the first tip lies in some face, and S_OK that it lies in none. Neither
  // tells whether a bar was found.
  return aroundA.empty() ? S_OK : S_FALSE;
}

HRESULT GetShortestPathPermanent(const QORPolyBodyOverlay& overlay, const Tip& from, const Tip& to,
                                 std::vector<Tip>& path, double maxLength) {
  const auto getDistance = [&](const Tip& a, const Tip& b) {
    return GetTipHandlePosition(overlay, a).DistanceTo(GetTipHandlePosition(overlay, b));
  };
  const auto neighbours = [&](const Tip& tip, std::map<Tip, double>& steps) {
    return IterateThroughRefPermanentTip(overlay, tip, [&](const Tip& neighbour) {
      steps[neighbour] = getDistance(tip, neighbour);
      return S_OK;
    });
  };
  // Each step costs its straight length, so the straight distance to the goal does not
  // overestimate what is left. A* needs that to find the shortest path.
  const auto heuristic = [&](const Tip& tip) { return getDistance(tip, to); };

  double length = 0;
  const HRESULT result = Poly::AStar(GetPermanentRefKey(overlay, from), GetPermanentRefKey(overlay, to),
                                     neighbours, heuristic, maxLength, length, &path);
  // Any other outcome of the search, S_FALSE included, becomes E_FAIL.
  return result == S_OK ? S_OK : E_FAIL;
}

}  // namespace PolyOverlay
