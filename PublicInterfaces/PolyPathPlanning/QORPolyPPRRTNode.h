#pragma once

#include <atomic>
#include <string>
#include <vector>

#include "QORDynamicKDTreePoint.h"
#include "QORPolyPPPosition.h"

class QORPolyPPRRT;

/// One configuration of a tree and its place there. Places change under the tree's lock only.
class QOR_EXPORT QORPolyPPRRTNode : public QORDynamicKDTreePoint {
 public:
  /// Only the tree calls this, since it makes all its nodes.
  QORPolyPPRRTNode(QORPolyPPRRT& tree, QORPolyPPRRTNode* parent, QORPolyPPPositionPtr configuration,
                   QORPolyPPRRTNode* previous);
  ~QORPolyPPRRTNode() override;
  // Returns a coordinate of the configuration.
  const double& operator[](int index) const override;
  unsigned Dimension() const override;

  const QORPolyPPPositionPtr& GetConfiguration() const { return _configuration; }
  QORPolyPPRRT& GetTree() const { return _tree; }
  QORPolyPPRRTNode* GetParent() const { return _parent; }  ///< null for the root
  bool IsRemoved() const { return _removed; }

  // Children may be read, and nodes change their places, only while no other thread changes the tree.
  const std::vector<QORPolyPPRRTNode*>& GetChildren() const { return _children; }
  int GetNbChildren() const { return static_cast<int>(_children.size()); }
  /// Returns a child by its number, counted from 1, or null beyond them.
  QORPolyPPRRTNode* GetChild(unsigned index) const {
    return index - 1 < _children.size() ? _children[index - 1] : nullptr;
  }
  /// Removes a child, which keeps its way to the root, but is missed by walks from above.
  void RemoveChild(const QORPolyPPRRTNode* child) { std::erase(_children, child); }
  /// Moves the node below another one. Refuses the node itself, one below it and one of another tree. Costs
  /// stay as they are.
  bool ChangeParent(QORPolyPPRRTNode* parent);

  /// Counts extensions from here that reached nothing.
  int AddFailed(int count) { return _failed += count; }
  int GetNbFailed() const { return _failed; }
  /// Marks that an obstacle is near: samples farther than the radius are little use from here. The first
  /// radius stays.
  void IsOnCSpace(double radius);
  bool OnContactSpace() const { return _radius >= 0; }
  double GetRadius() const { return OnContactSpace() ? _radius.load() : 0.0; }

  double GetCostToParent() const { return _costToParent; }
  double GetCostToRoot() const { return _costToRoot; }
  void SetCostToParent(double cost) { _costToParent = cost; }
  void SetCostToRoot(double cost) { _costToRoot = cost; }

  /// Returns indented JSON: an object that holds the objects of the children, if they are wanted. No other
  /// thread may change the tree meanwhile.
  std::string toJSON(bool withChildren) const;

 private:
  friend class QORPolyPPRRT;
  void AddChild(QORPolyPPRRTNode* child);
  /// Sums up the costs to the root again, here and below.
  void UpdateSubtreeCosts();

  QORPolyPPRRT& _tree;
  QORPolyPPPositionPtr _configuration;
  QORPolyPPRRTNode* const _previous;  ///< the node made before this one; null for the root
  const int _number;                  ///< in the order of making, from 1
  std::atomic<QORPolyPPRRTNode*> _parent;
  std::vector<QORPolyPPRRTNode*> _children;  ///< in order of attachment
  std::atomic<bool> _removed = false;
  std::atomic<int> _failed = 0;
  std::atomic<double> _radius = -1;  ///< below 0: no obstacle met here
  std::atomic<double> _costToParent = 0, _costToRoot = 0;
};
