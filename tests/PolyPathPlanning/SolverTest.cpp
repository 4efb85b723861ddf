#include <gtest/gtest.h>

#include "PlanningWorld.h"
#include "QORPolyPathPlanningSolver.h"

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

}  // namespace
