#pragma once

#include "PolyFunctionRef.h"
#include "PolyOverlayForward.h"
#include "PolyOverlayKeys.h"
#include "QORResult.h"

namespace PolyOverlay {

// Walks over the records of an overlay, in the order of its tables. They stop at the first negative code of
// the action and return it; otherwise they return S_OK. An empty filter accepts everything. The action may
// add and remove records: what it has removed is not visited, what it adds may be.

using TipFilter = Poly::FunctionRef<bool(QORPolyOverlayTip*)>;
using TipAction = Poly::FunctionRef<HRESULT(QORPolyOverlayTip*)>;
using BarFilter = Poly::FunctionRef<bool(QORPolyOverlayBar*)>;
using BarAction = Poly::FunctionRef<HRESULT(QORPolyOverlayBar*)>;

HRESULT ForEachBar(const QORPolyBodyOverlay& overlay, BarFilter filter, BarAction action);
HRESULT ForEachTip(const QORPolyBodyOverlay& overlay, TipFilter filter, TipAction action);
HRESULT ForEachTipWithDefaultFilter(const QORPolyBodyOverlay& overlay, TipAction action);
HRESULT ForEachTipOfOperand(const QORPolyOverlayOperand* operand, TipFilter filter, TipAction action);
HRESULT ForEachBarOfOperand(const QORPolyOverlayOperand* operand, BarFilter filter, BarAction action);
HRESULT ForEachTriangleOfOperand(const QORPolyOverlayOperand* operand,
                                 Poly::FunctionRef<bool(QORPolyOverlayTriangle*)> filter,
                                 Poly::FunctionRef<HRESULT(QORPolyOverlayTriangle*)> action);

/// Visits the triangles of the element's operand around a tip or a bar, or the triangle itself, with their
/// keys and numbers.
HRESULT IterateOnElementTriangles(QORPolyOverlayElement* element,
                                  Poly::FunctionRef<HRESULT(const Triangle&, int)> visitor);

}  // namespace PolyOverlay
