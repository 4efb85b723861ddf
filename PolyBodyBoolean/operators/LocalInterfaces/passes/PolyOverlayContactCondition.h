#pragma once

#include <memory>

#include "QORPolyOverlayTriangulatorN.h"

namespace PolyOverlay {

/// What one pass of the iterative builder works with, as it stood when the pass began.
struct ContactCondition {
  QORPolyBodyOverlay* overlay = nullptr;
  double overlayingTolerance = 0;  ///< 0 unless the run is tolerant
  double resolution = 0;           ///< 0: none is given, and the overlay's default has not been needed yet
  int passIndex = 0;               ///< 0 for the first pass
  std::shared_ptr<QORPolyOverlayClusterManager> clusterManager;  ///< may be null
  QORPolyOverlayDebug* debug = nullptr;                          ///< may be null
  QORPolyOverlayTriangulatorN::TipPosition tipPosition;
  QORPolyOverlayTriangulatorN::ClusterPosition clusterPosition;  ///< may be empty
};

}  // namespace PolyOverlay
