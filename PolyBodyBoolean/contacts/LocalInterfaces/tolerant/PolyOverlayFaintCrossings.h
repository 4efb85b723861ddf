#pragma once

#include <unordered_map>
#include <utility>
#include <vector>

#include "PolyOverlayTrianglePairOperators.h"

namespace PolyOverlay {

/// Returns true if a segment is so long that it cannot be noise: that of two surfaces within the tolerance of
/// each other reaches a few tolerances far. Only then may it speak for the surfaces around it.
bool IsTelling(const QORPolyOverlaySegment& segment, double tolerance);

/// Stands between the search for contacts of a tolerant overlay and the operator that enters them, and tells
/// where surfaces truly cross.
///
/// Surfaces that lie on each other within the tolerance also cross each other all over, by their noise. None
/// of that may become a curve; yet a true curve that comes along must not end there. So beside a patch only
/// those triangles are intersected at once that clearly pass through each other. All others, the *faint*
/// crossings, wait until the search is over. Then the curves that are more than noise go on through them.
class FaintCrossings {
 public:
  FaintCrossings(const QORPolyBodyOverlay& overlay, TrianglePairOperator& operation);

  /// Enters the contacts of two triangles, unless they cross faintly.
  HRESULT Process(const FaceTrianglePair& pair);
  /// To be called after the last pair.
  HRESULT CloseCurves();

 private:
  struct Faint {
    std::pair<Triangle, Triangle> triangles;
    bool isDone = false;
  };

  /// Returns true if a patch ties triangle k of the pair to the other one, or to one that shares a corner
  /// with it. The patches must not change between two calls.
  bool IsTiedNear(const FaceTrianglePair& pair, int k);
  /// Returns the corners of the triangles that patches tie to this one, in order.
  const std::vector<Tip>& GetTiedCorners(const QORPolyOverlayTriangle& triangle);

  /// Returns true if the segment is longer than noise and lies where two triangles clearly pass through each
  /// other. Where patches tie both triangles, as all over near copies, even a long crossing tells nothing.
  bool IsClearCrossing(const QORPolyOverlaySegment& segment);
  /// Returns all points that hang together with a clear crossing.
  std::vector<QORPolyOverlayPoint*> FindPointsOfClearCurves();
  /// Intersects the faint pairs around the end of a curve, and adds the points in which the curve may end
  /// now.
  HRESULT GoOnFrom(const QORPolyOverlayPoint& end, std::vector<QORPolyOverlayPoint*>& ends);

  const QORPolyBodyOverlay& _overlay;
  TrianglePairOperator& _operation;
  const double _tolerance;
  std::unordered_map<const QORPolyOverlayTriangle*, std::vector<Tip>> _tiedCorners;
  std::vector<Faint> _faint;
};

}  // namespace PolyOverlay
