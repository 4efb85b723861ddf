/*
 * Checks the planning of assembly paths, mostly with a bar that has to get past two walls. Single
 * placements are compared with separating axes, motions with fine sampling, and the paths of the
 * solver and the places found by the extractor with the exact depth in the walls. A test usually
 * builds a problem from scene and part, sets limits and a clash operator, turns placements into
 * configurations with Convert and asks the checker or a clone of it. Hulls, observers, distances
 * and environment switches are tested on the same scene.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <cstdlib>
#include <random>
#include <sstream>

#include "Bodies.h"
#include "Holes.h"
#include "PolyPlacedBodies.h"
#include "QORPolyAssemblyPathExtractor.h"
#include "QORPolyAssemblyPathExtractorObserver.h"
#include "QORPolyAssemblyPathPlanning2D.h"
#include "QORPolyAssemblyPathPlanning2Dx1.h"
#include "QORPolyAssemblyPathPlanning3D.h"
#include "QORPolyAssemblyPathPlanning3DCheckerStatCallBack.h"
#include "QORPolyAssemblyPathPlanning6D.h"
#include "QORPolyBodyBVHPPHullBuilder.h"
#include "QORPolyBodyBVHPPHullBuilderTool.h"
#include "QORPolyBodyIsGeometricallyClosed.h"
#include "QORPolyInterfCollisionOper.h"
#include "QORPolyPPPathSmoothing.h"
#include "QORPolyPathPlanningSolver.h"
#include "QORPolySetMeasureBetween.h"
#include "QORProgressCallback.h"
#include "QORZULOutput.h"
#include "Soup.h"

namespace {

using Checker = QORPolyPPConfigurationChecker;
using Extractor = QORPolyAssemblyPathExtractor;
using Placement = QORMathTransformation;
using SO3 = QORPolyPPTopologicalSpaceSO3;

Placement Shift(double x, double y, double z) { return Placement(QORMathVector(x, y, z)); }

QORRawCollint Ids(int id) {
  QORRawCollint ids;
  ids.Append(id);
  return ids;
}

/// How deep a placed box about the origin is in an upright box, by separating axes; below 0 when they are
/// apart.
double Depth(const QORMathBox& fixed, const QORMathVector& half, const Placement& placement) {
  // A matrix without arguments serves as the identity, so its columns are the axes of the upright
  // box. With the three axes of the turned box and the nine cross products, 15 directions are
  // tried.
  const QORMath3x3Matrix upright, &turn = placement.GetMatrix();
  std::vector<QORMathVector> axes;
  for (int i = 1; i <= 3; ++i) {
    axes.insert(axes.end(), {upright.GetColumn(i), turn.GetColumn(i)});
    for (int j = 1; j <= 3; ++j) axes.push_back(upright.GetColumn(i) ^ turn.GetColumn(j));
  }
  double depth = HUGE_VAL;
  for (QORMathVector axis : axes) {
    // Parallel edges have a cross product of zero, which gives no direction. The face normals
    // cover that case.
    if (axis.Norm() < 1e-9) continue;
    axis.Normalize();
    // The overlap along an axis is the sum of both half widths less the distance of the centers.
    // For the bar at (-2.8, -5, 0) and the first wall, x gives 1 + 2 - 2.8 = 0.2.
    double overlap = -std::abs(axis * (placement * QORMathPoint() - fixed.GetBoxCenter()));
    for (int i = 0; i < 3; ++i)
      overlap +=
          std::abs(axis[i]) * fixed.GetDiagonal()[i] / 2 + std::abs(axis * turn.GetColumn(i + 1)) * half[i];
    // The smallest overlap is the depth, and one negative axis is enough to tell the boxes apart.
    // In the example y gives 5.5 and z gives 10.4, so 0.2 remains.
    depth = std::min(depth, overlap);
  }
  return depth;
}

/// A bar and two walls with a gap of 3 between them. The second wall is the first one, moved.
struct Assembly : testing::Test {
  Assembly() {
    QORZULOutput::SetOut(nullptr);
    const auto wall = test::MakeBody(test::Box(walls[0].GetLow(), walls[0].GetHigh()));
    // Moves the first wall, with y from -10 to 0, to y from 3 to 13, where walls[1] has it.
    const Placement up = Shift(0, 13, 0);
    scene.AddPolyBody(1, *wall);
    scene.AddPolyBody(2, *wall, &up);
    part.AddPolyBody(7, *Bar(0));
    clash.DetectInclusion(true);
    clash.SetMaximalNumberOfThreads(1);
  }
  // A bar that is larger by the offset on each side; a negative offset makes it smaller.
  static zul::SharedPtr<QORPolyBody> Bar(double offset) {
    const QORMathVector half = Half + QORMathVector(offset, offset, offset);
    return test::MakeBody(test::Box(QORMathPoint() - half, QORMathPoint() + half));
  }
  void CompareWithSeparatingAxes();
  void CompareExactDistances();
  // The deeper of the two walls counts, so a value below 0 means that the bar is clear of both.
  double DepthAt(const Placement& p) const {
    return std::max(Depth(walls[0], Half, p), Depth(walls[1], Half, p));
  }
  static void Limit(QORPolyAssemblyPathPlanning& problem, int count) {
    for (int i = 1; i <= count; ++i) ASSERT_EQ(problem.SetLimits(i, -6, 6), S_OK);
  }

  // Half sizes: the bar is 4 by 1 by 0.8. Lying along x it fits the gap of 3, turned along y it
  // does not.
  static constexpr QORMathVector Half{2, 0.5, 0.4};
  // The same boxes as the bodies of the scene, kept as plain numbers for Depth.
  const QORMathBox walls[2] = {{{-1, -10, -10}, {1, 0, 10}}, {{-1, 3, -10}, {1, 13, 10}}};
  QORPolyBodyBVHTreeSet scene, part;
  QORPolyInterfClashOper clash;
};

// Compares 150 random placements per setup with separating axes, for the checker and for a clone
// of it. It is a member function so that the test of the environment switches can repeat it in
// other processes.
void Assembly::CompareWithSeparatingAxes() {
  enum Setup { Plain, SecondWallOnly, Hulls, ShrunkPart };
  // Stands in for a real offset operator: Compute just notes the distance, and GetResult makes a
  // bar of that size. Detach gives the reference to the caller, who would otherwise get a body
  // already released.
  struct BarOffset : QORPolyBodyFuzzyOffset {
    double distance = 0;
    HRESULT Compute(QORPolyBody**, Placement**, unsigned, double offset, double, int*, int, int) override {
      distance = offset;
      return S_OK;
    }
    HRESULT GetResult(QORPolyBody*& body) override {
      body = Bar(distance).Detach();
      return S_OK;
    }
  };
  QORPolyBodyBVHPPHullBuilder builder;
  // Run returns a plain pointer that the caller has to delete, or null when no hulls are made,
  // hence the smart pointers and the check.
  const std::unique_ptr<QORBVHTreeSet> sceneHull(builder.Run(scene, 2, 1e6, {}, nullptr, 0)),
      partHull(builder.Run(part, 1, 1e6, {}, nullptr, 0));
  ASSERT_TRUE(sceneHull && partHull);
  for (const Setup setup : {Plain, SecondWallOnly, Hulls, ShrunkPart}) {
    QORPolyAssemblyPathPlanning6D problem(scene, part, SO3::EulerZYX, 5, 0);
    Limit(problem, 3);
    if (setup == ShrunkPart) problem.SetOffsetOperator(new BarOffset);
    // Ids(2) limits the pass to the second wall. An allowed depth of 0.3 makes the pass test a
    // shrunk bar, while -1 asks for no allowance.
    problem.AddClashSolverPass(&clash, setup == SecondWallOnly ? Ids(2) : QORRawCollint(), {},
                               setup == ShrunkPart ? 0.3 : -1, false);
    if (setup == Hulls) {
      problem.SetClashSolverPassSceneHull(0, sceneHull.get(), {});
      // With false as its last argument a hull that is met decides nothing, so the expected
      // answers are those of the real shapes.
      problem.SetClashSolverPassHull(0, partHull.get(), {}, false);
    }
    // Taken after the setup is finished, so that the clone has to carry over the passes, hulls and
    // offset.
    const auto clone = problem.GetChecker().Clone();
    // Shrinking by 0.3 on each side leaves half sizes of 1.7, 0.2 and 0.1. Clash then means that
    // even this smaller bar is in a wall.
    const QORMathVector half = setup == ShrunkPart ? Half - QORMathVector(0.3, 0.3, 0.3) : Half;
    for (int i = 0; i < 150; ++i) {
      const auto configuration = problem.GetSpace()->GetRandomPosition();
      const Placement p = problem.Convert(*configuration);
      const bool collides =
          Depth(walls[1], half, p) > 0 || (setup != SecondWallOnly && Depth(walls[0], half, p) > 0);
      for (Checker* checker : {&problem.GetChecker(), clone.get()})
        ASSERT_EQ(checker->TestConfiguration(*configuration, false).m_type,
                  collides ? Checker::Clash : Checker::Free)
            << setup << ' ' << i;
    }
    if (setup != ShrunkPart) continue;
    QORPolySetMeasureBetween ofCaller(QORPolySetMeasureBetween::Minimal);
    ofCaller.SetMeasureMode(QORIPolySetMeasureBetween::BestCouple);
    for (const bool isOfCaller : {false, true}) {
      // The depth must come out alike with the checker's own distance operator, for null, and with
      // one of the caller, which is told to give squares.
      problem.GetChecker().CastToAssemblyChecker()->SetUserMinDistOperator(isOfCaller ? &ofCaller : nullptr,
                                                                           /*squared=*/true);
      // The bar ends at x = -0.8 and the wall begins at -1, so it is 0.2 deep. The shrunk bar ends
      // at -1.1, 0.1 short of the wall, and 0.3 - 0.1 gives the same 0.2.
      const Checker::Collision measured =
          problem.GetChecker().TestConfiguration(*problem.Convert(Shift(-2.8, -5, 0)), true);
      EXPECT_EQ(measured.m_type, Checker::AllowedPenetration);
      EXPECT_NEAR(measured.m_penetration, 0.2, 1e-6);
    }
  }
}

