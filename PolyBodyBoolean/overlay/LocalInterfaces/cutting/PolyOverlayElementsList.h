#pragma once

#include <memory>

#include "PolyOverlayForward.h"
#include "PolyOverlayKeySet.h"
#include "PolyOverlayKeys.h"

namespace Poly::Overlay {

/// Remembers what has changed in an overlay, so that a pass needs to revisit only that.
///
/// While its observer is attached, the list follows every edit of the meshes: keys of what is removed leave
/// it, keys of what is new or has moved enter it. It takes no lock.
class ElementsList {
 public:
  /// The observer is attached from the start. The overlay must outlive the list.
  explicit ElementsList(QORPolyBodyOverlay& overlay);
  ~ElementsList();
  ElementsList(const ElementsList&) = delete;
  ElementsList& operator=(const ElementsList&) = delete;

  void AttachObserver();
  void DetachObserver();

  /// Empties all sets but `farMovedTips`.
  void Clear();
  /// Empties `changedTriangles` and `changedTips`.
  void ClearSecondAndFourthSets();
  /// Takes the points that a shorter list has seen out of `addedPoints`, since they are settled.
  void ForgetAddedPoints(const ElementsList& settled);

  PolyOverlay::KeySet<PolyOverlay::Triangle> trianglesToProcess;  ///< filled by the passes
  PolyOverlay::KeySet<PolyOverlay::Triangle> changedTriangles;    ///< new, or with a corner that has moved
  /// Filled by the passes; the observer never touches it.
  PolyOverlay::KeySet<PolyOverlay::Tip> tipsToProcess;
  PolyOverlay::KeySet<PolyOverlay::Tip> changedTips;      ///< new or moved
  PolyOverlay::KeySet<QORPolyOverlayPoint*> addedPoints;  ///< filled only while `recordsPoints` is on
  PolyOverlay::KeySet<PolyOverlay::Tip> farMovedTips;     ///< moved, in one step, by more than the threshold
  double squareMoveThreshold = 0;                         ///< 0 leaves `farMovedTips` empty
  bool recordsPoints = false;

 private:
  class Observer;

  QORPolyBodyOverlay& _overlay;
  std::unique_ptr<Observer> _observer;
};

}  // namespace Poly::Overlay
