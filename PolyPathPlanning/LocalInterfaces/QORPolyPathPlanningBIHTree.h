#pragma once

#include "QORBIHTree.h"
#include "QORPolyPathPlanningBIHNode.h"

/// The hierarchy in whose free cells a point finds its way.
class QORPolyPathPlanningBIHTree : public QORBIHTree {
 public:
  QORPolyPathPlanningBIHNode* GetRoot() const {
    return static_cast<QORPolyPathPlanningBIHNode*>(QORBIHTree::GetRoot());
  }

 private:
  std::unique_ptr<QORBIHNode> CreateRoot(QORBIHContent::Ptr content) override {
    return std::make_unique<QORPolyPathPlanningBIHNode>(*this, std::move(content), nullptr);
  }
};
