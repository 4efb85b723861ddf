#pragma once

#include "PolyDisjointSets.h"
#include "QORPolyBodyBarGraph.h"

namespace Poly::Decimate {

/// Puts bars into one set if their triangles hang together.
DisjointSets GroupBarsBySheet(const QORPolyBodyBarGraph& graph);

/// Turns sheets over so that their borders run against each other wherever they lie within the tolerance of
/// each other. The borders need have no common points, and any number of them may meet, as around the wall
/// between two solids. Returns false if nothing is turned.
///
/// Of sheets that hang together as little as possible is turned: one triangle that looks the wrong way must
/// not turn all others, else a solid would come out with its cavities as material. Of equal parts, the first
/// one stays.
bool BalanceSheets(QORPolyBodyBarGraph& graph, double tolerance);

}  // namespace Poly::Decimate
