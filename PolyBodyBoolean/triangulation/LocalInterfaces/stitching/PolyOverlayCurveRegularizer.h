#pragma once

#include <vector>

#include "PolyMap.h"
#include "PolyOverlayBarPriorities.h"
#include "QORMathPoint.h"

namespace PolyOverlay {

/// Numbers the edge cells, operand after operand: first those of the longest loops on the borders of faces,
/// last those without a face.
void ComputeDefaultPriorityEdgeId(const QORPolyBodyOverlay& overlay, QORMapOfPtrToInt& numbers);

/// Returns the points of an edge's curve in their order, each with its number.
std::vector<std::pair<int, QORMathPoint>> GetEdgePoints(const QORPolyOverlayEdge* edge);

/// Decides which contacts a pass of the stitcher makes good, so that no tip is drawn to two places.
///
/// The segments that are not permanent yet form *curves*. One side of each curve stays, and the other moves
/// onto it. The curves are taken from the longest on; each removes the contacts that would move what it wants
/// to stay, or that rest on what it moves. A later pass finds these again, between the elements as they then
/// are. All points must join tips.
class CurveRegularizer {
 public:
  CurveRegularizer(QORPolyBodyOverlay& overlay, const BarPriority& priority)
      : _overlay(overlay), _priority(priority) {}

  /// Numbers the sides of points that stay (`QORPolyCopoint`), in the order in which the curves are taken.
  /// Throws `Poly::ExceptionHR`.
  void Run(QORMapOfPtrToInt& ranks);

 private:
  QORPolyBodyOverlay& _overlay;
  const BarPriority& _priority;
};

}  // namespace PolyOverlay
