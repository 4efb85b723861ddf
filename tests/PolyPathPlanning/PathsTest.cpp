/*
 * Tests what happens to paths once they exist: smoothing them, testing their segments, saving and
 * loading them, taking them out of search trees, filtering configurations and counting rejections.
 * Most of the smoothing and segment tests start from a Walk, which seeds a random world, its space
 * and checker, and a wandering path that the checker accepted. The results are then held against
 * the world's own clearance or against a plain recomputation. Paths count from 1 and share their
 * positions when copied, so a change to a position shows in each copy.
 */
#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdio>
#include <fstream>

#include "JUVSysJSON.h"
#include "PlanningWorld.h"
#include "QORPolyAssemblyPPFilterBox.h"
#include "QORPolyAssemblyPPFilterPipe.h"
#include "QORPolyAssemblyPathPlanning3DCheckerStatCallBack.h"
#include "QORPolyPPPathJson.h"
#include "QORPolyPPPathSmoothing.h"
#include "QORPolyPPRRTTreePathMultiSolution.h"
#include "RandomCases.h"

using test::PlanningWorld;
using Checker = QORPolyPPConfigurationChecker;

namespace {

// Path indices run from 1 to Size(), so the last pair is Size() - 1 and Size(). An empty path or a
// single position has length 0.
double Length(const QORPolyPPPath& path) {
  double length = 0;
  for (int i = 1; i < path.Size(); ++i) length += path[i]->GetSpace().Distance(*path[i], *path[i + 1], true);
  return length;
}

/// Tests may run side by side.
std::string TemporaryFile() { return testing::TempDir() + "path" + std::to_string(getpid()) + ".json"; }

/// A world of random boxes and a free path through it that wanders about.
struct Walk {
  test::Output output;
  PlanningWorld world;
  QORPolyUniformRandomGenerator generator;
  zul::SharedPtr<QORPolyPPCartesianProduct> space;
  zul::SharedPtr<test::WorldChecker> checker;
  QORPolyPPPath path;

