#pragma once

#include "QORExport.h"
#include "QORResult.h"

class QORPolyBarGraph;

/// Hears of the edits of a bar graph. `Prepare...` comes before an edit, when all is still readable,
/// `React...` after it. A negative answer to the first `Prepare...` of an edit cancels it; every other
/// negative answer only becomes the edit's code.
class QOR_EXPORT QORPolyBarGraphObserver {
 public:
  virtual ~QORPolyBarGraphObserver() = default;

  virtual HRESULT ReactToAddNode(QORPolyBarGraph&, int /*node*/) { return S_OK; }
  /// The node still has its bars; `PrepareToRemoveBar` follows for each. Not sent for a node that is merged.
  virtual HRESULT PrepareToRemoveNode(QORPolyBarGraph&, int /*node*/) { return S_OK; }
  /// The node of a body bar graph has got another position in one of its frames.
  virtual HRESULT MoveNode(QORPolyBarGraph&, int /*node*/) { return S_OK; }
  virtual HRESULT ReactToAddBar(QORPolyBarGraph&, int /*node1*/, int /*node2*/, int /*bar*/) { return S_OK; }
  /// Also for the bars that go when nodes or bars are merged.
  virtual HRESULT PrepareToRemoveBar(QORPolyBarGraph&, int /*bar*/) { return S_OK; }
  virtual HRESULT PrepareToLinkBar(QORPolyBarGraph&, int /*bar*/, int /*node*/, int /*after*/) {
    return S_OK;
  }
  virtual HRESULT ReactToUnlinkBar(QORPolyBarGraph&, int /*bar*/, int /*node*/, int /*after*/) {
    return S_OK;
  }
  virtual HRESULT PrepareToMergeNodes(QORPolyBarGraph&, int /*kept*/, int /*removed*/) { return S_OK; }
  virtual HRESULT ReactToMergeNodes(QORPolyBarGraph&, int /*kept*/, int /*removed*/) { return S_OK; }
  virtual HRESULT PrepareToMergeBars(QORPolyBarGraph&, int /*node1*/, int /*kept*/, int /*node2*/,
                                     int /*removed*/) {
    return S_OK;
  }
  virtual HRESULT ReactToMergeBars(QORPolyBarGraph&, int /*node1*/, int /*kept*/, int /*node2*/,
                                   int /*removed*/) {
    return S_OK;
  }
  /// Follows `ReactToAddNode` and `ReactToAddBar` of the new ones.
  virtual HRESULT ReactToSplitBar(QORPolyBarGraph&, int /*bar*/, int /*newNode*/, int /*newBar*/) {
    return S_OK;
  }
};

using QORPolyBodyBarGraphObserver = QORPolyBarGraphObserver;
