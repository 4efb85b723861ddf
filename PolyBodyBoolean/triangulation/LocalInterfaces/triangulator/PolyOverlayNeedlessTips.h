#pragma once

#include <functional>
#include <span>

#include "PolyOverlayChartTriangulation.h"

namespace PolyOverlay {

using TriangleFilter = std::function<bool(const QORPolyOverlayTriangle*)>;

/// Takes those tips out of the pieces, and out of the overlay, at which a straight cut only passes over a
/// diagonal of a flat place. The pieces around such a tip then meet in a neighbour of it along the cut. That
/// costs a small part of what it takes to write the tip into the meshes, to tie what lies around it, and to
/// take it out again at the end.
///
/// No piece moves farther than `tolerance` from its plane, also after several steps. A tip stays unless all
/// triangles around it are among the subdivisions and `mayChange` accepts them.
void RemoveNeedlessTips(QORPolyBodyOverlay& overlay, std::span<Subdivision> subdivisions, double tolerance,
                        const TriangleFilter& mayChange);

}  // namespace PolyOverlay
