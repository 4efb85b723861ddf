#pragma once

#include "BVHMeasureBetweenLocal_DistanceRecord.h"

/// A measured point as a place on its element; null on a plane. The position that it tells is the measured
/// one, moved by the placement.
zul::SharedPtr<QORIPolyPoint> BVHMeasureBetweenLocal_CreatePolyPoint(
    const BVHMeasureBetweenLocal_DistanceRecord::Side& side, const QORMathTransformation& placement);
