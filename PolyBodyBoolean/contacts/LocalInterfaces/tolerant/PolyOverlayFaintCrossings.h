#pragma once

#include <unordered_map>
#include <vector>

#include "PolyOverlayTrianglePairOperators.h"

namespace PolyOverlay {

/// Returns true if a segment is so long that it cannot be noise: that of two surfaces within the tolerance of
/// each other reaches a few tolerances far. Only then may it speak for the surfaces around it.
bool IsTelling(const QORPolyOverlaySegment& segment, double tolerance);

/// Stands between the search for contacts of a tolerant overlay and the operator that enters them, and tells
/// where surfaces truly cross.
///
/// Surfaces that lie on each other within the tolerance also cross each other all over, by their noise, and
/// none of that may become a curve. So beside a patch only those triangles are intersected that clearly pass
/// through each other.
class FaintCrossings {
 public:
  FaintCrossings(const QORPolyBodyOverlay& overlay, TrianglePairOperator& operation);

  /// Enters the contacts of two triangles, unless they cross faintly.
  HRESULT Process(const FaceTrianglePair& pair);

 private:
  /// Returns true if a patch ties triangle k of the pair to the other one, or to one that shares a corner
  /// with it. The patches must not change between two calls.
  bool IsTiedNear(const FaceTrianglePair& pair, int k);
  /// Returns the corners of the triangles that patches tie to this one, in order.
  const std::vector<Tip>& GetTiedCorners(const QORPolyOverlayTriangle& triangle);

  const QORPolyBodyOverlay& _overlay;
  TrianglePairOperator& _operation;
  const double _tolerance;
  std::unordered_map<const QORPolyOverlayTriangle*, std::vector<Tip>> _tiedCorners;
};

}  // namespace PolyOverlay
