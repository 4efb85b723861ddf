#pragma once

#include "PolyFunctionRef.h"
#include "PolyOverlayForward.h"
#include "PolyOverlayWalk.h"

namespace PolyOverlay {

/// The explicit bars that end at a tip.
class ElementSetWithIterator : public DistinctWalk<QORPolyOverlayBar*> {
 public:
  using Filter = Poly::FunctionRef<bool(QORPolyOverlayBar*)>;

  /// Bars without a record get one, unless `existingOnly` is set.
  explicit ElementSetWithIterator(bool existingOnly) : _existingOnly(existingOnly) {}
  ElementSetWithIterator(const QORPolyOverlayTip* tip, bool existingOnly) : _existingOnly(existingOnly) {
    Begin(tip);
  }
  /// Without a tip it gathers around the same vertex as the last time.
  void Begin(const QORPolyOverlayTip* tip = nullptr, Filter filter = {});

 private:
  bool _existingOnly;
  QORPolyOverlayCell* _cell = nullptr;
  int _vertex = 0;
};

}  // namespace PolyOverlay
