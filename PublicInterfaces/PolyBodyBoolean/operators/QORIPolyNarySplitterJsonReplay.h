#pragma once

#include <map>
#include <vector>

#include "PolyJSONReplay.h"
#include "QORPolyBodyNarySplitter.h"
#include "QORPolyBodyOperandInfo.h"

/// Records the runs of `QORPolyBodyNarySplitter`. The client's library implements it.
class QOR_EXPORT QORIPolyNarySplitterJsonReplay : public PolyJSON::IReplay {
 public:
  /// The tags of the splitters that may divide a cell, for each cell that has some.
  using SplitterInfo = std::map<QORPolyCell*, std::vector<int>>;

  /// Called when a run has its operands together. All arguments are those that the operator works with.
  virtual HRESULT RecordInputs(const std::shared_ptr<QORPolyBodyOperandInfo>& operandToSplit,
                               const std::vector<QORPolyBodyOperandInfo>& splitters,
                               const std::shared_ptr<QORPolyBodyNarySplitter::Options>& options,
                               const SplitterInfo& splitterInfo) = 0;
  /// Called when a run has succeeded with a body.
  virtual HRESULT RecordResult(QORPolyBody* result) = 0;

  /// "NarySplitter"
  static const char* GetName();
};
