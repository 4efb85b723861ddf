#pragma once

#include "QORPolyExactArithmetic.h"
#include "QORPolyIntersectionPoint.h"

/// Fills the weights of a point whose code tells where the triangles a and b meet. The weights on an edge
/// depend only on the two elements that carry the point, not on the triangles around them or on their
/// direction.
void ComputeIntersectionWeights(const QORPolyExactArithmetic& arithmetic, const QORMathPoint* const (&a)[3],
                                const QORMathPoint* const (&b)[3], QORPolyIntersectionPoint point,
                                double weights[2][3]);
