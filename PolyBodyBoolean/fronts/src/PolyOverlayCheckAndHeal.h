#pragma once

#include <span>

#include "PolyFunctionRef.h"
#include "QORPolyBodyOperandInfo.h"
#include "QORResult.h"

class QORPolyBodyNaryObserver;
class QORPolyBodyOverlay;

namespace PolyOverlay {

/// Calls `build` for a result of the overlay, and returns its code. Where the overlay's options ask for it, a
/// result that does not pass the checker is then replaced by a healed one; when that fails it stays. The
/// observer, which may be null, hears of both steps as of one. The caller releases the result.
HRESULT BuildCheckAndHeal(const QORPolyBodyOverlay& overlay, std::span<const QORPolyBodyOperandInfo> operands,
                          QORPolyBodyNaryObserver* observer,
                          Poly::FunctionRef<HRESULT(QORPolyBodyNaryObserver*, QORPolyBody*&)> build,
                          QORPolyBody*& result);

}  // namespace PolyOverlay
