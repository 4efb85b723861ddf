#pragma once

#include <memory>

#include "QORMathTransformation.h"

// A null transformation stands for the identity.
namespace PolyOverlay {

/// Returns true unless both are null, or both are given and all their coefficients are equal.
bool TransformationsDiffer(const QORMathTransformation* a, const QORMathTransformation* b);
/// Returns whether they differ. If so, `relative` becomes the map from the frame of b into that of a. It is
/// not finite when a has no inverse.
bool ComputeRelativeTransformation(const QORMathTransformation* a, const QORMathTransformation* b,
                                   QORMathTransformation& relative);
/// The same map, or null when they do not differ.
std::unique_ptr<QORMathTransformation> NewRelativeTransformation(const QORMathTransformation* a,
                                                                 const QORMathTransformation* b);

}  // namespace PolyOverlay
