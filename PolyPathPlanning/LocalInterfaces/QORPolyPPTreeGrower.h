#pragma once

#include <queue>

#include "QORPolyPPManualExpander.h"
#include "QORPolyPathPlanningSolver.h"

/// Where a way is complete: from the root of the start tree to a node, and from a node with the same
/// configuration to the root of the target tree. The second is null when the first one reached the target by
/// itself.
struct QORPolyPPTreeJoint {
  QORPolyPPRRTNode* fromStart = nullptr;
  QORPolyPPRRTNode* fromTarget = nullptr;
  explicit operator bool() const { return fromStart != nullptr; }
};

/// Grows the two trees of a segment, a node or so at each step. The growers of several threads share the
/// trees; each has a checker and a space to sample of its own.
class QORPolyPPTreeGrower {
 public:
  QORPolyPPTreeGrower(zul::SharedPtr<QORPolyPPRRT> startTree, zul::SharedPtr<QORPolyPPRRT> targetTree,
                      QORPolyPPDefinition& definition, const QORPolyPPCartesianProduct& space,
                      QORPolyPPConfigurationChecker& checker, QORPolyPPManualExpander& expander);

  void Configure(const QORPolyPathPlanningSolver::Settings& settings) { _settings = settings; }
  /// Uniform samples keep this coordinate (from 0) between low and high.
  void SampleSlab(int coordinate, double low, double high);

  /// Samples, extends the current tree and tries to join the trees. Gives the joint once the way is complete.
  QORPolyPPTreeJoint Step();
  /// Extends the current tree towards a configuration, from its nearest node if none is given.
  QORPolyPPPositionPtr ExtendTowards(QORPolyPPPositionPtr sample, QORPolyPPRRTNode* node);

  /// 1 (easy) to 10 (hard); 0 until there were enough steps to tell.
  int GetDifficulty() const { return _difficulty; }

 private:
  /// Nodes by their distance to a configuration; each is handed out once.
  struct GoalQueue {
    struct Entry {
      double distance;
      size_t order;  ///< older nodes first among equal ones
      QORPolyPPRRTNode* node;
      bool operator<(const Entry& e) const {
        return distance != e.distance ? distance > e.distance : order > e.order;
      }
    };
    QORPolyPPPositionPtr target;
    std::priority_queue<Entry> nodes;
    size_t count = 0;  ///< that came so far
  };
  /// One tree and what it tries to reach: the root of the other one.
  struct Side {
    zul::SharedPtr<QORPolyPPRRT> tree;
    QORPolyPPPositionPtr goal;
    GoalQueue queue;
    QORPolyPPRRTNode* last = nullptr;  ///< where this grower's last configuration is
  };
  struct Sample {
    QORPolyPPPositionPtr configuration;
    QORPolyPPRRTNode* node = nullptr;  ///< to extend from
    bool manual = false;
  };
  struct Neighbor {
    QORPolyPPRRTNode* node;
    double cost;
  };

  bool Bidirectional() const { return _settings.direction != QORPolyPathPlanningSolver::OneTree; }
  Side& Current() { return _sides[_current]; }
  Side& Other() { return _sides[1 - _current]; }
  bool IsFree(const QORPolyPPPosition& configuration);

  Sample GetSample();
  Sample GetRandomSample();
  Sample GetDynamicDomainSample();
  Sample GetTargetSample();
  QORPolyPPPositionPtr GetUniformPosition() const;
  Sample WithNearestNode(QORPolyPPPositionPtr configuration);

  QORPolyPPPositionPtr Extend(const Sample& sample);
  QORPolyPPPositionPtr Steer(const QORPolyPPRRTNode& node, const QORPolyPPPositionPtr& sample) const;
  /// Moves the configuration into the problem's space.
  QORPolyPPRRTNode* AddNode(QORPolyPPPositionPtr& configuration, QORPolyPPRRTNode* parent, bool manual,
                            bool onContact);
  std::vector<Neighbor> ChooseParent(const QORPolyPPPosition& configuration, QORPolyPPRRTNode*& parent,
                                     double& cost);
  void RewireNeighbors(QORPolyPPRRTNode& node, const QORPolyPPRRTNode* extendedFrom,
                       const std::vector<Neighbor>& neighbors);
  QORPolyPPTreeJoint ReachedTarget(const Sample& sample, const QORPolyPPPositionPtr& reached);
  QORPolyPPTreeJoint TryConnect(const QORPolyPPPositionPtr& reached);
  template <class Call>
  void Tell(Call call);
  void UpdateDifficulty();

  Side _sides[2];    ///< the start tree and the target tree, which may be missing
  int _current = 0;  ///< the one that grows
  QORPolyPPDefinition& _definition;
  const QORPolyPPCartesianProduct& _space;  ///< only sampled from
  QORPolyPPConfigurationChecker& _checker;
  QORPolyPPManualExpander& _expander;
  QORPolyPathPlanningSolver::Settings _settings;
  std::vector<double> _slabLow, _slabHigh;  ///< empty: sample the whole space

  int _stepsSinceGoal = 0;
  bool _goalDirected = false;  ///< the extension tries to reach the goal or to join the trees
  std::atomic<int> _difficulty = 0;
  int _iterations = 0, _successes = 0;  ///< in the current block of steps
  int _blocks = 0;                      ///< finished, 10 at most
  double _successWindow[10] = {};       ///< successes of the last 10 blocks, the oldest first
};
