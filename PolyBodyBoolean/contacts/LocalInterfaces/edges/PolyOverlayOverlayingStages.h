#pragma once

#include "PolyOverlayRecords.h"

class QORBVHNodeConst;
class QORBVHTree;
class QORPolyOverlayDebug;

// Two stages of a tolerant overlay of two operands: the edges and the vertices of each are laid onto the
// faces of the other. The trees are those over the operands' faces, in the overlay's frame. Debug contexts
// may be null. The answer is S_FALSE when there was nothing to lay, or nothing to lay it on.
namespace PolyOverlay {

HRESULT OverlayEdgesOnFaces(QORPolyBodyOverlay& overlay, const QORBVHTree& first, const QORBVHTree& second,
                            QORPolyOverlayDebug* debug);
/// Only the edges of the second operand.
HRESULT OverlayOperand1EdgesOnFaces(QORPolyBodyOverlay& overlay, const QORBVHTree& first,
                                    QORPolyOverlayDebug* debug);
HRESULT OverlayOperandEdgesOnFaces(QORPolyBodyOverlay& overlay, int operand,
                                   const QORBVHNodeConst& otherRoot);

HRESULT OverlayVerticesOnFaces(QORPolyBodyOverlay& overlay, const QORBVHTree& first, const QORBVHTree& second,
                               QORPolyOverlayDebug* debug);
HRESULT OverlayOperandVerticesOnFaces(QORPolyBodyOverlay& overlay, int operand,
                                      const QORBVHNodeConst& otherRoot);

}  // namespace PolyOverlay
