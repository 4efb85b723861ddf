#pragma once

#include "QORPolyIndexLinkedList.h"

namespace PolyOverlay {

/// Moves the inner points of a curve along an edge so that it follows the bars and tips of the other operand
/// where that is cheaper, and so that the two sides of each point come closer; then trims its ends. The nodes
/// of the curve are the sides on the edge, which is its owner.
///
/// A curve for which the new way cannot be written stays as it is. E_FAIL when the owner is no edge.
HRESULT SnapCurve(QORPolyIndexLinkedList& curve);

/// Removes an end point at which nothing goes on, where it is farther from the other operand than it is
/// worth. S_FALSE for a curve of fewer than two nodes.
HRESULT TrimCurveEnds(QORPolyIndexLinkedList& curve);

}  // namespace PolyOverlay
