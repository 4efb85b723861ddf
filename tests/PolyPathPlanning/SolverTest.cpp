/*
 * Drives the path planning solver through small worlds of boxes and balls and checks its answers,
 * many of them against geometry that does not come from the library. A Problem ties a world to a
 * space, a checker and two ends; Define turns the ends into a definition, a Solver made on the
 * checker takes it, and RunStep or RunMT is repeated while it answers S_FALSE. A run before a
 * definition was accepted gives E_FAIL. Several tests put checkers, observers or callbacks of
 * their own into the solver to count or hinder what it does; the last test exercises the thread
 * pool alone.
 */
#include <gtest/gtest.h>

#include <chrono>
#include <filesystem>
#include <thread>

#include "PlanningWorld.h"
#include "QORPolyAssemblyPPFilterPipe.h"
#include "QORPolyPPPathSmoothing.h"
#include "QORPolyPPSteeringByDistance.h"
#include "QORPolyPPTargetDefinitionDistance.h"
#include "QORPolyPathPlanningSolver.h"
#include "QORPolyThreadPool.h"
#include "RandomCases.h"
#include "TubePlanner.h"

using test::PlanningWorld;
using Checker = QORPolyPPConfigurationChecker;
using Solver = QORPolyPathPlanningSolver;

namespace {

/// Two walls with a gap at opposite ends: every way is an S. Or the first wall only, with a wide gap.
PlanningWorld Maze(PlanningWorld::Motion motion, bool easy = false) {
  PlanningWorld world;
  world.motion = motion;
  // A point gets by with 2. The turning thing reaches 1.5 + 0.5 = 2 to either side of its origin,
  // so it is 4 long and passes a gap of 5 at any angle.
  const double gap = motion == PlanningWorld::Point ? 2 : 5;
  // The world ends at 0 and 20 and the boxes go on to -1 or 21, so no way leads around their
  // closed ends. With a gap of 5 the first wall is open below y = 5 and the second above y = 15,
  // while the start is at y = 17 and the target at y = 3.
  world.walls = {{{6, easy ? 10 : gap, -1}, {7, 21, 21}}};
  if (!easy) world.walls.push_back({{13, -1, -1}, {14, 20 - gap, 21}});
  if (motion == PlanningWorld::Turning)
    world.thing = {{{-1.5, 0, 0}, 0.5}, {{0, 0, 0}, 0.5}, {{1.5, 0, 0}, 0.5}};
  if (motion == PlanningWorld::Free) world.thing = {{{-1, 0, 0}, 0.5}, {{1, 0, 0}, 0.5}, {{0, 1, 0.5}, 0.4}};
  return world;
}

// Members are made in the order of their declaration: `space` and `checker` use `world` and
// `generator`, which therefore have to stand above them. The checker keeps a reference to `world`,
// so later changes of the walls reach it, and a Problem has to outlive the solvers that work with
// its checker.
struct Problem {
  explicit Problem(PlanningWorld w, unsigned seed = 7) : world(std::move(w)), generator(seed) {
    std::vector<double> from{3, 17}, to{17, 3};
    // Straight from 3 to -2 is a turn of 5, but over the half turn it is only 2 pi - 5, about
    // 1.28. The shorter way thus crosses the place where the angle jumps from pi to -pi.
    if (world.motion == PlanningWorld::Turning) from.push_back(3), to.push_back(-2);
    // A height of 10 at both ends, then the angles in the order in which Place reads them: about
    // z, y and x.
    if (world.motion == PlanningWorld::Free)
      from.insert(from.end(), {10, 3, 1, -3}), to.insert(to.end(), {10, -2, 0, 1});
    start = space->CreatePosition(from, false), target = space->CreatePosition(to, false);
  }

