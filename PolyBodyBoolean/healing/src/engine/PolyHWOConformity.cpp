/*
 * Cuts the triangles of an overlay at the contacts registered in it, then merges and reconciles
 * the result. Both ways to do so share the first cut and merge and the last clean-up, and differ
 * in the repairs between them. A failed step skips the later repairs and the clean-up, and its
 * code goes back to the caller. The contacts have to be in the overlay beforehand. Separate steps
 * release forced triangles where this closes open sides, and test whether given triangles still
 * need a cut.
 */
#include "PolyHWOConformity.h"

#include "PolyHWOContacts.h"
#include "PolyHWOEngineOptions.h"
#include "PolyOverlayCleanUps.h"
#include "PolyOverlayCoincidentElements.h"
#include "PolyOverlayDegenerateElements.h"
#include "PolyOverlayEdgeOrbit.h"
#include "PolyOverlayImplicitElements.h"
#include "PolyOverlayIterators.h"
#include "PolyOverlayKeyQueries.h"
#include "PolyOverlayNonManifoldElements.h"
#include "PolyOverlayOverlappingTriangles.h"
#include "PolyOverlayPassSteps.h"
#include "PolyOverlayPermanentClusters.h"
#include "PolyOverlayRecords.h"
#include "PolyOverlayStageRuns.h"
#include "PolyOverlayTriangleState.h"
#include "PolyOverlayTriangleStateTable.h"
#include "PolyOverlayUselessContacts.h"
#include "QORExpRounding.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyMeshImpl.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayTriangulatorPostProcess.h"

