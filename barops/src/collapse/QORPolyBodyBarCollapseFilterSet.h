#pragma once

#include "BarOpsBars.h"
#include "QORPolyBodyBarCollapse.h"
#include "QORPolyBodyBarVertexDataComputer.h"

namespace BarOps {

/// Which vertex of a bar survives its collapse, and where it goes.
struct CollapsePosition {
  bool keepFirst = true;
  double ratio = 0.5;  ///< from the first vertex, 0, to the second, 1
  QORMathPoint point;
};

/// Whether the survivor leaves its place.
inline bool Moves(bool keepFirst, double ratio) { return ratio != (keepFirst ? 0 : 1); }

}  // namespace BarOps

/// The filters of a collapse, with the rules that decide together with them whether and how a bar collapses.
class QORPolyBodyBarCollapseFilterSet {
 public:
  using Bar_Data = QORIPolyBodyBarCache::Bar_Data;
  using Filter = QORPolyBodyBarCollapse::Filter;

  explicit QORPolyBodyBarCollapseFilterSet(QORPolyBodyBarVertexDataComputer* computer)
      : _computer(computer) {}

  bool IsAFuturCandidate(const Bar_Data& bar) const;
  /// Whether the bar can collapse now; `position` is the last one that was tried.
  bool IsCollapseEligible(const Bar_Data& bar, BarOps::CollapsePosition& position) const;

  BarOps::FilterList<Filter> members;

 private:
  /// What the cells of the body and the locked vertices allow.
  bool ComputeCollapsePosition(const Bar_Data& bar, bool& keepFirst, double& ratio) const;
  HRESULT ComputeCollapsePoint(const Bar_Data& bar, double ratio, QORMathPoint& point) const;
  /// Computes the point, and asks the filters.
  bool IsAccepted(const Bar_Data& bar, BarOps::CollapsePosition& position) const;

  zul::SharedPtr<QORPolyBodyBarVertexDataComputer> _computer;
};
