#pragma once

#include <vector>

#include "QORPolyOverlayBodyBuilder.h"

namespace PolyOverlay {

/// Takes out triangles that lie back to back on the same three corners. They are fins without thickness: what
/// is left of a spike or of a thin part when its sides have come to one place. The bars around each pair are
/// tied, so that the faces beside it meet there.
HRESULT RemoveFins(QORPolyBodyOverlay& overlay, std::vector<QORPolyOverlayBodyBuilder::FaceToAdd>& faces);

}  // namespace PolyOverlay