  // Stands first so that it takes in what the members below write while they are made, and ends
  // after them. It is mutable because Take() empties the text, which tests also need with a const
  // Problem.
  mutable test::Output output;
  PlanningWorld world;
  QORPolyUniformRandomGenerator generator;
  zul::SharedPtr<QORPolyPPCartesianProduct> space = world.MakeSpace(generator);
  zul::SharedPtr<test::WorldChecker> checker = zul::MakeShared<test::WorldChecker>(world);
  QORPolyPPPositionPtr start, target;
};

// Returns the pointer that the nearest node holds, not just coordinates, so a test can ask whether
// its own position object became a node as well as how far the tree is from it.
QORPolyPPPositionPtr GetNearest(const QORPolyPPRRT& tree, const QORPolyPPPosition& configuration) {
  QORPolyPPRRTNode* node;
  EXPECT_EQ(tree.GetNearestNeighbor(&configuration, node), S_OK);
  return node->GetConfiguration();
}

// Positions of a path count from 1. The ends are compared as pointers, so the path has to hold the
// very start and target objects and not equal ones. The first check guards the lookups after it,
// but when it fails it leaves only this helper and the calling test goes on.
void ExpectSoundPath(const Problem& problem, const QORPolyPPPath& path) {
  ASSERT_GE(path.Size(), 2);
  EXPECT_EQ(path[1], problem.start);
  EXPECT_EQ(path[path.Size()], problem.target);
  for (const auto& position : path) EXPECT_TRUE(position->IsInsideLimits());
  // Looks ten times as finely as the checker's step, with the world's own interpolation, so a
  // touch between two tested configurations shows up too. A clearance of exactly 0 is a touch and
  // fails.
  EXPECT_GT(problem.world.Clearance(path, problem.checker->GetInterpolationStep() / 10), 0);
}

// The loops make 3 * 2 * 3 * 4 * 2 * 2 = 288 combinations. The 48 that pair threads with
// AroundRandomNode are skipped, which leaves 240 runs, and the trace names the one that fails.
TEST(Solver, FindsAWayWithEveryVariant) {
  for (const auto motion : {PlanningWorld::Point, PlanningWorld::Turning, PlanningWorld::Free})
    for (const auto direction : {Solver::OneTree, Solver::TwoTrees})
      for (const auto extension : {Solver::Uniform, Solver::DynamicDomain, Solver::AroundRandomNode})
        for (const auto steering :
             {Solver::Unbounded, Solver::ByDistance, Solver::Subdivided, Solver::ByOperator})
          for (const bool star : {false, true})
            for (const bool threads : {false, true}) {
              if (threads && extension == Solver::AroundRandomNode) continue;  // no thread has that mode
              SCOPED_TRACE(testing::Message()
                           << "motion " << motion << " direction " << direction << " extension " << extension
                           << " steering " << steering << " star " << star << " threads " << threads);
              const Problem problem(Maze(motion));
              Solver solver(*problem.checker);
              solver.SetBidirectionalSolving(direction);
              solver.SetExtensionMethod(extension);
              solver.SetSteeringMethod(steering);
              if (steering == Solver::ByOperator)
                solver.SetSteeringOperator(zul::MakeShared<QORPolyPPSteeringByDistance>(4.0));
              Solver::PPRRTStarParameters_st parameters;
              parameters.UseRRTStar = parameters.Rewire = star;
              solver.SetRRTStarParameters(parameters);
              // Uniform puts three threads into the first count and the other methods put them
              // into the second, with 0 in the other one, so that a run with threads has a single
              // kind of them.
              solver.SetRRTThread(extension == Solver::Uniform ? 3 : 0, extension == Solver::Uniform ? 0 : 3);
              ASSERT_EQ(solver.SetProblemDefinition(
                            zul::MakeShared<QORPolyPPDefinition>(problem.start, problem.target)),
                        S_OK);
              HRESULT result = S_FALSE;
              // S_FALSE means that nothing was found yet and is the only result worth another try.
              // An error ends the loop at once and fails the check after it.
              for (int i = 0; i < 2000 && result == S_FALSE; ++i)
                result = threads ? solver.RunMT(1000) : solver.RunStep();
              ASSERT_EQ(result, S_OK);
              ExpectSoundPath(problem, *solver.GetResultingPath());
            }
}

// The wall spans y from -1 to 21 while the world goes from 0 to 20, so it parts the start at x = 3
// from the target at x = 17 completely. It is only 2 high, which is enough for a point that stays
// at z = 0.
PlanningWorld Prison() {
  PlanningWorld world;
  world.walls = {{{10, -1, -1}, {11, 21, 1}}};
  return world;
}

zul::SharedPtr<QORPolyPPDefinition> Define(const Problem& problem) {
  return zul::MakeShared<QORPolyPPDefinition>(problem.start, problem.target);
}

// Returns the first result that is not S_FALSE, be it success or an error. S_FALSE comes back only
// when all 5000 tries were used up, each of them a step or a run of up to 1000 milliseconds.
HRESULT RunToTheEnd(Solver& solver, bool threads) {
  for (int i = 0; i < 5000; ++i)
    if (const HRESULT result = threads ? solver.RunMT(1000) : solver.RunStep(); result != S_FALSE)
      return result;
  return S_FALSE;
}

TEST(Solver, StopsAtItsLimitsWhereThereIsNoWay) {
  for (const auto direction : {Solver::OneTree, Solver::TwoTrees}) {
    const Problem problem(Prison());
    Solver solver(*problem.checker);
    EXPECT_EQ(solver.RunStep(), E_FAIL);
    EXPECT_EQ(solver.RunMT(1), E_FAIL);
    solver.SetBidirectionalSolving(direction);
    solver.SetRRTThread(1, 1);
    ASSERT_EQ(solver.SetProblemDefinition(Define(problem)), S_OK);
    solver.SetShotsNumberPerStep(1000);
    EXPECT_EQ(solver.RunStep(), S_FALSE);
    // One shot may add at most one configuration to this tree, so a single step cannot leave more
    // than its 1000 shots.
    EXPECT_LE(solver.GetStartRRT()->GetNbAddedConfig(), 1000u);
    const auto begin = std::chrono::steady_clock::now();
    // With a limit of 0 the run still has to answer S_FALSE, not an error. The clock starts before
    // both calls and is checked only from below, as a busy machine may take longer than 50
    // milliseconds.
    EXPECT_EQ(solver.RunMT(0), S_FALSE);
    EXPECT_EQ(solver.RunMT(50), S_FALSE);
    EXPECT_GE(std::chrono::steady_clock::now() - begin, std::chrono::milliseconds(50));
    EXPECT_EQ(solver.GetResultingPath(), nullptr);
  }
}

TEST(Solver, TellsHowHardItIs) {
  for (const bool walledIn : {false, true}) {
    Problem problem(Prison());
    // The box covers the whole square with both ends in it, so each configuration clashes. The
    // definition is accepted all the same.
    if (walledIn) problem.world.walls = {{{-1, -1, -1}, {21, 21, 1}}};
    Solver solver(*problem.checker);
    solver.SetSteeringDistance(0.01);  // never far enough to meet the wall
    solver.SetRatioToTryTarget(1000);
    ASSERT_EQ(solver.SetProblemDefinition(Define(problem)), S_OK);
    // The first 199 shots must leave the difficulty open; the single shot of the next step is the
    // 200th in all and settles it.
    solver.SetShotsNumberPerStep(199);
    solver.RunStep();
    EXPECT_EQ(solver.GetDifficulty(), Solver::NotEvaluated);
    solver.SetShotsNumberPerStep(1);
    solver.RunStep();
    EXPECT_EQ(solver.GetDifficulty(), walledIn ? Solver::VeryHard : Solver::VeryEasy);
  }
}

TEST(Solver, AddsOnlyEdgesThatPassTheChecker) {
  // This checker keeps no distance, so a piece of a free segment may well graze a corner. And limits on the
  // angles of a free body bend its segments.
  struct Retest : QORPolyPPRRT::Visitor {
    Checker* checker;
    // Each edge hangs on exactly one child, so testing the children of every visited node covers
    // each edge once. It is tested from parent to child, over its full length.
    bool DoVisit(QORPolyPPRRTNode& node) override {
      for (const QORPolyPPRRTNode* child : node.GetChildren())
        EXPECT_EQ(checker->TestConfigurations(*node.GetConfiguration(), *child->GetConfiguration()),
                  Checker::Free);
      return true;
    }
  } retest;
  for (const auto motion : {PlanningWorld::Point, PlanningWorld::Free})
    for (int seed = 0; seed < test::Cases(40); ++seed) {
      Problem problem(Maze(motion), seed);
      // Adds twenty posts, each 0.1 by 1 and as high as the world. As 7 and 20 share no divisor, i
      // * 7 % 20 takes each value from 0 to 19 once and scatters them: i = 3 gives 21 % 20 = 1, a
      // post from y = 0.7 to 1.7. None stands on the start or the target.
      for (int i = 0; i < 20; ++i)
        problem.world.walls.push_back(
            {{1.0 * i, 0.7 * (i * 7 % 20), -1}, {i + 0.1, 0.7 * (i * 7 % 20) + 1, 21}});
      // Axes count from 1 here but from 0 in a position, so axis 5 is the second angle. It is 1 at
      // the start and 0 at the target, which are just the two limits.
      if (motion == PlanningWorld::Free) problem.space->SetSpaceLimits(5, 0, 1);
      test::WorldChecker checker(problem.world, false);
      checker.SetPrecisionDistanceFactor(0.03);
      retest.checker = &checker;
      Solver solver(checker);
      solver.SetBidirectionalSolving(Solver::TwoTrees);
      solver.SetSteeringMethod(seed % 2 ? Solver::Subdivided : Solver::Unbounded);
      ASSERT_EQ(solver.SetProblemDefinition(Define(problem)), S_OK);
      // Shared pointers taken before the step keep these trees alive for the visit, whatever the
      // solver does with its own. The result of the step does not matter: the edges have to be
      // good with or without a path.
      const auto trees = {solver.GetStartRRTSPtr(), solver.GetTargetRRTSPtr()};
      solver.SetShotsNumberPerStep(200);
      solver.RunStep();
      for (const auto& tree : trees) retest.Start(*tree);
    }
}

TEST(Solver, NeverJumpsFromOneLimitOfAnAngleToTheOther) {
  // The shorter turn from the start to the target leads through angles that are not allowed.
  for (int seed = 0; seed < test::Cases(20); ++seed) {
    Problem problem(Maze(PlanningWorld::Free), seed);
    problem.world.walls.clear();
    // From 1.9 to -1.9 the allowed way through 0 is 3.8 long. Over the half turn it would be only
    // 2 pi - 3.8, about 2.48, but beyond the limit of 2.
    problem.space->SetSpaceLimits(4, -2, 2);
    for (const int angle : {5, 6}) problem.space->SetSpaceLimits(angle, -0.3, 0.3);
    problem.start = problem.space->CreatePosition({3, 3, 3, 1.9}, false);
    problem.target = problem.space->CreatePosition({5, 3, 3, -1.9}, false);
    Solver solver(*problem.checker);
    solver.SetBidirectionalSolving(seed % 2 ? Solver::OneTree : Solver::TwoTrees);
    ASSERT_EQ(solver.SetProblemDefinition(Define(problem)), S_OK);
    ASSERT_EQ(RunToTheEnd(solver, false), S_OK);
    ASSERT_EQ(QORPolyPPPathSmoothing(*problem.checker).RunSmoothing(*solver.GetResultingPath()), S_OK);
    // Interpolated after smoothing, so that a wrong turn brought in by the search, by the
    // smoothing or by the interpolation itself would be seen.
    const QORPolyPPPath way = problem.checker->InterpolatePath(*solver.GetResultingPath(), true);
    // Neighbours may differ by 0.2 at most, so the angle has to go through all values between. A
    // jump between the limits would show as a difference of nearly 4.
    for (int i = 1; i < way.Size(); ++i) ASSERT_NEAR((*way[i])[3], (*way[i + 1])[3], 0.2);
  }
}

TEST(Solver, FindsShortWaysWithRRTStar) {
  // Every node could be reached on a straight line, but for the target, which is walled in.
  double detours[2] = {};
  for (const bool star : {false, true}) {
    Problem problem(PlanningWorld{});
    // The box reaches half a unit around the target at (17, 3). The step therefore has to end with
    // S_FALSE, and the tree is left to be measured.
    problem.world.walls = {{{16.5, 2.5, -1}, {17.5, 3.5, 1}}};
    Solver solver(*problem.checker);
    solver.SetRRTStarParameters({star, star, nullptr, 20});
    solver.SetRatioToTryTarget(10000);
    solver.SetShotsNumberPerStep(1000);
    ASSERT_EQ(solver.SetProblemDefinition(Define(problem)), S_OK);
    ASSERT_EQ(solver.RunStep(), S_FALSE);
    const auto distance = [](const QORPolyPPPosition& a, const QORPolyPPPosition& b) {
      return std::hypot(a[0] - b[0], a[1] - b[1]);
    };
    const auto leafs = solver.GetStartRRT()->GetLeafs();
    for (const QORPolyPPRRTNode* leaf : leafs) {
      // Adds up the edges from the leaf to the root. Divided by the straight distance this is 1 at
      // best: edges of 12 in all to a leaf 10 away give 1.2. `detours` holds the mean over all
      // leafs, once without and once with RRT*.
      double length = 0;
      for (auto node = leaf; node->GetParent(); node = node->GetParent())
        length += distance(*node->GetConfiguration(), *node->GetParent()->GetConfiguration());
      // With RRT* the stored cost has to agree with the edges even after nodes got new parents;
      // without it the cost stays 0.
      ASSERT_NEAR(leaf->GetCostToRoot(), star ? length : 0, 1e-9);
      detours[star] += length / distance(*problem.start, *leaf->GetConfiguration()) / leafs.size();
    }
  }
  EXPECT_GT(detours[false], 1.2);
  EXPECT_LT(detours[true], 1.05);
}

TEST(Solver, TellsCheckersWhichWayTheThingMoves) {
  // Refuses all that goes to the left.
  struct OneWay : test::WorldChecker {
    using WorldChecker::WorldChecker, WorldChecker::TestConfigurations;
    // The sign of the search direction turns the question around, so that a tree growing backward
    // is judged by the way the thing will really move.
    CollisionType TestConfigurations(const QORPolyPPPosition& a, const QORPolyPPPosition& b) override {
      return (b[0] - a[0]) * static_cast<int>(GetDirectionInBiDirSearch()) >= 0 ? Free : Clash;
    }
    // All or nothing: either the whole segment is valid up to `b`, or nothing of it is and
    // `lastValid` is null. No part of a refused segment can become a node.
    CollisionType TestConfigurations(const QORPolyPPPosition& a, const QORPolyPPPositionPtr& b,
                                     QORPolyPPPositionPtr& lastValid, bool) override {
      lastValid = TestConfigurations(a, *b) == Free ? b : nullptr;
      return lastValid ? Free : Clash;
    }
  };
  const Problem problem(PlanningWorld{});
  OneWay checker(problem.world);
  Solver solver(checker);
  solver.SetRRTStarParameters({true, true, nullptr, 20});
  solver.SetRatioToTryTarget(10000);
  solver.SetShotsNumberPerStep(1000);
  ASSERT_EQ(solver.SetProblemDefinition(Define(problem)), S_OK);
  ASSERT_EQ(solver.RunStep(), S_FALSE);
  // Makes sure that the walk over the tree below has something to look at.
  ASSERT_GT(solver.GetStartRRT()->GetNbAddedConfig(), 100u);
  // Rewiring gives a node a new parent. If that edge were tested from child to parent, this
  // checker would let through an edge that leads to the left, and x would fall on the way from the
  // root.
  for (const QORPolyPPRRTNode* node : solver.GetStartRRT()->GetLeafs())
    for (; node->GetParent(); node = node->GetParent())
      ASSERT_GE((*node->GetConfiguration())[0], (*node->GetParent()->GetConfiguration())[0]);

  checker.SetDirectionInBiDirSearch(Checker::Backward);  // as a run with two trees may leave it
  // The segment goes from x = 3 to x = 17, which the checker refuses when its direction has a
  // negative sign. S_OK thus shows that the insertion does not depend on the direction set before.
  EXPECT_EQ(Define(problem)->InsertSegment(problem.start, problem.target, &checker), S_OK);
}

TEST(Solver, RepairsPathsThatGrazeAnObstacle) {
  Problem problem(PlanningWorld{});
  test::WorldChecker checker(problem.world, false);
  Solver solver(checker);
  EXPECT_EQ(solver.RepairPath(), E_FAIL);
  ASSERT_EQ(solver.SetProblemDefinition(Define(problem)), S_OK);
  ASSERT_EQ(RunToTheEnd(solver, false), S_OK);
  // The run was needed only to make the solver own a path. The loop empties that path through the
  // reference and fills in its own points, which RepairPath then works on.
  QORPolyPPPath& path = *solver.GetResultingPath();
  for (const double depth : {1e-7, 0.1}) {
    path.Empty();
    for (const double x : {1.0, 3.0, 5.05}) path.Append(problem.space->CreatePosition({x, 1}, false));
    // The middle point (3, 1) lies below the wall's upper edge by `depth`, as does part of both
    // segments. At 1e-7 a tiny shift frees them, at 0.1 the repair has to give up.
    problem.world.walls = {{{2.5, 0, -1}, {4, 1 + depth, 1}}};
    const QORPolyPPPath before = path;
    ASSERT_EQ(solver.RepairPath(), depth < 1e-5 ? S_OK : E_FAIL);
    // The copy shares its positions with the path. The old height of 1 shows that the repair puts
    // new positions in place of the old ones and does not alter them, which others may still hold.
    EXPECT_EQ((*before[2])[1], 1);
    if (depth > 1e-5) {
      // After a failed repair the path still has to hold the same position objects as before.
      EXPECT_TRUE(std::ranges::equal(path, before));
      continue;
    }
    for (int i = 1; i < path.Size(); ++i) {
      QORPolyPPPositionPtr last;
      EXPECT_EQ(checker.TestConfigurations(*path[i], path[i + 1], last, true), Checker::Free);
      // The repair may move a point only slightly, a thousandth of the depth that it refuses.
      EXPECT_NEAR((*path[i])[1], 1, 1e-4);
    }
  }
}

TEST(Solver, TellsWhatItDoes) {
  const Problem problem(PlanningWorld{});
  // The constructor reads these variables, so they are set before the solver is made and RRTT is
  // cleared right after it, lest it reach later tests.
  setenv("RRTT", "2", true), unsetenv("DDRRTT");
  Solver solver(*problem.checker);
  unsetenv("RRTT");
  EXPECT_EQ(problem.output.Take(), "[QORPolyPathPlanningSolver]Default Thread numbers DDRRTT=0 RRT=2\n");
  (*problem.start)[0] = -0.5;
  // A start outside the limits is reported but not refused, so the run below still has to find its
  // way from x = -0.5.
  ASSERT_EQ(solver.SetProblemDefinition(Define(problem)), S_OK);
  EXPECT_EQ(problem.output.Take(),
            "Invalid Start input out of limit!!!\n[-0.500000,17.000000] is not in "
            "\nDofLimit[0]=[0,20]\nDofLimit[1]=[0,20]\n");
  ASSERT_EQ(RunToTheEnd(solver, true), S_OK);
  // Take() compared the whole text so far, but the output of a run with threads varies. Only
  // pieces that do not depend on chance are looked for here.
  for (const char* text : {"InitRRTThread : 2 RRT,0 DDRRT, (0 use HullOnly)\n", "Finish From Thread[",
                           "MakePath {\nConfig[0]=[-0.5,17]\n", "]=[17,3]\n}\n", "[RunMTEnd]\n"})
    EXPECT_TRUE(problem.output.Has(text)) << text;
}

// The library reads this switch when it is loaded, so the test needs a process of its own.
TEST(Solver, SaysOnRequestWhatTheCheckerThinksOfAPath) {
  // In this style the child starts the test program anew instead of only forking. The variable set
  // next is inherited, so it is there when the child loads the library.
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  setenv("QORPPDebugPath", "1", 1);
  // Failed expectations in the child do not count in the parent by themselves. The child turns
  // them into its exit code, and 0 says that there were none.
  EXPECT_EXIT(
      {
        const Problem problem(Maze(PlanningWorld::Point));
        Solver solver(*problem.checker);
        EXPECT_EQ(solver.SetProblemDefinition(Define(problem)), S_OK);
        EXPECT_EQ(RunToTheEnd(solver, false), S_OK);
        EXPECT_TRUE(problem.output.Has("Config[0]=[3,17]Status:0 StatusWorst:0 OK\nConfig[1]=["));
        std::exit(testing::Test::HasFailure());
      },
      testing::ExitedWithCode(0), "");
  unsetenv("QORPPDebugPath");
}

TEST(Solver, RefusesProblemsWithoutEnds) {
  // The second world is a free body's, so its positions have six coordinates where the first has
  // two. Its target serves as an end that does not fit the space.
  const Problem problem(Maze(PlanningWorld::Point)), other(Maze(PlanningWorld::Free));
  Solver solver(*problem.checker);
  EXPECT_EQ(solver.SetProblemDefinition(nullptr), E_FAIL);
  for (const auto& [start, target] : std::vector<std::pair<QORPolyPPPositionPtr, QORPolyPPPositionPtr>>{
           {nullptr, problem.target},
           {problem.start, nullptr},
           {problem.start, other.target},
           {problem.space->CreatePosition({std::nan("")}, false), problem.target}}) {
    EXPECT_EQ(solver.SetProblemDefinition(zul::MakeShared<QORPolyPPDefinition>(start, target)), E_FAIL);
    // A refused definition must leave nothing behind that could be run.
    EXPECT_EQ(solver.RunStep(), E_FAIL);
  }
  // Nowhere to go.
  EXPECT_EQ(solver.SetProblemDefinition(zul::MakeShared<QORPolyPPDefinition>(problem.start, problem.start)),
            S_OK);
  // With the same object at both ends a single step is enough, and the path holds it once, not
  // twice.
  EXPECT_EQ(solver.RunStep(), S_OK);
  EXPECT_EQ(solver.GetResultingPath()->Size(), 1);
  // The same definition again, as after a change of it.
  const auto definition = Define(problem);
  EXPECT_EQ(solver.SetProblemDefinition(definition), S_OK);
  EXPECT_EQ(solver.SetProblemDefinition(solver.GetProblemDefinition()), S_OK);
  EXPECT_EQ(RunToTheEnd(solver, false), S_OK);
}

TEST(Solver, OwnsADefinitionStraightFromNew) {
  const Problem problem(Maze(PlanningWorld::Point));
  for (const auto& target : {problem.target, QORPolyPPPositionPtr()}) {
    const auto definition = zul::MakeShared<QORPolyPPDefinition>(problem.start, target);
    {
      Solver solver(*problem.checker);
      // The solver takes over one reference with the raw pointer. The count goes from 1 to 2 here
      // and has to be 1 again once the solver is gone, though the same pointer is handed over
      // twice and even if the definition is refused.
      definition->AddRef();  // the one that `new` gives
      for (int time = 0; time < 2; ++time)
        EXPECT_EQ(solver.SetProblemDefinition(definition.get()), target ? S_OK : E_FAIL);
    }
    EXPECT_EQ(definition->GetRefCount(), 1u);
  }
}

/// Refuses the first ways of each segment and keeps count.
class Judge : public QORPolyPathPlanningObserver {
 public:
  int refused = 0, accepted = 0;
  void OnProblemDefinition(QORPolyPPDefinition*) override {}
  void OnRunStepBegin() override {}
  void OnRunStepEnd(HRESULT) override {}
  bool OnPathFound(std::unique_ptr<QORPolyPPPath> path, zul::SharedPtr<QORPolyPPRRT>& start,
                   zul::SharedPtr<QORPolyPPRRT>& target) override {
    // The offered path has to run from the root of one tree to the root of the other, whichever
    // tree found it.
    EXPECT_EQ((*path)[1], start->GetRoot()->GetConfiguration());
    EXPECT_EQ((*path)[path->Size()], target->GetRoot()->GetConfiguration());
    // The first way is accepted after 3 refusals in all, the second after 6 and the third after 9.
    // Three legs thus end with 3 accepted and 9 refused.
    const bool accept = refused >= 3 * (accepted + 1);
    ++(accept ? accepted : refused);
    return accept;
  }
};

class Follower : public QORPolyPathPlanningSolverCallback {
 public:
  int roots = 0, nodes = 0, targets = 0;
  void AddConfiguration(QORPolyPPPosition*, QORPolyPPRRTNode* parent, unsigned char, int) override {
    ++(parent ? nodes : roots);
  }
  // Counts the last target as 100 and others as 1, so a single number tells both kinds apart: two
  // stops and then the end make 102.
  void ReachedTarget(QORPolyPPPosition*, unsigned char last) override { targets += last ? 100 : 1; }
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
        // A position as it comes from the space is refused; it has to be given one of the
        // intermediate types first.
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
      // Looks for the two intermediate targets as objects. The position between them, stops[1],
      // need not lie on the path, so it is not looked for.
      const auto first = std::find(path.begin(), path.end(), stops[0]),
                 second = std::find(path.begin(), path.end(), stops[2]);
      EXPECT_LT(first, second);
      EXPECT_NE(second, path.end());
      // The stop ends one leg and begins the next, but must not appear twice where the legs are
      // joined.
      EXPECT_EQ(std::count(path.begin(), path.end(), stops[0]), 1);
      EXPECT_EQ(judge->accepted, 3);
      EXPECT_EQ(judge->refused, 9);
      EXPECT_EQ(follower->roots, 4);
      EXPECT_EQ(follower->targets, 102);
      EXPECT_GT(follower->nodes, path.Size() - 5);
      // A finished problem does not start over by itself; Reset makes all its targets open again.
      EXPECT_EQ(solver.RunStep(), E_FAIL);  // nothing is left to do
      ASSERT_EQ(solver.Reset(), S_OK);
      judge->refused = judge->accepted = 0;
      EXPECT_EQ(RunToTheEnd(solver, threads), S_OK);
    }
}

