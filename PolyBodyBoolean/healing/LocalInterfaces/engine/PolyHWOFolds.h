#pragma once

#include "PolyOverlayForward.h"
#include "QORResult.h"

namespace Poly::HWO {

/// Ties triangles of one face by a patch where the face is folded back onto itself: they share an edge or a
/// corner, and cover each other within the overlaying tolerance. E_FAIL, after all others, for two triangles
/// on the same three vertices.
HRESULT AddPatchesOfFolds(QORPolyOverlayFace* face);

}  // namespace Poly::HWO
