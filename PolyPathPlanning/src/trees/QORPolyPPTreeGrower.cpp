// This grows rapidly exploring random trees (RRT): draw a random configuration, take the node of the tree
// that is nearest to it, and go from there towards it as far as the way is free. Two trees, one from each
// end, grow in turns and try to join after every new node (RRT-Connect). With `star` settings, a new node
// chooses the parent that gives the shortest way to the root, and offers itself as a parent to its neighbours
// (RRT*).
//
// Samples hardly ever hit the way out of a tight hole, since a thing that turns ever so little is stuck. But
// often that way is straight. So one grower of a segment begins with `GoStraight`.
//
// A step is `GetSample`, `Extend`, `TryConnect`, in this order. Nearly all the time goes into the checker,
// which tests each edge on its whole length; the search for the nearest node takes logarithmic time.

#include "QORPolyPPTreeGrower.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "QORAssert.h"
#include "QORPolyPPReport.h"

using Checker = QORPolyPPConfigurationChecker;
using Solver = QORPolyPathPlanningSolver;

/// Returns null if the tree has no node.
static QORPolyPPRRTNode* GetNearest(const QORPolyPPRRT& tree, const QORPolyPPPosition& configuration) {
  QORPolyPPRRTNode* node;
  tree.GetNearestNeighbor(&configuration, node);
  return node;
}

QORPolyPPTreeGrower::QORPolyPPTreeGrower(zul::SharedPtr<QORPolyPPRRT> startTree,
                                         zul::SharedPtr<QORPolyPPRRT> targetTree,
                                         QORPolyPPDefinition& definition,
                                         const QORPolyPPCartesianProduct& space, Checker& checker,
                                         QORPolyPPManualExpander& expander)
    : _definition(definition),
      _space(space),
      _isWorker(&space != &definition.GetStart()->GetSpace()),
      _checker(checker),
      _expander(expander) {
  _sides[0].tree = std::move(startTree), _sides[1].tree = std::move(targetTree);
  for (int i = 0; i < 2; ++i) {
    _sides[i].goal = _sides[1 - i].tree->GetRoot()->GetConfiguration();
    _sides[i].queue.SetTarget(_sides[i].goal);
  }
}

QORPolyPPTreeGrower::~QORPolyPPTreeGrower() {
  QORPolyPPReport::Write("[LOGTIME] take ", _starSeconds,
                         " s |msg:RRTStar cost\n_TotalBranch:", _totalBranches,
                         "\n_NbTested:", _testedNeighbors, "\n_NewConnection:", _rewiredNeighbors, "\n");
}

void QORPolyPPTreeGrower::Configure(const Settings& settings) {
  _settings = settings;
  if (!_settings.star.CostFunction)
    _settings.star.CostFunction = zul::MakeShared<Solver::QORPolyPPCostFunction>();
  if (!IsBidirectional()) _current = 0;
}

void QORPolyPPTreeGrower::SampleSlab(int coordinate, double low, double high) {
  _space.GetSpaceLimits(_slabLow, _slabHigh);
  _slabLow[coordinate] = low, _slabHigh[coordinate] = high;
}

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
  return configuration.GetType() != QORPolyPPPosition::Invalid &&
         _checker.TestConfiguration(configuration, false) < Checker::Clash;
}

/// Returns true if the way between two configurations is free. a is the end nearer to the root, as the
/// direction told to the checker says.
bool QORPolyPPTreeGrower::IsFree(const QORPolyPPPosition& a, const QORPolyPPPosition& b) {
  return !_space.HasJump(a, b, _checker.GetInterpolationStep()) &&
         _checker.TestConfigurations(a, b) < Checker::Clash;
}

// Sampling

QORPolyPPTreeGrower::Sample QORPolyPPTreeGrower::WithNearestNode(QORPolyPPPositionPtr configuration) {
  Node* const node = configuration ? GetNearest(*Current().tree, *configuration) : nullptr;
  return {std::move(configuration), node};
}

QORPolyPPTreeGrower::Sample QORPolyPPTreeGrower::GetSample() {
  _goalDirected = false;
  if (_expander.HasPosition()) {
    Sample sample = WithNearestNode(_expander.Get(_space, _settings.steeringDistance / 2));
    sample.manual = true;
    if (sample.node) return sample;
  }
  if (_stepsSinceGoal >= static_cast<size_t>(_settings.ratioToTryTarget) && !IsBidirectional()) {
    _goalDirected = true;
    _stepsSinceGoal = 0;
    return GetTargetSample();
  }
  ++_stepsSinceGoal;
  return GetRandomSample();
}

