#pragma once

#include "PolyOverlayHoleCycles.h"
#include "QORIPolyHoleBoundary.h"

namespace PolyOverlay {

/// The boundary of a hole whose nodes are tips of an overlay.
class TipHoleBoundary final : public QORIPolyHoleBoundary {
 public:
  /// The default normal stands at the tips that have none, and without `withNormals` at all of them.
  TipHoleBoundary(const QORPolyBodyOverlay& overlay, const HoleCycle& tips, bool withNormals,
                  const QORMathVector& defaultNormal);

  const QORMathVector* GetNormals() const override { return _withNormals ? _normals.data() : nullptr; }

 private:
  bool _withNormals;
};

}  // namespace PolyOverlay
