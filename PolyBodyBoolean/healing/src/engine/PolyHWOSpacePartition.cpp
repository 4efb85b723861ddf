#include "PolyHWOSpacePartition.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <vector>

#include "PolyDisjointSets.h"
#include "PolyHWOEngineOptions.h"
#include "PolyOverlayBorders.h"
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
      if (IsTriangleKept(face, triangle) || !IsPermanentRef(face, triangle)) continue;
      const double area = GetTriangleArea(face, triangle);
      all += area;
      unsigned back = 0, front = 0;
      GetTriangleSideVolumes(face, triangle, back, front);
      const QORPolyOverlayTriangle* const record = face->GetTriangle(triangle);
      if (back == front && (!record || record->Patches().begin() == record->Patches().end())) loose += area;
    }
  return loose > overlay.GetOptions().GetOverlayingTolerance() * std::sqrt(all);
}

double GetAreaOfLooseSheets(const QORPolyBodyOverlay& overlay) {
  struct SheetTriangle {
    QORPolyOverlayFace* face;
    int triangle;
  };
  std::vector<SheetTriangle> outside;
  const auto forEachTriangle = [&overlay](const auto& visit) {
    for (QORPolyOverlayFace* face : CollectFaceCells(overlay))
      for (const int triangle : QORIPolyMeshTriangleIterator(*face->mesh))
        if (!IsTriangleKept(face, triangle)) visit(face, triangle);
  };
  forEachTriangle([&](QORPolyOverlayFace* face, int triangle) {
    unsigned back = 0, front = 0;
    GetTriangleSideVolumes(face, triangle, back, front);
    const QORPolyOverlayTriangle* const record = face->GetTriangle(triangle);
    const bool isSingle = !record || record->Patches().begin() == record->Patches().end();
    if (back == OuterVolume && front == OuterVolume && isSingle) outside.push_back({face, triangle});
  });
  if (outside.empty()) return 0;

  std::map<Tip, int> numbers;
  Poly::DisjointSets pieces;
  const auto getCorner = [&](QORPolyOverlayFace* face, int triangle, int i) {
    int corners[3];
    face->mesh->GetTriangle(triangle, corners);
    const auto [entry, isNew] = numbers.try_emplace(GetPermanentRefKey(overlay, Tip(face, corners[i])), 0);
    if (isNew) entry->second = pieces.Add();
    return entry->second;
  };
  forEachTriangle([&](QORPolyOverlayFace* face, int triangle) {
    for (const int i : {1, 2}) pieces.Unite(getCorner(face, triangle, 0), getCorner(face, triangle, i));
  });
  std::vector<bool> bounds(pieces.Size());
  forEachTriangle([&](QORPolyOverlayFace* face, int triangle) {
    unsigned back = 0, front = 0;
    GetTriangleSideVolumes(face, triangle, back, front);
    if (back != front) bounds[pieces.Find(getCorner(face, triangle, 0))] = true;
  });
  double area = 0;
  for (const auto& [face, triangle] : outside)
    if (!bounds[pieces.Find(getCorner(face, triangle, 0))]) area += GetTriangleArea(face, triangle);
  return area;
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