QORPolyPPTreeGrower::Sample QORPolyPPTreeGrower::GetRandomSample() {
  Sample sample;
  if (_settings.extension & Solver::DynamicDomain)
    sample = GetDynamicDomainSample();
  else if (_settings.extension & Solver::AroundRandomNode)
    sample = GetNeighborhoodSample();
  if (sample.configuration && sample.node) return sample;
  return WithNearestNode(_slabLow.empty() ? _space.GetRandomPosition()
                                          : _space.GetRandomPosition(_slabLow, _slabHigh, 0.0));
}

/// Samples around a random node. That alone heaps nodes up at the root, and the tree's reach grows only with
/// the logarithm of its size. So now and then there is none, and a uniform sample has to lead it away.
QORPolyPPTreeGrower::Sample QORPolyPPTreeGrower::GetNeighborhoodSample() {
  constexpr size_t Period = 5;  // odd, so that both of two trees get theirs
  Node* const node = ++_neighborhoodSamples % Period != 0 ? Current().tree->GetRandomNode() : nullptr;
  return {node ? _space.GetRandomPosition(*node->GetConfiguration(), ContactRadius()) : nullptr, node};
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
    const Sample sample = WithNearestNode(_space.GetRandomPosition(low, high, ContactRadius()));
    if (!sample.node || !sample.node->OnContactSpace()) return sample;
    const double distance = _space.Distance(*sample.node->GetConfiguration(), *sample.configuration, true);
    if (distance <= sample.node->GetRadius()) return sample;
    if (distance < bestDistance) best = sample, bestDistance = distance;
  }
  return best;
}

/// Returns the end of the current tube; null in the last one, which ends at the target.
QORPolyPPPositionPtr QORPolyPPTreeGrower::GetGuidingTarget() const {
  if (_definition.GetNbGuidingPath() == 0) return {};
  int index;
  const QORPolyPPPositionPtr target = _definition.GetCurrentGuidingPathTarget(index);
  return _definition.HasGuidingPath(index) ? target : nullptr;
}

/// Successive tries start from nodes that are farther and farther from the goal.
QORPolyPPTreeGrower::Sample QORPolyPPTreeGrower::GetTargetSample() {
  QORPolyPPPositionPtr target = _definition.GetIntermediatePosition();
  if (!target) target = GetGuidingTarget();
  if (!target) target = Current().goal;
  Current().queue.SetTarget(target);
  Node* const node = Current().queue.Take();
  return node ? Sample{target, node} : WithNearestNode(target);
}

// Steps

HRESULT QORPolyPPTreeGrower::Step() {
  if (_sides[0].goal == _sides[1].goal) {  // it is there already
    _sides[0].joint = _sides[0].tree->GetRoot();
    return S_OK;
  }
  if (std::exchange(_goesStraightFirst, false) && GoStraight()) return S_OK;
  HRESULT result = E_FAIL;
  if (const Sample sample = GetSample(); sample.node) {
    const Growth growth = Extend(sample);
    ++_iterations;
    if (growth.node) ++_successes;
    if (sample.manual && growth.isAtSample) _expander.Reset();
    result = growth.node && (HasArrived(sample, growth) || TryConnect(*growth.node)) ? S_OK : S_FALSE;
  }
  if (result != S_OK && IsBidirectional()) SwapTrees();
  UpdateDifficulty();
  return result;
}

/// Leads the start tree from its root to the goal if nothing is in between, and otherwise leaves the trees as
/// they are. Whoever asks for a detour gets one: over positions, along guiding paths, or around what is dear.
bool QORPolyPPTreeGrower::GoStraight() {
  if (_definition.HasIntermediatePosition() || _definition.GetNbGuidingPath() > 0 ||
      _settings.star.UseRRTStar)
    return false;
  Node& root = *_sides[0].tree->GetRoot();
  _checker.SetDirectionInBiDirSearch(Checker::Forward);
  if (!IsFree(*root.GetConfiguration(), *_sides[0].goal)) return false;
  _goalDirected = true;
  _sides[0].joint = AddNode(_sides[0].goal, root, false, false), _sides[1].joint = nullptr;
  return _sides[0].joint != nullptr;
}

void QORPolyPPTreeGrower::SetTreeTargets() const {
  for (const Side& side : _sides) side.tree->SetTarget(side.joint);
}

