#include "PolyHWOSpacePartition.h"

#include <algorithm>

#include "PolyHWOEngineOptions.h"
#include "PolyOverlayIterators.h"
#include "PolyOverlayPermanentClusters.h"
#include "PolyOverlayTriangleState.h"
#include "PolyOverlayVolumeFiliation.h"
#include "PolyOverlayVolumesFilterOperator.h"
#include "PolyOverlayWindingState.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayWNPropagator.h"

namespace Poly::HWO {

using namespace PolyOverlay;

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
      if (IsTriangleKept(face, triangle) || (back != front && back != OuterVolume && front != OuterVolume))
        continue;
      const int jump = (back == OuterVolume) - (front == OuterVolume);
      if (face->IsUntouched())
        face->jump[0] = jump;
      else
        SetTriangleFirstWN(face, triangle, jump, 0);
    }
  return S_OK;
}

HRESULT FilterVolumes(QORPolyBodyOverlay& overlay, QORMapOfIntToInt& volumeMap) {
  const QORPolyBodyHealingWithOverlayOptions& options = *GetHealingOptions(overlay);
  const double tolerance = options.GetOverlayingTolerance();
  VolumesFilterOperator filter(overlay, volumeMap);
  filter.SetMinVolume(std::max(tolerance * tolerance * tolerance, options.GetMinSpacePartitionValue()));
  filter.SetVolumesRatio(options.GetVolumesRatio(), !options.HasVolumesConnexityGroup());
  filter.SetMinAcceptedThickness(options.GetSolidInternalMinThicknessSpacePartition());
  filter.SetMinThickness(std::max(tolerance, options.GetMinThicknessSpacePartition()));
  filter.SetNoAcceptedRemoval(options.IsSolidRemovalSpaceParitionAllowed());
  filter.SetSplitIsolatedVolumeShell(options.DoSplitIsolatedVolumeShell());
  filter.SetFilter([](const std::vector<int>& windingNumbers) { return windingNumbers[0] > 0; });
  return filter.Run();
}

}  // namespace Poly::HWO
