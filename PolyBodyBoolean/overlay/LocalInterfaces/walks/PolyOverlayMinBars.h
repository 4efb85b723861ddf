#pragma once

#include <vector>

#include "PolyFunctionRef.h"
#include "PolyOverlayForward.h"
#include "PolyOverlayKeys.h"
#include "QORResult.h"

namespace PolyOverlay {

using BarKeyVisitor = Poly::FunctionRef<HRESULT(const Bar&)>;
using CellBarVisitor = Poly::FunctionRef<HRESULT(QORPolyOverlayCell*, int, int)>;

/// Visits the bar (i, j) of a face in the lowest cell that carries it, and returns the visitor's code.
HRESULT BuildMinBars(QORPolyOverlayCell* cell, int i, int j, CellBarVisitor visitor);

/// Visit the bar between two vertices of one operand in the lowest cell that carries it, once for each face
/// in which they are joined. They return a negative code of the visitor at once; otherwise S_FALSE, or S_OK
/// if no face lies at a.
HRESULT IterateThroughMinBars(const QORPolyBodyOverlay& overlay, const Tip& a, const Tip& b,
                              BarKeyVisitor visitor);
HRESULT IterateThroughMinBars(const QORPolyBodyOverlay& overlay, const Tip& a, const Tip& b,
                              CellBarVisitor visitor);

/// Appends the shortest chain of bars between two vertices, as the permanent references of its tips, both
/// ends included. E_FAIL, and nothing appended, if none is as short as `maxLength`.
HRESULT GetShortestPathPermanent(const QORPolyBodyOverlay& overlay, const Tip& from, const Tip& to,
                                 std::vector<Tip>& path, double maxLength);

}  // namespace PolyOverlay
