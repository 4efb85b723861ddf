#pragma once

#include "QORPolyOverlayCell.h"
#include "QORPolyVolume.h"

/// The overlay's image of a volume of an operand. No record lies on it.
class QORPolyOverlayVolume final : public QORPolyOverlayCell {
 public:
  using QORPolyOverlayCell::QORPolyOverlayCell;

  QORPolyVolume* GetPolyVolume() const { return static_cast<QORPolyVolume*>(cell); }
  HRESULT DetachAll() override { return S_OK; }
};
