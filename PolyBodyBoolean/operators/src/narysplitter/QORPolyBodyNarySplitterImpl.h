#pragma once

#include <optional>
#include <set>
#include <sstream>

#include "PolyOverlayKeySet.h"
#include "PolyOverlayKeys.h"
#include "QORPolyBodyNarySplitter.h"
#include "QORPolyBodyOperandInfo.h"
#include "QORProgressCallback.h"

class QORPolyOverlayDebug;

/// The inputs of the n-ary splitter, and the stages of a run:
///
/// 1. the solid and the splitters are cut along each other;
/// 2. the patches of the splitters that divide nothing are forced out of play;
/// 3. what is left of the splitters is cut along the other splitters;
/// 4. the pieces are numbered, the tiny ones merged, and the body is built.
class QORPolyBodyNarySplitter::Impl {
 public:
  HRESULT Run();

  std::optional<QORPolyBodyOperandInfo> operandToSplit;
  std::vector<QORPolyBodyOperandInfo> splitters;
  std::vector<std::pair<QORPolyCell*, int>> splitterInfo;  ///< a cell, and the tag of one that may divide it
  std::optional<Options> options;
  zul::SharedPtr<QORProgressCallback> progress;
  QORPolyBodyNaryObserver* observer = nullptr;
  zul::SharedPtr<QORPolyBody> result;

 private:
  class DesactivationOperator;
  class ResultBuilder;
  using Operands = PolyOverlay::KeySet<int>;

  /// The index of the solid among the operands of the overlay.
  static constexpr int SplitNumber = 0;

  HRESULT RunStages(const QORMathTransformation* frame);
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
  template <class Key>
  Operands GetElementOperands(const Key& key) const;
  template <class Key>
  bool CanBeDividedBy(const Key& key, const Operands& operands) const;

  // These last for one run.
  std::shared_ptr<QORPolyOverlayDebug> _debug;
  std::shared_ptr<QORPolyBodyOverlay> _overlay;
  /// By operand: the ids of the cells that it may divide; nothing for all.
  std::vector<std::optional<std::set<unsigned>>> _cellsToDivide;
};
