#pragma once

#include "QORPolyCellContactTriangleOverlap.h"

namespace PolyOverlay::CellContact {

using ContactSideMeasure = QORPolyCellContactTriangleOverlap::ContactSideMeasure;

/// Measures a contact on a face. A piece that touches the face's border nowhere has the largest double as its
/// extent.
HRESULT ComputeFaceSideInfo(const QORPolyOverlayFace& face, double faceArea,
                            const OverlapContactGeo& geometry, double tolerance, ContactSideMeasure& measure);

/// Measures a contact on an edge, whose border is its two vertices.
void ComputeEdgeSideInfo(const QORPolyOverlayEdge& edge, const OverlapContactGeo& geometry, double tolerance,
                         ContactSideMeasure& measure);

}  // namespace PolyOverlay::CellContact
