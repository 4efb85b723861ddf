/*
 * Cuts the operands of an overlay along each other in one of two ways. CutOperands runs the
 * iterative passes of a builder and, in tolerant mode, turns success into failure if the enclosed
 * volumes have changed too much. CutOnExactPoints runs an exact conformity instead and freezes the
 * patches at its end.
 */
#include "PolyOverlayCutOperands.h"

#include "PolyOverlayCellQueries.h"
#include "PolyOverlayDegenerateElements.h"
#include "PolyOverlayEnclosedVolumes.h"
#include "PolyOverlayKeySet.h"
#include "PolyOverlaySelfContacts.h"
#include "PolyOverlayTriangleState.h"
#include "QORBVHTree.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayOptions.h"
#include "QORPolyOverlayDebug.h"
#include "QORPolyOverlayExactConformity.h"

HRESULT PolyOverlay::CutOperands(QORPolyBodyOverlay& overlay, QORPolyBodyOverlayIterativeBuilder& passes,
                                 QORPolyOverlayDebug* debug) {
  passes.doubtfulTriangles = FindSelfContacts(overlay);
  const QORPolyBodyOverlayOptions& options = overlay.GetOptions();
  if (!options.DoTolerant()) return passes.Run(debug);
  passes.doTieOperands = !passes.doubtfulTriangles.IsEmpty();
  passes.removesThinTriangles = true;
  // Has to be built before the passes run, because they change the overlay from which the sizes
  // are taken.
  const SolidSizes sizes(overlay);
  const HRESULT code = passes.Run(debug);
  const bool isDamaged =
      SUCCEEDED(code) && sizes.HaveChanged(GetEnclosedVolumes(overlay), options.GetOverlayingTolerance());
  return isDamaged ? E_FAIL : code;
}

HRESULT PolyOverlay::CutOnExactPoints(QORPolyBodyOverlay& overlay, bool onlyBetween,
                                      QORPolyOverlayDebug* debug) {
  KeySet<Triangle> flat;
  HRESULT code = FindDegeneratedTriangles(overlay, flat);
  for (const Triangle& triangle : flat) SetTriangleSided(overlay.GetFace(triangle.cellId), triangle.triangle);
  // Without triangles there is nothing to cut, yet the patches are still frozen below.
  if (SUCCEEDED(code) && CountFaceTriangles(overlay) > 0) {
    // The caller has the debug context; this pointer owns nothing.
    QORPolyOverlayExactConformity conformity(
        overlay, std::shared_ptr<QORPolyOverlayDebug>(std::shared_ptr<void>(), debug));
    zul::SharedPtr<QORBVHTree> trees[2];
    // The edges around a flat triangle lie on each other, and so have to be cut along each other.
    const bool areOperandsClean = onlyBetween && flat.IsEmpty() && FindSelfContacts(overlay).IsEmpty();
    code = areOperandsClean ? conformity.Run(trees[0], trees[1]) : conformity.Run();
  }
  return SUCCEEDED(code) ? overlay.FreezePatches() : code;
}
