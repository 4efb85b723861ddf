#pragma once

#include "QORPolyIndexLinkedList.h"

/// Both functions throw `Poly::ExceptionHR`.
namespace PolyOverlay {

/// Moves the inner points of a curve along an edge so that it follows the bars and tips of the other operand
/// where that is cheaper, and so that the two sides of each point come closer; then trims its ends. The nodes
/// of the curve are the sides on the edge, which is its owner.
///
/// A curve for which the new way cannot be written stays as it is. Fails when the owner is no edge.
void SnapCurve(QORPolyIndexLinkedList& curve);

/// Removes an end point at which nothing goes on, where it is farther from the other operand than it is
/// worth.
void TrimCurveEnds(QORPolyIndexLinkedList& curve);

}  // namespace PolyOverlay
