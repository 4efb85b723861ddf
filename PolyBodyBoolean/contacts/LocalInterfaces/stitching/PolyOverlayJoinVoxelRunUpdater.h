#pragma once

#include "PolyOverlayBarPriorities.h"
#include "PolyOverlayBarVoxelGrid.h"
#include "PolyOverlayTrackers.h"

namespace PolyOverlay {

/// Keeps the books between two passes of the bar stitcher: notes the tips around which a pass has changed
/// something (the *impacted* ones), and stitches the bars around them again. The grid and the three functions
/// must outlive it.
class JoinVoxelRunUpdater final : public ScopedObserver {
 public:
  JoinVoxelRunUpdater(QORPolyBodyOverlay& overlay, double tolerance, const BarKeyFilter& barFilter,
                      const BarPriority& priority, const BarPairFilter& pairFilter, BarVoxelGrid& grid)
      : ScopedObserver(overlay),
        _tolerance(tolerance),
        _barFilter(barFilter),
        _priority(priority),
        _pairFilter(pairFilter),
        _grid(grid) {}

  /// Takes the bars that are about to be split out of the grid.
  void RemoveBarsBeforeTriangulation();
  bool HasImpactedTips() const { return !_impacted.IsEmpty(); }
  /// Stitches one bar of each cluster around the impacted tips, the first time around all with a record, and
  /// hands its new contacts to the others. No tip is impacted afterwards. Throws `Poly::ExceptionHR`.
  void Update();

  void RemovePoint(QORPolyOverlayPoint* point) override;
  void RemoveSegment(QORPolyOverlaySegment* segment) override;
  void PrepareToEditEdgeAtVertex(QORPolyOverlayVertex* vertex, QORPolyOverlayEdge* edge) override;
  void ReactToEditEdgeAtVertex(QORPolyOverlayVertex*, QORPolyOverlayEdge*) override { _isInEdit = false; }
  void PrepareMergeTip(QORPolyOverlayTip* kept, QORPolyOverlayTip* mergedAway) override;
  void ReactMergeTip(QORPolyOverlayTip*) override { _isInEdit = false; }
  void ReactToSetVertexPosition(QORPolyOverlayCell* cell, int vertex) override;

  bool suspended = false;  ///< while it is set, only vertices that move are noted

 private:
  bool IsListening() const { return !suspended && !_isInEdit; }
  void MarkTipImpacted(const Tip& tip);
  void MarkImpacted(const QORPolyOverlayElement* element);

  double _tolerance;
  const BarKeyFilter& _barFilter;
  const BarPriority& _priority;
  const BarPairFilter& _pairFilter;
  BarVoxelGrid& _grid;
  KeySet<Tip> _impacted;
  bool _isFirstUpdate = true;
  bool _isInEdit = false;  ///< the contacts that go now will come back
};

}  // namespace PolyOverlay
