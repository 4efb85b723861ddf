#pragma once

#include "QORPolyBodyBarGraph.h"

namespace Poly::Decimate {

/// Turns sheets over so that more triangles run against each other where sheets end along the same line, also
/// where more than two do, as around the wall between two solids. Small sheets are turned first.
///
/// This comes before bars are paired. `SheetTurns` then chooses among the sheets whose bars are pairs.
void BalanceSheets(QORPolyBodyBarGraph& graph);

}  // namespace Poly::Decimate