TEST_F(Assembly, CheckerAndCloneEqualSeparatingAxes) { CompareWithSeparatingAxes(); }

TEST_F(Assembly, APartThatCannotBeShrunkMayTouchAsDeepAsAllowed) {
  struct FoldedOffset : QORPolyBodyFuzzyOffset {
    // Reports problems and yields no body: GetResult succeeds but leaves its argument as it was.
    HRESULT Compute(QORPolyBody**, Placement**, unsigned, double, double, int* problems, int, int) override {
      *problems = 11;
      return S_OK;
    }
    HRESULT GetResult(QORPolyBody*&) override { return S_OK; }
  };
  QORPolyAssemblyPathPlanning3D problem(scene, part, 1, 0);
  problem.SetOffsetOperator(new FoldedOffset);
  problem.AddClashSolverPass(&clash, {}, {}, 0.5, false);
  // The pass is left without an allowance of its own, so the 0.5 has to be applied in another way,
  // which the four places below show.
  EXPECT_EQ(*problem.GetPenetrationPass(0), -1);
  const auto clone = problem.GetChecker().Clone();
  for (Checker* checker : {&problem.GetChecker(), clone.get()}) {
    const auto test = [&](double x) {
      return checker->TestConfiguration(*problem.Convert(Shift(x, -5, 0)), false).m_type;
    };
    EXPECT_EQ(test(-3.2), Checker::Contact);  // within the accuracy of both
    EXPECT_EQ(test(-2.7), Checker::Contact);
    // The bar touches the wall at x = -3, so -2.7 is 0.3 deep and within the 0.5, while -2.3 is
    // 0.7 deep and beyond it.
    EXPECT_EQ(test(-2.3), Checker::Clash);
    EXPECT_EQ(test(-4), Checker::Free);
  }
}

TEST_F(Assembly, TheWorstPassIsFoundOnRequest) {
  // The second bar is 0.5 further along x. With the part at -2.7 the first is 0.3 deep and the
  // second 1 + 2 - 2.2 = 0.8.
  const Placement deeper = Shift(0.5, 0, 3);
  part.AddPolyBody(8, *Bar(0), &deeper);
  QORPolyAssemblyPathPlanning3D problem(scene, part, 1, 0);
  clash.ComputePenetrationVectors(true);
  // One pass for each bar. Without the request the answer comes from the first pass that clashes,
  // with it from the deepest one.
  for (const int id : {7, 8}) problem.AddClashSolverPass(&clash, {}, Ids(id), -1, false);
  for (const bool worst : {false, true}) {
    problem.GetChecker().SetForceComputeWorst(worst);
    const Checker::Collision found =
        problem.GetChecker().TestConfiguration(*problem.Convert(Shift(-2.7, -5, 0)), false);
    EXPECT_EQ(found.m_type, Checker::Clash);
    EXPECT_EQ(found.m_secondId, worst ? 8 : 7);
    EXPECT_NEAR(found.m_penetration, worst ? 0.8 : 0.3, 1e-3);
  }
}

TEST_F(Assembly, MeasuredDepthsAreAllowedAndObjectsKeepTheirPlaces) {
  // The second bar is 30 higher, beyond walls that end at z = 10. A part moved down by 30 puts
  // this bar into the wall and leaves the first one clear, so the reported id has to be 8.
  const Placement beside = Shift(0, 0, 30);
  part.AddPolyBody(8, *Bar(0), &beside);
  QORPolyAssemblyPathPlanning3D problem(scene, part, 1, 0);
  clash.ComputePenetrationVectors(true);
  problem.SetClashSolver(&clash);
  problem.SetAllowedPenetration(0.3);
  const auto test = [&](const Placement& p) {
    return problem.GetChecker().TestConfiguration(*problem.Convert(p), false);
  };
  EXPECT_EQ(test(Shift(-2.8, -5, 0)).m_type, Checker::AllowedPenetration);
  // At -2.8 the bar is 0.2 deep and within the allowed 0.3, at -2.5 it is 0.5 deep.
  EXPECT_EQ(test(Shift(-2.5, -5, 0)).m_type, Checker::Clash);
  EXPECT_EQ(test(Shift(-2.5, -5, -30)).m_secondId, 8);

  // A depth that is allowed hides no other one, wherever the operator stops.
  const Placement deeper = Shift(0.5, 0, 3);
  part.AddPolyBody(9, *Bar(0), &deeper);
  for (const bool stops : {false, true}) {
    clash.StopAtFirstClash(stops);
    QORPolyAssemblyPathPlanning3D both(scene, part, 1, 0);
    // Here the allowance comes before the operator, above it came after; both orders have to work.
    both.SetAllowedPenetration(0.3);
    both.SetClashSolver(&clash);
    EXPECT_EQ(both.GetChecker().TestConfiguration(*both.Convert(Shift(-2.8, -5, 0)), false).m_type,
              Checker::Clash);
    // However the checker looks for the deeper clash, the caller's operator keeps its setting.
    EXPECT_EQ(clash.IsStoppingAtFirstClash(), stops);
  }
}

