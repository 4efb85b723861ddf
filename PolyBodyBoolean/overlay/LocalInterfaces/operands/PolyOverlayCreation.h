#pragma once

#include <memory>
#include <span>

#include "PolyOverlayForward.h"
#include "QORPolyBodyOperandInfo.h"
#include "QORResult.h"

class QORPolyBodyOverlayOptions;
class QORPolyExactArithmetic;
class QORPolyOverlayDebug;

namespace PolyOverlay {

/// Starts an overlay: measures the operands, fits the arithmetic to their size, creates the context and adds
/// them.
///
/// The overlay works in the coordinates of the first body. `frame` becomes that operand's transformation,
/// which may be null and brings results back into the world. `debug` may be null. S_FALSE without operands.
/// E_FAIL when two operands have the same tag, one is null or not finite, or a tolerance is asked for
/// together with the grid.
HRESULT ComputeOverlayRange(std::shared_ptr<QORPolyBodyOverlayOptions> options,
                            std::span<const QORPolyBodyOperandInfo> operands,
                            std::shared_ptr<QORPolyExactArithmetic> arithmetic,
                            std::shared_ptr<QORPolyBodyOverlay>& overlay, const QORMathTransformation*& frame,
                            QORPolyOverlayDebug* debug);
/// The same with a new arithmetic of the kind that the options ask for.
HRESULT ComputeOverlayRange(std::shared_ptr<QORPolyBodyOverlayOptions> options,
                            std::span<const QORPolyBodyOperandInfo> operands,
                            std::shared_ptr<QORPolyBodyOverlay>& overlay, const QORMathTransformation*& frame,
                            QORPolyOverlayDebug* debug);

/// Gives every face its jump for its own operand: 1 where it bounds material (-1 if its normal points into
/// it), 0 between two volumes. A face without a volume gets 1; with `volumesOnly` it gets 0, unless its
/// operand is nothing but a solid. The shells of a solid that are inside out get the opposite jumps;
/// with `searchesAll` all of them do, else those that `MayHaveShellInsideOut` sees.
void InitializeJumps(QORPolyBodyOverlay& overlay, bool volumesOnly, bool searchesAll);
/// Does so, and then makes one triangle of those that have the same three vertices, with the sum of their
/// jumps.
void InitializeMultiplicities(QORPolyBodyOverlay& overlay, bool volumesOnly);

}  // namespace PolyOverlay
