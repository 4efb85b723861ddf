#pragma once

#include <atomic>
#include <deque>
#include <memory>
#include <mutex>
#include <shared_mutex>
#include <string>
#include <unordered_map>
#include <vector>

#include <array>
#include "QORPolyPPRRTNode.h"
#include "QORResult.h"

class QORDynamicKDTree;
struct QORDynamicKDTreeNode;

/// A random tree of configurations, each reached from its parent along a free segment. It owns its nodes. Any
/// number of threads may ask for near nodes while others insert; none of them waits for another.
class QOR_EXPORT QORPolyPPRRT : public QORPolyRefCounted {
 public:
  /// Walks over a tree that nobody changes: depth first, a node before its children, these in their order.
  class QOR_EXPORT Visitor {
   public:
    virtual ~Visitor() = default;
    /// Returns false to leave out what is below this node.
    virtual bool DoVisit(QORPolyPPRRTNode& /*node*/) { return true; }
    void Start(const QORPolyPPRRT& tree);
    void Start(QORPolyPPRRTNode& node);
  };

  struct PPNodeAndDist_st {
    QORPolyPPRRTNode* node;
    double distance;
  };

  /// Only a tree made with `withPicker` can hand out random nodes.
  explicit QORPolyPPRRT(bool withPicker = false);
  static zul::SharedPtr<QORPolyPPRRT> Create(bool withPicker = false) {
    return zul::MakeShared<QORPolyPPRRT>(withPicker);
  }

  /// Makes the root, once. Here and below, E_INVALIDARG for a configuration that is null or not finite.
  HRESULT Initialize(const QORPolyPPPositionPtr& start);
  /// Does the same. The index grows with the nodes, so it needs no limits of the space.
  HRESULT Initialize(const QORPolyPPPositionPtr& start, const double* /*low*/, const double* /*high*/) {
    return Initialize(start);
  }
  /// Adds a node and writes it, unless `node` is null. If the configuration is in the tree already, returns
  /// S_FALSE and writes its node. `costToParent` is the length of the new edge, for those who look for short
  /// ways.
  HRESULT AddConfiguration(const QORPolyPPPositionPtr& configuration, QORPolyPPRRTNode* parent,
                           QORPolyPPRRTNode** node = nullptr, double costToParent = 0.0);
  /// Gives the node a new parent if that makes its way from the root shorter, and takes the gain over to all
  /// nodes below it.
  bool Rewire(QORPolyPPRRTNode& node, QORPolyPPRRTNode& newParent, double costToParent,
              QORPolyPPRRTNode*& oldParent);
  /// Hides a node from all searches for near nodes; ways that lead over it stay. Returns S_FALSE for a node
  /// that is removed already, and E_FAIL for the root.
  HRESULT RemoveNode(QORPolyPPRRTNode& node);

  // The next three return E_FAIL for a tree without a root, and for a configuration that is null or has not
  // as many coordinates. `useDistance` takes the problem's own distance instead of the plain one.

  /// Writes the nearest node, or null if there is none.
  HRESULT GetNearestNeighbor(const QORPolyPPPosition* configuration, QORPolyPPRRTNode*& node,
                             bool useDistance = true) const;
  /// Writes all nodes within a radius, the nearest first.
  HRESULT GetNearestNeighbors(const QORPolyPPPosition* configuration, double radius,
                              std::vector<QORPolyPPRRTNode*>& nodes, bool useDistance = true) const;
  /// Writes the nearest nodes into an array of `count` pointers, the nearest one last. If the tree has fewer
  /// nodes, the first pointers are null.
  HRESULT GetNearestNeighbors(const QORPolyPPPosition* configuration, QORPolyPPRRTNode** nodes, int count,
                              bool useDistance = true) const;

  // These look through a part of an index of the caller's, in which nodes are filed under the images that the
  // configuration space gives of them: all that is below one of the index's nodes, so any number of parts can
  // be searched one after the other. Nothing below is nearer than `lowerBound`, which is 0 if it is not
  // known. `distance` is how near a node must be to count, and becomes smaller with what is found.
  // E_INVALIDARG without a configuration, and E_FAIL if its space has no images.

