#include <gtest/gtest.h>

#include <chrono>
#include <filesystem>
#include <thread>

#include "PlanningWorld.h"
#include "QORPolyAssemblyPPFilterPipe.h"
#include "QORPolyAssemblyPathInterpolator.h"
#include "QORPolyPPSteeringByDistance.h"
#include "QORPolyPPTargetDefinitionDistance.h"
#include "QORPolyPathPlanningSolver.h"
#include "QORPolyThreadPool.h"
#include "RandomCases.h"

using test::PlanningWorld;
using Solver = QORPolyPathPlanningSolver;

namespace {

/// Two walls with a gap at opposite ends: every way is an S. Or the first wall only, with a wide gap.
PlanningWorld Maze(PlanningWorld::Motion motion, bool easy = false) {
  PlanningWorld world;
  world.motion = motion;
  const double gap = motion == PlanningWorld::Point ? 2 : 5;
  world.walls = {{{6, easy ? 10 : gap, -1}, {7, 21, 21}}};
  if (!easy) world.walls.push_back({{13, -1, -1}, {14, 20 - gap, 21}});
  if (motion == PlanningWorld::Turning)
    world.thing = {{{-1.5, 0, 0}, 0.5}, {{0, 0, 0}, 0.5}, {{1.5, 0, 0}, 0.5}};
  if (motion == PlanningWorld::Free) world.thing = {{{-1, 0, 0}, 0.5}, {{1, 0, 0}, 0.5}, {{0, 1, 0.5}, 0.4}};
  return world;
}

struct Problem {
  explicit Problem(PlanningWorld w) : world(std::move(w)) {
    std::vector<double> from{3, 17}, to{17, 3};
    if (world.motion == PlanningWorld::Turning) from.push_back(3), to.push_back(-2);
    if (world.motion == PlanningWorld::Free)
      from.insert(from.end(), {10, 3, 1, -3}), to.insert(to.end(), {10, -2, 0, 1});
    start = space->CreatePosition(from, false), target = space->CreatePosition(to, false);
  }