TEST_F(Assembly, APartThinnerThanTheAllowedDepthIsNotFreeInsideAWall) {
  QORPolyBodyBVHTreeSet crumb;
  // A cube with sides of 0.2, less than the allowed 0.3. Shrinking it by the allowance would leave
  // nothing to test.
  crumb.AddPolyBody(1, *test::MakeBody(test::Box({-0.1, -0.1, -0.1}, {0.1, 0.1, 0.1})));
  clash.ComputePenetrationVectors(true);
  // The surfaces of a crumb deep in the wall do not meet, so without inclusion a clash test would
  // call it free.
  clash.DetectInclusion(false);
  QORPolyAssemblyPathPlanning3D problem(scene, crumb, 1, 0);
  problem.SetClashSolver(&clash);
  problem.SetAllowedPenetration(0.3);
  const auto test = [&](double x) {
    return problem.GetChecker().TestConfiguration(*problem.Convert(Shift(x, -5, 0)), false).m_type;
  };
  // At -1 the crumb is half in the wall and 0.1 deep, which is allowed. At 0 it is wholly inside,
  // 1.1 from the nearest way out.
  EXPECT_EQ(test(-1), Checker::AllowedPenetration);
  EXPECT_EQ(test(0), Checker::Clash);
  // The caller had turned inclusion off and has to find it so afterwards.
  EXPECT_FALSE(clash.IsDetectingInclusion());
}

TEST_F(Assembly, ObserversHearOfRejectionsAndClones) {
  // Writes one letter per event, moved on by the number of the pass; there is just pass 0 here, so
  // the letters stay a, b, x and y.
  struct Listener : QORPolyAssemblyPathPlanning3DChecker::ClashSolverPassCloneObserver {
    std::string log;
    void BeforeClone(unsigned pass, QORPolyInterferenceOper&) override { log += 'a' + pass; }
    void AfterClone(unsigned pass, QORPolyInterferenceOper&) override { log += 'b' + pass; }
    void BeforeDelete(unsigned pass, QORPolyInterferenceOper&) override { log += 'x' + pass; }
    void AfterDelete(unsigned pass) override { log += 'y' + pass; }
  };
  struct Counter : Checker::TestObserver {
    int clashes = 0;
    void OnTest(const QORPolyPPPosition&, const Checker::Collision& collision) override {
      clashes += collision == Checker::Clash;
    }
  };
  const auto counter = zul::MakeShared<Counter>();
  const auto rejections = zul::MakeShared<QORPolyAssemblyPathPlanning3DCheckerStatCallBack>();
  const auto listener = zul::MakeShared<Listener>();
  {
    QORPolyAssemblyPathPlanning3D problem(scene, part, 1, 0);
    problem.SetClashSolver(&clash);
    problem.SetClashSolverPassCloneObserver(0, listener);
    problem.GetChecker().CastToAssemblyChecker()->SetStatCallBack(rejections);
    problem.GetChecker().RegisterTestObserver(counter);
    // The clone is made after the observers are set, which shows which of them it takes along. It
    // is declared after the problem and thus destroyed before it.
    const auto clone = problem.GetChecker().Clone();
    // At y = 8 the bar is level with the second wall. At -4 it is 1 away, at -2.8 and 0 it is
    // inside, so each checker rejects two placements.
    for (const double x : {-4.0, -2.8, 0.0})
      for (Checker* const checker : {&problem.GetChecker(), clone.get()})
        checker->TestConfiguration(*problem.Convert(Shift(x, 8, 0)), false);
    EXPECT_EQ(listener->log, "ab");
  }
  EXPECT_EQ(listener->log, "abxy");  // the caller's own operator stays
  EXPECT_EQ(rejections->GetRejectStat().size(), 1u);
  // The key is the id of the second wall. The statistics are shared with the clone, so the two
  // rejections of each checker add up to 4.
  EXPECT_EQ(rejections->GetRejectStat()[2].count, 4);
  EXPECT_EQ(counter->clashes, 2);  // the clone has observers of its own
}

TEST_F(Assembly, CollisionsAreInTheWay) {
  QORPolyInterfCollisionOper collisions;
  QORPolyAssemblyPathPlanning3D problem(scene, part, 1, 0);
  problem.SetClashSolver(&collisions);
  const auto test = [&](const Placement& p) {
    return problem.GetChecker().TestConfiguration(*problem.Convert(p), false).m_type;
  };
  EXPECT_EQ(test(Shift(-2.8, -5, 0)), Checker::Clash);
  EXPECT_EQ(test(Shift(-4, -5, 0)), Checker::Free);
}

TEST_F(Assembly, PathsAreFreeInEveryKindOfSpace) {
  std::unique_ptr<QORPolyAssemblyPathPlanning> problems[] = {
      std::make_unique<QORPolyAssemblyPathPlanning2D>(scene, part, 1, 0),
      std::make_unique<QORPolyAssemblyPathPlanning2Dx1>(scene, part, 1, 0),
      std::make_unique<QORPolyAssemblyPathPlanning3D>(scene, part, 1, 0),
      std::make_unique<QORPolyAssemblyPathPlanning6D>(scene, part, SO3::Quaternion, 1, 0)};
  // Placements that the path should avoid also cut the surfaces of the walls, so the test does
  // without inclusion.
  clash.DetectInclusion(false);
  for (int kind = 0; kind < 4; ++kind) {
    QORPolyAssemblyPathPlanning& problem = *problems[kind];
    problem.SetClashSolver(&clash);
    // The first two kinds move in a plane and have two axes to limit, the others three.
    Limit(problem, kind < 2 ? 2 : 3);
    Checker& checker = problem.GetChecker();
    checker.SetPrecisionDistanceFactor(0.05);
    QORPolyPathPlanningSolver solver(checker);
    solver.SetBidirectionalSolving(solver.TwoTrees);
    solver.SetRRTThread(1, 1);
    // Start and goal lie on either side of the first wall. Within limits of 6 there is no way
    // round walls that reach to 10, so the path has to go through the gap, with the bar's center
    // at y between 0.5 and 2.5.
    solver.SetProblemDefinition(zul::MakeShared<QORPolyPPDefinition>(problem.Convert(Shift(-4, -3, 0)),
                                                                     problem.Convert(Shift(4, -3, 0))));
    JUVSysJSONValue member;
    EXPECT_TRUE(solver.ToJson("x").GetMember("PlannerConfiguration", member));
    ASSERT_EQ(solver.RunMT(120000), S_OK);
    // Nothing is touched between two steps, either.
    QORPolyPPPath smooth = *solver.GetResultingPath();
    QORPolyPPPathSmoothing smoothing(checker);
    // Every other kind is smoothed on two threads, so both ways of smoothing are run.
    if (kind % 2) smoothing.ActivateMultiThreading(2);
    ASSERT_EQ(smoothing.RunSmoothing(smooth), S_OK);
    // The path was planned with a factor of 0.05. Checking it with one 25 times smaller looks at
    // places between those the planner itself tested.
    checker.SetPrecisionDistanceFactor(0.002);
    for (const QORPolyPPPath* path : {solver.GetResultingPath(), &smooth})
      for (const auto& q : checker.InterpolatePath(*path, true)) ASSERT_LT(DepthAt(problem.Convert(*q)), 0);
  }
}

