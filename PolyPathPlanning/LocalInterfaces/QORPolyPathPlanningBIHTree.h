#pragma once

#include "QORBIHTree.h"
#include "QORPolyPathPlanningBIHNode.h"

/// The hierarchy in whose free cells a point finds its way.
class QORPolyPathPlanningBIHTree : public QORBIHTree {
 public:
  /// `effort` is the share of the usual size at which the tree is exhausted.
  explicit QORPolyPathPlanningBIHTree(double effort) { _mostItems = SizeFor(effort); }
  static std::size_t SizeFor(double effort) { return static_cast<std::size_t>(effort * MostItems); }
  QORPolyPathPlanningBIHNode* GetRoot() const {
    return static_cast<QORPolyPathPlanningBIHNode*>(QORBIHTree::GetRoot());
  }

 private:
  std::unique_ptr<QORBIHNode> CreateRoot(QORBIHContent::Ptr content) override {
    return std::make_unique<QORPolyPathPlanningBIHNode>(*this, std::move(content), nullptr);
  }
};
