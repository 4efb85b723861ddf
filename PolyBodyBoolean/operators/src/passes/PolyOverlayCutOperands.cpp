#include "PolyOverlayCutOperands.h"

#include "PolyOverlayEnclosedVolumes.h"
#include "PolyOverlaySelfContacts.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayOptions.h"

HRESULT PolyOverlay::CutOperands(QORPolyBodyOverlay& overlay, QORPolyBodyOverlayIterativeBuilder& passes,
                                 QORPolyOverlayDebug* debug) {
  passes.doubtfulTriangles = FindSelfContacts(overlay);
  const QORPolyBodyOverlayOptions& options = overlay.GetOptions();
  if (!options.DoTolerant()) return passes.Run(debug);
  const SolidSizes sizes(overlay);
  const HRESULT code = passes.Run(debug);
  const bool isDamaged =
      SUCCEEDED(code) && sizes.HaveChanged(GetEnclosedVolumes(overlay), options.GetOverlayingTolerance());
  return isDamaged ? E_FAIL : code;
}