// The threads share out among them who may look behind a hull that is met.
TEST_F(Assembly, HullsLetNothingThrough) {
  QORPolyBodyBVHPPHullBuilder builder;
  const std::unique_ptr<QORBVHTreeSet> sceneHull(builder.Run(scene, 2, 1e6, {}, nullptr, 0)),
      partHull(builder.Run(part, 1, 1e6, {}, nullptr, 0));
  ASSERT_TRUE(sceneHull && partHull);
  clash.DetectInclusion(false);
  // With false a hull that is met leads on to the real shapes, with true it counts as a clash. The
  // second is stricter, yet either way the path found has to keep the real bar out of the walls.
  for (const bool hullsDecide : {false, true}) {
    QORPolyAssemblyPathPlanning6D problem(scene, part, SO3::Quaternion, 1, 0);
    problem.SetClashSolver(&clash);
    problem.SetClashSolverPassSceneHull(0, sceneHull.get(), {});
    problem.SetClashSolverPassHull(0, partHull.get(), {}, hullsDecide);
    Limit(problem, 3);
    QORPolyPathPlanningSolver solver(problem.GetChecker());
    solver.SetBidirectionalSolving(solver.TwoTrees);
    // Two threads work at once, so that they compete for the look behind a hull.
    solver.SetRRTThread(2, 2);
    solver.SetProblemDefinition(zul::MakeShared<QORPolyPPDefinition>(problem.Convert(Shift(-4, -3, 0)),
                                                                     problem.Convert(Shift(4, -3, 0))));
    ASSERT_EQ(solver.RunMT(120000), S_OK) << hullsDecide;
    for (const auto& q : problem.GetChecker().InterpolatePath(*solver.GetResultingPath(), true))
      ASSERT_LT(DepthAt(problem.Convert(*q)), 0);
  }
}

TEST_F(Assembly, SegmentsEndAtTheFirstObstacle) {
  QORPolyAssemblyPathPlanning6D problem(scene, part, SO3::Quaternion, 3, 0);
  Limit(problem, 3);
  problem.SetClashSolver(&clash);
  Checker& checker = problem.GetChecker();
  checker.SetPrecisionDistanceFactor(0.25);  // a step is about as long as the bar is thick
  const QORPolyPPCartesianProduct& space = *problem.GetSpace();
  int nbBlocked = 0;
  for (int i = 0; i < 300; ++i) {
    const auto a = space.GetRandomPosition(), b = space.GetRandomPosition();
    // A start inside a wall would be taken as free by the checker, so it cannot be compared with
    // the sampling.
    if (DepthAt(problem.Convert(*a)) > 0) continue;
    constexpr int Fine = 2000;
    int free = 0;
    // Counts the fine steps before the first one that touches a wall. All 2000 are free if the
    // loop runs to its end.
    while (free < Fine && DepthAt(problem.Convert(*space.Interpolate(*a, *b, (free + 1.0) / Fine))) < 0)
      ++free;
    QORPolyPPPositionPtr last;
    const bool isBlocked = checker.TestConfigurations(*a, b, last, true) >= Checker::Clash;
    ASSERT_EQ(isBlocked, free < Fine) << i;
    if (DepthAt(problem.Convert(*b)) < 0) {  // else it is taken as free
      EXPECT_EQ(checker.FastTestConfigurations(*a, *b) >= Checker::Clash, isBlocked);
    }
    nbBlocked += isBlocked;
    if (!isBlocked) continue;
    const double nbSteps = space.GetInterpolationStep(*a, *b, checker.GetInterpolationStep(), true) + 1;
    // The checker tests whole steps, so it should stop at the last of them before the obstacle.
    // With 10 steps and 730 free samples, 3.65 is rounded down to 3 and reached is 0.3.
    const double reached = std::floor(nbSteps * free / Fine) / nbSteps;
    // The obstacle begins between two fine samples. With 10 steps and 799 free samples the two lie
    // at 3.995 and 4.0, so whether step 4 is still free cannot be told, and the case is skipped.
    if (nbSteps * (free + 1) / Fine >= nbSteps * reached + 1) continue;  // may still reach one more
    // If not even the first step is free, there is no last free configuration and the pointer
    // stays null.
    EXPECT_EQ(last == nullptr, reached == 0);
    if (last) {
      EXPECT_LT(space.Distance(*last, *space.Interpolate(*a, *b, reached), false), 1e-9) << i;
    }
  }
  // Guards against a run in which hardly a motion meets a wall and the comparisons above prove
  // little.
  EXPECT_GT(nbBlocked, 50);
}

TEST_F(Assembly, NothingIsTooThinToBeInTheWay) {
  QORPolyBodyBVHTreeSet thin, sheet;
  // A single triangle in the plane x = 0, without thickness. The sheet is 0.02 thick, far less
  // than the step that follows from a factor of 1, so tests at the steps alone would jump across.
  thin.AddPolyBody(1, *test::MakeBody(test::Soup{{{0, -9, -9}, {0, 9, -9}, {0, 0, 9}}, {{0, 1, 2}}}));
  sheet.AddPolyBody(7, *test::MakeBody(test::Box({-0.01, -3, -3}, {0.01, 3, 3})));
  QORPolyInterfClashContactOper contact;
  for (QORPolyInterfClashOper* const oper : {&clash, static_cast<QORPolyInterfClashOper*>(&contact)}) {
    QORPolyAssemblyPathPlanning3D problem(thin, sheet, 1, 0);
    problem.SetClashSolver(oper);
    Checker& checker = problem.GetChecker();
    checker.SetPrecisionDistanceFactor(1);
    const auto test = [&](const Placement& a, const Placement& b) {
      return checker.TestConfigurations(*problem.Convert(a), *problem.Convert(b)) < Checker::Clash;
    };
    // The sheet passes from one side of the triangle to the other.
    EXPECT_FALSE(test(Shift(-1, 0, 0), Shift(1, 0, 0)));
    // Its face ends at x = -0.01, just short of the triangle, so coming close is no clash.
    EXPECT_TRUE(test(Shift(-1, 0, 0), Shift(-0.02, 3, 0)));
    EXPECT_TRUE(test(Shift(-0.02, 0, 0), Shift(-0.02, 30, 0)));
    // At -0.01 the face lies in the plane of the triangle. The plain operator refuses this touch,
    // the one that tells contacts apart lets the sheet slide.
    EXPECT_EQ(test(Shift(-0.01, 0, 0), Shift(-0.01, 30, 0)), oper == &contact);  // slides along it
  }
}

TEST_F(Assembly, RulesOfADerivedCheckerCountBetweenConfigurations) {
  using AssemblyChecker = QORPolyAssemblyPathPlanning3DChecker;
  // Forbids a band where nothing stands. The base checker finds the way past the walls open, and
  // that must not keep this rule from being asked along the way.
  struct WithBand : AssemblyChecker {
    using AssemblyChecker::AssemblyChecker;
    Collision TestConfiguration(const QORPolyPPPosition& q, unsigned char measure) override {
      return std::abs(q[1]) < 1 ? Collision(Clash) : AssemblyChecker::TestConfiguration(q, measure);
    }
  };
  struct ThroughWalls : AssemblyChecker {
    using AssemblyChecker::AssemblyChecker;
    Collision TestConfiguration(const QORPolyPPPosition& q, unsigned char measure) override {
      return AssemblyChecker::TestConfiguration(q, measure) == Clash ? AllowedPenetration : Free;
    }
    // The empty answer keeps the base checker's view of the walls out of it, so that
    // TestConfiguration alone decides, which here lets the bar through.
    OpenWay FindOpenWay(const QORPolyPPCartesianProduct&, const QORPolyPPPosition&, const QORPolyPPPosition&,
                        unsigned, bool) override {
      return {};
    }
  };
  QORPolyAssemblyPathPlanning3D problem(scene, part, 5, 0);
  problem.SetClashSolver(&clash);
  const AssemblyChecker& checker = *problem.GetChecker().CastToAssemblyChecker();
  // From (5, -5) to (5, 5) the bar stays at x from 3 to 7, beside walls that end at 1, but it
  // crosses the band about y = 0. The way to (-5, -5) leads straight through the first wall.
  const auto from = problem.Convert(Shift(5, -5, 0)), to = problem.Convert(Shift(5, 5, 0)),
             behind = problem.Convert(Shift(-5, -5, 0));
  EXPECT_LT(problem.GetChecker().TestConfigurations(*from, *to), Checker::Clash);
  EXPECT_EQ(zul::MakeShared<WithBand>(checker, problem)->TestConfigurations(*from, *to), Checker::Clash);
  EXPECT_EQ(problem.GetChecker().TestConfigurations(*from, *behind), Checker::Clash);
  EXPECT_EQ(zul::MakeShared<ThroughWalls>(checker, problem)->TestConfigurations(*from, *behind),
            Checker::AllowedPenetration);
}

