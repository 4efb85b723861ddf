/*
 * Welds the seams of the operands' working bodies and marks the faces whose tags the welding
 * reports as modified. Operands without seams are skipped before their body is built, and the
 * first failure ends the run.
 */
#include "QORPolyOverlayMakeVertexCompatible.h"

#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayOperand.h"
#include "WeldSeams.h"

HRESULT QORPolyOverlayMakeVertexCompatible::Run() {
  for (QORPolyOverlayOperand* const operand : _overlay.GetOperands()) {
    if (!PolyOverlay::HasSeams(*operand->editable)) continue;
    QORSetOfInt faces;
    QORPolyBody* const body = operand->BuildPolyBody();
    if (const HRESULT code = body ? PolyOverlay::WeldSeams(*body, faces) : E_FAIL; FAILED(code)) return code;
    for (QORPolyOverlayFace* const face : operand->faces)
      if (faces.Contains(static_cast<int>(face->GetPolyFace()->GetTag()))) face->SetModified();
  }
  return S_OK;
}