TEST(Solver, TakesWhatTheTargetDefinitionTakes) {
  const Problem problem(Maze(PlanningWorld::Point));
  const auto near = zul::MakeShared<QORPolyPPTargetDefinitionDistance>(problem.target, 4.0);
  Solver solver(*problem.checker);
  ASSERT_EQ(solver.SetProblemDefinition(zul::MakeShared<QORPolyPPDefinition>(problem.start, near)), S_OK);
  EXPECT_EQ(near->GetSolver(), &solver);
  solver.SetRatioToTryTarget(1000000);
  ASSERT_EQ(RunToTheEnd(solver, false), S_OK);
  const QORPolyPPPath& path = *solver.GetResultingPath();
  // The path may end anywhere within 4 of the target, so ExpectSoundPath, which wants the target
  // itself at the end, cannot be used.
  EXPECT_LE(problem.space->L2Distance(*path[path.Size()], *problem.target), 4.0);
  EXPECT_GT(problem.world.Clearance(path, 0.01), 0);
  // `near` outlives the solver, so its pointer back has to be cleared when the solver lets go of
  // the definition.
  solver.SetProblemDefinition(nullptr);
  EXPECT_EQ(near->GetSolver(), nullptr);
}

TEST(Solver, IsDrawnToIntermediatePositionsOneAfterTheOther) {
  for (const bool threads : {false, true}) {
    const Problem problem(PlanningWorld{});
    const auto definition = Define(problem);
    for (const double x : {1, 10, 19}) {
      const auto position = problem.space->CreatePosition({x, 19}, false);
      position->SetType(QORPolyPPPosition::IntermediatePosition);
      definition->AppendIntermediateTarget(position);
    }
    Solver solver(*problem.checker);
    solver.SetRRTThread(2, 1);
    solver.SetRatioToTryTarget(1);
    ASSERT_EQ(solver.SetProblemDefinition(definition), S_OK);
    // Held from before the run, so that the tree can still be searched after the solver is done
    // with it.
    const auto tree = solver.GetStartRRTSPtr();
    ASSERT_EQ(RunToTheEnd(solver, threads), S_OK);
    // The index runs until the definition returns null. For each position the nearest node has to
    // hold that very object, so coming close is not enough.
    for (int i = 0; const auto position = definition->GetIntermediatePositionByIndex(i); ++i)
      EXPECT_EQ(GetNearest(*tree, *position), position);
  }
}

