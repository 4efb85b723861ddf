#pragma once

#include <memory>

#include "QORResult.h"

class QORPolyBodyBarGraph;

/// Merges two nodes of a body bar graph so that only triangles are left: each triangle on a bar between them
/// loses one of its other sides. It decides nothing about geometry.
class QORPolyBodyBarGraphCollapser {
 public:
  class Observer {
   public:
    virtual ~Observer() = default;
    virtual void PrepareToCollapse(const QORPolyBodyBarGraph& graph, int kept, int merged) = 0;
    virtual void ReactToCollapse(const QORPolyBodyBarGraph& graph, int kept, int merged) = 0;
  };

  /// With either flag, a triangle whose other sides both lie on edges or on the boundary does not stop a
  /// collapse: the two are merged.
  QORPolyBodyBarGraphCollapser(QORPolyBodyBarGraph& graph, bool force, bool mergeEdgeBars);

  /// The nodes need not be neighbours. S_FALSE when the collapse is refused. Nothing has changed then, nor
  /// when an observer of the graph refuses the merge.
  HRESULT Collapse(int kept, int merged);

 private:
  struct Analysis {
    bool isBlocked = false;  ///< the other sides of a triangle both lie on edges or on the boundary
    /// They lie there or on cuts. Neither may simply go then: the two have to be merged.
    bool isEnclosed = false;
    bool isShared = false;  ///< the two triangles lie on the same bars
    int sideBars[2] = {};   ///< those that go
  };
  Analysis AnalyseCollapseBar(int bar, int kept, int merged) const;
  HRESULT MergeParallelBars(int node);
  HRESULT RemoveLooseBars(int node);

  QORPolyBodyBarGraph& _graph;
  std::unique_ptr<Observer> _debugObserver;
  bool _isForced;
};