  /// Replaces `nearest` if there is a nearer one.
  HRESULT Search(const QORDynamicKDTreeNode* from, const QORPolyPPPosition* configuration,
                 QORPolyPPRRTNode*& nearest, double lowerBound, double& distance,
                 bool useDistance = true) const;
  /// Adds all nodes within a radius to those found before, the nearest first, whose distance is written.
  HRESULT Search(const QORDynamicKDTreeNode* from, const QORPolyPPPosition* configuration,
                 std::deque<PPNodeAndDist_st>& nodes, double radius, double lowerBound, double& distance,
                 bool useDistance = true) const;
  /// Keeps the nearest nodes in an array of `count` pointers, the nearest one last, with their distances in
  /// another one. Pointers that are null count as free. Once none is left, the largest distance is written.
  HRESULT Search(const QORDynamicKDTreeNode* from, const QORPolyPPPosition* configuration,
                 QORPolyPPRRTNode** nodes, double* distances, int count, double lowerBound, double& distance,
                 bool useDistance = true) const;

  /// Returns a random node. Those that were picked often become less likely: the weight of a node is 1 / (1 +
  /// picks). Returns null without a picker, and in a tree with nothing but its root.
  QORPolyPPRRTNode* GetRandomNode();
  /// Returns the nodes without children, depth first.
  std::vector<QORPolyPPRRTNode*> GetLeafs() const;

  QORPolyPPRRTNode* GetRoot() const { return _root; }  ///< null before `Initialize`
  /// Returns the node that was inserted last, at first the root.
  QORPolyPPRRTNode* GetLastInsertedNode() const { return _latest; }
  /// Returns the node at which a solver left this tree on its last way. It is null before that, or if the way
  /// did not use the tree.
  QORPolyPPRRTNode* aGetLastInsertedNode() const { return _target; }
  void SetTarget(QORPolyPPRRTNode* node) { _target = node; }
  /// Returns the number of configurations that were added and not removed. The root does not count.
  unsigned GetNbAddedConfig() const;
  /// Writes the box around all configurations that were ever in the tree.
  void CopyMinimalBox(std::vector<double>& low, std::vector<double>& high) const;
  /// Writes the same box into two arrays, low and high, which have room for all coordinates.
  void GetMinimalBox(double* const box[2]) const;
  /// Returns the tree's own two arrays without a lock, so only for a tree that nobody is changing.
  std::array<const double*, 2> GetMinimalBox() const { return {_low.data(), _high.data()}; }
  /// Returns the root with everything below it as `QORPolyPPRRTNode::toJSON` does.
  std::string toJson() const;

 private:
  friend class QORPolyPPRRTNode;
  class RandomNodePicker;
  class NearNodes;
  ~QORPolyPPRRT() override;
  QORPolyPPRRTNode& MakeNode(const QORPolyPPPositionPtr& configuration, QORPolyPPRRTNode* parent,
                             double costToParent);
  void UpdateIndex();
  /// Shows it all nodes that may be near enough.
  HRESULT Search(const QORPolyPPPosition* configuration, bool useDistance, NearNodes& near) const;
  /// Does the same with a part of an index that holds for the distance asked for.
  static void SearchIndex(const QORDynamicKDTreeNode& from, const QORPolyPPCartesianProduct& space,
                          const QORPolyPPPosition& configuration, NearNodes& near);
  static HRESULT Search(const QORDynamicKDTreeNode* from, const QORPolyPPPosition* configuration,
                        bool useDistance, NearNodes& near);

  mutable std::shared_mutex _lock;      ///< for the next members: exclusive for changes
  std::deque<QORPolyPPRRTNode> _nodes;  ///< the root first, removed ones included
  std::unordered_map<const QORPolyPPPosition*, QORPolyPPRRTNode*> _configurations;  ///< without removed ones
  std::unique_ptr<RandomNodePicker> _picker;                                        ///< may be null
  std::vector<double> _low, _high;                                                  ///< the minimal box
  std::atomic<QORPolyPPRRTNode*> _root = nullptr, _target = nullptr;

  // What near nodes are found by: an index, and the way back from the latest node to the last one in it.
  std::atomic<QORPolyPPRRTNode*> _latest = nullptr;
  std::unique_ptr<QORDynamicKDTree> _index;  ///< null when the distance gives no images to file nodes under
  std::mutex _indexing;                      ///< held by the thread that adds to the index
  std::atomic<int> _nbIndexed = 0;           ///< the first so many nodes are in it
};
