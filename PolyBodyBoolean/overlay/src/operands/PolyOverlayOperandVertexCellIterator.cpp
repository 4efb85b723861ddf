/*
 * Settles on the vertex cell at the current position, passing over operands that have none left
 * there.
 */
#include "PolyOverlayOperandVertexCellIterator.h"

#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayOperand.h"

void PolyOverlay::OperandVertexCellIterator::Settle() {
  _current = nullptr;
  // A null operand ends the search, and the current cell then stays null.
  for (; const QORPolyOverlayOperand* const operand = _overlay->GetOperand(_operand); ++_operand) {
    if (_position < operand->vertices.size()) {
      _current = operand->vertices[_position];
      return;
    }
    _position = 0;
  }
}