// Starts and targets are taken as free, also where the operator refuses them.
TEST_F(Assembly, AWayMayBeginAndEndWhereItTouches) {
  QORPolyAssemblyPathPlanning3D problem(scene, part, 1, 0);
  problem.SetClashSolver(&clash);
  Checker& checker = problem.GetChecker();
  checker.SetPrecisionDistanceFactor(1);  // more than bar and wall are thick
  const Placement far = Shift(-20, -5, 0), beyond = Shift(20, -5, 0);
  for (const double x : {-3.0, -2.9}) {  // flush with the wall, and a little inside
    const Placement at = Shift(x, -5, 0);
    // The same motion is tried in both directions, since start and target are let off separately.
    for (const bool isLeaving : {true, false}) {
      const auto a = problem.Convert(isLeaving ? at : far), b = problem.Convert(isLeaving ? far : at);
      EXPECT_LT(checker.TestConfigurations(*a, *b), Checker::Clash) << x << isLeaving;
      EXPECT_LT(checker.FastTestConfigurations(*a, *b), Checker::Clash) << x << isLeaving;
    }
    // Neither end touches here, and the wall between them must not be stepped over.
    EXPECT_EQ(checker.TestConfigurations(*problem.Convert(far), *problem.Convert(beyond)), Checker::Clash);
  }
  // A start that touches the wall is excused for its touch, not for a way through the same wall.
  EXPECT_EQ(checker.TestConfigurations(*problem.Convert(Shift(-3, -5, 0)), *problem.Convert(beyond)),
            Checker::Clash);
}

// Where it touches a second thing on its way, the operator refuses it in either sense.
TEST_F(Assembly, APanelInACornerDoesNotLeaveThroughTheWalls) {
  QORPolyBodyBVHTreeSet corner, panel;
  // The first box is a floor with its top at z = 0, the second a wall with its face at x = 0; both
  // are 0.1 thick.
  corner.AddPolyBody(1, *test::MakeBody(test::Box({-1, -9, -0.1}, {9, 9, 0})));
  corner.AddPolyBody(2, *test::MakeBody(test::Box({-0.1, -9, 0}, {0, 9, 9})));
  panel.AddPolyBody(7, *test::MakeBody(test::Box({0, -3, 0}, {6, 3, 0.2})));
  QORPolyAssemblyPathPlanning3D problem(corner, panel, 1, 0);
  problem.SetClashSolver(&clash);
  Checker& checker = problem.GetChecker();
  checker.SetPrecisionDistanceFactor(1);  // more than panel and wall are thick
  // Where it was built, the panel lies flat on the floor and flush against the wall, so it touches
  // two things at once.
  const auto inCorner = problem.Convert(Placement());
  // Down leads through the floor and left through the wall, although each motion begins with a
  // touch that is allowed. Up and to the right the panel leaves both.
  for (const auto& [target, isOpen] : {std::pair(Shift(0, 0, -5), false), std::pair(Shift(-15, 0, 0), false),
                                       std::pair(Shift(5, 0, 5), true)}) {
    const auto there = problem.Convert(target);
    EXPECT_EQ(checker.FastTestConfigurations(*inCorner, *there) < Checker::Clash, isOpen);
    EXPECT_EQ(checker.FastTestConfigurations(*there, *inCorner) < Checker::Clash, isOpen);
  }
}

TEST_F(Assembly, BoxesAndPlacementsAreSeenInTheSpaceOfTheProblem) {
  QORPolyBodyBVHTreeSet off;
  off.AddPolyBody(1, *test::MakeBody(test::Box({1, 1, 1}, {3, 2, 4})));
  // The body runs from (1, 1, 1) to (3, 2, 4). Configurations describe where its center goes, so
  // boxes are moved by this much on the way into their space.
  const QORMathVector center(2, 1.5, 2.5);
  const QORMathBox room({0, 0, 0}, {10, 20, 30});
  QORPolyAssemblyPathPlanning3D inSpace(scene, off, 3, 0);
  EXPECT_EQ(inSpace.ConvertToConfigSpace(room).GetLow(), room.GetLow() - center);
  EXPECT_EQ(inSpace.ConvertToConfigSpace(room).GetHigh(), room.GetHigh() - center);
  EXPECT_TRUE(inSpace.ConvertToConfigSpace({}).IsEmpty());
  QORPolyAssemblyPathPlanning2D inPlane(scene, off, 3, 0);
  inPlane.SetOffset(7);
  // A planar problem has a single height, its offset, so both corners get z = 7, while x and y are
  // moved by the center as before: 10 - 2 = 8 and 20 - 1.5 = 18.5.
  EXPECT_EQ(inPlane.ConvertToConfigSpace(room).GetLow(), QORMathPoint(-2, -1.5, 7));
  EXPECT_EQ(inPlane.ConvertToConfigSpace(room).GetHigh(), QORMathPoint(8, 18.5, 7));

  Limit(inSpace, 3);
  EXPECT_EQ(inSpace.CheckTransformation(Shift(1, 2, 3)), S_OK);
  // A space of mere shifts cannot express a turn, which is answered with S_FALSE. Scaling by 0
  // gives no placement at all and is an invalid argument.
  EXPECT_EQ(inSpace.CheckTransformation(Placement(0.5, QORMathLine({}, QORMathVector(0, 0, 1)))), S_FALSE);
  EXPECT_EQ(inSpace.CheckTransformation(Placement::Scaling(0)), E_INVALIDARG);
}

TEST_F(Assembly, OnlyFreeMotionIsHeldInsideTheLimits) {
  QORPolyAssemblyPathPlanning2D inPlane(scene, part, 1, 0);
  QORPolyAssemblyPathPlanning2Dx1 turning(scene, part, 1, 0);
  QORPolyAssemblyPathPlanning3D inSpace(scene, part, 1, 0);
  QORPolyAssemblyPathPlanning6D free(scene, part, SO3::EulerZYX, 1, 0);
  for (QORPolyAssemblyPathPlanning* const problem : {static_cast<QORPolyAssemblyPathPlanning*>(&inPlane),
                                                     static_cast<QORPolyAssemblyPathPlanning*>(&turning),
                                                     static_cast<QORPolyAssemblyPathPlanning*>(&inSpace),
                                                     static_cast<QORPolyAssemblyPathPlanning*>(&free)}) {
    Limit(*problem, 2);
    // Halfway between 8 and 10 is 9, outside the limit of 6. The free motion brings it back to 6,
    // the other three leave it at 9.
    const Placement middle = problem->Interpolate(Shift(8, 0, 0), Shift(10, 0, 0), 0.5);
    EXPECT_NEAR(middle.GetVector().x, problem == &free ? 6 : 9, 1e-12);
  }
}

