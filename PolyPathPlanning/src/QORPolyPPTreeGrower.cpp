/*
 * Grows random trees towards each other, or one tree towards a goal, by one extension per Step.
 * GetSample picks a configuration and a node, Extend steers, tests the segment and adds nodes, and
 * ReachedTarget and TryConnect then look for a joint, which Step returns. Current() is the side
 * that _current selects, and TryConnect switches it for a moment. _goalDirected makes Extend go
 * for the sample itself instead of steering. The last node of a side changes with further
 * additions, so it has to be read before the next extension.
 */
#include "QORPolyPPTreeGrower.h"

#include <algorithm>
#include <cmath>

#include "QORPolyPPCartesianProduct.h"

using Checker = QORPolyPPConfigurationChecker;
using Solver = QORPolyPathPlanningSolver;

QORPolyPPTreeGrower::QORPolyPPTreeGrower(zul::SharedPtr<QORPolyPPRRT> startTree,
                                         zul::SharedPtr<QORPolyPPRRT> targetTree,
                                         QORPolyPPDefinition& definition,
                                         const QORPolyPPCartesianProduct& space, Checker& checker,
                                         QORPolyPPManualExpander& expander)
    : _definition(definition), _space(space), _checker(checker), _expander(expander) {
  _sides[0].tree = std::move(startTree), _sides[1].tree = std::move(targetTree);
  // Each side aims for the root of the other tree, so both trees need a root before this. Later
  // code compares goals by pointer, not by coordinates.
  for (int i = 0; i < 2; ++i)
    _sides[i].goal = _sides[i].queue.target = _sides[1 - i].tree->GetRoot()->GetConfiguration();
}

void QORPolyPPTreeGrower::SampleSlab(int coordinate, double low, double high) {
  // Starts from the full limits, so a new slab replaces the earlier one; from then on
  // GetUniformPosition draws within the slab.
  _space.GetSpaceLimits(_slabLow, _slabHigh);
  _slabLow[coordinate] = low, _slabHigh[coordinate] = high;
}

// The guard locks the callback for the time of the call and unlocks it even when the call throws.
// Without a callback nothing happens.
template <class Call>
void QORPolyPPTreeGrower::Tell(Call call) {
  if (!_settings.callback) return;
  struct Turn {
    QORPolyPathPlanningSolverCallback& callback;
    Turn(QORPolyPathPlanningSolverCallback& c, bool tryConnect) : callback(c) {
      callback.Lock();
      callback.SetTryConnect(tryConnect);
    }
    ~Turn() {
      callback.SetTryConnect(false);
      callback.UnLock();
    }
  } const turn(*_settings.callback, _goalDirected);
  call(turn.callback);
}

bool QORPolyPPTreeGrower::IsFree(const QORPolyPPPosition& configuration) {
  return _checker.TestConfiguration(configuration, false) < Checker::Clash;
}

// Sampling

QORPolyPPPositionPtr QORPolyPPTreeGrower::GetUniformPosition() const {
  return _slabLow.empty() ? _space.GetRandomPosition() : _space.GetRandomPosition(_slabLow, _slabHigh, 0.0);
}

QORPolyPPTreeGrower::Sample QORPolyPPTreeGrower::WithNearestNode(QORPolyPPPositionPtr configuration) {
  QORPolyPPRRTNode* node = Current().tree->GetNearestNeighbor(*configuration);
  return {std::move(configuration), node};
}

QORPolyPPTreeGrower::Sample QORPolyPPTreeGrower::GetSample() {
  _goalDirected = false;
  // A manual position goes before everything else and does not count as a step towards the next
  // goal try.
  if (auto position = _expander.Get(_space, _settings.steeringDistance / 2)) {
    Sample sample = WithNearestNode(std::move(position));
    sample.manual = true;
    return sample;
  }
  // With a ratio of 10, ten random samples lie between two goal tries. When both trees grow there
  // are none, as TryConnect aims for the other tree.
  if (_stepsSinceGoal >= _settings.ratioToTryTarget && !Bidirectional()) {
    _goalDirected = true;
    _stepsSinceGoal = 0;
    return GetTargetSample();
  }
  ++_stepsSinceGoal;
  return GetRandomSample();
}

