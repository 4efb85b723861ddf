#pragma once

#include "QORResult.h"

class QORMathTransformation;
class QORPolyBody;
class QORPolyBodyNaryObserver;
class QORPolyBodyOverlay;
class QORPolyOverlayDebug;

/// Splits one of the two operands of an overlay by the other, from contacts that were found in one run and
/// are not cut yet. One `Run` serves any number of calls of `BuildResult`. Pointers may be null.
class QORPolyOverlaySplitterOperatorTol {
 public:
  /// Unless the operand is a solid or `wholeOverlay` is set, the tool is not cut.
  QORPolyOverlaySplitterOperatorTol(unsigned operand, bool wholeOverlay)
      : _operand(operand), _wholeOverlay(wholeOverlay) {}

  /// A lump of a solid that a surface leaves whole while it cuts others lies on both sides, not on none.
  void SetKeepWholeLumps(bool on) { _keepsWholeLumps = on; }

  /// Keeps the curves along which the operand passes through the tool, and cuts along them. With
  /// `keepContacts`, also those that end in the middle of both.
  HRESULT Run(QORPolyBodyOverlay& overlay, bool keepContacts, QORPolyOverlayDebug* debug) const;
  /// The side is a `PolyOverlay::SelectedSide`. The caller releases the result, which is null when it is
  /// empty.
  HRESULT BuildResult(QORPolyBodyOverlay& overlay, const QORMathTransformation* transformation, int side,
                      QORPolyBody*& result, QORPolyBodyNaryObserver* observer,
                      QORPolyOverlayDebug* debug) const;

 private:
  unsigned _operand;
  bool _wholeOverlay;
  bool _keepsWholeLumps = false;
};