  // The motion has to be set before the space is made from the world. The same seed gives the same
  // walls and the same path, which lets tests compare runs on equal input.
  Walk(PlanningWorld::Motion motion, unsigned seed, bool keepAway = true) : generator(seed, 0) {
    world.motion = motion;
    // Two pieces on either side of the origin make turning matter; a point would look the same at
    // every angle.
    if (motion != PlanningWorld::Point) world.thing = {{{-1, 0, 0}, 0.3}, {{1, 0, 0}, 0.3}};
    test::Random random(seed);
    for (int i = 0; i < 12; ++i) {
      const double x = test::Uniform(random, 0, 18), y = test::Uniform(random, 0, 18),
                   z = test::Uniform(random, 0, 18);
      // Unless the motion is free, each box starts at z = -1 and ends at 9 or higher, so it always
      // stands across the plane z = 0. With z = 5 it covers -1 to 14, but only 5 to 14 in free
      // motion, where one can pass below.
      world.walls.push_back({{x, y, motion == PlanningWorld::Free ? z : -1}, {x + 2, y + 2, z + 9}});
    }
    space = world.MakeSpace(generator);
    checker = zul::MakeShared<test::WorldChecker>(world, keepAway);
    QORPolyPPPositionPtr next;
    do next = space->GetRandomPosition();
    while (checker->TestConfiguration(*next, false) >= Checker::Clash);
    path.Append(next);
    while (path.Size() < 30) {
      // Goes from the end of the path towards a random sample and keeps the last position reached
      // before a refusal. The loop counts what the path holds rather than the tries, as a try may
      // yield no position.
      const auto sample = space->GetRandomPosition();
      checker->TestConfigurations(*path[path.Size()], sample, next, true);
      path.Append(next);
    }
  }
};

class Progress : public QORPolyPathSmoothingObserver {
 public:
  std::vector<unsigned> percents;
  // A new path starts a new record, so percents describes only the latest input.
  void OnCurInputs(const QORPolyPPPath&) override { percents.clear(); }
  void OnProgress(const QORPolyPPPath&, unsigned percent) override { percents.push_back(percent); }
};

TEST(Smoothing, NeverMakesAPathLongerOrTouching) {
  for (const auto motion : {PlanningWorld::Point, PlanningWorld::Turning, PlanningWorld::Free})
    for (int seed = 1; seed <= test::Cases(30); ++seed) {
      Walk walk(motion, seed);
      // The copy keeps the positions of the unsmoothed path while walk.path is changed in place.
      // Both hold the same objects, so marking stop here marks it in the path to be smoothed as
      // well.
      const QORPolyPPPath before = walk.path;
      const double length = Length(before);
      const auto stop = before[15];  // has to stay
      stop->SetType(QORPolyPPPosition::IntermediateTarget);
      QORPolyPPPathSmoothing smoothing(*walk.checker);
      const auto progress = zul::MakeShared<Progress>();
      smoothing.SetObserver(progress);
      // Every third seed uses two threads and every second runs in one go, so any six seeds in a
      // row cover all four combinations.
      if (seed % 3 == 0) {
        ASSERT_EQ(smoothing.ActivateMultiThreading(2), S_OK);
      }
      if (seed % 2 == 0) {
        ASSERT_EQ(smoothing.RunSmoothing(walk.path), S_OK);
      } else {
        ASSERT_EQ(smoothing.SetPath(walk.path), S_OK);
        // Handing over the same path again is not an error, but it reports that nothing new was
        // set.
        ASSERT_EQ(smoothing.SetPath(walk.path), S_FALSE);
        while (smoothing.GetPercentDone() < 100) ASSERT_GE(smoothing.RunSmoothingStep(), 0);
        EXPECT_GT(progress->percents.size(), 5u);
      }
      // A full run closes with RunEnded, while single steps stop at 100. As the list must be
      // sorted, RunEnded may not be smaller than a percentage before it.
      EXPECT_EQ(progress->percents.back(), seed % 2 == 0 ? Progress::RunEnded : 100u);
      EXPECT_TRUE(std::is_sorted(progress->percents.begin(), progress->percents.end()));
      EXPECT_LT(Length(walk.path), 0.8 * length);
      // Measured by the world itself at a tenth of the checker's step, so that contact between two
      // of the checker's samples would show.
      EXPECT_GT(walk.world.Clearance(walk.path, walk.checker->GetInterpolationStep() / 10), 0);
      // The ends and the marked stop must be the same objects, not just equal ones.
      EXPECT_EQ(walk.path[1], before[1]);
      EXPECT_EQ(walk.path[walk.path.Size()], before[before.Size()]);
      EXPECT_NE(std::find(walk.path.begin(), walk.path.end(), stop), walk.path.end());
    }
}

TEST(Smoothing, StopsEarlierAtACornerWhereItIsTold) {
  // Makes its own Walk from seed 1 for each call, so both ratios smooth the same path and only the
  // ratio can change the length.
  const auto lengthAfter = [](double ratio) {
    Walk walk(PlanningWorld::Point, 1);
    QORPolyPPPathSmoothing smoothing(*walk.checker);
    smoothing.SetSmoothingRatioCornerEvol(ratio);
    EXPECT_EQ(smoothing.RunSmoothing(walk.path), S_OK);
    return Length(walk.path);
  };
  EXPECT_GT(lengthAfter(0.9), 1.001 * lengthAfter(0));
}

TEST(Smoothing, MakesOnlySegmentsThatPassTheChecker) {
  // This checker keeps no distance, so a piece of a free segment may well graze a corner.
  for (int seed = 1; seed <= test::Cases(200); ++seed) {
    Walk walk(PlanningWorld::Point, seed, false);
    QORPolyPPPathSmoothing smoothing(*walk.checker);
    // Later rounds work on a path that is already smooth, where segments have been cut again and
    // again.
    for (int round = 0; round < 3; ++round) ASSERT_EQ(smoothing.RunSmoothing(walk.path), S_OK);
    // Each remaining segment is tested anew as a whole: a piece of an accepted segment is sampled
    // at other places than the segment was, so the earlier result does not cover it.
    for (int i = 1; i < walk.path.Size(); ++i)
      ASSERT_EQ(walk.checker->TestConfigurations(*walk.path[i], *walk.path[i + 1]), Checker::Free) << seed;
  }
}

TEST(Smoothing, TakesOtherPathsAtAnyTime) {
  Walk walk(PlanningWorld::Point, 3);
  QORPolyPPPathSmoothing smoothing(*walk.checker);
  // Without a path there is nothing to work on, and all three ways to run fail.
  EXPECT_EQ(smoothing.RunSmoothing(), E_FAIL);
  EXPECT_EQ(smoothing.RunSmoothingStep(), E_FAIL);
  EXPECT_EQ(smoothing.RunRemoveOnlyStep(), E_FAIL);
  QORPolyPPPath copy = walk.path;
  // Leaves the first path half done, so the next SetPath comes in the middle of a job and has to
  // start afresh.
  smoothing.SetPath(copy);
  while (smoothing.GetPercentDone() < 45) smoothing.RunSmoothingStep();
  walk.world.walls.clear();
  for (const int size : {5, 3, 2, 1, 0})
    for (const bool removeOnly : {false, true}) {
      // Alternates between two path objects, so each SetPath gets another path than the one before
      // and answers S_OK.
      QORPolyPPPath& line = removeOnly ? copy : walk.path;
      line.Empty();
      // The positions lie on one straight line with no walls left, so a single step reduces five
      // or three of them to the two ends. Paths of two or fewer count as done from the start.
      for (int i = 0; i < size; ++i) line.Append(walk.space->CreatePosition({0.1 * i, 0.7 * i}, false));
      ASSERT_EQ(smoothing.SetPath(line), S_OK);
      EXPECT_EQ(smoothing.GetPercentDone(), size <= 2 ? 100u : 0u);
      ASSERT_GE(removeOnly ? smoothing.RunRemoveOnlyStep() : smoothing.RunSmoothingStep(), 0);
      EXPECT_EQ(line.Size(), std::min(size, 2));
    }

  // The last round of the loop left copy empty, so it now holds exactly these three positions. A
  // run that gets no results must fail and keep them all.
  for (const double x : {1, 5, 9}) copy.Append(walk.space->CreatePosition({x, 1}, false));
  walk.checker->SetDistanceScale(0);  // no segment has a result
  EXPECT_EQ(smoothing.RunSmoothing(copy), E_FAIL);
  EXPECT_EQ(copy.Size(), 3);
  copy.Append(walk.space->CreatePosition({std::nan("")}, false));
  EXPECT_EQ(smoothing.SetPath(copy), S_FALSE);
  EXPECT_EQ(smoothing.RunSmoothing(), E_FAIL);
}

TEST(Segments, AllTestsTellTheSame) {
  for (const auto motion : {PlanningWorld::Point, PlanningWorld::Turning, PlanningWorld::Free})
    for (int seed = 1; seed <= test::Cases(30); ++seed) {
      Walk walk(motion, seed);
      Checker& checker = *walk.checker;
      // A step with shift d and turn a moves no point by more than d + Reach * a, which is at most
      // hypot(1, Reach) times the length of (d, a). Half a step is the farthest any place lies
      // from a sample. With a Reach of 0 the margin is just half a step.
      const double margin = checker.GetInterpolationStep() / 2 * std::hypot(1.0, walk.world.Reach());
      const auto isFree = [&](const PlanningWorld::Placement& placement) {
        return walk.world.Clearance(placement) > margin;
      };
      // The start comes from the accepted path, while the other end is random and may lie in a
      // wall.
      const QORPolyPPPositionPtr a = walk.path[7], b = walk.space->GetRandomPosition();
      const auto from = walk.world.Place(*a), to = walk.world.Place(*b);
      const auto types = checker.TestConfigurations(*a, *b, 1u);
      const size_t count = types.size();
      size_t accepted = 0;  // before the first that is refused
      for (size_t k = 0; k < count; ++k) {
        // Only the places strictly between the ends are sampled: a count of 3 gives 0.25, 0.5 and
        // 0.75.
        const bool free = isFree(PlanningWorld::Between(from, to, (k + 1.0) / (count + 1)));
        ASSERT_EQ(types[k], free ? Checker::Free : Checker::Clash) << k << " of " << count;
        // Grows only while nothing has been refused, since accepted equals k only then. Free,
        // free, clash, free gives 2.
        accepted += free && accepted == k;
      }
      // The tests without a last position judge only the samples in between. Those that return one
      // judge the far end too, hence the extra isFree(to) in isWhole.
      const Checker::CollisionType worst = accepted == count ? Checker::Free : Checker::Clash;
      EXPECT_EQ(checker.TestConfigurations(*a, *b), worst);
      EXPECT_EQ(checker.FastTestConfigurations(*a, *b), worst);
      QORPolyPPPositionPtr last;
      const bool isWhole = accepted == count && isFree(to);
      EXPECT_EQ(checker.TestConfigurations(*a, b, last, true), isWhole ? Checker::Free : Checker::Clash);
      QORPolyPPPositionPtr cached;
      EXPECT_EQ(checker.TestConfigurationsCached(*walk.space, *a, b, cached, true),
                isWhole ? Checker::Free : Checker::Clash);
      // The cached test must agree with the plain one in its result and in the position reached,
      // including when there is none.
      ASSERT_EQ(cached == nullptr, last == nullptr);
      EXPECT_TRUE(!cached || cached->toVector() == last->toVector());
      // A whole segment returns b itself and a refusal at the first sample returns null. Otherwise
      // the position lies at the last accepted sample: with 9 samples and 4 accepted, at 0.4 of
      // the way.
      if (isWhole || accepted == 0)
        EXPECT_EQ(last, isWhole ? b : nullptr);
      else
        EXPECT_NEAR(walk.space->L2Distance(*a, *last) / walk.space->L2Distance(*a, *b),
                    accepted / (count + 1.0), 1e-6);

      // Comes after the comparisons because it spoils b. The exact text also shows that the tests
      // before it printed nothing.
      b->SetType(QORPolyPPPosition::Invalid);
      EXPECT_EQ(checker.TestConfigurations(*b, b, last, true), Checker::NoResult);
      EXPECT_EQ(walk.output.Take(), "Invalid interpolation point on the scenario at Step 0/0\n");
      // Comes last: once interrupted, the checker gives Interrupted for each sample instead of a
      // result.
      checker.InterruptSegmentTest(true);
      EXPECT_EQ(checker.TestConfigurations(*a, *b, 1u), std::vector(count, Checker::Interrupted));
    }
}

TEST(Paths, AreWrittenAndReadBackEqual) {
  const std::string file = TemporaryFile();
  for (const auto motion : {PlanningWorld::Point, PlanningWorld::Turning, PlanningWorld::Free}) {
    const Walk walk(motion, 5);
    // Gives one position another type before saving, so that losing the types would show.
    walk.path[3]->SetType(QORPolyPPPosition::IntermediatePosition);
    ASSERT_EQ(QORPolyPPPathSaveToJson(file, walk.path), S_OK);
    QORPolyPPPath read;
    ASSERT_EQ(QORPolyPPPathLoadFromJson(file, read, *walk.space), S_OK);
    ASSERT_EQ(read.Size(), walk.path.Size());
    for (int i = 1; i <= read.Size(); ++i) {
      // Compares the coordinates exactly, so the file has to carry enough digits to restore each
      // double.
      EXPECT_EQ(read[i]->toVector(), walk.path[i]->toVector());
      EXPECT_EQ(read[i]->GetType(), walk.path[i]->GetType());
    }
  }
  std::remove(file.c_str());
}

TEST(Paths, BrokenDocumentsFailAndChangeNothing) {
  Walk walk(PlanningWorld::Point, 1);
  QORPolyPPPath path = walk.path;
  // The texts fail at ever deeper levels: no document, a wrong root, a wrong list, then wrong
  // entries. Positions here have two coordinates, so one or three are refused. In one text a good
  // entry comes before a bad one, and even then the path must stay as it was.
  for (const char* text :
       {"", "{", "[]", "null", "7", "{}", R"({"Configs":3})", R"({"Configs":[3]})", R"({"Configs":[{}]})",
        R"({"Configs":[{"Topo":[1]}]})", R"({"Configs":[{"Topo":[1,2,3]}]})",
        R"({"Configs":[{"Topo":[1,null]}]})", R"({"Configs":[{"Topo":[1,2]},{"Topo":["a",2]}]})",
        R"({"Configs":[{"Topo":[1,2],"Type":9}]})", R"({"Configs":[{"Topo":[1,2],"Type":"a"}]})"}) {
    const std::string file = TemporaryFile();
    std::ofstream(file) << text;
    // Empties the output, so that the check below sees only what this text caused.
    walk.output.Take();
    EXPECT_EQ(QORPolyPPPathLoadFromJson(file, path, *walk.space), E_FAIL) << text;
    EXPECT_NE(walk.output.Take(), "") << text;
    std::remove(file.c_str());
    // The file is gone by now, so this covers a file that does not exist.
    EXPECT_EQ(QORPolyPPPathLoadFromJson(file.c_str(), path, *walk.space), E_FAIL);
  }
  EXPECT_EQ(path.Size(), walk.path.Size());
  // Every text that random damage makes of a good document is read or refused.
  JUVSysJSONValue document;
  QORPolyPPPathSaveToJson(document, path);
  QORUnicodeString good;
  document.Stringify(good, true, "");
  test::Random random(1);
  for (int i = 0; i < test::Cases(2000); ++i) {
    // Each round starts from the good text and overwrites three random characters with ones that
    // mean something in JSON. No result is checked, since loading or refusing are both fine; the
    // round only has to get through.
    std::string text = good.ToString();
    for (int k = 0; k < 3; ++k)
      text[test::UniformInt(random, 0, static_cast<int>(text.size()) - 1)] =
          "{}[],:\"0-e."[test::UniformInt(random, 0, 10)];
    if (SUCCEEDED(JUVSysJSON().Load(document, text))) QORPolyPPPathLoadFromJson(document, path, *walk.space);
  }
}

TEST(Paths, ComeOutOfATreeNearestLeafFirst) {
  const test::Output unread;
  PlanningWorld world;
  // The wall covers x from 5 to 6 up to y = 10. The straight way from (4, 5) to the target at (9,
  // 11) crosses x = 5 at y = 6.2 and is blocked; from (4, 15) it passes above.
  world.walls = {{{5, 0, -1}, {6, 10, 1}}};
  QORPolyUniformRandomGenerator generator;
  const auto space = world.MakeSpace(generator);
  const auto tree = zul::MakeShared<QORPolyPPRRT>(), target = zul::MakeShared<QORPolyPPRRT>();
  tree->Initialize(space->CreatePosition({1, 1}, false));
  target->Initialize(space->CreatePosition({9, 11}, false));
  QORPolyPPRRTNode *blocked, *corner, *far, *troubled;
  tree->AddConfiguration(space->CreatePosition({4, 5}, false), tree->GetRoot(), &blocked);
  tree->AddConfiguration(space->CreatePosition({4, 12}, false), tree->GetRoot(), &corner);
  tree->AddConfiguration(space->CreatePosition({4, 15}, false), corner, &far);
  tree->AddConfiguration(space->CreatePosition({5, 12}, false), corner, &troubled);
  // This leaf is nearest to the target, about 4.1 against 6.4 for far, but its failures put it
  // behind.
  troubled->AddFailed(3);

  QORPolyPPRRTTreePathMultiSolution solutions;
  solutions.SetTreeFromStart(tree);
  solutions.SetTreeFromTarget(target);
  solutions.SetCheckerList({zul::MakeShared<test::WorldChecker>(world)});
  solutions.Run(nullptr);
  // Of the three leaves only blocked cannot reach the target. The corner has children and gives no
  // path of its own.
  ASSERT_EQ(solutions.GetComputedPath().size(), 2u);
  const QORPolyPPPath first = solutions.GetComputedPath()[0];
  ASSERT_EQ(first.Size(), 4);
  EXPECT_EQ(first[3], far->GetConfiguration());
  EXPECT_EQ(first[4], target->GetRoot()->GetConfiguration());

  solutions.SetDoPathOptim(true);
  // The default stops after one solution. The second run replaces the earlier results, which is
  // why first was copied out above.
  solutions.SetStopCriteria(zul::MakeShared<QORPolyPPRRTTreePathMultiSolution::StopAfterNSolution>());
  solutions.Run(nullptr);
  ASSERT_EQ(solutions.GetComputedPath().size(), 1u);
  // The straight way from start to target would cross the wall at y = 6, so one position in
  // between has to stay.
  EXPECT_EQ(solutions.GetComputedPath()[0].Size(), 3);  // over the corner
}

TEST(Filters, KeepTheAnchorNearItsLine) {
  const test::Output unread;
  test::Random random(6);
  const QORMathPoint anchor(1, 0, 0);
  // The radius is given as -2 and has to act like 2, as the comparison with 4 below shows.
  QORPolyAssemblyPPFilterPipe pipe(anchor, -2);
  EXPECT_TRUE(pipe.Filter({}));  // nothing to follow
  const std::vector<QORMathPoint> line{{0, 0, 0}, {10, 0, 0}, {10, 10, 0}, {10, 10, 10}, {0, 10, 10}};
  for (const QORMathPoint& p : line) pipe.AppendPoint(p);
  QORPolyAssemblyPPFilterBox box(anchor, QORMathBox({0, 0, 0}, {5, 6, 7}));
  for (int i = 0; i < test::Cases(5000); ++i) {
    const QORMathVector move{test::Uniform(random, -3, 13), test::Uniform(random, -3, 13),
                             test::Uniform(random, -3, 13)};
    // The filters judge where the move takes the anchor, not the move itself.
    const QORMathPoint p = anchor + move;
    bool near[4];
    for (int s = 0; s < 4; ++s) {  // each segment is a flat box
      const QORMathBox around(line[s], line[s + 1]);
      double square = 0;
      for (int k = 0; k < 3; ++k)
        square += std::pow(p[k] - std::clamp(p[k], around.GetLow()[k], around.GetHigh()[k]), 2);
      near[s] = square < 4;
    }
    for (const int guide : {-1, 0, 2, 4})
      for (const double lookBack : {0.0, 5.0}) {
        pipe.SetGuidingSegment(guide);
        pipe.SetLookBackDistanceMax(lookBack);
        // A guide of -1 or 4 names no segment, and the whole line counts. A valid guide leaves out
        // the segments after it.
        const int last = guide < 0 || guide > 3 ? 3 : guide;
        // Looking back 5 from the start of segment 2 ends within segment 1, which is 10 long, so
        // segment 0 drops out. A distance of 0 sets no limit, and guide 0 has nothing before it.
        const int first = last == 2 && guide == 2 && lookBack > 0 ? 1 : 0;
        bool expected = false;
        for (int s = first; s <= last; ++s) expected |= near[s];
        ASSERT_EQ(pipe.Filter(QORMathTransformation(move)), expected) << "guide " << guide;
      }
    ASSERT_EQ(box.Filter(QORMathTransformation(move)),
              p.x >= 0 && p.x <= 5 && p.y >= 0 && p.y <= 6 && p.z >= 0 && p.z <= 7);
  }
}

TEST(Filters, GoWithTheClonesOfAChecker) {
  PlanningWorld world;
  class Filtering : public test::WorldChecker {
   public:
    using WorldChecker::WorldChecker;
    // Returns the filters' verdict alone and ignores the world, so that the results below depend
    // on nothing else.
    Collision TestConfiguration(const QORPolyPPPosition& p, unsigned char) override {
      return FilterConfiguration(QORMathTransformation(QORMathVector(p[0], p[1], 0))) ? Free : Filtered;
    }
    // Has to create its own type; a plain WorldChecker would not answer through this
    // TestConfiguration.
    zul::SharedPtr<Checker> Clone() const override { return zul::MakeShared<Filtering>(*this); }
  } checker(world);
  checker.AddFilter(
      zul::MakeShared<QORPolyAssemblyPPFilterBox>(QORMathPoint(), QORMathBox({0, 0, -1}, {5, 5, 1})));
  const auto clone = checker.Clone();
  // Taken from the source only after cloning: the clone must still refuse x = 6, outside the box
  // that ends at 5, while the source now accepts it.
  checker.RemoveAllFilters();
  QORPolyUniformRandomGenerator generator;
  const auto space = world.MakeSpace(generator);
  EXPECT_EQ(clone->TestConfiguration(*space->CreatePosition({4, 4}, false), false), Checker::Free);
  EXPECT_EQ(clone->TestConfiguration(*space->CreatePosition({6, 4}, false), false), Checker::Filtered);
  EXPECT_EQ(checker.TestConfiguration(*space->CreatePosition({6, 4}, false), false), Checker::Free);
}

TEST(Statistics, CountRejectionsByBody) {
  PlanningWorld world;
  QORPolyUniformRandomGenerator generator;
  const auto position = world.MakeSpace(generator)->CreatePosition({}, false);
  auto statistics = zul::MakeShared<QORPolyAssemblyPathPlanning3DCheckerStatCallBack>();
  Checker::Collision collision(Checker::Clash);
  for (const int body : {4, 2, 4, 4}) {
    collision.m_firstId = body;
    // Gives x = 0 for body 2 and x = 2 for body 4. The rejection of body 2 is counted, but no
    // point is kept for it.
    collision.m_point.x = body - 2;
    statistics->OnRejectConfig(collision, *position, 0);
  }
  EXPECT_EQ(statistics->GetRejectStat()[4].count, 3);
  EXPECT_EQ(statistics->GetRejectStat()[2].points.size(), 0u);
  testing::internal::CaptureStdout();
  // Letting go of the last owner prints the totals, so the capture has to begin before. The bodies
  // come out by number, although 4 was rejected first.
  statistics.Reset();
  EXPECT_EQ(testing::internal::GetCapturedStdout(), "Body:2 was reject 1\nBody:4 was reject 3\n");
}

}  // namespace