QORPolyPPTreeGrower::Sample QORPolyPPTreeGrower::GetRandomSample() {
  // DynamicDomain wins if both flags are set. AroundRandomNode extends from the very node sampled
  // around, and without node or position the uniform sample steps in.
  if (_settings.extension & Solver::DynamicDomain) return GetDynamicDomainSample();
  if (_settings.extension & Solver::AroundRandomNode)
    if (QORPolyPPRRTNode* node = Current().tree->GetRandomNode())
      if (auto position = _space.GetRandomPosition(*node->GetConfiguration(), 2 * _settings.steeringDistance))
        return {position, node};
  return WithNearestNode(GetUniformPosition());
}

/// Samples around the tree. One whose nearest node has met an obstacle is refused when it lies farther off
/// than the node's radius: most likely it is behind the obstacle. If all are, the nearest one has to do.
QORPolyPPTreeGrower::Sample QORPolyPPTreeGrower::GetDynamicDomainSample() {
  constexpr int Tries = 50;
  std::vector<double> low, high;
  Current().tree->CopyMinimalBox(low, high);
  Sample best;
  double bestDistance = 1e300;
  for (int i = 0; i < Tries; ++i) {
    const Sample sample =
        WithNearestNode(_space.GetRandomPosition(low, high, 2 * _settings.steeringDistance));
    if (!sample.node || !sample.node->OnContactSpace()) return sample;
    const double distance = _space.Distance(*sample.node->GetConfiguration(), *sample.configuration, true);
    if (distance <= sample.node->GetRadius()) return sample;
    if (distance < bestDistance) best = sample, bestDistance = distance;
  }
  return best;
}

/// Successive tries start from nodes that are farther and farther from the goal.
QORPolyPPTreeGrower::Sample QORPolyPPTreeGrower::GetTargetSample() {
  QORPolyPPPositionPtr target = _definition.GetIntermediatePosition();
  if (!target) target = _definition.GetCurrentGuidingPathTarget();
  if (!target) target = Current().goal;
  GoalQueue& queue = Current().queue;
  // The stored distances belong to the old target, so a new one empties the queue.
  if (queue.target != target) queue = {target, {}, 0};
  if (queue.nodes.empty()) return WithNearestNode(target);
  // Each node leaves the queue as it is tried, so it comes from there at most once per target.
  QORPolyPPRRTNode* node = queue.nodes.top().node;
  queue.nodes.pop();
  return {target, node};
}

// Growing

QORPolyPPTreeJoint QORPolyPPTreeGrower::Step() {
  if (_sides[0].goal == _sides[1].goal) return {_sides[0].tree->GetRoot(), nullptr};  // it is there already
  if (_definition.GetNbGuidingPath() > 0)
    _checker.SetFilterGuidingSegment(_definition.GetCurrentGuidingPath());
  const Sample sample = GetSample();
  const QORPolyPPPositionPtr reached = Extend(sample);
  ++_iterations;
  QORPolyPPTreeJoint joint;
  if (reached) {
    ++_successes;
    joint = ReachedTarget(sample, reached);
    if (!joint) joint = TryConnect(reached);
  }
  if (!joint && Bidirectional()) _current = 1 - _current;
  UpdateDifficulty();
  return joint;
}

QORPolyPPTreeJoint QORPolyPPTreeGrower::ReachedTarget(const Sample& sample,
                                                      const QORPolyPPPositionPtr& reached) {
  const Side& side = Current();
  if (sample.configuration->GetType() == QORPolyPPPosition::IntermediatePosition &&
      _space.Distance(*reached, *sample.configuration, true) < _settings.intermediateTolerance)
    _definition.GotoNextIntermediatePosition(*sample.configuration);
  // Only the start tree, side 0, can arrive at the target, and the joint needs its last node.
  if (_current != 0 || !side.last) return {};
  // The checker hands back the aim itself when the whole way is free, so equal pointers mean
  // arrival.
  if (reached == side.goal) return {side.last, nullptr};
  // Anything else that counts as the target does so at the end of the way only.
  const bool atEnd = side.goal == _definition.GetTarget() && !_definition.GetIntermediatePosition() &&
                     !_definition.GetCurrentGuidingPathTarget();
  if (atEnd &&
      _definition.GetTargetDefinition()->IsValidTarget(*sample.node->GetConfiguration(), reached, &_checker))
    return {side.last, nullptr};
  return {};
}

