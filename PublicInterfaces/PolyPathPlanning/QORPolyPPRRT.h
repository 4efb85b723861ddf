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

/// A random tree of configurations, each reached from its parent along a free segment. It owns its nodes. Any
/// number of threads may ask for near nodes while others insert; none of them waits for another.
class QOR_EXPORT QORPolyPPRRT : public QORPolyRefCounted {
 public:
  /// Walks over a tree that nobody changes: depth first, a node before its children, these in their order.
  class QOR_EXPORT Visitor {
   public:
    virtual ~Visitor() = default;
    /// With false the walk goes on beside this node instead of below it.
    virtual bool DoVisit(QORPolyPPRRTNode& /*node*/) { return true; }
    void Start(const QORPolyPPRRT& tree);
    void Start(QORPolyPPRRTNode& node);
  };

  struct PPNodeAndDist_st {
    QORPolyPPRRTNode* node;
    double squareDistance;
  };

  /// `withPicker`: the tree can hand out random nodes.
  explicit QORPolyPPRRT(bool withPicker = false);
  static zul::SharedPtr<QORPolyPPRRT> Create(bool withPicker = false) {
    return zul::MakeShared<QORPolyPPRRT>(withPicker);
  }

  /// Makes the root, once. Here and below, E_INVALIDARG for a configuration that is null or not finite.
  HRESULT Initialize(const QORPolyPPPositionPtr& start);
  /// The same. The index grows with the nodes, so it needs no limits of the space.
  HRESULT Initialize(const QORPolyPPPositionPtr& start, const double* /*low*/, const double* /*high*/) {
    return Initialize(start);
  }
  /// S_FALSE and its node when the configuration is in the tree already. `costToParent` is the length of the
  /// new edge, for those who look for short ways.
  HRESULT AddConfiguration(const QORPolyPPPositionPtr& configuration, QORPolyPPRRTNode* parent,
                           QORPolyPPRRTNode*& node, double costToParent = 0.0);
  /// Gives the node a new parent if that makes its way from the root shorter, and takes the gain over to all
  /// nodes below it.
  bool Rewire(QORPolyPPRRTNode& node, QORPolyPPRRTNode& newParent, double costToParent,
              QORPolyPPRRTNode*& oldParent);
  /// No search for near nodes gives the node any more; ways that lead over it stay. S_FALSE for a node that
  /// is removed already, E_FAIL for the root.
  HRESULT RemoveNode(QORPolyPPRRTNode& node);

  /// With `useDistance`, here and below, by the problem's own distance, else by the plain one. Null without
  /// nodes.
  QORPolyPPRRTNode* GetNearestNeighbor(const QORPolyPPPosition& configuration, bool useDistance = true) const;
  /// At most `count` nodes within a radius, nearest first.
  std::vector<QORPolyPPRRTNode*> GetNearestNeighbors(const QORPolyPPPosition& configuration, int count,
                                                     double radius, bool useDistance = true) const;
  /// The same however far they are.
  std::vector<QORPolyPPRRTNode*> GetNearestNeighbors(const QORPolyPPPosition& configuration, int count,
                                                     bool useDistance = true) const;
  /// All nodes within a radius, nearest first.
  std::vector<QORPolyPPRRTNode*> GetNearestNeighbors(const QORPolyPPPosition& configuration, double radius,
                                                     bool useDistance = true) const;
  /// Often picked nodes become less likely: the weight of a node is 1 / (1 + picks). Null without a picker
  /// and in a tree with nothing but its root.
  QORPolyPPRRTNode* GetRandomNode();
  /// Nodes without children, depth first.
  std::vector<QORPolyPPRRTNode*> GetLeafs() const;

  QORPolyPPRRTNode* GetRoot() const { return _root; }  ///< null before `Initialize`
  /// The root at first.
  QORPolyPPRRTNode* GetLastInsertedNode() const { return _latest; }
  /// The node at which a solver left this tree on its last way; null before that, or when the way did not use
  /// the tree.
  QORPolyPPRRTNode* aGetLastInsertedNode() const { return _target; }
  void SetTarget(QORPolyPPRRTNode* node) { _target = node; }
  /// Configurations added and not removed, without the root.
  unsigned GetNbAddedConfig() const;
  /// The box around all configurations that were ever in the tree.
  void CopyMinimalBox(std::vector<double>& low, std::vector<double>& high) const;
  /// The same into two arrays, low and high, with room for all coordinates.
  void GetMinimalBox(double* const box[2]) const;
  /// The tree's own two arrays, without a lock: only for a tree that nobody is changing.
  std::array<const double*, 2> GetMinimalBox() const { return {_low.data(), _high.data()}; }
  /// The root with everything below it, see `QORPolyPPRRTNode::toJSON`.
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
  void Search(const QORPolyPPPosition& configuration, bool useDistance, NearNodes& near) const;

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
