#pragma once

#include "BVHMeasureBetweenLocal_DistanceRecord.h"
#include "MeasureGoal.h"
#include "MeasuredTree.h"

/// Descends both trees at once, the most promising pair of places first, until no pair is left that could be
/// better than the one in the record. Of equal pairs the first one met stays; the order depends on the trees
/// alone. With `convergesOnCells`, places that are only as good are searched as well, for simpler elements.
HRESULT FindBestPair(Poly::Measures::MeasuredTree& first, Poly::Measures::MeasuredTree& second,
                     const Poly::Measures::MeasureGoal& goal, BVHMeasureBetweenLocal_DistanceRecord& record,
                     bool convergesOnCells = false);
