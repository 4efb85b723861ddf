#pragma once

#include <deque>

#include "QORPolyBodyBarCollapse.h"
#include "QORPolyBodyBarCollapseQMComputer.h"
#include "QORPolyBodyBarPriorityComparer.h"

/// Orders bars by the quadric error of their collapse, and those of equal error by their length.
class QORPolyBodyBarCollapseQMManager final : public QORIPolyBodyBarCache::BarDataManager,
                                              public BarOps::RankingManager {
 public:
  using Bar_Data = QORIPolyBodyBarCache::Bar_Data;
  using Properties = QORPolyBodyBarCollapse::QORIPolyComputeBarCollapseProperties;

  /// What the data of a bar point to.
  struct Record {
    double squareLength = 0, cost = 0;
  };
  /// Null when the bar has no data.
  static const Record* RecordOf(const Bar_Data* bar) {
    return bar ? static_cast<const Record*>(bar->data.pointer) : nullptr;
  }

  explicit QORPolyBodyBarCollapseQMManager(QORPolyBody& body)
      : _computer(zul::MakeShared<QORPolyBodyBarCollapseQMComputer>(body)) {}

  QORPolyBodyBarCollapseQMComputer* GetComputer() const { return _computer.get(); }
  /// The cost depends on where the filters let the survivor go.
  void SetPropertiesComputer(Properties* properties) { _properties = properties; }

  /// The error at the place that the computer found last, which is for this bar.
  double GetLastCost(const Bar_Data& bar) const;

  HRESULT ComputeData(Bar_Data& bar) override;
  void FreeData(const Bar_Data& bar) override;
  int Compare(const Bar_Data* a, const Bar_Data* b) const override;

  double GetRank(const Bar_Data& bar) const override;
  bool IsRankAll() const override { return false; }

 private:
  std::deque<Record> _records;
  std::vector<Record*> _free;
  zul::SharedPtr<QORPolyBodyBarCollapseQMComputer> _computer;
  zul::SharedPtr<Properties> _properties;
};

/// Accepts the bars that are shorter than a length and whose quadric error is at most the square of a
/// tolerance.
class QORPolyBodyBarCollapseQMFilter final : public QORPolyBodyBarCollapse::Filter {
 public:
  QORPolyBodyBarCollapseQMFilter(const CollapseInput<2>& input,
                                 const QORPolyBodyBarCollapseQMManager& manager)
      : _squareLength(input.maxLength * input.maxLength),
        _squareError(input.tolerance * input.tolerance),
        _manager(manager) {}

  bool IsAFuturCandidate(const QORIPolyBodyBarCache::Bar_Data& bar) override {
    const auto* const record = QORPolyBodyBarCollapseQMManager::RecordOf(&bar);
    return record && _squareError >= record->cost;
  }
  /// While the bar waited, the place that its error stands for may have been refused, and an end taken.
  bool IsEligibleBarToCollapse(const QORIPolyBodyBarCache::Bar_Data& bar, bool, double,
                               const QORMathPoint&) override {
    return _squareLength > BarSquareLength(bar) && _squareError >= _manager.GetLastCost(bar);
  }

 private:
  const double _squareLength, _squareError;
  const QORPolyBodyBarCollapseQMManager& _manager;
};
