/*
 * Ties the visited marks of a flood to a scope: opening one flags the operands and clears the
 * marks of their faces, and closing it clears the marks again and drops the flags.
 */
#include "PolyOverlayFloodScope.h"

#include "PolyOverlayFaceMarks.h"
#include "QORAssert.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayOperand.h"

namespace PolyOverlay {

FloodScope::FloodScope(QORPolyBodyOverlay& overlay) : _overlay(overlay) {
  QOR_ASSERT(!IsOpen(overlay));
  for (QORPolyOverlayOperand* const operand : overlay.GetOperands())
    operand->flags |= QORPolyOverlayOperand::InFlood;
  Clear();
}

FloodScope::~FloodScope() {
  Clear();
  for (QORPolyOverlayOperand* const operand : _overlay.GetOperands())
    operand->flags &= ~QORPolyOverlayOperand::InFlood;
}

void FloodScope::Clear() {
  for (const QORPolyOverlayOperand* const operand : _overlay.GetOperands())
    for (QORPolyOverlayFace* const face : operand->faces) face->ClearVisitedFlags();
}

bool FloodScope::IsOpen(const QORPolyBodyOverlay& overlay) {
  // The constructor flags the operands together, so the first one answers for the others.
  const QORPolyOverlayOperand* const first = overlay.GetOperand(0);
  return first && (first->flags & QORPolyOverlayOperand::InFlood);
}

FreshFloodMarks::FreshFloodMarks(QORPolyBodyOverlay& overlay) {
  // A second FloodScope would fail the assertion and, on closing, take the flag from the outer
  // one.
  if (FloodScope::IsOpen(overlay))
    ClearFaceVisitedFlag(overlay);
  else
    _scope.emplace(overlay);
}

}  // namespace PolyOverlay