QORPolyPPTreeJoint QORPolyPPTreeGrower::TryConnect(const QORPolyPPPositionPtr& reached) {
  // Below two added configurations the target tree is left alone; its root is the goal that
  // ReachedTarget looks for anyway.
  if (_sides[1].tree->GetNbAddedConfig() < 2 || !Current().last) return {};
  QORPolyPPRRTNode* near = Other().tree->GetNearestNeighbor(*reached);
  _goalDirected = true;
  QORPolyPPTreeJoint joint;
  if (Bidirectional()) {
    // Extend works on Current(), so the sides are swapped for this call and swapped back whatever
    // it returns. Getting the very same pointer back means that the other tree has reached this
    // configuration too, and the last nodes of both trees form the joint.
    _current = 1 - _current;
    const bool joined = Extend({reached, near}) == reached;
    _current = 1 - _current;
    if (joined && Other().last) joint = {_sides[0].last, _sides[1].last};
  } else if (Extend({near->GetConfiguration(), Current().last}) == near->GetConfiguration() &&
             Current().last) {
    joint = {Current().last, near};
  }
  _goalDirected = false;
  return joint;
}

// Extends on demand, outside Step: no joint is looked for and the difficulty statistics are left
// alone. Without a node the nearest one is taken.
QORPolyPPPositionPtr QORPolyPPTreeGrower::ExtendTowards(QORPolyPPPositionPtr sample, QORPolyPPRRTNode* node) {
  if (!sample) return {};
  if (!node) return Extend(WithNearestNode(std::move(sample)));
  return Extend({std::move(sample), node, true});
}

QORPolyPPPositionPtr QORPolyPPTreeGrower::Steer(const QORPolyPPRRTNode& node,
                                                const QORPolyPPPositionPtr& sample) const {
  const QORPolyPPPosition& from = *node.GetConfiguration();
  if (_settings.steering == Solver::ByOperator && _settings.steeringOperator) {
    // The operator changes the aim in place, so it gets a copy and the sample stays intact.
    auto aim = zul::MakeShared<QORPolyPPPosition>(*sample);
    _settings.steeringOperator->Steer(node, *aim);
    return aim;
  }
  if (_settings.steering == Solver::ByDistance && _settings.steeringDistance > 0) {
    const double distance = _space.Distance(from, *sample, true);
    // At a distance of 10 and a steering distance of 4 the aim lies at 0.4 of the way; nearer
    // samples are used unchanged.
    if (distance > _settings.steeringDistance)
      return _space.Interpolate(from, *sample, _settings.steeringDistance / distance);
  }
  return sample;
}

