#pragma once

#include <vector>

#include "PolyOverlayRecords.h"
#include "QORPolyVertexKDTree.h"

namespace PolyOverlay {

/// Finds the nearest of the points that an overlay had when the finder was made, and still has.
class NearbyPointFinder {
 public:
  NearbyPointFinder(const QORPolyBodyOverlay& overlay, double tolerance);

  /// Returns null, and writes 0, when none lies within the tolerance. Of equally near ones it is the first.
  QORPolyOverlayPoint* FindNearest(const QORPolyOverlayPoint& point, double& squareDistance) const;

 private:
  struct Entry {
    QORPolyOverlayPoint* point;
    unsigned serial;
    QORMathPoint position;
  };

  std::vector<Entry> _entries;
  QORPolyVertexKDTree<std::size_t> _tree;  ///< over the places in `_entries`
  double _tolerance;
};

}  // namespace PolyOverlay
