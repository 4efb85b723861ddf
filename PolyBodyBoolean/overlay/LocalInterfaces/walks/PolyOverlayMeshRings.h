#pragma once

#include "PolyOverlayIncidentCells.h"
#include "QORRawColl.h"

namespace PolyOverlay {

/// Return the triangles of a face at a vertex or along a bar. The list belongs to the calling thread and
/// holds until its next call of either function.
const QORRawCollint& GetTrianglesAtVertex(const QORPolyOverlayFace* face, int vertex);
const QORRawCollint& GetTrianglesAtBar(const QORPolyOverlayFace* face, int a, int b);

}  // namespace PolyOverlay
