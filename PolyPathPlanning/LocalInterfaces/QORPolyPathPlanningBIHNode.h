#pragma once

#include "QORBIHNode.h"

/// A node that remembers its box, so that it can tell its free cell: the slab between its planes.
class QORPolyPathPlanningBIHNode : public QORBIHNode {
 public:
  QORPolyPathPlanningBIHNode(const QORBIHTree& tree, QORBIHContent::Ptr content, QORBIHNode* father)
      : QORBIHNode(tree, std::move(content), father), _box(*GetLimits()) {}

  const QORBIHContent::Box& GetBox() const { return _box; }

  // These expand the node.
  bool HasCell() { return GetLeftPlane() < GetRightPlane(); }
  QORBIHContent::Box GetCell() {
    QORBIHContent::Box cell = _box;
    cell[2 * GetDirection()] = GetLeftPlane(), cell[2 * GetDirection() + 1] = GetRightPlane();
    return cell;
  }
  /// Either may be null.
  std::array<QORPolyPathPlanningBIHNode*, 2> GetChildren() {
    return {static_cast<QORPolyPathPlanningBIHNode*>(GetLeftNode()),
            static_cast<QORPolyPathPlanningBIHNode*>(GetRightNode())};
  }

 private:
  std::unique_ptr<QORBIHNode> New(const QORBIHTree& tree, QORBIHContent::Ptr content,
                                  QORBIHNode* father) const override {
    return std::make_unique<QORPolyPathPlanningBIHNode>(tree, std::move(content), father);
  }

  QORBIHContent::Box _box;
};
