/*
 * Divides the space around an overlay into volumes and answers questions that rest on this
 * division. Compute3DPartition numbers the volumes on both sides of the triangles, and the hull,
 * the search for lost volume and the filter build on its result. The hull step turns volume
 * numbers into winding jumps, while FilterVolumes removes volumes that are too small or too thin.
 * IsOverlayClosed looks only at borders and needs no partition.
 */
#include "PolyHWOSpacePartition.h"

#include <algorithm>
#include <cmath>

#include "PolyHWOEngineOptions.h"
#include "PolyOverlayBorders.h"
#include "PolyOverlayCleanUps.h"
#include "PolyOverlayHoleCycles.h"
#include "PolyOverlayIterators.h"
#include "PolyOverlayPermanentClusters.h"
#include "PolyOverlayTriangleQueries.h"
#include "PolyOverlayTriangleState.h"
#include "PolyOverlayVolumeFiliation.h"
#include "PolyOverlayVolumesFilterOperator.h"
#include "PolyOverlayWindingState.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayOptions.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayTriangle.h"
#include "QORPolyOverlayWNPropagator.h"

namespace Poly::HWO {

using namespace PolyOverlay;

// Fails before it changes anything if some points are not conformal. Otherwise the old volumes and
// the VolumesKnown state are dropped first, so that nothing stale remains if the propagation
// fails.
HRESULT Compute3DPartition(QORPolyBodyOverlay& overlay) {
  if (!overlay.AreAllPointsConformal()) return E_FAIL;
  ClearVolume(overlay);
  overlay.SetState(QORPolyBodyOverlay::VolumesKnown, false);
  QORPolyOverlayWNPropagator propagator(overlay, nullptr);
  // The propagator leaves out the triangles that are out of play by itself, and is faster without a filter.
  if (overlay.GetNbPatches() > 0)
    propagator.SetFaceFilter([](QORPolyOverlayFace* face, int triangle) {
      return triangle == 0 || IsPermanentRef(face, triangle);
    });
  return propagator.ComputeAllOperands();
}

HRESULT ComputeExternalHullFrom3DPartition(QORPolyBodyOverlay& overlay) {
  for (QORPolyOverlayFace* face : CollectFaceCells(overlay))
    for (const int triangle : QORIPolyMeshTriangleIterator(*face->mesh)) {
      unsigned back = 0, front = 0;
      GetTriangleSideVolumes(face, triangle, back, front);
      // A wall between two different inner volumes keeps the winding number it has.
      if (!IsInPlay(face, triangle) || (back != front && back != OuterVolume && front != OuterVolume))
        continue;
      // With the outer volume behind and volume 5 in front this gives 1, the other way round -1.
      // With the same volume on both sides it gives 0, be it the outer one or not.
      const int jump = (back == OuterVolume) - (front == OuterVolume);
      // An untouched face holds one jump for all its triangles.
      if (face->IsUntouched())
        face->jump[0] = jump;
      else
        SetTriangleFirstWN(face, triangle, jump, 0);
    }
  return S_OK;
}

// Returns false also if the walk along the borders fails, so true means that it was completed
// without finding any.
bool IsOverlayClosed(const QORPolyBodyOverlay& overlay) {
  bool isClosed = true;
  const auto notice = [&](const Tip&, const Tip&, bool) {
    isClosed = false;
    return S_OK;
  };
  return SUCCEEDED(GoThroughBorders(
             overlay, /*outsideOnly=*/false, [](QORPolyOverlayFace*) { return true; }, notice,
             /*oddCounts=*/true)) &&
         isClosed;
}

bool HasLostVolume(const QORPolyBodyOverlay& overlay) {
  double all = 0, loose = 0;
  for (QORPolyOverlayFace* face : CollectFaceCells(overlay))
    for (const int triangle : QORIPolyMeshTriangleIterator(*face->mesh)) {
      if (!IsInPlay(face, triangle) || !IsPermanentRef(face, triangle)) continue;
      const double area = GetTriangleArea(face, triangle);
      all += area;
      unsigned back = 0, front = 0;
      GetTriangleSideVolumes(face, triangle, back, front);
      const QORPolyOverlayTriangle* const record = face->GetTriangle(triangle);
      // A triangle with the same volume on both sides bounds nothing. Those with patches and
      // folded slivers are not counted as loose.
      if (back == front && (!record || record->Patches().begin() == record->Patches().end()) &&
          !IsFoldedSliver(overlay, Triangle(face, triangle)))
        loose += area;
    }
  // The root of the whole area is a length, so the limit is the area of a strip as wide as the
  // widest sliver. With an area of 100 and a width of 0.01, more than 0.1 must be loose. An empty
  // overlay gives false, as 0 is not above 0.
  const double widestSliver = std::max(overlay.GetOptions().GetOverlayingTolerance(),
                                       RoundingOfFloats * overlay.GetBox().GetDiagonal().Norm());
  return loose > widestSliver * std::sqrt(all);
}

// Needs healing options on the overlay, as the pointer is used unchecked. S_FALSE passes for
// success, so a caller who cares about a lost solid must compare with it.
HRESULT FilterVolumes(QORPolyBodyOverlay& overlay, QORMapOfIntToInt& volumeMap) {
  const QORPolyBodyHealingWithOverlayOptions& options = *GetHealingOptions(overlay);
  const double tolerance = options.GetOverlayingTolerance();
  VolumesFilterOperator filter(overlay, volumeMap);
  // The cube of the tolerance is a lower bound, whatever the option says: 0.1 gives at least
  // 0.001.
  filter.SetMinVolume(std::max(tolerance * tolerance * tolerance, options.GetMinSpacePartitionValue()));
  const bool removesOnlyFilms = options.GetVolumesRatio() == VolumeOfFilm;
  const double thickestFilm = std::max(tolerance, RoundingOfFiles * overlay.GetBox().GetDiagonal().Norm());
  filter.SetVolumesRatio(options.GetVolumesRatio(), !options.HasVolumesConnexityGroup(),
                         removesOnlyFilms ? thickestFilm : VolumesFilterOperator::Unbounded);
  filter.SetMinAcceptedThickness(options.GetSolidInternalMinThicknessSpacePartition());
  // Where sides of several solids lie in one slanted plane, rounding leaves films between them.
  if (options.DoAllSpacePartitionAsVolume()) filter.SetFilmThickness(GetBoxScale(overlay));
  filter.SetMinThickness(std::max(tolerance, options.GetMinThicknessSpacePartition()));
  filter.SetNoAcceptedRemoval(options.IsSolidRemovalSpaceParitionAllowed());
  filter.SetSplitIsolatedVolumeShell(options.DoSplitIsolatedVolumeShell());
  filter.SetFilter([](const std::vector<int>& windingNumbers) { return windingNumbers[0] > 0; });
  const HRESULT code = filter.Run();
  // The least detail is a length, so its cube is compared with the volume removed: 0.5 allows up
  // to 0.125. Where only films may go, this is not checked.
  const bool hasLostSolid =
      !removesOnlyFilms && filter.GetLargestRemoved() > std::pow(GetLeastDetail(overlay), 3);
  return FAILED(code) ? code : hasLostSolid ? S_FALSE : S_OK;
}

}  // namespace Poly::HWO
