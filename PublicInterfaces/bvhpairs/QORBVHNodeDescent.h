#pragma once

#include "QORBVHNodeConst.h"
#include "QORResult.h"

/// Walks one tree, depth first; what happens at a node is up to the caller's processor.
class QOR_EXPORT QORBVHNodeDescent {
 public:
  class BVHNodeProcessor {
   public:
    virtual ~BVHNodeProcessor() = default;
    /// Whether to walk a child of an entered node.
    virtual bool AcceptChild(const QORBVHNodeConst&) { return true; }
    /// True: on to the children. False: the node is processed.
    virtual bool MustDescend(const QORBVHNodeConst&) = 0;
    /// Anything but 0 ends the walk.
    virtual HRESULT ProcessNode(const QORBVHNodeConst&) = 0;
  };

  /// S_FALSE when the processor ended the walk, else S_OK.
  HRESULT Descend(const QORBVHNodeConst& node, BVHNodeProcessor& processor) const;
};