QORPolyPPPositionPtr QORPolyPPTreeGrower::Extend(const Sample& sample) {
  if (!sample.configuration || !sample.node) return {};
  QORPolyPPRRTNode* node = sample.node;
  if (node->GetConfiguration() == Current().goal) {  // nothing that lies beyond the goal helps
    const auto near = Current().tree->GetNearestNeighbors(*sample.configuration, 2);
    const auto other = std::find_if(near.begin(), near.end(), [&](const QORPolyPPRRTNode* n) {
      return n->GetConfiguration() != Current().goal;
    });
    if (other == near.end()) return {};
    node = *other;
  }
  const QORPolyPPPosition& from = *node->GetConfiguration();
  const QORPolyPPPositionPtr aim = _goalDirected ? sample.configuration : Steer(*node, sample.configuration);

  _checker.SetDirectionInBiDirSearch(_current == 0 ? 1 : -1);
  QORPolyPPPositionPtr reached;
  // Null in reached means no progress at all, another pointer than aim means blocked on the way.
  if (_checker.TestConfigurations(from, aim, reached, true) == Checker::Interrupted) return {};
  const double contactRadius = 2 * _settings.steeringDistance;
  if (!reached) {
    node->AddFailed(1);
    node->SetOnContactSpace(contactRadius);
    Tell([&](auto& callback) { callback.RejectConfiguration(*aim, from); });
    return {};
  }
  const bool blocked = reached != aim;
  if (blocked && _goalDirected && Bidirectional() && reached->GetUserId() == 0) {
    // Right at the obstacle is a bad place to go on from.
    auto middle = _space.Interpolate(from, *reached, 0.5);
    if (IsFree(*middle)) reached = std::move(middle);
  }
  if (_settings.steering == Solver::Subdivided && !_goalDirected) {
    // For a length of 10, a steering distance of 4 and an interpolation step of 1, the spacing is
    // 2 and parts is 5, so up to four nodes go in between.
    const double spacing = std::max(_settings.steeringDistance / 2, _checker.GetInterpolationStep());
    const int parts = std::lround(_space.Distance(from, *reached, true) / spacing);
    for (int i = 1; i < parts; ++i) {
      auto between = _space.Interpolate(from, *reached, static_cast<double>(i) / parts);
      // A clash here only leaves out this node; the chain goes on from the one before.
      if (!IsFree(*between)) continue;
      if (QORPolyPPRRTNode* next = AddNode(between, node, sample.manual, false)) node = next;
    }
  }
  // Added last, so that side.last is the node of reached, which ReachedTarget and TryConnect build
  // on.
  AddNode(reached, node, sample.manual, blocked && !_goalDirected);
  if (_definition.GetNbGuidingPath() > 0) _definition.AdvanceGuidingPath(*reached);
  return reached;
}

QORPolyPPRRTNode* QORPolyPPTreeGrower::AddNode(QORPolyPPPositionPtr& configuration, QORPolyPPRRTNode* parent,
                                               bool manual, bool onContact) {
  Side& side = Current();
  // The search may run in a different space from the problem. The configuration is then copied
  // into the problem's space, and as it comes in by reference, the caller sees the copy too.
  const QORPolyPPCartesianProduct& problemSpace = *_definition.GetConfigurationSpace();
  if (&configuration->GetSpace() == &_space && &_space != &problemSpace)
    configuration = zul::MakeShared<QORPolyPPPosition>(problemSpace, *configuration);

  // Remembered because ChooseParent may change parent, while only the segment to this node is
  // known to be free.
  const QORPolyPPRRTNode* extendedFrom = parent;
  double cost = 0;
  std::vector<Neighbor> neighbors;
  if (_settings.star.UseRRTStar) neighbors = ChooseParent(*configuration, parent, cost);
  if (side.tree->AddConfiguration(configuration, parent, side.last, cost) != S_OK) return side.last;
  QORPolyPPRRTNode& node = *side.last;
  if (onContact) node.SetOnContactSpace(2 * _settings.steeringDistance);
  // Only GetTargetSample reads the queue, and it is not used when both trees grow.
  if (!Bidirectional())
    side.queue.nodes.push(
        {_space.Distance(*side.queue.target, *configuration, true), side.queue.count++, &node});
  Tell([&](auto& callback) {
    if (manual)
      callback.AddManualConfiguration(*configuration, parent, onContact, _current == 1);
    else
      callback.AddConfiguration(*configuration, parent, onContact, _current == 1);
  });
  if (_settings.star.Rewire) RewireNeighbors(node, extendedFrom, neighbors);
  return &node;
}

