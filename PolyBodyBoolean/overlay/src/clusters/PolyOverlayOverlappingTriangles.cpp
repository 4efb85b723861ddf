/*
 * Folds triangles that a patch shows to overlap into one. The staying triangle takes over the
 * absorbed one's value for each operand and its list, both with the sign of the patch orientation,
 * and the absorbed one is marked in the state table of its face. That mark is what later patches
 * look at.
 */
#include "PolyOverlayOverlappingTriangles.h"

#include "PolyOverlayContactQueries.h"
#include "PolyOverlayTriangleListTable.h"
#include "PolyOverlayTriangleQueries.h"
#include "PolyOverlayTriangleStateTable.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayFace.h"

using namespace PolyOverlay;

namespace {

/// `scratch` only saves allocations from one patch to the next.
HRESULT AbsorbAcross(const QORPolyBodyOverlay& overlay, QORPolyOverlayPatch* patch, FiliationList& scratch) {
  const QORPolyOverlayTriangle* staying = GetTriangleOfSide(&patch->side[0]);
  const QORPolyOverlayTriangle* absorbed = GetTriangleOfSide(&patch->side[1]);
  if (!staying || !absorbed || staying == absorbed) return S_OK;
  // The lower key stays, whichever side of the patch it is on.
  if (Triangle(absorbed) < Triangle(staying)) std::swap(staying, absorbed);

  QORPolyOverlayFace *const stayingFace = staying->GetFace(), *const absorbedFace = absorbed->GetFace();
  if (!stayingFace || !absorbedFace) return E_FAIL;
  TriangleStateTable& stayingStates = *stayingFace->GetTriangleStateTable();
  TriangleStateTable& absorbedStates = *absorbedFace->GetTriangleStateTable();
  // With patches A-B and then B-C, B is absorbed by A and the second patch is passed over, so C
  // joins A only through a patch A-C.
  if (stayingStates.IsActiveOrBothSideBits(staying->index) ||
      absorbedStates.IsActiveOrBothSideBits(absorbed->index))
    return S_OK;

  HRESULT result = ComputePatchOrientation(patch);
  if (FAILED(result)) return result;
  const int sign = patch->flags & QORPolyOverlayPatch::Opposite ? -1 : 1;
  for (int operand = 0; operand < overlay.GetNbOperands(); ++operand) {
    // Values 1 and 1 add up to 2 when the triangles face the same way and cancel to 0 when they
    // are opposite.
    const int jump = stayingStates.GetFirstWN(staying->index, operand) +
                     sign * absorbedStates.GetFirstWN(absorbed->index, operand);
    stayingStates.SetFirstWN(staying->index, operand, jump);
  }
  absorbedStates.SetActive(absorbed->index, true);

  result = absorbedFace->GetTriangleListTable()->GetList(absorbed->index, scratch);
  if (FAILED(result)) return result;
  return stayingFace->GetTriangleListTable()->AddList(staying->index, scratch, absorbedFace, sign);
}

}  // namespace

HRESULT Poly::Overlay::ProcessOverlappingTriangles(QORPolyBodyOverlay& overlay, bool removePatches) {
  FiliationList scratch;
  for (QORPolyOverlayPatch* const patch : overlay.Patches()) {
    const HRESULT result = AbsorbAcross(overlay, patch, scratch);
    // Removal comes before the check of the result, so a patch that failed is gone too.
    if (removePatches) overlay.RemovePatch(patch);
    if (FAILED(result)) return result;
  }
  return S_OK;
}
