#pragma once

#include "BVHMeasureBetweenLocal_DistanceRecord.h"
#include "PolyPlacedBody.h"

/// What `FindBestPair` does for the smallest distance, for the most common case and several times quicker:
/// two trees of triangles whose placements keep lengths. Returns false, with the record as it was, for any
/// other input.
bool FindClosestTriangles(const Poly::Clashes::PolyPlacedBody& first,
                          const Poly::Clashes::PolyPlacedBody& second,
                          BVHMeasureBetweenLocal_DistanceRecord& record);
