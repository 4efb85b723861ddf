/*
 * Runs the stages of an overlay's triangulation, for the whole overlay or on behalf of one
 * operand. Triangulation first makes sure of the editable bodies, then frees the face caches, and
 * starts the triangulator only if some points are not conformal yet. Completing tip contacts and
 * the final merging are separate entry points. Failures come back as HRESULT codes, and a failed
 * step ends its stage.
 */
#include "PolyOverlayStageRuns.h"

#include <vector>

#include "PolyOverlayContactTriangleRefiner.h"
#include "PolyOverlayImplicitElements.h"
#include "PolyOverlayIterators.h"
#include "PolyOverlayTransitivity.h"
#include "QORGetEnv.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayOptions.h"
#include "QORPolyOverlayDebug.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayOperand.h"
#include "QORPolyOverlayTriangulatorN.h"
#include "QORPolyOverlayTriangulatorPostProcess.h"

namespace PolyOverlay {
namespace {

using Triangulator = QORPolyOverlayTriangulatorN;

// Builds a body only when the mode is on and the operand's flag says it has none, so repeated
// calls cost little once that flag is set.
HRESULT EnsureEditableBody(QORPolyOverlayOperand& operand) {
  const bool isNeeded = IsEditableBodyMode() && !(operand.flags & QORPolyOverlayOperand::HasEditableBody);
  return isNeeded && !operand.BuildPolyBody() ? E_FAIL : S_OK;
}

// A null operand stands for the whole overlay. Under conformal regularization nothing is merged,
// and the result is still S_OK.
HRESULT PostProcess(QORPolyBodyOverlay& overlay, QORPolyOverlayOperand* operand,
                    const Triangulator::ClusterPosition* position, QORPolyOverlayDebug* debug) {
  if (overlay.GetOptions().DoConformalRegularization()) return S_OK;
  return Triangulator::PostProcess::MergeAndReconcile(overlay, operand, position, debug, false);
}

}  // namespace

// The result can be S_FALSE: without preprocessing, that is the code returned when all points are
// conformal already. Callers should therefore test with FAILED, not compare with S_OK.
HRESULT Triangulate(QORPolyBodyOverlay& overlay, const Triangulator::TipPosition* tipPosition,
                    QORPolyOverlayDebug* debug, bool resolvesCrossings) {
  for (QORPolyOverlayOperand* operand : overlay.GetOperands())
    if (const HRESULT code = EnsureEditableBody(*operand); FAILED(code)) return code;
  ReleaseFaceCaches(overlay);
  HRESULT code = S_FALSE;
  if (overlay.GetOptions().DoPreprocessing())
    code = ContactTriangleRefiner(overlay.GetOptions().GetReclassificationTolerance()).Run(overlay, debug);
  // Tested after the refiner has run, so that its changes count in deciding whether the
  // triangulator is needed.
  if (FAILED(code) || overlay.AreAllPointsConformal()) return code;
  Triangulator triangulator(overlay, nullptr);
  if (resolvesCrossings) triangulator.options.triangleContactMode = Triangulator::IntersectionsWithCompletion;
  return triangulator.Run(tipPosition, nullptr, debug);
}

// Unlike the run on the whole overlay, this one has no preprocessing and returns S_OK when nothing
// is left to do. The caches are still freed for the entire overlay.
HRESULT Triangulate(QORPolyOverlayOperand& operand, const Triangulator::TipPosition* tipPosition,
                    QORPolyOverlayDebug* debug, bool resolvesCrossings) {
  if (const HRESULT code = EnsureEditableBody(operand); FAILED(code)) return code;
  ReleaseFaceCaches(*operand.overlay);
  if (operand.overlay->AreAllPointsConformal()) return S_OK;
  Triangulator triangulator(operand, nullptr);
  triangulator.options.SetFlagC();
  if (resolvesCrossings) triangulator.options.triangleContactMode = Triangulator::IntersectionsWithCompletion;
  return triangulator.Run(tipPosition, nullptr, debug);
}

HRESULT PostProcessContacts(QORPolyBodyOverlay& overlay, const Triangulator::ClusterPosition* position,
                            QORPolyOverlayDebug* debug) {
  return PostProcess(overlay, nullptr, position, debug);
}

HRESULT PostProcessContacts(QORPolyOverlayOperand& operand, const Triangulator::ClusterPosition* position,
                            QORPolyOverlayDebug* debug) {
  return PostProcess(*operand.overlay, &operand, position, debug);
}

// The mode bit selects one of two alternatives: implicit elements on the tips, or transitivity
// contacts on tips and then on bars.
HRESULT CompleteTipContacts(QORPolyBodyOverlay& overlay, unsigned mode) {
  const std::vector<QORPolyOverlayTip*> tips = overlay.Tips().ToVector();
  if (mode & AddImplicitSegmentsAndPatches) return AddImplicitElementsOnTips(overlay, tips);
  const HRESULT code = AddTransitivityContactsOnTips(overlay, tips);
  if (FAILED(code)) return code;
  // The bars at all tips are all bars of the meshes, and the table has them without a walk.
  std::vector<QORPolyOverlayBar*> bars;
  // Collected after the tip pass and before the bar pass, so the list reflects the former and the
  // latter does not run inside this walk.
  for (QORPolyOverlayBar* const bar : overlay.Bars())
    if (bar->segments && !bar->IsImplicit()) bars.push_back(bar);
  return AddTransitivityContactsOnBars(overlay, bars);
}

// The operand serves only to find its overlay, all of whose tips are handled.
HRESULT CompleteTipContacts(QORPolyOverlayOperand& operand, unsigned mode) {
  return CompleteTipContacts(*operand.overlay, mode);
}

// The environment is read once per process, at the first call, so a later change of the variable
// has no effect.
int IsEditableBodyMode() {
  static const int mode = QORGetEnvInteger("QORPolyBodyOverlayWithEditableBody");
  return mode;
}

void ReleaseFaceCaches(QORPolyBodyOverlay& overlay) {
  for (QORPolyOverlayFace* face : CollectFaceCells(overlay)) {
    face->FreeTriangleBoxes();
    face->FreeTriangleNormals();
  }
}

}  // namespace PolyOverlay