TEST_F(Assembly, DistanceIsTheLargestDisplacementAndFindsTheNearestNode) {
  QORPolyAssemblyPathPlanning6D problem(scene, part, SO3::Quaternion, 3, 0);
  Limit(problem, 3);
  const auto exact = zul::MakeShared<QORPolyAssemblyPathPlanningCDIST>(problem, true);
  const QORPolyPPCartesianProduct& space = *problem.GetSpace();
  std::vector<QORPolyPPPositionPtr> all{space.GetRandomPosition()};
  const auto tree = zul::MakeShared<QORPolyPPRRT>(false);
  tree->Initialize(all[0]);
  for (int i = 0; i < 200; ++i) {
    const auto next = space.GetRandomPosition();
    // The node is added after its own query, otherwise it would be found at distance 0.
    double least = HUGE_VAL, largest = 0, square = 0;
    for (const auto& known : all) least = std::min(least, space.Distance(*next, *known, true));
    QORPolyPPRRTNode* nearest;
    ASSERT_EQ(tree->GetNearestNeighbor(next.get(), nearest), S_OK);
    ASSERT_EQ(space.Distance(*next, *nearest->GetConfiguration(), true), least);
    // How far a point moves between two placements is a convex function of the point, so the
    // largest displacement of the bar is found at one of its corners.
    for (const QORMathPoint& p : test::Box(QORMathPoint() - Half, QORMathPoint() + Half).points)
      largest = std::max(largest, (problem.Convert(*next) * p).DistanceTo(problem.Convert(*all[0]) * p));
    ASSERT_EQ(exact->SquareDistance(*next, *all[0], square), S_OK);
    ASSERT_NEAR(std::sqrt(square), largest, 1e-9);
    // The distance of the space itself is held to a wider tolerance than the exact one above.
    ASSERT_NEAR(space.Distance(*next, *all[0], true), largest, 1e-6);
    tree->AddConfiguration(next, tree->GetRoot());
    all.push_back(next);
  }
}

// Repeats the comparison for a random polyhedron of 16 points, on squares and without taking
// roots. Like the other comparison it is a member so that it can run under the environment
// switches.
void Assembly::CompareExactDistances() {
  test::Random random(4);
  const test::Soup shape = test::RandomPolyhedron(random, 16);
  QORPolyBodyBVHTreeSet bumpy;
  bumpy.AddPolyBody(1, *test::MakeBody(shape));
  QORPolyAssemblyPathPlanning6D problem(scene, bumpy, SO3::EulerZYX, 3, 0);
  Limit(problem, 3);
  const auto exact = zul::MakeShared<QORPolyAssemblyPathPlanningCDIST>(problem, true);
  for (int i = 0; i < 50; ++i) {
    const auto a = problem.GetSpace()->GetRandomPosition(), b = problem.GetSpace()->GetRandomPosition();
    const Placement from = problem.Convert(*a), to = problem.Convert(*b);
    double largest = 0, square = 0;
    for (const QORMathPoint& p : shape.points)
      largest = std::max(largest, (from * p).SquareDistanceTo(to * p));
    ASSERT_EQ(exact->SquareDistance(*a, *b, square), S_OK);
    ASSERT_NEAR(square, largest, 1e-9);
  }
}

TEST_F(Assembly, ExactDistancesAreThoseOfTheVertices) { CompareExactDistances(); }

// The library reads its environment once, so each of these runs in a process of its own.
TEST_F(Assembly, SwitchesChangeTheWayButNotTheAnswer) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  // One switch at a time: each is removed again before the next, so a failure names the switch
  // that caused it.
  for (const char* name : {"PPOneScene", "QORPolyPPDISP_UseNonRecursive", "QORPolyPPDISP_UseAllPoints",
                           "QORPolyPPDISP_UseExactDISP"}) {
    setenv(name, "1", 1);
    // Failures in the child are not counted by the parent, so HasFailure() becomes the exit code
    // and 0 means that there were none. The comparisons return early on a failed ASSERT, which is
    // seen in the same way.
    EXPECT_EXIT(
        {
          CompareWithSeparatingAxes();
          CompareExactDistances();
          std::exit(HasFailure());
        },
        testing::ExitedWithCode(0), "")
        << name;
    unsetenv(name);
  }
}

// The bar is free, but its hull is not.
TEST_F(Assembly, EverySecondTestIsLeftToTheHullsOnRequest) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  // Set before the child starts, since it inherits the environment and the library reads it there.
  for (const char* name : {"PPHullMore", "PPBranchTrace"}) setenv(name, "1", 1);
  // At y = 0.7 the bar reaches from 0.2 to 1.2 and is free, but its hull, larger by 0.5, reaches
  // down to -0.3 and into the first wall. Clash and Free therefore alternate as the hull decides
  // every second test. Single tests write no trace of branches, a motion between two
  // configurations does. At y = 1.5 hull and bar are both inside the gap.
  EXPECT_EXIT(
      {
        std::ostringstream output;
        QORZULOutput::SetOut(&output);
        QORPolyBodyBVHTreeSet hull;
        hull.AddPolyBody(7, *Bar(0.5));
        QORPolyAssemblyPathPlanning6D problem(scene, part, SO3::Quaternion, 3, 0);
        problem.SetClashSolver(&clash);
        problem.SetClashSolverPassHull(0, &hull, {}, /*useHull=*/false);
        Checker& checker = problem.GetChecker();
        for (const auto expected : {Checker::Clash, Checker::Free, Checker::Clash, Checker::Free})
          EXPECT_EQ(checker.TestConfiguration(*problem.Convert(Shift(0, 0.7, 0)), false).m_type, expected);
        EXPECT_EQ(output.str().find("BranchValidation"), std::string::npos);
        checker.SetForceComputeWorst(true);  // so that steps in the open are tested, too
        checker.TestConfigurations(*problem.Convert(Shift(-1, 1.5, 0)), *problem.Convert(Shift(1, 1.5, 0)));
        EXPECT_NE(output.str().find("BranchValidation[0] : Start 0/"), std::string::npos);
        QORZULOutput::SetOut(nullptr);
        std::exit(HasFailure());
      },
      testing::ExitedWithCode(0), "");
  for (const char* name : {"PPHullMore", "PPBranchTrace"}) unsetenv(name);
}

