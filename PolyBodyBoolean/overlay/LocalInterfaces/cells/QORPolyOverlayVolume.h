#pragma once

#include "QORPolyOverlayCell.h"

/// The overlay's image of a volume of an operand. No record lies on it.
class QORPolyOverlayVolume final : public QORPolyOverlayCell {
 public:
  using QORPolyOverlayCell::QORPolyOverlayCell;

  HRESULT DetachAll() override { return S_OK; }
};