TEST(Solver, GoesThroughSegmentsThatTheUserKnows) {
  // No way leads through the wall but the one that the user vouches for.
  const Problem problem(Prison());
  const auto definition = Define(problem);
  const auto left = problem.space->CreatePosition({9, 9}, false),
             right = problem.space->CreatePosition({12, 9}, false);
  // With a checker the segment is tested, and this one crosses the wall between x = 10 and 11.
  // Without a checker it is taken on the user's word.
  EXPECT_EQ(definition->InsertSegment(left, right, problem.checker.get()), E_FAIL);
  // The last segment is given from the target inward, against the way that the path takes, and has
  // to serve all the same.
  for (const auto& [a, b] : {std::pair(problem.start, left), {left, right}, {problem.target, right}})
    EXPECT_EQ(definition->InsertSegment(a, b, nullptr), S_OK);
  for (const auto direction : {Solver::OneTree, Solver::TwoTrees}) {
    Solver solver(*problem.checker);
    solver.SetBidirectionalSolving(direction);
    ASSERT_EQ(solver.SetProblemDefinition(definition), S_OK);
    EXPECT_EQ(RunToTheEnd(solver, false), S_OK);
  }
}

// Start and target are only 8 apart, but the way through the tubes is 30 + 8 + 30 = 68 long. A
// search drawn straight to the target would get nowhere.
TEST(Solver, FollowsGuidingPaths) {
  // Tubes lead up to 30 and back down beside themselves; outside of them nothing is allowed.
  const std::vector<QORMathPoint> corners{{0, 0, 0}, {30, 0, 0}, {30, 8, 0}, {0, 8, 0}};
  const test::Output unread;
  test::TubePlanner planner;
  for (int i = 1; i <= 3; ++i) planner.SetLimits(i, -3, 33);
  Checker& checker = planner.GetChecker();
  const auto pipe = zul::MakeShared<QORPolyAssemblyPPFilterPipe>(QORMathPoint(), 2.0);
  pipe->SetLookBackDistanceMax(1);
  const auto at = test::TubePlanner::At;
  const auto definition = zul::MakeShared<QORPolyPPDefinition>(planner.ConvertToPP(at(corners.front())),
                                                               planner.ConvertToPP(at(corners.back())));
  for (size_t i = 0; i < corners.size(); ++i) {
    pipe->AppendPoint(corners[i]);
    if (i > 0) {
      // Each leg between two corners gets a guiding path of its own, three in all. The current one
      // is therefore 0 before the run and has to be 2 after it.
      ASSERT_EQ(definition->AddGuidingPath(at(corners[i - 1]), at(corners[i]), 2.0, &planner), S_OK);
    }
  }
  checker.AddFilter(pipe);
  const test::TubePlanner other;
  testing::internal::CaptureStderr();
  // A planner other than the one that made the definition's positions is refused. The message goes
  // to the standard error stream, which is captured to see that there is one.
  EXPECT_EQ(definition->AddGuidingPath(QORMathTransformation(), {}, 2.0, &other), E_FAIL);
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
    // Nothing but the far bend lies beyond 27, so a path that cut across near the start would
    // fail.
    EXPECT_GT(farthest, 27);
    EXPECT_TRUE(pipe->Filter(at(corners[0])));  // the whole pipe is open again, for whoever smooths the path
  }
}

