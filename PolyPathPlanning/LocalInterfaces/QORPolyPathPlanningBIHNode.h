#pragma once

#include "QORBIHNode.h"

/// A node that remembers its box, so that it can tell its free cell: the slab between its planes.
class QORPolyPathPlanningBIHNode : public QORBIHNode {
 public:
  QORPolyPathPlanningBIHNode(const QORBIHTree& tree, QORBIHContent::Ptr content, QORBIHNode* father)
      : QORBIHNode(tree, std::move(content), father), _box(QORBIHContent::ToBox(GetLimits())) {}

  const QORBIHContent::Box& GetBox() const { return _box; }
  QORPolyPathPlanningBIHNode* GetFather() const {
    return static_cast<QORPolyPathPlanningBIHNode*>(QORBIHNode::GetFather());
  }
  /// Returns true if it is plain that no free cell of a node that is not expanded touches this piece of its
  /// side.
  bool IsShut(const QORBIHContent::Box& portal) const {
    constexpr unsigned Few = 32;  // among more, looking for one that shuts it costs more than it saves
    return GetContent()->Size() <= Few && GetContent()->IsKnownOccupied(portal);
  }

  // These operations expand the node first.
  bool HasCell() { return GetLeftPlane() < GetRightPlane(); }
  QORBIHContent::Box GetCell() {
    QORBIHContent::Box cell = _box;
    cell[2 * GetDirection()] = GetLeftPlane(), cell[2 * GetDirection() + 1] = GetRightPlane();
    return cell;
  }
  /// Returns the two children, either of which may be null.
  std::array<QORPolyPathPlanningBIHNode*, 2> GetChildren() {
    return {static_cast<QORPolyPathPlanningBIHNode*>(GetLeftNode()),
            static_cast<QORPolyPathPlanningBIHNode*>(GetRightNode())};
  }

  /// The place where the search that came here last keeps its record of the cell.
  unsigned record = 0;

 private:
  std::unique_ptr<QORBIHNode> New(const QORBIHTree& tree, QORBIHContent::Ptr content,
                                  QORBIHNode* father) override {
    return std::make_unique<QORPolyPathPlanningBIHNode>(tree, std::move(content), father);
  }

  QORBIHContent::Box _box;
};
