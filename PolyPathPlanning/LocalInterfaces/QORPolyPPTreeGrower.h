#pragma once

#include "QORPolyPPManualExpander.h"
#include "QORPolyPPTargetDistanceCompare.h"
#include "QORPolyPathPlanningSolver.h"

/// Grows the two trees of a segment, a node or so at each step. The growers of several threads share the
/// trees; each has a checker and a space to sample of its own.
///
/// Every edge that it adds has passed the checker's segment test.
class QORPolyPPTreeGrower {
 public:
  using Settings = QORPolyPathPlanningSolver::Settings;

  /// A worker's space is a clone of the problem's.
  QORPolyPPTreeGrower(zul::SharedPtr<QORPolyPPRRT> startTree, zul::SharedPtr<QORPolyPPRRT> targetTree,
                      QORPolyPPDefinition& definition, const QORPolyPPCartesianProduct& space,
                      QORPolyPPConfigurationChecker& checker, QORPolyPPManualExpander& expander);
  /// Tells its statistics; touches nothing else.
  ~QORPolyPPTreeGrower();

  void Configure(const Settings& settings);
  /// Keeps this coordinate of uniform samples, counted from 0, between low and high.
  void SampleSlab(int coordinate, double low, double high);
  /// Lets the next step try the straight way to the target before it samples.
  void GoStraightFirst() { _goesStraightFirst = true; }

  /// Samples, extends the current tree and tries to join the trees. Returns S_OK once the way is complete,
  /// E_FAIL if there was no sample, and else S_FALSE.
  HRESULT Step();
  /// Tells each tree the node at which the way leaves it. Call it after S_OK.
  void SetTreeTargets() const;
  /// Extends a tree from one of its nodes towards a configuration; without a node the current tree from its
  /// nearest one.
  QORPolyPPPositionPtr ExtendTowards(QORPolyPPPositionPtr sample, QORPolyPPRRTNode* node);

  /// Returns 1 (easy) to 10 (hard), or 0 until there were enough steps to tell.
  int GetDifficulty() const { return _difficulty; }

 private:
  using Node = QORPolyPPRRTNode;
  /// One tree and what it tries to reach: the root of the other one.
  struct Side {
    zul::SharedPtr<QORPolyPPRRT> tree;
    QORPolyPPPositionPtr goal;
    QORPolyPPTargetDistanceCompare queue;
    Node* joint = nullptr;  ///< of the last way; none in the target tree when the start tree got there alone
  };
  struct Sample {
    QORPolyPPPositionPtr configuration;
    Node* node = nullptr;  ///< to extend from
    bool manual = false;
  };
  /// What came of an extension.
  struct Growth {
    Node* node = nullptr;     ///< where it ended; null when it got nowhere
    bool isAtSample = false;  ///< neither steering nor an obstacle cut it short
  };
  struct Neighbor {
    Node* node;
    double cost;        ///< of the edge to the new configuration
    double costToRoot;  ///< over that edge; other threads may lower it at any time
  };

  bool IsBidirectional() const { return _settings.direction != QORPolyPathPlanningSolver::OneTree; }
  Side& Current() { return _sides[_current]; }
  void SwapTrees() { _current = 1 - _current; }
  double ContactRadius() const { return 2 * _settings.steeringDistance; }
  bool IsFree(const QORPolyPPPosition& configuration);
  bool IsFree(const QORPolyPPPosition& a, const QORPolyPPPosition& b);
  template <class Call>
  void Tell(Call call);

  Sample GetSample();
  Sample GetRandomSample();
  Sample GetNeighborhoodSample();
  Sample GetDynamicDomainSample();
  Sample GetTargetSample();
  Sample WithNearestNode(QORPolyPPPositionPtr configuration);
  QORPolyPPPositionPtr GetGuidingTarget() const;

  bool GoStraight();
  bool HasArrived(const Sample& sample, const Growth& growth);
  bool TryConnect(Node& grown);
  void FollowGuidingPaths(const QORPolyPPPosition& reached);
  void UpdateDifficulty();

  Growth Extend(const Sample& sample);
  Node* GetNodeBesideGoal(const QORPolyPPPosition& sample);
  QORPolyPPPositionPtr Steer(const Node& node, const QORPolyPPPositionPtr& sample) const;
  QORPolyPPPositionPtr GoTowards(Node& node, const QORPolyPPPositionPtr& aim);
  Node& Subdivide(Node& node, const QORPolyPPPosition& reached, bool manual);
  Node* AddNode(QORPolyPPPositionPtr configuration, Node& from, bool manual, bool onContact);
  std::vector<Neighbor> GetNeighbors(const QORPolyPPPosition& configuration);
  Neighbor ChooseParent(const QORPolyPPPosition& configuration, Node& from,
                        const std::vector<Neighbor>& neighbors);
  void RewireNeighbors(Node& node, const Node& from, const std::vector<Neighbor>& neighbors);

  Side _sides[2];    ///< the start tree and the target tree
  int _current = 0;  ///< the one that grows
  QORPolyPPDefinition& _definition;
  const QORPolyPPCartesianProduct& _space;
  const bool _isWorker;
  QORPolyPPConfigurationChecker& _checker;
  QORPolyPPManualExpander& _expander;
  Settings _settings;
  std::vector<double> _slabLow, _slabHigh;  ///< empty: sample the whole space

  bool _goesStraightFirst = false;
  size_t _stepsSinceGoal = 0;       ///< random samples since the goal was the sample
  size_t _neighborhoodSamples = 0;  ///< asked for so far
  bool _goalDirected = false;       ///< the extension tries to reach the goal or to join the trees
  std::atomic<int> _difficulty = 0;
  int _iterations = 0, _successes = 0;  ///< in the current block of steps
  int _blocks = 0;                      ///< finished, 10 at most
  double _successWindow[10] = {};       ///< successes of the last 10 blocks, the oldest first

  double _starSeconds = 0;  ///< spent on choosing parents and rewiring
  size_t _totalBranches = 0, _testedNeighbors = 0, _rewiredNeighbors = 0;
};
