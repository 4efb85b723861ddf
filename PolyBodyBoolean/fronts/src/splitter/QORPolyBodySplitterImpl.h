#pragma once

#include <map>
#include <memory>

#include "PolyOverlayCellsToDivide.h"
#include "PolyOverlayHeldOperands.h"
#include "QORPolyBodyBooleanImpl.h"
#include "QORPolyBodySplitter.h"
#include "QORPolyOverlayDebug.h"
#include "QORProgressCallback.h"

/// Overlays the two operands of a `QORPolyBodySplitter`, and chooses how each result is built from that.
/// Plain solids that are split without a tolerance need no overlay until both sides are asked for in one
/// body.
class QORPolyBodySplitterImpl {
 public:
  ~QORPolyBodySplitterImpl() { DropOverlay(); }

  void SetOptions(const QORPolyBodySplitter::Options& options);
  HRESULT Run(int toolTag);
  HRESULT GetResult(QORPolyBody*& result, QORPolyBodySplitter::Status& status,
                    QORPolyBodyNaryObserver* observer, int side);

  PolyOverlay::HeldOperands operands;
  std::function<bool(const QORPolyCell&)> isToDivide;  ///< empty: all cells
  zul::SharedPtr<QORProgressCallback> progress;

 private:
  void DropOverlay();
  /// Prepares the results of both sides as a boolean of two bodies would begin. After a failure, only an
  /// overlay will do.
  HRESULT RunWithoutOverlay();
  HRESULT BuildWithoutOverlay(zul::SharedPtr<QORPolyBody>& result, QORPolyBodyNaryObserver* observer,
                              int side) const;
  HRESULT RunOverlay();
  void ApplyDimensionDefault();
  bool TakesPasses() const;
  bool KeepsUntouched() const { return _options.GetMode() == QORPolyBodySplitter::Options::eKeepUntouched; }
  /// Without a tolerance, faces that lie on each other but for rounding cross along many lines that mean
  /// nothing. Returns true if the code may be due to that, and no attempt has taken them for equal yet.
  bool CanRunWithinRounding(HRESULT code) const;
  HRESULT RunWithinRounding();
  /// Takes for equal what differs by no more than `rounding`, if that is not 0.
  HRESULT RunIteratively(double rounding);
  HRESULT RunBuilder(bool toolIsWire);
  bool IsActifIterativePass(const PolyOverlay::Triangle& triangle) const;

  HRESULT Build(QORPolyBody*& result, QORPolyBodySplitter::Status& status, QORPolyBodyNaryObserver* observer,
                int side);
  HRESULT BuildByRules(QORPolyBody*& result, QORPolyBodyNaryObserver* observer, int side);
  HRESULT BuildByCombining(QORPolyBody*& result, QORPolyBodySplitter::Status& status,
                           QORPolyBodyNaryObserver* observer, int side);

  QORPolyBodySplitter::Options _options;
  std::unique_ptr<QORPolyOverlayDebug> _debug;       ///< that of the last run; null unless somebody watches
  std::shared_ptr<QORPolyBodyOverlay> _overlay;      ///< null unless the last run has made one
  std::unique_ptr<QORPolyBodyBooleanImpl> _boolean;  ///< null unless it can do without one
  std::map<int, zul::SharedPtr<QORPolyBody>> _readyResults;  ///< of `_boolean`, by side, to be given out once
  int _split = 0;                                            ///< the index of the operand that is split
  bool _isWithinRounding = false;
  bool _isCutByRules = false;  ///< the tolerant splitter operator has run on the overlay
  PolyOverlay::CellsToDivide _cellsToDivide;
};
