#pragma once

#include <memory>

#include "PolyOverlayTrackers.h"

namespace PolyOverlay {

/// While it lives, each implicit tip or bar that is put on an element is repeated on the permanent mates of
/// that element. So a search needs to look at only one member of each permanent cluster.
class PermanentPropagationObserver : public ScopedObserver {
 public:
  using ScopedObserver::ScopedObserver;

  /// The first failure of a repetition. After one, the members of a cluster may differ.
  HRESULT GetResult() const { return _result; }

  void AddPoint(QORPolyOverlayPoint* point) override;
  void AddSegment(QORPolyOverlaySegment* segment) override;

 private:
  bool _isBusy = false;  ///< the copies are not repeated in their turn
  HRESULT _result = S_OK;
};

inline std::shared_ptr<PermanentPropagationObserver> MakePermanentPropagationObserver(
    QORPolyBodyOverlay& overlay) {
  return std::make_shared<PermanentPropagationObserver>(overlay);
}

}  // namespace PolyOverlay
