#pragma once

#include "PolyOverlayRecords.h"

class QORPolyOverlayDebug;

namespace PolyOverlay {

/// Gives the regions in which faces of two operands lie on each other their outlines: each edge along a
/// triangle with a patch gets a chain of segments on the other operand.
class FaceOverlaying {
 public:
  /// The debug context may be null.
  HRESULT Run(QORPolyBodyOverlay& overlay, QORPolyOverlayDebug* debug);
};

}  // namespace PolyOverlay
