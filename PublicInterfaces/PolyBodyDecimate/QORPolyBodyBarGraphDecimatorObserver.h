#pragma once

#include "QORExport.h"
#include "QORRawColl.h"

class QORPolyBodyBarGraph;

/// Follows the decimation of a bar graph, bar by bar.
class QOR_EXPORT QORPolyBodyBarGraphDecimatorObserver {
 public:
  virtual ~QORPolyBodyBarGraphDecimatorObserver() = default;

  virtual void ReactToSetDeviation(double /*deviation*/, double /*edgeDeviation*/) {}
  /// True when the whole boundary is frozen.
  virtual void ReactToFreezeBoundaryBars(bool) {}
  virtual void ReactToSetConstraints(unsigned /*count*/, const double* /*weights*/) {}
  virtual void ReactToStart(const QORPolyBodyBarGraph&) {}
  /// The bars of one step.
  virtual void PrepareToCollapseBars(const QORRawCollint& /*bars*/) {}
  /// The cost is a sum of squared distances.
  virtual void PrepareToCollapseBar(unsigned /*bar*/, double /*cost*/, double /*squareLength*/) {}
  virtual void ReactToRejectedBar(unsigned /*bar*/) {}
  virtual void ReactToCollapseBars() {}
  virtual void ReactToEnd(const QORPolyBodyBarGraph&) {}
};