/// The neighbour over which the configuration is reached at the least cost along a free segment. The segment
/// from the node that was extended is free already.
std::vector<QORPolyPPTreeGrower::Neighbor> QORPolyPPTreeGrower::ChooseParent(
    const QORPolyPPPosition& configuration, QORPolyPPRRTNode*& parent, double& cost) {
  // CostFunction has to be set whenever UseRRTStar is on. The neighbours are fetched before the
  // configuration joins the tree, so its own node is not among them.
  const Solver::QORPolyPPCostFunction& function = *_settings.star.CostFunction;
  std::vector<Neighbor> neighbors;
  for (QORPolyPPRRTNode* near :
       Current().tree->GetNearestNeighbors(configuration, _settings.star.NbNeighbors))
    neighbors.push_back({near, function.Cost(configuration, *near->GetConfiguration())});
  // Sorted by the cost to the root over each neighbour, so the first that can be reached is the
  // cheapest and later ones need no test: 3 + 3 goes before 5 + 2.
  std::stable_sort(neighbors.begin(), neighbors.end(), [](const Neighbor& a, const Neighbor& b) {
    return a.node->GetCostToRoot() + a.cost < b.node->GetCostToRoot() + b.cost;
  });
  for (const Neighbor& near : neighbors)
    if (near.node == parent ||
        _checker.TestConfigurations(configuration, *near.node->GetConfiguration()) < Checker::Clash) {
      parent = near.node, cost = near.cost;
      return neighbors;
    }
  cost = function.Cost(configuration, *parent->GetConfiguration());
  return neighbors;
}

void QORPolyPPTreeGrower::RewireNeighbors(QORPolyPPRRTNode& node, const QORPolyPPRRTNode* extendedFrom,
                                          const std::vector<Neighbor>& neighbors) {
  for (const Neighbor& near : neighbors) {
    // near.cost was computed from the new configuration to the neighbour and counts here for the
    // same segment. Only a real gain rewires: 4 + 2 replaces 7 but not 6.
    if (!(node.GetCostToRoot() + near.cost < near.node->GetCostToRoot())) continue;
    if (near.node != extendedFrom &&
        _checker.TestConfigurations(*node.GetConfiguration(), *near.node->GetConfiguration()) >=
            Checker::Clash)
      continue;
    QORPolyPPRRTNode* oldParent = nullptr;
    if (Current().tree->Rewire(*near.node, node, near.cost, oldParent))
      Tell([&](auto& callback) { callback.RewireNode(*near.node, oldParent, &node); });
  }
}

/// The share of successful extensions over the last 200 steps, later ones counting more, gives the level. A
/// level is left again only when the share has clearly improved.
void QORPolyPPTreeGrower::UpdateDifficulty() {
  constexpr int Block = 20, Blocks = 10;
  // Nothing changes until 20 steps are complete, and the level stays as it is until ten such
  // blocks exist.
  if (_iterations < Block) return;
  _iterations = 0;
  for (int i = 0; i + 1 < Blocks; ++i) _successWindow[i] = _successWindow[i + 1];
  _successWindow[Blocks - 1] = _successes;
  _successes = 0;
  if (_blocks < Blocks && ++_blocks < Blocks) return;
  // The weights add up to 75, so divided by 15 they make 5: 20 successes in each block give 100,
  // and 10 in each give 50.
  constexpr double Weights[Blocks] = {3, 5, 6, 7, 8, 8, 9, 9, 10, 10};  // in fifteenths
  double percentage = 0;
  for (int i = 0; i < Blocks; ++i) percentage += Weights[i] / 15 * _successWindow[i];
  struct Level {
    double enter, leave;
  };
  constexpr Level Levels[] = {{75, 85}, {60, 70}, {45, 55}, {33, 37}, {23, 27},
                              {14, 16}, {6, 7},   {3, 3.5}, {1, 1.5}};
  const int before = _difficulty;
  _difficulty = 1;
  // Both limits fall as the level rises, so the highest level that applies remains. At 50 percent
  // this is 3, but a former level of 4 or more gives 4, since 50 lies below its leaving limit of
  // 55.
  for (int level = 2; level <= 10; ++level) {
    const auto [enter, leave] = Levels[level - 2];
    if (percentage <= enter || (before >= level && percentage < leave)) _difficulty = level;
  }
}
