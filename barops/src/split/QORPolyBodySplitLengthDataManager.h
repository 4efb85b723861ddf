#pragma once

#include "QORPolyBodyBarPriorityComparer.h"
#include "QORPolyBodySplitRefiner.h"

/// Orders bars by their length; their data are its square.
class QORPolyBodySplitLengthDataManager final : public QORPolyBodySplitRefiner::BarDataManager,
                                                public BarOps::RankingManager {
 public:
  using Bar_Data = QORIPolyBodyBarCache::Bar_Data;

  QORPolyBodySplitLengthDataManager(double squareLength, bool splitInTheMiddle)
      : _squareLength(squareLength), _splitInTheMiddle(splitInTheMiddle) {}

  HRESULT ComputeData(Bar_Data& bar) override;
  int Compare(const Bar_Data* a, const Bar_Data* b) const override;
  int TolCompare(const Bar_Data* a, const Bar_Data* b) const override;
  /// Of the n pieces that the bar needs, n / 2, rounded down, lie before the cut.
  double ComputeBestSplitRatio(const Bar_Data& bar) override;

  double GetRank(const Bar_Data& bar) const override { return bar.data.value; }
  bool IsRankAll() const override { return true; }

 private:
  double _squareLength;  ///< of the longest bar that may stay
  bool _splitInTheMiddle;
};
