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
/// Returns true if no bar has an odd number of triangles in play.
bool IsOverlayClosed(const QORPolyBodyOverlay& overlay);
/// Tells, once the volumes are known, whether a surface that was closed encloses nothing any more. Only
/// single sheets count: where a wall is thinner than the tolerance, its two sides have become one. So do only
/// sheets that are larger than the slivers which the tolerance or rounding leaves.
bool HasLostVolume(const QORPolyBodyOverlay& overlay);
/// Joins the volumes that the healing options find too small or too thin to a neighbour, and notes that in
/// the map. S_FALSE if a solid went only because it touches a larger one.
HRESULT FilterVolumes(QORPolyBodyOverlay& overlay, QORMapOfIntToInt& volumeMap);

}  // namespace Poly::HWO