/// Returns true if the start tree got to the end of the segment by itself. Ticks off positions that it
/// passed.
bool QORPolyPPTreeGrower::HasArrived(const Sample& sample, const Growth& growth) {
  const QORPolyPPPositionPtr& reached = growth.node->GetConfiguration();
  if (sample.configuration->GetType() == QORPolyPPPosition::IntermediatePosition &&
      (growth.isAtSample ||
       _space.Distance(*reached, *sample.configuration, true) < _settings.intermediateTolerance))
    _definition.GotoNextIntermediatePosition(sample.configuration.get());
  if (_current != 0) return false;
  if (reached != Current().goal) {
    // Anything else that counts as the target does so at the end of the way only.
    if (Current().goal != _definition.GetTarget() || _definition.HasIntermediatePosition() ||
        GetGuidingTarget() ||
        !_definition.GetTargetDefinition()->IsValidTarget(*sample.node->GetConfiguration(), *reached,
                                                          &_checker))
      return false;
    QORPolyPPReport::Write("Find target from IsValidTarget !\n");
  }
  _sides[0].joint = growth.node, _sides[1].joint = nullptr;
  return true;
}

/// Tries to join a new node to the nearest one of the other tree, and returns true if that completes the way.
/// With one tree, only the start tree may grow.
bool QORPolyPPTreeGrower::TryConnect(Node& grown) {
  if (_sides[1].tree->GetNbAddedConfig() < 2) return false;
  const int own = _current, other = 1 - own;
  Node* joints[2];
  joints[own] = &grown;
  joints[other] = GetNearest(*_sides[other].tree, *grown.GetConfiguration());
  if (!joints[other]) return false;

  if (IsBidirectional()) SwapTrees();
  _goalDirected = true;
  const Growth growth = Extend({joints[1 - _current]->GetConfiguration(), joints[_current]});
  _goalDirected = false;
  joints[_current] = growth.node;
  _current = own;
  QOR_ASSERT(growth.node || !growth.isAtSample);

  if (growth.isAtSample) _sides[0].joint = joints[0], _sides[1].joint = joints[1];
  return growth.isAtSample;
}

void QORPolyPPTreeGrower::FollowGuidingPaths(const QORPolyPPPosition& reached) {
  const int current = _definition.GetCurrentGuidingPath();
  if (!_definition.IsOnCurrentTargetGuidingPath(reached)) return;
  QORPolyPPReport::Write("new point is on segment ", current, " and ", current + 1, " \n");
  _definition.GoNextGuidingPath(current);
}

/// The share of successful extensions over the last 200 steps, later ones counting more, gives the level. A
/// level is left again only when the share has clearly improved.
void QORPolyPPTreeGrower::UpdateDifficulty() {
  constexpr int Block = 20, Blocks = 10;
  if (_iterations < Block) return;
  _iterations = 0;
  for (int i = 0; i + 1 < Blocks; ++i) _successWindow[i] = _successWindow[i + 1];
  _successWindow[Blocks - 1] = _successes;
  _successes = 0;
  if (_blocks < Blocks && ++_blocks < Blocks) return;
  constexpr double Weights[Blocks] = {3, 5, 6, 7, 8, 8, 9, 9, 10, 10};  // in fifteenths
  double percentage = 0;
  for (int i = 0; i < Blocks; ++i) percentage += Weights[i] / 15 * _successWindow[i];
  struct Level {
    double enter, leave;
  };
  constexpr Level Levels[] = {{75, 85}, {60, 70}, {45, 55}, {33, 37}, {23, 27},
                              {14, 16}, {6, 7},   {3, 3.5}, {1, 1.5}};
  const int before = _difficulty;
  int difficulty = 1;
  for (int level = 2; level <= 10; ++level) {
    const auto [enter, leave] = Levels[level - 2];
    if (percentage <= enter || (before >= level && percentage < leave)) difficulty = level;
  }
  _difficulty = difficulty;
}

// Extensions

QORPolyPPPositionPtr QORPolyPPTreeGrower::ExtendTowards(QORPolyPPPositionPtr sample, Node* node) {
  const int before = _current;
  if (node)
    _current = &node->GetTree() == _sides[0].tree.get() ? 0 : 1;
  else
    node = GetNearest(*Current().tree, *sample);
  _goalDirected = false;
  const Growth growth =
      node && &node->GetTree() == Current().tree.get() ? Extend({std::move(sample), node, true}) : Growth();
  _current = before;
  return growth.node ? growth.node->GetConfiguration() : nullptr;
}