  PlanningWorld world;
  QORPolyUniformRandomGenerator generator{7, 2};
  zul::SharedPtr<QORPolyPPCartesianProduct> space = world.MakeSpace(generator);
  zul::SharedPtr<test::WorldChecker> checker = zul::MakeShared<test::WorldChecker>(world);
  QORPolyPPPositionPtr start, target;
};

void ExpectSoundPath(const Problem& problem, const QORPolyPPPath& path) {
  ASSERT_GE(path.Size(), 2);
  EXPECT_EQ(path[1], problem.start);
  EXPECT_EQ(path[path.Size()], problem.target);
  for (const auto& position : path) EXPECT_TRUE(position->IsInsideLimits());
  EXPECT_GT(problem.world.Clearance(path, problem.checker->GetInterpolationStep() / 10), 0);
}

TEST(Solver, FindsAWayWithEveryVariant) {
  for (const auto motion : {PlanningWorld::Point, PlanningWorld::Turning, PlanningWorld::Free})
    for (const auto direction : {Solver::OneTree, Solver::TwoTrees})
      for (const auto extension : {Solver::Uniform, Solver::DynamicDomain, Solver::AroundRandomNode})
        for (const auto steering :
             {Solver::Unbounded, Solver::ByDistance, Solver::Subdivided, Solver::ByOperator})
          for (const bool star : {false, true})
            for (const bool threads : {false, true}) {
              if (threads && extension != Solver::Uniform) continue;  // threads have modes of their own
              SCOPED_TRACE(testing::Message()
                           << "motion " << motion << " direction " << direction << " extension " << extension
                           << " steering " << steering << " star " << star << " threads " << threads);
              const bool crowding = extension == Solver::AroundRandomNode && !threads;
              const Problem problem(Maze(motion, crowding));
              Solver solver(*problem.checker);
              solver.SetBidirectionalSolving(direction);
              solver.SetExtensionMethod(extension);
              solver.SetSteeringMethod(steering);
              if (steering == Solver::ByOperator)
                solver.SetSteeringOperator(zul::MakeShared<QORPolyPPSteeringByDistance>(4.0));
              Solver::PPRRTStarParameters_st parameters;
              parameters.UseRRTStar = parameters.Rewire = star;
              solver.SetRRTStarParameters(parameters);
              solver.SetRRTThread(2, 1);
              ASSERT_EQ(solver.SetProblemDefinition(
                            zul::MakeShared<QORPolyPPDefinition>(problem.start, problem.target)),
                        S_OK);
              HRESULT result = S_FALSE;
              for (int i = 0; i < 2000 && result == S_FALSE; ++i)
                result = threads ? solver.RunMT(1000) : solver.RunStep();
              ASSERT_EQ(result, S_OK);
              ExpectSoundPath(problem, *solver.GetResultingPath());
            }
}

PlanningWorld Prison() {
  PlanningWorld world;
  world.walls = {{{10, -1, -1}, {11, 21, 1}}};
  return world;
}

zul::SharedPtr<QORPolyPPDefinition> Define(const Problem& problem) {
  return zul::MakeShared<QORPolyPPDefinition>(problem.start, problem.target);
}

HRESULT RunToTheEnd(Solver& solver, bool threads) {
  for (int i = 0; i < 5000; ++i)
    if (const HRESULT result = threads ? solver.RunMT(1000) : solver.RunStep(); result != S_FALSE)
      return result;
  return S_FALSE;
}

TEST(Solver, StopsAtItsLimitsWhereThereIsNoWay) {
  const Problem problem(Prison());
  Solver solver(*problem.checker);
  EXPECT_EQ(solver.RunStep(), E_FAIL);
  EXPECT_EQ(solver.RunMT(1), E_FAIL);
  ASSERT_EQ(solver.SetProblemDefinition(Define(problem)), S_OK);
  solver.SetShotsNumberPerStep(2000);
  EXPECT_EQ(solver.RunStep(), S_FALSE);
  EXPECT_GT(solver.GetDifficulty(), Solver::NotEvaluated);
  const auto begin = std::chrono::steady_clock::now();
  EXPECT_EQ(solver.RunMT(0), S_FALSE);
  EXPECT_EQ(solver.RunMT(50), S_FALSE);
  EXPECT_LT(std::chrono::steady_clock::now() - begin, std::chrono::seconds(5));
  EXPECT_EQ(solver.GetResultingPath(), nullptr);
}

TEST(Solver, RefusesProblemsWithoutEnds) {
  const Problem problem(Maze(PlanningWorld::Point)), other(Maze(PlanningWorld::Free));
  Solver solver(*problem.checker);
  EXPECT_EQ(solver.SetProblemDefinition(nullptr), E_FAIL);
  for (const auto& [start, target] : std::vector<std::pair<QORPolyPPPositionPtr, QORPolyPPPositionPtr>>{
           {nullptr, problem.target}, {problem.start, nullptr}, {problem.start, other.target}}) {
    EXPECT_EQ(solver.SetProblemDefinition(zul::MakeShared<QORPolyPPDefinition>(start, target)), E_FAIL);
    EXPECT_EQ(solver.RunStep(), E_FAIL);
  }
  // Nowhere to go.
  EXPECT_EQ(solver.SetProblemDefinition(zul::MakeShared<QORPolyPPDefinition>(problem.start, problem.start)),
            S_OK);
  EXPECT_EQ(solver.RunStep(), S_OK);
  EXPECT_EQ(solver.GetResultingPath()->Size(), 1);
  // The same definition again, as after a change of it.
  const auto definition = Define(problem);
  EXPECT_EQ(solver.SetProblemDefinition(definition), S_OK);
  EXPECT_EQ(solver.SetProblemDefinition(solver.GetProblemDefinition()), S_OK);
  EXPECT_EQ(RunToTheEnd(solver, false), S_OK);
}

/// Refuses the first ways of each segment and keeps count.
class Judge : public QORPolyPathPlanningObserver {
 public:
  int refused = 0, accepted = 0;
  void OnProblemDefinition(const QORPolyPPDefinition&) override {}
  void OnRunStepBegin() override {}
  void OnRunStepEnd(HRESULT) override {}
  bool OnPathFound(const QORPolyPPPath& path, const zul::SharedPtr<QORPolyPPRRT>& start,
                   const zul::SharedPtr<QORPolyPPRRT>& target) override {
    EXPECT_EQ(path[1], start->GetRoot()->GetConfiguration());
    EXPECT_EQ(path[path.Size()], target->GetRoot()->GetConfiguration());
    const bool accept = refused >= 3 * (accepted + 1);
    ++(accept ? accepted : refused);
    return accept;
  }
};

class Follower : public QORPolyPathPlanningSolverCallback {
 public:
  int roots = 0, nodes = 0, targets = 0;
  void AddConfiguration(QORPolyPPPosition&, QORPolyPPRRTNode* parent, bool, bool) override {
    ++(parent ? nodes : roots);
  }
  void ReachedTarget(const QORPolyPPPosition&, bool last) override { targets += last ? 100 : 1; }
};

TEST(Solver, PassesAllTargetsInOrder) {
  for (const bool threads : {false, true})
    for (const auto direction : {Solver::OneTree, Solver::TwoTrees}) {
      SCOPED_TRACE(testing::Message() << "threads " << threads << " direction " << direction);
      const Problem problem(Maze(PlanningWorld::Point));
      const auto definition = Define(problem);
      std::vector<QORPolyPPPositionPtr> stops;
      for (const auto& [x, y, type] :
           std::vector<std::tuple<double, double, QORPolyPPPosition::ConfigurationType>>{
               {10, 10, QORPolyPPPosition::IntermediateTarget},
               {10, 2, QORPolyPPPosition::IntermediatePosition},
               {3, 3, QORPolyPPPosition::IntermediateTarget}}) {
        stops.push_back(problem.space->CreatePosition({x, y}, false));
        EXPECT_EQ(definition->AppendIntermediateTarget(stops.back()), E_FAIL);
        stops.back()->SetType(type);
        EXPECT_EQ(definition->AppendIntermediateTarget(stops.back()), S_OK);
      }
      Solver solver(*problem.checker);
      solver.SetBidirectionalSolving(direction);
      const auto judge = zul::MakeShared<Judge>();
      const auto follower = zul::MakeShared<Follower>();
      solver.SetObserver(judge);
      solver.SetCallBack(follower);
      ASSERT_EQ(solver.SetProblemDefinition(definition), S_OK);
      EXPECT_EQ(definition->GetCurrentIntermediateTarget(), stops[0]);
      ASSERT_EQ(RunToTheEnd(solver, threads), S_OK);
      EXPECT_EQ(definition->GetCurrentIntermediateTarget(), problem.target);
      const QORPolyPPPath& path = *solver.GetResultingPath();
      ExpectSoundPath(problem, path);
      const auto first = std::find(path.begin(), path.end(), stops[0]),
                 second = std::find(path.begin(), path.end(), stops[2]);
      EXPECT_LT(first, second);
      EXPECT_NE(second, path.end());
      EXPECT_EQ(std::count(path.begin(), path.end(), stops[0]), 1);
      EXPECT_EQ(judge->accepted, 3);
      EXPECT_EQ(judge->refused, 9);
      EXPECT_EQ(follower->roots, 4);
      EXPECT_EQ(follower->targets, 102);
      EXPECT_GT(follower->nodes, path.Size() - 5);
      EXPECT_EQ(solver.RunStep(), E_FAIL);  // nothing is left to do
      ASSERT_EQ(solver.Reset(), S_OK);
      judge->refused = judge->accepted = 0;
      EXPECT_EQ(RunToTheEnd(solver, threads), S_OK);
    }
}

TEST(Solver, TakesWhatTheTargetDefinitionTakes) {
  const Problem problem(Maze(PlanningWorld::Point));
  Solver solver(*problem.checker);
  ASSERT_EQ(solver.SetProblemDefinition(zul::MakeShared<QORPolyPPDefinition>(
                problem.start, zul::MakeShared<QORPolyPPTargetDefinitionDistance>(problem.target, 4.0))),
            S_OK);
  solver.SetRatioToTryTarget(1000000);
  ASSERT_EQ(RunToTheEnd(solver, false), S_OK);
  const QORPolyPPPath& path = *solver.GetResultingPath();
  EXPECT_LE(problem.space->L2Distance(*path[path.Size()], *problem.target), 4.0);
  EXPECT_GT(problem.world.Clearance(path, 0.01), 0);
}

TEST(Solver, GoesThroughSegmentsThatTheUserKnows) {
  // No way leads through the wall but the one that the user vouches for.
  const Problem problem(Prison());
  const auto definition = Define(problem);
  const auto left = problem.space->CreatePosition({9, 9}, false),
             right = problem.space->CreatePosition({12, 9}, false);
  EXPECT_EQ(definition->InsertSegment(left, right, problem.checker.get()), E_FAIL);
  for (const auto& [a, b] : {std::pair(problem.start, left), {left, right}, {problem.target, right}})
    EXPECT_EQ(definition->InsertSegment(a, b, nullptr), S_OK);
  for (const auto direction : {Solver::OneTree, Solver::TwoTrees}) {
    Solver solver(*problem.checker);
    solver.SetBidirectionalSolving(direction);
    ASSERT_EQ(solver.SetProblemDefinition(definition), S_OK);
    EXPECT_EQ(RunToTheEnd(solver, false), S_OK);
  }
}

TEST(Solver, FollowsGuidingPaths) {
  // Tubes lead up to 30 and back down beside themselves; outside of them nothing is allowed.
  const std::vector<QORMathPoint> corners{{0, 0, 0}, {30, 0, 0}, {30, 8, 0}, {0, 8, 0}};
  QORPolyAssemblyPathInterpolator planner({}, {}, QORPolyPPTopologicalSpaceSO3::EulerZYX);
  for (int i = 1; i <= 3; ++i) planner.SetLimits(i, -3, 33);
  class Tube : public QORPolyPPConfigurationChecker {
   public:
    explicit Tube(const QORPolyAssemblyPathInterpolator& planner) : _planner(planner) {}
    Collision TestConfiguration(const QORPolyPPPosition& p, bool) override {
      return FilterConfiguration(_planner.ConvertTo3D(p)) ? Free : Filtered;
    }
    zul::SharedPtr<QORPolyPPConfigurationChecker> Clone() const override {
      return zul::MakeShared<Tube>(*this);
    }

   private:
    const QORPolyAssemblyPathInterpolator& _planner;
  } checker(planner);
  const auto pipe = zul::MakeShared<QORPolyAssemblyPPFilterPipe>(QORMathPoint(), 2.0);
  const auto at = [](const QORMathPoint& p) { return QORMathTransformation(p.ToVector()); };
  const auto definition = zul::MakeShared<QORPolyPPDefinition>(planner.ConvertToPP(at(corners.front())),
                                                               planner.ConvertToPP(at(corners.back())));
  for (size_t i = 0; i < corners.size(); ++i) {
    pipe->AppendPoint(corners[i]);
    if (i > 0) {
      ASSERT_EQ(definition->AddGuidingPath(at(corners[i - 1]), at(corners[i]), 2.0, planner), S_OK);
    }
  }
  checker.AddFilter(pipe);
  const QORPolyAssemblyPathInterpolator other({}, {}, QORPolyPPTopologicalSpaceSO3::EulerZYX);
  testing::internal::CaptureStderr();
  EXPECT_EQ(definition->AddGuidingPath({}, {}, 2.0, other), E_FAIL);
  EXPECT_NE(testing::internal::GetCapturedStderr(), "");
  for (const bool threads : {false, true}) {
    Solver solver(checker);
    solver.SetRRTThread(1, 2);
    ASSERT_EQ(solver.SetProblemDefinition(definition), S_OK);
    EXPECT_EQ(definition->GetCurrentGuidingPath(), 0);
    ASSERT_EQ(RunToTheEnd(solver, threads), S_OK);
    EXPECT_EQ(definition->GetCurrentGuidingPath(), 2);
    double farthest = 0;
    for (const auto& position : *solver.GetResultingPath()) farthest = std::max(farthest, (*position)[0]);
    EXPECT_GT(farthest, 27);
  }
}

TEST(Solver, GoesWhereTheUserPullsIt) {
  const Problem problem(Prison());
  Solver solver(*problem.checker);
  EXPECT_EQ(solver.ManualyExpandTree(problem.target), nullptr);
  ASSERT_EQ(solver.SetProblemDefinition(Define(problem)), S_OK);
  const auto corner = problem.space->CreatePosition({1, 1}, false);
  solver.SetSteeringMethod(Solver::Unbounded);
  EXPECT_EQ(solver.ManualyExpandTree(corner), corner);
  const auto blocked = solver.ManualyExpandTree(problem.target);
  ASSERT_TRUE(blocked);
  EXPECT_NEAR((*blocked)[0], 10, 0.2);
  // Samples around a configuration reach it closely, long before chance would.
  const auto there = problem.space->CreatePosition({9, 19}, false);
  solver.ManualExpandingHelper(there);
  solver.SetShotsNumberPerStep(51);
  solver.RunStep();
  EXPECT_LT(problem.space->L2Distance(
                *there, *solver.GetStartRRTSPtr()->GetNearestNeighbor(*there)->GetConfiguration()),
            0.5);
}

TEST(Solver, ThreadsNeedClonesAndBringExceptionsBack) {
  class Troubled : public test::WorldChecker {
   public:
    Troubled(const PlanningWorld& world, bool cloneable) : WorldChecker(world), _cloneable(cloneable) {}
    Collision TestConfiguration(const QORPolyPPPosition&, bool) override { throw std::runtime_error("lost"); }
    zul::SharedPtr<QORPolyPPConfigurationChecker> Clone() const override {
      return _cloneable ? zul::MakeShared<Troubled>(*this) : nullptr;
    }

   private:
    bool _cloneable;
  };
  const Problem problem(Maze(PlanningWorld::Point));
  for (const bool cloneable : {false, true}) {
    const auto checker = zul::MakeShared<Troubled>(problem.world, cloneable);
    Solver solver(*checker);
    solver.SetRRTThread(0, 0);
    ASSERT_EQ(solver.SetProblemDefinition(Define(problem)), S_OK);
    if (cloneable)
      EXPECT_THROW(solver.RunMT(10000), std::runtime_error);
    else
      EXPECT_EQ(solver.RunMT(10000), E_FAIL);
  }
}

TEST(Solver, LeavesNoThreadBehind) {
  const auto countThreads = [] {
    const std::filesystem::directory_iterator tasks("/proc/self/task");
    return std::distance(begin(tasks), end(tasks));
  };
  std::thread([] {}).join();  // with the first thread, some runtimes start one of their own
  const auto before = countThreads();
  const Problem problem(Maze(PlanningWorld::Point));
  for (int i = 0; i < test::Cases(1000); ++i) {
    Solver solver(*problem.checker);
    solver.SetRRTThread(1 + i % 2, i % 3);
    ASSERT_EQ(solver.SetProblemDefinition(Define(problem)), S_OK);
    const HRESULT result = solver.RunMT(i % 4);  // most are destroyed while they run
    ASSERT_TRUE(result == S_OK || result == S_FALSE);
  }
  // The system lists a thread for a moment after it was joined.
  for (int i = 0; i < 5000 && countThreads() > before; ++i)
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  EXPECT_LE(countThreads(), before);
  EXPECT_EQ(problem.start->GetRefCount(), 1u);
}

TEST(ThreadPool, RunsEveryTaskOnce) {
  struct Task : QORPolyThreadPoolTask {
    std::atomic<int> runs = 0;
    void Run() override { ++runs; }
  };
  for (const unsigned threads : {0u, 1u, 4u}) {
    QORPolyThreadPool pool(threads);
    pool.RunInParallel(), pool.WaitAll();
    for (int batch = 0; batch < test::Cases(300); ++batch) {
      std::vector<Task> tasks(10);
      for (int i = 0; i < 6; ++i) pool.AddTask(tasks[i]);
      pool.RunInParallel();
      for (int i = 6; i < 10; ++i) pool.AddTask(tasks[i]);
      if (batch % 3 == 0) pool.RunInParallel();
      pool.WaitAll();
      for (int i = 0; i < 6; ++i) ASSERT_EQ(tasks[i].runs, 1);
      pool.RunInParallel(), pool.WaitAll();  // what came after the end of the batch
      for (const Task& task : tasks) ASSERT_EQ(task.runs, 1);
      Task dropped;
      pool.AddTask(dropped);
      pool.ClearPendingTasks();
      if (batch % 50 == 0) pool.Restart(threads);
      pool.RunInParallel(), pool.WaitAll();
      ASSERT_EQ(dropped.runs, 0);
    }
  }
}

}  // namespace
