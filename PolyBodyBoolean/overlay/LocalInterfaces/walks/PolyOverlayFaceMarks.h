#pragma once

#include "PolyOverlayCellWalks.h"
#include "QORPolyOverlayFace.h"

namespace PolyOverlay {

/// Clears the flood marks of all faces and of their triangles. Result faces stay.
inline HRESULT ClearFaceVisitedFlag(const QORPolyBodyOverlay& overlay) {
  for (QORPolyOverlayFace* face : OperandFaceIterator(overlay)) face->ClearVisitedFlags();
  return S_OK;
}

}  // namespace PolyOverlay