QORPolyPPTreeGrower::Growth QORPolyPPTreeGrower::Extend(const Sample& sample) {
  Node* node = sample.node->GetConfiguration() == Current().goal ? GetNodeBesideGoal(*sample.configuration)
                                                                 : sample.node;
  if (!node) return {};
  const bool isGuided = _definition.GetNbGuidingPath() > 0;
  if (isGuided) _checker.SetFilterGuidingSegment(_definition.GetCurrentGuidingPath());
  const bool isRandom = _stepsSinceGoal != 0;
  const QORPolyPPPositionPtr aim =
      isRandom && !_goalDirected ? Steer(*node, sample.configuration) : sample.configuration;
  const QORPolyPPPositionPtr reached = GoTowards(*node, aim);
  if (!reached) return {};
  if (isRandom && _settings.steering == Solver::Subdivided) node = &Subdivide(*node, *reached, sample.manual);
  node = AddNode(reached, *node, sample.manual, reached != aim && !_goalDirected);
  if (isGuided) FollowGuidingPaths(*reached);
  return {node, node && reached == sample.configuration};
}

/// Nothing that lies beyond the goal helps, so no extension starts there. Null when there is no other node.
QORPolyPPRRTNode* QORPolyPPTreeGrower::GetNodeBesideGoal(const QORPolyPPPosition& sample) {
  Node* nearest[2];
  Current().tree->GetNearestNeighbors(&sample, nearest, 2);
  for (Node* const node : {nearest[1], nearest[0]})
    if (node && node->GetConfiguration() != Current().goal) return node;
  return nullptr;
}

QORPolyPPPositionPtr QORPolyPPTreeGrower::Steer(const Node& node, const QORPolyPPPositionPtr& sample) const {
  const QORPolyPPPosition& from = *node.GetConfiguration();
  if (_settings.steering == Solver::ByOperator && _settings.steeringOperator) {
    auto aim = zul::MakeShared<QORPolyPPPosition>(*sample);
    _settings.steeringOperator->Steer(node, *aim);
    return aim->toVector() == sample->toVector() ? sample : aim;
  }
  if (_settings.steering == Solver::ByDistance && _settings.steeringDistance > 0) {
    const double distance = _space.Distance(from, *sample, true);
    if (distance > _settings.steeringDistance)
      return _space.Interpolate(from, *sample, _settings.steeringDistance / distance);
  }
  return sample;
}

/// Returns the configuration for a new node: the aim itself if the way there is free, else one on the way.
/// Returns null if there is none, and that is held against the node.
QORPolyPPPositionPtr QORPolyPPTreeGrower::GoTowards(Node& node, const QORPolyPPPositionPtr& aim) {
  const QORPolyPPPosition& from = *node.GetConfiguration();
  _checker.SetDirectionInBiDirSearch(_current == 0 ? Checker::Forward : Checker::Backward);
  QORPolyPPPositionPtr reached;
  const Checker::CollisionType type =
      _isWorker ? _checker.TestConfigurationsCached(_space, from, aim, reached, true)
                : _checker.TestConfigurations(from, aim, reached, true);
  if (type == Checker::Interrupted) return {};
  if (reached && _space.HasJump(from, *reached, _checker.GetInterpolationStep())) reached = nullptr;
  if (reached == aim) return reached;
  // On a straight way, a piece of it has been tested with the whole.
  const auto isFreeUpTo = [&](const QORPolyPPPosition& to) {
    return _space.HasStraightSegments() || IsFree(from, to);
  };

  if (reached && _goalDirected && IsBidirectional() && reached->GetUserId() == 0) {
    // Right at the obstacle is a bad place to go on from.
    const QORPolyPPPositionPtr middle = _space.Interpolate(from, *reached, 0.5);
    if (IsFree(*middle) && isFreeUpTo(*middle)) return middle;
  }
  if (reached && isFreeUpTo(*reached)) return reached;

  node.AddFailed(1);
  node.IsOnCSpace(ContactRadius());
  Tell([&](auto& callback) { callback.RejectConfiguration(aim.get(), &from); });
  return {};
}

/// Adds a chain of nodes on the way to a configuration, and gives the node to hang that below. The pieces are
/// tested at other places than the whole was.
QORPolyPPRRTNode& QORPolyPPTreeGrower::Subdivide(Node& node, const QORPolyPPPosition& reached, bool manual) {
  const QORPolyPPPosition& from = *node.GetConfiguration();
  const double spacing = std::max(_checker.GetInterpolationStep(), _settings.steeringDistance / 2);
  const int parts = std::lround(_space.Distance(from, reached, true) / spacing);
  Node* last = &node;
  for (int i = 1; i < parts; ++i) {
    const auto between = _space.Interpolate(from, reached, static_cast<double>(i) / parts);
    Node* const next = IsFree(*between) && IsFree(*last->GetConfiguration(), *between)
                           ? AddNode(between, *last, manual, false)
                           : nullptr;
    if (!next) return node;
    last = next;
  }
  return last == &node || IsFree(*last->GetConfiguration(), reached) ? *last : node;
}