TEST_F(Assembly, ExtractionFindsANearFreePlaceOnAnyNumberOfThreads) {
  const Placement start = Shift(-2.5, -5, 0);  // 0.5 deep
  for (const Extractor::Method method : {Extractor::ClashPushOut, Extractor::CollisionPushOut}) {
    Extractor extractor(method, QORGetDefaultTolerance(), nullptr, 0);
    Placement result;
    // Without operands the call is invalid, with the part alone it fails, and with both it can
    // search.
    EXPECT_EQ(extractor.ExtractFromPosition(start, result), E_INVALIDARG);
    extractor.SetSecondOperand(&part);
    EXPECT_EQ(extractor.ExtractFromPosition(start, result), E_FAIL);
    extractor.SetFirstOperand(&scene);
    ASSERT_EQ(extractor.ExtractFromPosition(start, result), S_OK) << method;
    // The part is pushed out of the wall and about 0.001 beyond it, so that it does not even
    // touch.
    EXPECT_NEAR(DepthAt(result), -0.001, 1e-4);
    // Where the start is already free there is nothing to extract, which is reported as S_FALSE.
    EXPECT_EQ(extractor.ExtractFromPosition(Shift(-9, 0, 0), result), S_FALSE);
  }
  // With an empty scene the start is free for the methods tried here, and it has to come back
  // unchanged.
  QORBVHTreeSet nothing;
  QORPolyAssemblyPathPlanning6D freeProblem(nothing, part, SO3::EulerZYX, 1, 0);
  freeProblem.SetClashSolver(&clash);
  for (const Extractor::Method method :
       {Extractor::ClashPushOut, Extractor::CollisionPushOut, Extractor::ConcentricSearch}) {
    Extractor extractor(method, QORGetDefaultTolerance(), &freeProblem, 0);
    extractor.SetFirstOperand(&nothing);
    extractor.SetSecondOperand(&part);
    Placement result;
    EXPECT_EQ(extractor.ExtractFromPosition(start, result), S_FALSE) << method;
    EXPECT_TRUE(result == start);
  }
  for (const Extractor::RandomMode mode : {Extractor::Pattern, Extractor::Random}) {
    Placement results[2];
    for (const int many : {0, 1}) {
      QORPolyAssemblyPathPlanning6D problem(scene, part, SO3::EulerZYX, 1, 0);
      problem.SetClashSolver(&clash);
      // Runs once with 0 and once with 4 as the number of threads. The results have to be
      // identical, so the answer must not depend on which thread finishes first.
      Extractor extractor(Extractor::ConcentricSearchMT, QORGetDefaultTolerance(), &problem, 4 * many);
      extractor.SetRandomMode(mode);
      ASSERT_EQ(extractor.ExtractFromPosition(start, results[many]), S_OK);
    }
    EXPECT_TRUE(results[0] == results[1]);
    EXPECT_LT(DepthAt(results[0]), 0);
    // The shortest way out is 0.5 along x; the search may take a somewhat longer one, but not
    // leave for a distant place.
    EXPECT_LT((results[0].GetVector() - start.GetVector()).Norm(), 1.01);
  }
}

TEST_F(Assembly, APegLeavesATightHoleAndEntersItAgain) {
  // It stands on the hole's floor.
  constexpr double Gap = 0.001;
  QORPolyBodyBVHTreeSet plate;
  // Its upper face is at x = -2, where the bar about the origin ends.
  plate.AddPolyBody(5, *test::MakeBody(test::Box({-3, -10, -10}, {-Half.x, 10, 10})));
  for (int id = 0; id < 4; ++id) {
    // Ids 0 and 1 make the walls across y, 2 and 3 those across z, each time first the negative
    // side. For id 1 the lower y becomes 0.5 + 0.001, so that wall reaches from 0.501 to 10.
    const int axis = 1 + id / 2, side = id % 2 ? 1 : -1;
    QORMathPoint low{-3, -10, -10}, high{3, 10, 10};
    (side > 0 ? low : high)[axis] = side * (Half[axis] + Gap);
    plate.AddPolyBody(id + 1, *test::MakeBody(test::Box(low, high)));
  }
  QORPolyAssemblyPathPlanning6D problem(plate, part, SO3::Quaternion, 1, 0);
  problem.SetClashSolver(&clash);
  Limit(problem, 3);
  for (const auto mode : {QORPolyPathPlanningSolver::OneTree, QORPolyPathPlanningSolver::TwoTrees})
    for (const bool threads : {false, true}) {
      // At 5.5 the bar begins at x = 3.5, clear of the plate that ends at 3.
      const auto outside = problem.Convert(Shift(5.5, 0, 0));
      outside->SetType(QORPolyPPPosition::IntermediateTarget);
      // Start and goal are the same place in the hole, and the target outside makes the solver
      // plan a way out and a way in.
      const auto definition =
          zul::MakeShared<QORPolyPPDefinition>(problem.Convert(Placement()), problem.Convert(Placement()));
      ASSERT_EQ(definition->AppendIntermediateTarget(outside), S_OK);
      QORPolyPathPlanningSolver solver(problem.GetChecker());
      solver.SetBidirectionalSolving(mode);
      solver.SetRRTThread(1, 1);
      solver.SetShotsNumberPerStep(1);
      ASSERT_EQ(solver.SetProblemDefinition(definition), S_OK);
      // Each call solves one leg: the first answers S_FALSE because the way back is still open,
      // the second finishes.
      for (const HRESULT expected : {S_FALSE, S_OK})
        ASSERT_EQ(threads ? solver.RunMT(10000) : solver.RunStep(), expected) << mode << threads;
      // Start, target and goal: both legs are straight, with no detour inside the hole.
      EXPECT_EQ(solver.GetResultingPath()->Size(), 3);
    }
}

/// A panel lies above a plate and has to stand up to pass its slot.
TEST_F(Assembly, ShortStepsThreadAPanelThroughASlot) {
  constexpr QORMathVector Panel{2, 1, 0.2};
  constexpr double Gap = 0.2, Low = -2.2, High = -1.8, Below = -4;
  // The slot has half sizes of 2.2 by 0.4. The lying panel is 1 wide to either side in y and does
  // not fit, but turned about x by a right angle it takes up just 0.2.
  const double x = Panel.x + Gap, y = Panel.z + Gap;
  // Four boxes around the slot: two beside it along x, and two that close it along y.
  const QORMathBox plate[] = {{{-9, -9, Low}, {-x, 9, High}},
                              {{x, -9, Low}, {9, 9, High}},
                              {{-x, -9, Low}, {x, -y, High}},
                              {{-x, y, Low}, {x, 9, High}}};
  QORPolyBodyBVHTreeSet slotted, panel;
  for (int i = 0; i < 4; ++i)
    slotted.AddPolyBody(i + 1, *test::MakeBody(test::Box(plate[i].GetLow(), plate[i].GetHigh())));
  panel.AddPolyBody(7, *test::MakeBody(test::Box(QORMathPoint() - Panel, QORMathPoint() + Panel)));
  QORPolyAssemblyPathPlanning6D problem(slotted, panel, SO3::Quaternion, 1, 0);
  problem.SetClashSolver(&clash);
  Limit(problem, 3);
  QORPolyPathPlanningSolver solver(problem.GetChecker());
  solver.SetBidirectionalSolving(QORPolyPathPlanningSolver::TwoTrees);
  // A step of the usual length seldom fits the narrow slot, where the panel has to keep its turn.
  solver.SetSteeringDistance(0.3 * solver.GetSteeringDistance());
  ASSERT_EQ(solver.SetProblemDefinition(zul::MakeShared<QORPolyPPDefinition>(
                problem.Convert(Placement()), problem.Convert(Shift(0, 0, Below)))),
            S_OK);
  HRESULT code = S_FALSE;
  // S_FALSE means that more steps are needed, so any other code ends the loop at once.
  for (int i = 0; i < 400 && code == S_FALSE; ++i) code = solver.RunStep();
  ASSERT_EQ(code, S_OK);
  QORPolyPPPath& way = *solver.GetResultingPath();
  ASSERT_EQ(QORPolyPPPathSmoothing(problem.GetChecker()).RunSmoothing(way), S_OK);

  double length = 0;
  QORMathVector before;
  for (const auto& configuration : problem.GetChecker().InterpolatePath(way, true)) {
    const Placement placement = problem.Convert(*configuration);
    // The margin lets the panel touch the plate but not enter it.
    for (const QORMathBox& piece : plate) ASSERT_LT(Depth(piece, Panel, placement), 1e-9);
    length += (placement.GetVector() - before).Norm();
    before = placement.GetVector();
  }
  // The straight way down is 4 long, and the smoothed path may take up to 1.5 * 4 = 6. The sum may
  // begin at the zero vector because the start is the unmoved placement.
  EXPECT_LT(length, -1.5 * Below);
}

