#pragma once

#include <memory>
#include <span>

#include "PolyOverlayBarPriorities.h"
#include "PolyOverlayBarVoxelGrid.h"
#include "PolyPointMap.h"
#include "PolySet.h"

class QORPolyOverlayClusterManager;
class QORPolyOverlayDebug;
namespace Poly::Overlay {
class ElementsList;
}
namespace PolyOverlay {
class JoinVoxelRunUpdater;
}

/// Makes an overlay conformal along bars that lie within a tolerance of each other.
///
/// `StitchInPartition` finds the contacts. `MakeOverlayConformal` then works in passes: each splits the bars
/// at the contacts that agree with each other, moves the tips of each cluster to one of them, and looks for
/// contacts again where something has changed.
class QORPolyOverlayBarStitcher {
 public:
  /// The tolerance is that of the overlay's options, and the voxels suit the bars of its edges.
  explicit QORPolyOverlayBarStitcher(QORPolyBodyOverlay& overlay);

  /// Forgets the bars that were stitched so far. Does nothing unless the size is positive.
  void InitPartition(double voxelSize, QORMathBox box);

  /// Which bars are stitched again after a pass; never those without length on a flat triangle. By default
  /// the free borders.
  void SetBarFilter(PolyOverlay::BarKeyFilter filter);
  /// By default the id of the bar's cell.
  void SetPriority(PolyOverlay::BarPriority priority) { _priority = std::move(priority); }
  /// By default any two different bars may be stitched.
  void SetPairFilter(PolyOverlay::BarPairFilter filter) { _pairFilter = std::move(filter); }

  /// Finds the contacts of the bars with those of earlier calls, and with `withinSet` with each other.
  HRESULT StitchInPartition(std::span<const PolyOverlay::Bar> bars, bool withinSet);
  /// E_FAIL when the passes do not come to rest. The debug context may be null.
  HRESULT MakeOverlayConformal(QORPolyOverlayDebug* debug);

  double tolerance;  ///< to be changed only before `InitPartition`

 private:
  using Places = Poly::Set<QORMathPoint, Poly::PointComparator>;

  // These three throw `Poly::ExceptionHR`.
  void RunPasses(QORPolyOverlayDebug* debug);
  /// Adds the positions of the vertices that are new or have moved to the places. Returns true if a triangle
  /// has changed.
  bool RunPass(PolyOverlay::JoinVoxelRunUpdater& updater, Places& places, QORPolyOverlayDebug* debug);
  void RegularizeAndReconcile();
  /// Returns the side of a point to whose tip a cluster with these points goes, or null.
  const QORPolyCopoint* ChooseRepresentative(std::span<QORPolyOverlayPoint* const> points,
                                             const QORMapOfPtrToInt& ranks) const;
  QORMathPoint GetClusterPosition(std::span<QORPolyOverlayTip* const> tips) const;

  QORPolyBodyOverlay& _overlay;
  PolyOverlay::BarPriority _priority;
  PolyOverlay::BarPairFilter _pairFilter;
  PolyOverlay::BarKeyFilter _barFilter;
  std::unique_ptr<PolyOverlay::BarVoxelGrid> _grid;
  Poly::Map<unsigned, QORMathPoint> _targets;  ///< where the tips of this pass go, by their serial numbers
};

namespace PolyOverlay {

/// Stitches the bars of the set to each other. Afterwards the set holds the bars between their tips, and
/// between new ones, that are still free; after a failure it is empty.
HRESULT StitchBars(QORPolyBodyOverlay& overlay, KeySet<Bar>& bars, double tolerance);

/// Ties the triangles that moved tips have made coincide, and puts those out of play that they have made
/// flat. Empties the list's changed triangles.
HRESULT SettleChangedTriangles(QORPolyBodyOverlay& overlay, Poly::Overlay::ElementsList& changes);

}  // namespace PolyOverlay
