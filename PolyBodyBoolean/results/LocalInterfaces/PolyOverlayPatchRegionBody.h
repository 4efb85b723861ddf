#pragma once

#include <functional>

#include "PolyOverlayForward.h"
#include "QORResult.h"

namespace PolyOverlay {

/// Shows, for debugging, where an operand is covered by patches.
class PatchRegionBody {
 public:
  /// Builds a skin of the operand's triangles that carry a patch, one face for each region of them in a face,
  /// and hands it to `show` unless it is empty. The records stay as they are. S_FALSE when there is no such
  /// operand.
  static HRESULT Build(const QORPolyBodyOverlay& overlay, int operand,
                       const std::function<void(QORPolyBody&)>& show);
};

}  // namespace PolyOverlay
