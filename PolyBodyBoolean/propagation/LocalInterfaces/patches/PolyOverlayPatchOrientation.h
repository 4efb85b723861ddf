#pragma once

#include "PolyOverlayPatchCPBMBuilder.h"

class QORPolyOverlayDebug;
class QORProgressCallback;

namespace PolyOverlay {

/// Makes each patch of the accepted triangles (see `PatchCPBMBuilder`) coherent: its triangles get the
/// orientation of its seed, or with `flipByMajority` that which most of them have, and for each accepted
/// operand the jump that is the most frequent in it. A patch that cannot be oriented stays as it is. The
/// operand filter may be null; the last two arguments are not used.
HRESULT ReconcilePatchOrientation(QORPolyBodyOverlay& overlay, const PatchCPBMBuilder::CellFilter& cellFilter,
                                  const PatchCPBMBuilder::FaceTriangleFilter& faceFilter,
                                  const std::function<bool(int operand)>* operandFilter, bool flipByMajority,
                                  QORProgressCallback* progress, QORPolyOverlayDebug* debug);

/// The same for all cells and all operands.
HRESULT ReconcilePatchOrientation(QORPolyBodyOverlay& overlay,
                                  const PatchCPBMBuilder::FaceTriangleFilter& faceFilter, bool flipByMajority,
                                  QORProgressCallback* progress, QORPolyOverlayDebug* debug);

}  // namespace PolyOverlay
