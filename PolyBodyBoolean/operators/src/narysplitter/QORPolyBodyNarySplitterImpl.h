#pragma once

#include <optional>
#include <set>
#include <sstream>

#include "PolyOverlayHeldOperands.h"
#include "PolyOverlayKeySet.h"
#include "PolyOverlayKeys.h"
#include "QORIPolyNarySplitterJsonReplay.h"
#include "QORProgressCallback.h"

class QORPolyOverlayDebug;
class QORPolyOverlayVolume;

/// The inputs of the n-ary splitter, and the stages of a run:
///
/// 1. the solid and the splitters are cut along each other;
/// 2. the patches of the splitters that divide nothing are forced out of play;
/// 3. what is left of the splitters is cut along the other splitters;
/// 4. the pieces are numbered, the tiny ones merged, and the body is built.
class QORPolyBodyNarySplitter::Impl {
 public:
  HRESULT Run();

  PolyOverlay::HeldOperands operandToSplit;  ///< one, or none until it is set
  PolyOverlay::HeldOperands splitters;
  QORIPolyNarySplitterJsonReplay::SplitterInfo splitterInfo;
  std::shared_ptr<Options> options;  ///< null until they are set
  zul::SharedPtr<QORProgressCallback> progress;
  QORPolyBodyNaryObserver* observer = nullptr;
  zul::SharedPtr<QORPolyBody> result;

 private:
  class DesactivationOperator;
  class ResultBuilder;
  using Operands = PolyOverlay::KeySet<int>;

  /// The index of the solid among the operands of the overlay.
  static constexpr int SplitNumber = 0;

  HRESULT RunStages(const QORMathTransformation* frame, QORProgressCallback* stagesProgress);
  HRESULT PrepareOverlay(const QORMathTransformation*& frame);
  void DumpInputs(std::ostream& text) const;
  HRESULT InitCellsToDivide();
  HRESULT AddCellsToDivide(const QORPolyCell* cell, std::set<unsigned>& cellIds) const;
  HRESULT ComputeSplitterVsSplit(QORProgressCallback& stageProgress);
  HRESULT EnsureVolumeImageConsistency();
  HRESULT ComputeNonIgnoredConformity(QORProgressCallback& stageProgress);
  HRESULT ComputeWNAndRemoveSmallElement(const QORMathTransformation* frame);

  int GetOperandOfCell(unsigned cellId) const;
  /// Returns true if the operand may divide the cell of the solid that has this id.
  bool Allows(int operand, unsigned cellId) const {
    return !_cellsToDivide[operand] || _cellsToDivide[operand]->contains(cellId);
  }
  /// Returns true if some operand may divide the volume of the solid. The solid counts as one of them.
  bool IsToDivide(const QORPolyOverlayVolume& volume) const;
  template <class Key>
  Operands GetElementOperands(const Key& key) const;
  template <class Key>
  bool CanBeDividedBy(const Key& key, const Operands& operands) const;

  const std::shared_ptr<QORIPolyNarySplitterJsonReplay> _recorder =
      PolyJSON::Replay::NewRecorder<QORIPolyNarySplitterJsonReplay>();  ///< null when nobody records

  // These last for one run.
  std::shared_ptr<QORPolyOverlayDebug> _debug;
  std::shared_ptr<QORPolyBodyOverlay> _overlay;
  /// By operand: the ids of the cells that it may divide; nothing for all.
  std::vector<std::optional<std::set<unsigned>>> _cellsToDivide;
};