TEST(Solver, GoesWhereTheUserPullsIt) {
  const Problem problem(Prison());
  Solver solver(*problem.checker);
  EXPECT_EQ(solver.ManualyExpandTree(problem.target), nullptr);
  ASSERT_EQ(solver.SetProblemDefinition(Define(problem)), S_OK);
  const auto corner = problem.space->CreatePosition({1, 1}, false);
  // Without a bound on the step, a pull goes on to its goal or to the first obstacle.
  solver.SetSteeringMethod(Solver::Unbounded);
  EXPECT_EQ(solver.ManualyExpandTree(corner), corner);
  // The wall begins at x = 10, so the pull ends just before it. What comes back is the last free
  // configuration and not null.
  const auto blocked = solver.ManualyExpandTree(problem.target);
  ASSERT_TRUE(blocked);
  EXPECT_NEAR((*blocked)[0], 10, 0.2);
  // The given node decides which tree grows and from where. This pull starts at the target's root
  // and also ends at the wall, but its new node has to hang on that root.
  const auto pulled = solver.ManualyExpandTree(problem.start, solver.GetTargetRRT()->GetRoot());
  ASSERT_TRUE(pulled);
  EXPECT_EQ(pulled->GetNode()->GetParent(), solver.GetTargetRRT()->GetRoot());
  // Samples around a configuration reach it closely, long before chance would.
  const auto there = problem.space->CreatePosition({5, 19}, false);
  solver.ManualExpandingHelper(there);
  solver.SetShotsNumberPerStep(1);
  solver.RunStep();
  // A single shot has to bring the tree within half a steering distance.
  EXPECT_LT(problem.space->L2Distance(*there, *GetNearest(*solver.GetStartRRTSPtr(), *there)),
            solver.GetSteeringDistance() / 2);
}