namespace Poly::HWO {

using namespace PolyOverlay;
using Poly::Overlay::ElementsList;
using PolyOverlay::Triangle;  // Poly has one, too
using Triangulator = QORPolyOverlayTriangulatorN;

namespace {

// The triangulator runs only if some point is not conformal or an implicit tip is left. The merge
// follows in both cases, unless the cut failed.
HRESULT CutAndMerge(QORPolyBodyOverlay& overlay, bool permissiveMerge, QORPolyOverlayDebug* debug) {
  const QORExpRounding nearest;
  HRESULT code = S_OK;
  if (!overlay.AreAllPointsConformal() || overlay.GetNbImplicitTips() > 0) {
    Triangulator triangulator(overlay, nullptr);
    triangulator.options.triangleContactMode = Triangulator::IntersectionsWithCompletion;
    triangulator.options.transferMode = Triangulator::TransferWithAllClusters;
    triangulator.options.newTipLimit = GetNewTipLimit(overlay);
    const Triangulator::TipPosition position = [](const QORPolyOverlayTip& tip) { return tip.position; };
    code = triangulator.Run(&position, nullptr, debug);
  }
  if (SUCCEEDED(code))
    code = Triangulator::PostProcess::MergeAndReconcile(overlay, nullptr, nullptr, debug, permissiveMerge);
  // This also runs after a failure, so the point positions are reset whatever code the caller
  // gets.
  ResetPointPositions(overlay);
  return code;
}

// Recording is off while the implicit elements are added, and they work on a copy of the points,
// so that this step does not feed its own list. The points are dropped even on failure, and the
// flag gets its old value back.
HRESULT CompleteAroundRecordedPoints(QORPolyBodyOverlay& overlay, ElementsList& elements) {
  const bool wasRecording = std::exchange(elements.recordsPoints, false);
  const HRESULT code =
      AddImplicitElements(overlay, std::vector(elements.addedPoints.begin(), elements.addedPoints.end()));
  elements.addedPoints.RemoveAll();
  elements.recordsPoints = wasRecording;
  // Both arguments are evaluated, so the contacts are upgraded even if the completion failed.
  return FirstFailure(code, overlay.UpgradeContactsAsPermanent({}));
}

/// How many sides of the triangle have an odd number of triangles in play.
int CountOddSides(QORPolyOverlayFace* face, int triangle) {
  int vertices[3], count = 0;
  GetTriangleVertices(face, triangle, vertices);
  for (int side = 0; side < 3; ++side) {
    const EdgeOrbit orbit(face, vertices[side], vertices[(side + 1) % 3]);
    // Each side adds its number of such triangles modulo 2: sides with 2, 1 and 3 of them give 0 +
    // 1 + 1 = 2.
    count += std::count_if(orbit.begin(), orbit.end(),
                           [](const OrientedTriangle& around) {
                             return IsInPlay(around.face, around.triangle) &&
                                    IsPermanentRef(around.face, around.triangle);
                           }) %
             2;
  }
  return count;
}

HRESULT Finish(QORPolyBodyOverlay& overlay, HRESULT code, QORProgressCallback* progress) {
  if (SUCCEEDED(code)) code = ReportDone(progress, RemoveUselessRecords(overlay));
  return code;
}

}  // namespace

HRESULT AbsorbCoincidentTriangles(QORPolyBodyOverlay& overlay) {
  const HRESULT code = CompleteTriangleFromClusterOfBars(overlay, /*addImplicitSegments=*/true);
  return FAILED(code) ? code : Poly::Overlay::ProcessOverlappingTriangles(overlay, /*removePatches=*/false);
}

HRESULT RemoveUselessRecords(QORPolyBodyOverlay& overlay) {
  // The filter accepts every triangle, so only the restriction to self contacts limits what goes.
  // The elements are cleaned up even if this fails.
  const HRESULT code = RemoveNotUsefulConformalContacts(
      overlay, [](QORPolyOverlayFace*, int) { return true; }, /*selfContactsOnly=*/true);
  RemoveUselessElements(overlay);
  return code;
}

HRESULT MakeHWOOverlayConformal(QORPolyBodyOverlay& overlay, bool completeFromBars,
                                QORProgressCallback* progress, QORPolyOverlayDebug* debug) {
  // Here the merge is permissive only if the healing level asks for it, whereas MakeBasicConformal
  // always merges that way.
  HRESULT code = CutAndMerge(overlay, IsHealingChangeActive(overlay, HWOLevel::AgressiveMerge), debug);
  if (SUCCEEDED(code) && completeFromBars &&
      IsHealingChangeActive(overlay, HWOLevel::HWO_BasicMakeOverlayAddPatch))
    code = AbsorbCoincidentTriangles(overlay);
  return Finish(overlay, code, progress);
}

HRESULT MakeBasicConformal(QORPolyBodyOverlay& overlay, ElementsList& elements, QORProgressCallback* progress,
                           QORPolyOverlayDebug* debug) {
  HRESULT code = CutAndMerge(overlay, /*permissiveMerge=*/true, debug);
  if (SUCCEEDED(code)) code = CheckAllOperandMeshes(overlay, /*verbose=*/false);
  if (SUCCEEDED(code)) code = AddNonManifoldElements(overlay);
  // If an earlier step fails, this one is skipped and the recorded points stay in the list.
  if (SUCCEEDED(code)) code = CompleteAroundRecordedPoints(overlay, elements);
  return Finish(overlay, code, progress);
}

// Sweeps over the forced triangles that are not degenerated until a sweep releases none. One sweep
// is not enough, since a released triangle changes the parity at its sides and so may qualify a
// neighbour that was refused before.
void RestoreFlatTriangles(QORPolyBodyOverlay& overlay) {
  std::vector<std::pair<QORPolyOverlayFace*, int>> waiting;
  for (QORPolyOverlayFace* face : CollectFaceCells(overlay))
    for (const int triangle : QORIPolyMeshTriangleIterator(*face->mesh))
      if (IsTriangleForced(face, triangle) && !IsTriangleDegenerated(face, triangle))
        waiting.emplace_back(face, triangle);
  // A triangle that comes back closes more sides than it opens, so this ends.
  while (std::erase_if(waiting, [](const auto& entry) {
    const auto& [face, triangle] = entry;
    // With two odd sides, the return makes these even and the third one odd, so 2 become 1. With
    // one odd side, 1 would become 2, so the triangle keeps waiting.
    if (CountOddSides(face, triangle) < 2) return false;
    face->GetTriangleStateTable()->SetForced(triangle, false);
    return true;
  })) {
  }
}

// This is no pure query: the contacts it finds are registered in the overlay. A failed search
// counts as an issue, too.
bool HasConformityIssue(QORPolyBodyOverlay& overlay, const KeySet<Triangle>& triangles) {
  return FAILED(AddContactsIntersection(overlay, triangles, nullptr)) || !overlay.AreAllPointsConformal();
}

}  // namespace Poly::HWO
