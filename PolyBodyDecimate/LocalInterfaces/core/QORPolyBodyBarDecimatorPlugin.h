#pragma once

#include "QORRawColl.h"
#include "QORResult.h"

class QORPolyBodyBarGraph;

/// The part of a decimation that chooses bars and collapses them. S_FALSE always means "nothing" or
/// "refused".
class QORPolyBodyBarDecimatorPlugin {
 public:
  virtual ~QORPolyBodyBarDecimatorPlugin() = default;

  virtual HRESULT Initialize(QORPolyBodyBarGraph& graph) = 0;
  /// The bars of the next step.
  virtual HRESULT GetBarsToCollapse(QORRawCollint& bars) = 0;
  virtual HRESULT SelectBar(int& bar) = 0;
  virtual HRESULT CollapseBar(int bar) = 0;
  virtual HRESULT Release() = 0;
  /// Which end of the bar stays; both are 0 when the bar must not collapse.
  virtual HRESULT GetMergeNodes(int bar, int& kept, int& removed) = 0;

  // The events of the graph during a collapse.
  virtual HRESULT PrepareToMergeNodes(int kept, int removed) = 0;
  virtual HRESULT ReactToMergeNodes(int kept, int removed) = 0;
  virtual HRESULT PrepareToRemoveBar(int bar) = 0;
};
