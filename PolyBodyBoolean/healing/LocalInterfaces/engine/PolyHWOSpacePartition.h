#pragma once

#include "PolyMap.h"
#include "PolyOverlayForward.h"
#include "QORResult.h"

// The volumes into which the triangles of a conformal overlay divide space.
namespace Poly::HWO {

/// Numbers the volumes anew. E_FAIL for an overlay that is not conformal.
HRESULT Compute3DPartition(QORPolyBodyOverlay& overlay);
/// Gives each triangle that parts the outer volume from another one the jump, for operand 0, that makes the
/// other one solid; and none to a triangle with the same volume on both sides.
HRESULT ComputeExternalHullFrom3DPartition(QORPolyBodyOverlay& overlay);
/// Joins the volumes that the healing options find too small or too thin to a neighbour, and notes that in
/// the map.
HRESULT FilterVolumes(QORPolyBodyOverlay& overlay, QORMapOfIntToInt& volumeMap);

}  // namespace Poly::HWO
