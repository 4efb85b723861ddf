#pragma once

#include <functional>

#include "PolyStopQuestion.h"
#include "QORProgressCallback.h"
#include "QORResult.h"

namespace Poly {

/// Runs a step of an operator so that its callback can stop it at any time, also where the step is silent for
/// long: what it last reported is then reported again, some thirty times a second. The step gets the callback
/// that it shall report to, null without one. Returns its code, or E_ABORT when it was stopped in its midst.
QOR_EXPORT HRESULT RunStoppably(QORProgressCallback* progress,
                                const std::function<HRESULT(QORProgressCallback*)>& step);

}  // namespace Poly