TEST_F(Assembly, ExtractionKeepsToItsConeAndTellsItsObservers) {
  struct Listener : QORPolyAssemblyPathExtractorObserver {
    Listener(std::string& log, char name) : log(log), name(name) {}
    // Both listeners write to one string, so their order can be read from it. Listener a turns
    // begin3 into "abegin3;".
    void Note(const std::string& event) { log += name + event + ';'; }
    void BeginExtraction(int code, int, double, double, double, int, double, const Placement&,
                         const QORMathPoint&) override {
      Note("begin" + std::to_string(code));
    }
    void EndExtraction(HRESULT code, const Placement&, double value, int) override {
      Note("end" + std::to_string(code) + (value < 0 ? "" : " at once"));
    }
    void ReservedNotification() override { Note("reserved"); }
    void BeginRadiusBand(int, double, double, int) override {}
    void ReportRadiusBand(int, const double*, double, double, int, int, int,
                          QORUnicodeString message) override {
      if (message != QORUnicodeString("")) Note(message.ToString());
    }
    void FirstSolutionFound(const Placement&, double) override { Note("first"); }
    std::string& log;
    char name;
  };
  struct Refusal : QORProgressCallback {
    // Returning false asks the extraction to stop.
    bool SetProgress(double, double) override { return false; }
  };
  const Placement start = Shift(-2.5, -5, 0);
  std::string log;
  const auto a = zul::MakeShared<Listener>(log, 'a'), b = zul::MakeShared<Listener>(log, 'b');
  for (const Extractor::RandomMode mode : {Extractor::Pattern, Extractor::Random}) {
    QORPolyAssemblyPathPlanning6D problem(scene, part, SO3::EulerZYX, 1, 0);
    problem.SetClashSolver(&clash);
    Extractor extractor(Extractor::ConcentricSearch, QORGetDefaultTolerance(), &problem, 2);
    extractor.SetSmallStep(0.5);
    extractor.SetRotationMode(0);
    extractor.SetRandomMode(mode);
    // The axis need not have unit length, and the angle counts without its sign. Going straight
    // back takes 0.5, but inside a cone of 0.3 about z the same 0.5 along x needs a way of at
    // least 0.5 / sin 0.3, about 1.69.
    extractor.SetSearchCone({0, 0, 2}, -0.3);  // the long way out
    EXPECT_EQ(extractor.GetSearchConeAngle(), 0.3);
    // Listener a is registered twice but has to hear each event once.
    for (const auto& listener : {a, b, a}) extractor.RegisterObserver(listener.get());
    log.clear();
    Placement result;
    ASSERT_EQ(extractor.ExtractFromPosition(start, result), S_OK);
    EXPECT_LT(DepthAt(result), 0);
    EXPECT_LE((result.GetVector() - start.GetVector()).GetAngleTo({0, 0, 1}), 0.3 + 1e-9);
    // The beginning is told in the order of registration, the later events in the reverse order.
    EXPECT_EQ(log.find("abegin3;bbegin3;b => FIRST SOLUTION ;a => FIRST SOLUTION ;bfirst;afirst;"), 0u)
        << log;
    EXPECT_NE(log.find("b NO MORE SOLUTION FOUND Retour -;a NO MORE SOLUTION FOUND Retour -;bend0;aend0;"),
              std::string::npos)
        << log;

    log.clear();
    // One call is enough to remove the listener that was registered twice, so that b alone is
    // heard below.
    extractor.UnregisterObserver(a.get());
    EXPECT_EQ(extractor.ExtractFromPosition(Shift(-9, 0, 0), result), S_FALSE);
    EXPECT_EQ(log, "bbegin3;bend1 at once;");
    const auto refusal = zul::MakeShared<Refusal>();
    extractor.SetProgressCallback(refusal.get());
    EXPECT_EQ(extractor.ExtractFromPosition(start, result), E_FAIL);
    EXPECT_EQ(extractor.ResetSearchCone(), S_OK);
    extractor.SetSmallStep(12);  // what the first band holds is found before a refusal counts
    ASSERT_EQ(extractor.ExtractFromPosition(start, result), S_OK);
    EXPECT_LT(DepthAt(result), 0);
  }
}

TEST_F(Assembly, HullsAreClosedAndContainEveryVertex) {
  QORPolyBodyBVHPPHullBuilder::BodyList bodies;
  const test::Soup ring = test::Torus({0, 0, 0}, 5, 1, 12, 6);
  // Three equal rings, each turned by a different angle. The first and the last overlap, while the
  // second stands 40 away.
  for (const double x : {0, 40, 3})
    bodies.emplace_back(test::MakeBody(ring), Placement(QORMath3x3Matrix(x, {1, 2, 3}), {x, 0, 0}));
  // Two groups are asked for, and the distant ring has to be alone at the head of the second one.
  EXPECT_EQ(QORPolyBodyBVHPPHullBuilderTool::GroupBodys(bodies, 2)[1].at(0).first, bodies[1].first);
  for (int method = 0; method < 4; ++method) {
    unsigned long nbInput, nbHull;
    const auto hull = QORPolyBodyBVHPPHullBuilder::MakeHull(bodies, 2, nbInput, nbHull, 2, nullptr,
                                                            method == 3 ? 0.1 : 0, {method, 2, true});
    ASSERT_TRUE(hull);
    EXPECT_EQ(nbInput, 3 * ring.triangles.size());
    EXPECT_EQ(QORPolyBodyIsGeometricallyClosed::IsBodyClosed(*hull), 0);
    const test::Soup surface = test::ToSoup(*hull);
    for (const auto& placed : bodies)
      for (const QORMathPoint& vertex : ring.points) {
        // Adds up the solid angles of the hull's triangles as seen from a vertex. A closed surface
        // gives 4 pi for a point inside and 0 for one outside.
        double solidAngle = 0;
        for (const auto& t : surface.triangles) {
          const auto ray = [&](int i) {
            return (surface.points[t[i]] - placed.second * vertex).Normalized();
          };
          const QORMathVector a = ray(0), b = ray(1), c = ray(2);
          // This is the formula for the solid angle of a triangle from unit vectors to its
          // corners. The use of atan2 keeps the result right when the second term is negative, as
          // it is for large triangles.
          solidAngle += 2 * std::atan2(a * (b ^ c), 1 + a * b + b * c + c * a);
        }
        ASSERT_NEAR(solidAngle, 4 * QORPI, 1e-6);
      }
  }
  for (const int nbClusters : {1, 2}) {
    QORPolyBodyBVHPPHullBuilder builder;
    // The hulls are not merged, so each cluster should remain a face of its own: one or two faces
    // for the first wall.
    builder.SetClusteringOptions({1, nbClusters, /*mergeHulls=*/false});
    const std::unique_ptr<QORBVHTreeSet> hulls(builder.Run(scene, 2, 1e6, {}, nullptr, 0));
    ASSERT_TRUE(hulls);
    Poly::Planning::PlacedBodies placed;
    Poly::Planning::CollectTreeBodies(*hulls->GetTree(*hulls->GetObjectNode(1)), placed);
    ASSERT_EQ(placed.size(), 1u);
    EXPECT_EQ(placed[0].first->GetNbFaces(), nbClusters);
  }
  // The same arguments give no tree for the plain boxes of the scene but one for a finely meshed
  // cube, so callers have to expect null as an ordinary answer.
  EXPECT_EQ(QORPolyBodyBVHPPHullBuilder().Run(scene, 0, -1, {}, nullptr, 0), nullptr);
  QORPolyBodyBVHTreeSet dense;
  dense.AddPolyBody(1, *test::MakeBody(test::GridCube(10)));
  const std::unique_ptr<QORBVHTreeSet> kept(QORPolyBodyBVHPPHullBuilder().Run(dense, 0, -1, {}, nullptr, 0));
  EXPECT_TRUE(kept);
}

}  // namespace
