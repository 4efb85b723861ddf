#pragma once

#include "PolyOverlayForward.h"

class QORPolyOverlayClusterGraph;

/// Drawings of triangles (see PolyOverlayTriangleChart.h) that agree with those of other triangles without a
/// transfer through patches.
namespace PolyOverlay {

class CrossingSearch;

/// Gives the triangle a polygon in which two tips are also joined where the graph joins their clusters. One
/// that it has is kept unless it lacks such a bar. No tip is made: of two bars that cross, the later one is
/// left out, and one that passes over a tip is split there. An implicit bar to which that happens is removed
/// from the overlay; a later search finds its contact again. Throws `ExceptionHR`, and then the triangle has
/// no polygon.
void BuildTrianglePolygonFromGraph(QORPolyBodyOverlay& overlay, QORPolyOverlayTriangle* triangle,
                                   QORPolyOverlayClusterGraph& graph, CrossingSearch& search);

/// Gives the target a copy of the source's polygon, with the permanent mates of its tips and bars, and
/// removes the implicit bars that the copy does not have. The sign is negative when the two turn different
/// ways. The copy stays in the chart of the source, mirrored in that case, so that no rounding can turn a
/// thin piece over. Returns false, and changes nothing, unless the tips of the two triangles correspond one
/// to one.
bool TransferTrianglePolygon(const QORPolyOverlayTriangle* source, QORPolyOverlayTriangle* target, int sign);

}  // namespace PolyOverlay