/// Adds a node for the configuration and returns it, or the node that the configuration had before.
QORPolyPPRRTNode* QORPolyPPTreeGrower::AddNode(QORPolyPPPositionPtr configuration, Node& from, bool manual,
                                               bool onContact) {
  QOR_ASSERT(&from.GetTree() == Current().tree.get());
  // A worker's space draws from a generator that ends with the worker.
  if (_isWorker && &configuration->GetSpace() == &_space)
    configuration = zul::MakeShared<QORPolyPPPosition>(_definition.GetStart()->GetSpace(), *configuration);
  ++_totalBranches;

  std::vector<Neighbor> neighbors;
  Neighbor parent{&from, 0, 0};
  if (_settings.star.UseRRTStar)
    _starSeconds += QORPolyPPReport::Seconds([&] {
      neighbors = GetNeighbors(*configuration);
      parent = ChooseParent(*configuration, from, neighbors);
    });
  Node* node;
  const HRESULT result = Current().tree->AddConfiguration(configuration, parent.node, &node, parent.cost);
  if (FAILED(result)) return nullptr;
  const bool isNew = result == S_OK;
  if (isNew && onContact) node->IsOnCSpace(ContactRadius());
  if (isNew && !IsBidirectional()) Current().queue.Add(*node);
  Tell([&](auto& callback) {
    if (manual)
      callback.AddManualConfiguration(configuration.get(), parent.node, onContact, _current == 1);
    else
      callback.AddConfiguration(configuration.get(), parent.node, onContact, _current == 1);
  });
  if (isNew && _settings.star.Rewire && _stepsSinceGoal != 0 && !neighbors.empty())
    _starSeconds += QORPolyPPReport::Seconds([&] { RewireNeighbors(*node, from, neighbors); });
  return node;
}

/// Returns the nearest nodes, first the one over which the configuration is reached at the least cost.
std::vector<QORPolyPPTreeGrower::Neighbor> QORPolyPPTreeGrower::GetNeighbors(
    const QORPolyPPPosition& configuration) {
  const QORPolyPPRRT& tree = *Current().tree;
  const int count = std::clamp<int>(_settings.star.NbNeighbors, 0, tree.GetNbAddedConfig() + 1);
  std::vector<Node*> nearest(count);
  tree.GetNearestNeighbors(&configuration, nearest.data(), count);
  std::vector<Neighbor> neighbors;
  for (auto i = nearest.rbegin(); i != nearest.rend() && *i; ++i) {
    Node* const near = *i;
    const double cost = _settings.star.CostFunction->Cost(configuration, *near->GetConfiguration());
    if (!std::isnan(cost)) neighbors.push_back({near, cost, near->GetCostToRoot() + cost});
  }
  std::ranges::stable_sort(neighbors, {}, &Neighbor::costToRoot);
  return neighbors;
}

/// Returns the first neighbour from which the way is free. From the node that was extended it is known to be.
QORPolyPPTreeGrower::Neighbor QORPolyPPTreeGrower::ChooseParent(const QORPolyPPPosition& configuration,
                                                                Node& from,
                                                                const std::vector<Neighbor>& neighbors) {
  for (const Neighbor& near : neighbors) {
    if (near.node == &from) return near;
    ++_testedNeighbors;
    if (IsFree(*near.node->GetConfiguration(), configuration)) return near;
  }
  const double cost = _settings.star.CostFunction->Cost(configuration, *from.GetConfiguration());
  return {&from, cost, from.GetCostToRoot() + cost};
}

void QORPolyPPTreeGrower::RewireNeighbors(Node& node, const Node& from,
                                          const std::vector<Neighbor>& neighbors) {
  for (const Neighbor& near : neighbors) {
    if (!(node.GetCostToRoot() + near.cost < near.node->GetCostToRoot())) continue;
    if (near.node != &from) {
      ++_testedNeighbors;
      if (!IsFree(*node.GetConfiguration(), *near.node->GetConfiguration())) continue;
    }
    Node* oldParent = nullptr;
    if (!Current().tree->Rewire(*near.node, node, near.cost, oldParent)) continue;
    ++_rewiredNeighbors;
    Tell([&](auto& callback) { callback.RewireNode(*near.node, oldParent, &node); });
  }
}