TEST(Solver, ThreadsNeedClonesAndBringExceptionsBack) {
  class Troubled : public test::WorldChecker {
   public:
    Troubled(const PlanningWorld& world, bool cloneable) : WorldChecker(world), _cloneable(cloneable) {}
    Collision TestConfiguration(const QORPolyPPPosition&, unsigned char) override {
      throw std::runtime_error("lost");
    }
    zul::SharedPtr<QORPolyPPConfigurationChecker> Clone() const override {
      // The copy keeps `_cloneable` and throws like the original. Null stands for a checker that
      // cannot be shared out to threads.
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
    // The error may come up only in a later call, hence the loop. It has to reach the caller with
    // its own type; a checker without a clone gives E_FAIL instead, before anything is tested.
    if (cloneable)
      EXPECT_THROW(RunToTheEnd(solver, true), std::runtime_error);
    else
      EXPECT_EQ(solver.RunMT(10000), E_FAIL);
  }
}

TEST(Solver, GoesStraightThoughAnotherThreadWouldSoonFindABentWay) {
  struct Slow : test::WorldChecker {
    using WorldChecker::WorldChecker, WorldChecker::TestConfigurations;
    CollisionType TestConfigurations(const QORPolyPPPosition& a, const QORPolyPPPosition& b) override {
      std::this_thread::sleep_for(std::chrono::milliseconds(50));  // the nodes of trees are tested otherwise
      return WorldChecker::TestConfigurations(a, b);
    }
    // Without this the inherited Clone would make a plain WorldChecker, and the threads would lose
    // the delay.
    zul::SharedPtr<QORPolyPPConfigurationChecker> Clone() const override {
      return zul::MakeShared<Slow>(*this);
    }
  };
  const Problem problem(PlanningWorld{});
  Slow checker(problem.world);
  Solver solver(checker);
  solver.SetBidirectionalSolving(Solver::TwoTrees);
  solver.SetRRTThread(2, 2);
  ASSERT_EQ(solver.SetProblemDefinition(Define(problem)), S_OK);
  ASSERT_EQ(RunToTheEnd(solver, true), S_OK);
  // Two positions mean the straight segment from start to target, although its test is the slowest
  // of all.
  EXPECT_EQ(solver.GetResultingPath()->Size(), 2);
}

TEST(Solver, GivesEachThreadItsSlabButTheWholeWay) {
  // Start and target differ most in their angle; the shorter way between them leads over the half turn.
  struct Seen {
    bool hullsOnly = false;
    // Atomic because the test reads it while the worker goes on counting. The other members are
    // read only after Stop().
    std::atomic<int> samples = 0;
    // Both begin beyond the range of an angle on the wrong side, so the first sample replaces
    // both.
    double low = 9, high = -9;  ///< of the angles that it sampled
    bool wraps = false;
  };
  class Spy : public Checker {
   public:
    explicit Spy(std::vector<Seen>& all) : _all(all) {}
    zul::SharedPtr<Checker> Clone() const override { return zul::MakeShared<Spy>(*this); }
    // Clones copy the reference to the vector but get an entry of their own here, so no two
    // workers write to the same one. The vector has 5 entries for the 2 + 3 threads and must not
    // grow meanwhile.
    void SetWorker(int index, bool hullsOnly) override { _seen = &_all[index], _seen->hullsOnly = hullsOnly; }
    // As everything clashes, no tree grows beyond its root and no way is found, so the workers
    // sample for as long as the test lets them.
    Collision TestConfiguration(const QORPolyPPPosition&, unsigned char) override { return Clash; }
    CollisionType TestConfigurationsCached(const QORPolyPPCartesianProduct& space, const QORPolyPPPosition& a,
                                           const QORPolyPPPositionPtr& b, QORPolyPPPositionPtr&,
                                           bool) override {
      _seen->low = std::min(_seen->low, (*b)[2]), _seen->high = std::max(_seen->high, (*b)[2]);
      // From the start's angle of 3 to -3 the short way over the half turn is about 0.28, and a
      // tenth of it leads to 3.03. If the worker's slab also limited its ways, the turn would go
      // through 0 and give 2.4.
      _seen->wraps = (*space.Interpolate(a, *space.CreatePosition({0, 0, -3}, false), 0.1))[2] > 3;
      ++_seen->samples;
      return Clash;
    }

   private:
    std::vector<Seen>& _all;
    Seen* _seen = nullptr;
  };
  Problem problem(Maze(PlanningWorld::Turning));
  (*problem.target)[0] = 4, (*problem.target)[1] = 16;
  std::vector<Seen> seen(5);
  Spy checker(seen);
  Solver solver(checker);
  solver.SetRRTThread(2, 3);
  solver.SetSteeringMethod(Solver::Unbounded);
  solver.SetRatioToTryTarget(std::numeric_limits<int>::max());
  ASSERT_EQ(solver.SetProblemDefinition(Define(problem)), S_OK);
  // With 300 samples spread evenly over a slab of width pi, it is next to impossible that none
  // comes within 0.2 of one of its ends.
  while (std::ranges::any_of(seen, [](const Seen& s) { return s.samples < 300; }))
    ASSERT_EQ(solver.RunMT(1), S_FALSE);
  // The workers have to be at rest before their entries are read.
  solver.Stop();
  for (int i = 0; i < 5; ++i) {
    EXPECT_EQ(seen[i].hullsOnly, i < 2);
    EXPECT_TRUE(seen[i].wraps);
    if (i < 3) continue;
    // Workers 3 and 4 share the full turn: 3 has the angles from -pi to 0, 4 those from 0 to pi.
    EXPECT_NEAR(seen[i].low, (i - 4) * QORPI, 0.2);
    EXPECT_NEAR(seen[i].high, (i - 3) * QORPI, 0.2);
  }
}

TEST(Solver, JoinsOnlyOneOfManySolutions) {
  // Eight threads, and the caller's own, often succeed at the same moment where the way is this easy.
  for (int seed = 0; seed < test::Cases(200); ++seed) {
    const Problem problem(Maze(PlanningWorld::Point, true), seed);
    Solver solver(*problem.checker);
    solver.SetRRTThread(4, 4);
    solver.SetBidirectionalSolving(Solver::TwoTrees);
    solver.SetRRTStarParameters({.UseRRTStar = true, .Rewire = true});
    ASSERT_EQ(solver.SetProblemDefinition(Define(problem)), S_OK);
    ASSERT_EQ(solver.RunMT(0), S_FALSE);
    // Even seeds go on with RunMT and odd ones with RunStep, so that the caller's own search also
    // competes for the one solution.
    ASSERT_EQ(RunToTheEnd(solver, seed % 2 == 0), S_OK);
    ExpectSoundPath(problem, *solver.GetResultingPath());
  }
}

TEST(SolverDeathTest, ThreadsEndBeforeTheProcess) {
  const auto exitWhileRunning = [] {
    const Problem problem(Prison());
    Solver solver(*problem.checker);
    solver.SetProblemDefinition(Define(problem));
    // A function given to atexit cannot capture anything, so it finds the solver through this
    // static pointer. The solver is still there, as std::exit does not destroy local objects.
    static Solver* const running = &solver;
    // Functions given to atexit run in reverse order, so this has to be registered before the run.
    // It replaces the exit code 2 by 0 if the solver refuses to run by then, and by 1 if not.
    std::atexit([] { std::_Exit(running->RunMT(1) == E_FAIL ? 0 : 1); });  // after the library's own routine
    solver.RunMT(10);
    std::exit(2);
  };
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  EXPECT_EXIT(exitWhileRunning(), testing::ExitedWithCode(0), "");
}

TEST(Solver, LeavesNoThreadBehind) {
  // The system keeps one entry in this directory for each living thread of the process.
  const auto countThreads = [] {
    const std::filesystem::directory_iterator tasks("/proc/self/task");
    return std::distance(begin(tasks), end(tasks));
  };
  std::thread([] {}).join();  // with the first thread, some runtimes start one of their own
  const auto before = countThreads();
  const PlanningWorld world = Maze(PlanningWorld::Point);
  // Most of the time goes by in waiting, so several callers do that side by side.
  const Problem problems[] = {Problem(world), Problem(world), Problem(world), Problem(world),
                              Problem(world), Problem(world), Problem(world), Problem(world)};
  std::atomic<int> next = 0;
  const auto launchMany = [&](const Problem& problem) {
    // The callers draw their numbers from one shared counter, so each number is used once and no
    // caller waits for another. The number sets the mix of threads and the time limit of 0 to 3
    // milliseconds.
    for (int i; (i = next++) < test::Cases(1000);) {
      Solver solver(*problem.checker);
      solver.SetRRTThread(1 + i % 2, i % 3);
      if (i % 5 == 0) solver.ActiveDeportedDelete();
      ASSERT_EQ(solver.SetProblemDefinition(Define(problem)), S_OK);
      const HRESULT result = solver.RunMT(i % 4);  // most are destroyed while they run
      ASSERT_TRUE(result == S_OK || result == S_FALSE);
    }
  };
  std::vector<std::thread> callers;
  // `problem` refers to an element of the array, so the thread can use it after the loop has moved
  // on.
  for (const Problem& problem : problems) callers.emplace_back([&] { launchMany(problem); });
  for (std::thread& caller : callers) caller.join();
  // The system lists a thread for a moment after it was joined.
  for (int i = 0; i < 60000 && countThreads() > before; ++i)
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  EXPECT_LE(countThreads(), before);
  // Only the Problem itself may still hold its start; a higher count would mean that a solver,
  // tree or definition was left behind.
  for (const Problem& problem : problems) EXPECT_EQ(problem.start->GetRefCount(), 1u);
}

TEST(ThreadPool, RunsEveryTaskOnce) {
  struct Task : QORPolyThreadPoolTask {
    std::atomic<int> runs = 0;
    void Run() override { ++runs; }
  };
  // With 0 threads there is no worker, so the tasks have to get done by the caller itself.
  for (const unsigned threads : {0u, 1u, 4u}) {
    QORPolyThreadPool pool(threads);
    // Running and waiting without any task has to return and not block.
    pool.RunInParallel(), pool.WaitAll();
    for (int batch = 0; batch < test::Cases(300); ++batch) {
      std::vector<Task> tasks(10);
      for (int i = 0; i < 6; ++i) pool.AddTask(tasks[i]);
      pool.RunInParallel();
      // These four arrive when the batch may already be running. They may run in it or stay
      // pending, so after the first WaitAll only the first six are checked.
      for (int i = 6; i < 10; ++i) pool.AddTask(tasks[i]);
      if (batch % 3 == 0) pool.RunInParallel();
      pool.WaitAll();
      for (int i = 0; i < 6; ++i) ASSERT_EQ(tasks[i].runs, 1);
      pool.RunInParallel(), pool.WaitAll();  // what came after the end of the batch
      for (const Task& task : tasks) ASSERT_EQ(task.runs, 1);
      Task dropped;
      // The pool keeps a reference to the task, so it has to be run or cleared before the task
      // goes out of scope.
      pool.AddTask(dropped);
      pool.ClearPendingTasks();
      // Restarts with nothing pending; the run after it and the batches to come show that the pool
      // still works.
      if (batch % 50 == 0) pool.Restart(threads);
      pool.RunInParallel(), pool.WaitAll();
      ASSERT_EQ(dropped.runs, 0);
    }
  }
}

}  // namespace
