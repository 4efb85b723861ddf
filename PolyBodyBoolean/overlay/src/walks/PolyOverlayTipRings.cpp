// The walks over what is one bar away from a vertex.

#include "PolyOverlayCellQueries.h"
#include "PolyOverlayCellWalks.h"
#include "PolyOverlayElementLookups.h"
#include "PolyOverlayElementSetWithIterator.h"
#include "PolyOverlayKeySetWithIterator.h"
#include "PolyOverlayMeshRings.h"
#include "PolyOverlayTipNeighbourIterator.h"
#include "PolyOverlayTipTriangleIterator.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayTipPolyOverlayBarIterator.h"

namespace PolyOverlay {
namespace {

// The visitors of these loops get a cell, the vertex as that cell numbers it, and a neighbour there. They may
// get a neighbour more than once.

template <class Visitor>
void ForEachNeighbourInFaces(QORPolyOverlayCell* cell, int vertex, const Visitor& visit) {
  for (const OrientedTriangle& around : TipTriangleIterator(cell, vertex))
    for (int meshCorner = 0; meshCorner < 3; ++meshCorner) {
      // The triangle has been rotated so that the vertex is at place 0, and `code` is that
      // rotation. Going by mesh corners keeps the mesh's order: with code 1, corners 0, 1, 2 are
      // at places 2, 0, 1, and the one at place 0 is the vertex itself.
      const int place = (meshCorner + 3 - static_cast<int>(around.code)) % 3;
      if (place != 0) visit(around.face, around.vertex[0], around.vertex[place]);
    }
}

template <class Visitor>
void ForEachNeighbourOnEdge(QORPolyOverlayEdge* edge, int vertex, const Visitor& visit) {
  int previous = 0, next = 0;
  edge->GetCurveNeighbours(vertex, previous, next);
  if (previous) visit(edge, vertex, previous);
  if (next) visit(edge, vertex, next);
}

template <class Visitor>
void ForEachNeighbourOnEdges(QORPolyOverlayCell* cell, int vertex, bool wiresOnly, const Visitor& visit) {
  const auto isWanted = [wiresOnly](const QORPolyOverlayEdge* edge) {
    // Neighbours along an edge with faces are also met in the triangles, so callers that walk the
    // faces as well can ask for wires only.
    return edge->curve && !(wiresOnly && (edge->flags & QORPolyOverlayEdge::HasFaces));
  };
  if (QORPolyOverlayEdge* const edge = cell->AsEdge()) {
    if (isWanted(edge)) ForEachNeighbourOnEdge(edge, vertex, visit);
    return;
  }
  const QORPolyOverlayVertex* const corner = cell->AsVertex();
  for (QORPolyOverlayEdge* const edge : VertexEdgeCellIterator(corner)) {
    if (!isWanted(edge)) continue;
    // An edge with both ends at this vertex is entered from each end. On a closed curve the first
    // visit is enough, and the second is left out.
    if (edge->IsStartVertex(corner)) ForEachNeighbourOnEdge(edge, edge->curve->GetFirstVertex(), visit);
    if (edge->IsEndVertex(corner) && !edge->curve->IsClosed())
      ForEachNeighbourOnEdge(edge, edge->curve->GetLastVertex(), visit);
  }
}

template <class Visitor>
void ForEachNeighbour(QORPolyOverlayCell* cell, int vertex, const Visitor& visit) {
  if (!cell) return;
  ForEachNeighbourInFaces(cell, vertex, visit);
  // For a vertex inside a face the triangles give all neighbours, so edges are looked at only for
  // other cells.
  if (!cell->AsFace()) ForEachNeighbourOnEdges(cell, vertex, true, visit);
}

}  // namespace

// The set takes care of neighbours that are met in more than one triangle.
KeySetWithIterator::KeySetWithIterator(const QORPolyBodyOverlay& overlay, const Tip& key) {
  ForEachNeighbour(
      overlay.GetCell(key.cellId), key.vertex,
      [this](QORPolyOverlayCell* cell, int, int neighbour) { _items.Insert(MakeTipKey(cell, neighbour)); });
}

void TipNeighbourIterator::Begin(const QORPolyOverlayTip* tip, bool existingOnly, Filter filter) {
  Clear();
  if (!tip || tip->IsImplicit()) return;
  ForEachNeighbour(tip->cell, tip->index, [&](QORPolyOverlayCell* cell, int, int vertex) {
    // Unless only existing tips are wanted, missing records are created, so this walk can add tips
    // to the overlay.
    QORPolyOverlayTip* const neighbour = existingOnly ? cell->GetTip(vertex) : cell->GetOrAddTip(vertex);
    if (neighbour && (!filter || filter(neighbour))) _items.Insert(neighbour);
  });
}

void ElementSetWithIterator::Begin(const QORPolyOverlayTip* tip, Filter filter) {
  Clear();
  // A null tip leaves `_cell` and `_vertex` as they stand, and the walk starts from them. An
  // implicit tip clears the cell, so nothing is visited.
  if (tip) {
    _cell = tip->IsImplicit() ? nullptr : tip->cell;
    _vertex = tip->index;
  }
  ForEachNeighbour(_cell, _vertex, [&](QORPolyOverlayCell* cell, int a, int b) {
    // As with tips, bars are added to the overlay unless only existing ones are wanted. The filter
    // sees a bar after that, so a refused bar may have been created all the same.
    QORPolyOverlayBar* const bar = _existingOnly ? cell->GetBar(a, b) : cell->GetOrAddBar(a, b);
    if (bar && (!filter || filter(bar))) _items.Insert(bar);
  });
}

}  // namespace PolyOverlay

void QORPolyOverlayTipPolyOverlayBarIterator::Begin(const QORPolyBodyOverlay& overlay,
                                                    const PolyOverlay::Tip& key, bool referenceMode) {
  using namespace PolyOverlay;
  Clear();
  // Reference mode starts at the canonical tip and also converts each bar with MakeBarKey.
  // Otherwise the keys keep the cell and the numbers under which the bars were met.
  const Tip start = referenceMode ? GetCanonicalTip(overlay, key) : key;
  QORPolyOverlayCell* const cell = overlay.GetCell(start.cellId);
  if (!cell) return;

  const auto insert = [&](QORPolyOverlayCell* at, int a, int b) {
    _items.Insert(referenceMode ? MakeBarKey(at, a, b) : Bar(at, a, b));
  };
  // Edges with faces are included here, because the triangles are not always walked afterwards.
  ForEachNeighbourOnEdges(cell, start.vertex, false, insert);
  // Outside reference mode, a start on an edge or a vertex gets only the bars along edges, not
  // those that run into the faces.
  if (referenceMode || cell->AsFace()) ForEachNeighbourInFaces(cell, start.vertex, insert);
}
