#pragma once

#include <functional>

#include "PolyOverlayClusterTransitivityKiller.h"

namespace Poly::Overlay {

/// In each cluster the tip with the most points attracts all that lie within the distance. The others are cut
/// off, and are treated in the same way as long as three of them are left.
class ClusterTransitivityKillerByAttractionMaxValenceOperator : public IClusterTransitivityKiller {
 public:
  using Filter = std::function<bool(QORPolyOverlayTip*)>;

  using IClusterTransitivityKiller::IClusterTransitivityKiller;
  std::shared_ptr<IClusterTransitivityKiller> Clone() const override;

  /// Only the tips that it accepts can attract; by default all.
  void SetFilter(Filter filter) { _filter = std::move(filter); }

 protected:
  HRESULT ProcessCluster(const PolyOverlay::TrackedTips& cluster, Changes& changes) override;

 private:
  class Remainder;

  Filter _filter = [](QORPolyOverlayTip*) { return true; };
};

}  // namespace Poly::Overlay
