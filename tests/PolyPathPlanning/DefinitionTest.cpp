/*
 * Checks one path definition between a start at 0 and a target at 9 in three ways: as a list of
 * positions to visit, as a chain of guiding tubes and as a set of user edges. The definition
 * carries its own progress, so the calls in each test build on one another and their order
 * matters. A walk takes targets one by one and, before each, the pass positions that lead to it.
 * In the tube test the caller keeps a tube index too, which the definition brings up to date.
 */
#include <gtest/gtest.h>

#include "QORPolyPPDefinition.h"
#include "TubePlanner.h"

using Position = QORPolyPPPosition;
using test::TubePlanner;

namespace {

struct Definition : testing::Test {
  // The type defaults to Ordinary, which InsertNewBlackHole refuses; pass positions and
  // intermediate targets have to ask for theirs.
  QORPolyPPPositionPtr At(double x, Position::ConfigurationType type = Position::Ordinary) const {
    const auto position = planner.GetSpace()->CreatePosition({x}, false);
    position->SetType(type);
    return position;
  }

  // Has to stay declared before definition, whose initializer calls At and so needs a planner that
  // already exists.
  TubePlanner planner;
  QORPolyPPDefinition definition{At(0), At(9)};
};

TEST_F(Definition, LeadsOverPositionsAndTargetsAgainAndAgain) {
  struct Diary : QORPolyPPDefinitionObserver {
    std::string text;
    void Note(char kind, const Position& p) { text += kind + std::to_string(std::lround(p[0])); }
    void OnStart(Position* p) override { Note('s', *p); }
    void OnTarget(Position* p) override { Note('t', *p); }
    void OnBlackHole(Position* p) override { Note('b', *p); }
    void OnIntermediateTarget(Position* p) override { Note('i', *p); }
  };
  for (const int x : {1, 2, 3, 4})
    ASSERT_EQ(definition.AppendIntermediateTarget(
                  At(x, x == 3 ? Position::IntermediateTarget : Position::IntermediatePosition)),
              S_OK);
  // Registered after the start, the target and four positions are in place. The diary expected
  // below still lists each of them once, so a late observer is told what is already there.
  const auto diary = zul::MakeShared<Diary>();
  definition.RegisterObserver(diary);
  // Writes pass positions as they are and targets negated, so that one list shows both the order
  // and the kind: 1, 2, -3, 4, -9. The restart at the end lets the next walk begin at the front
  // again.
  const auto walk = [&] {
    std::vector<double> way;
    while (const auto target = definition.GetNextTarget()) {
      for (; definition.HasIntermediatePosition(); definition.GotoNextIntermediatePosition())
        way.push_back((*definition.GetIntermediatePosition())[0]);
      way.push_back(-(*target)[0]);
    }
    definition.ReStart();
    return way;
  };
  EXPECT_EQ(walk(), (std::vector<double>{1, 2, -3, 4, -9}));
  EXPECT_EQ(walk(), (std::vector<double>{1, 2, -3, 4, -9}));

  // Two threads that both pass the first position move on by one.
  definition.GetNextTarget();
  // Both calls name the position they saw. The second finds that the current one is no longer 1
  // and leaves it at 2, which is why 7 later lands between 1 and 2.
  const auto first = definition.GetIntermediatePosition();
  definition.GotoNextIntermediatePosition(first.get()), definition.GotoNextIntermediatePosition(first.get());
  EXPECT_EQ(definition.InsertNewBlackHole(At(7)), E_FAIL);
  EXPECT_EQ(definition.InsertNewBlackHole(At(7, Position::IntermediatePosition)), S_OK);
  // The inserted position goes in front of the current one and becomes current itself.
  EXPECT_EQ((*definition.GetIntermediatePosition())[0], 7);
  definition.ReStart();
  EXPECT_EQ(walk(), (std::vector<double>{1, 7, 2, -3, 4, -9}));
  EXPECT_EQ(diary->text, "s0t9b1b2i3b4b7");
  EXPECT_EQ(definition.GetIntermediatePositionByIndex(5), nullptr);
  const QORPolyPPCartesianProduct* space;
  EXPECT_EQ(definition.GetConfigurationSpace(space), S_OK);
  EXPECT_EQ(space, &definition.GetStart()->GetSpace());
}

TEST_F(Definition, ChangesLimitsWhereTubesOverlap) {
  const QORMathPoint corners[] = {{0, 0, 0}, {10, 0, 0}, {10, 10, 0}, {0, 10, 0}};
  definition.SetGuidingPathAnchor(TubePlanner::At({0, 0, 5}));
  for (int i = 0; i < 3; ++i)
    ASSERT_EQ(definition.AddGuidingPath(TubePlanner::At(corners[i]), TubePlanner::At(corners[i + 1]), 1 + i,
                                        &planner),
              S_OK);
  EXPECT_EQ(definition.AddGuidingPath(QORMathTransformation(), {}, 1, nullptr), E_FAIL);
  // The first point lies 3 from the second segment, beyond its radius 2. The other lies 0.5 from
  // the first segment (radius 1) and 1 from the second (radius 2), so both tubes hold it.
  const QORMathTransformation inFirst = TubePlanner::At({7, 0, 0}), inBoth = TubePlanner::At({9, 0.5, 0});
  QORMathPoint low, high;
  double radius = 0;
  // An index of -1 stands for no tube yet: there are no limits to get until ChangeLimits has
  // picked one.
  int index = -1, lagging = 0;
  EXPECT_FALSE(definition.GetGuidingLimits(index, low, high, radius));
  EXPECT_TRUE(definition.ChangeLimits(inFirst, index, low, high, radius, true));
  EXPECT_EQ(index, 0);
  EXPECT_FALSE(definition.ChangeLimits(inFirst, index, low, high, radius, false));
  EXPECT_FALSE(definition.IsOnCurrentTargetGuidingPath(*planner.Convert(inFirst)));
  EXPECT_TRUE(definition.IsOnCurrentTargetGuidingPath(*planner.Convert(inBoth)));
  // Being in the overlap does not switch at once: ten calls leave the index at 0 and the eleventh
  // moves it to 1.
  for (int i = 0; i < 10; ++i) EXPECT_FALSE(definition.ChangeLimits(inBoth, index, low, high, radius, true));
  EXPECT_TRUE(definition.ChangeLimits(inBoth, index, low, high, radius, true));
  EXPECT_EQ(index, 1);
  EXPECT_EQ(radius, 2);
  // The second segment runs from (10, 0, 0) to (10, 10, 0); its limits reach 2.5 beyond it on each
  // side, somewhat more than the radius.
  EXPECT_EQ(low.DistanceTo({7.5, -2.5, -2.5}) + high.DistanceTo({12.5, 12.5, 2.5}), 0);
  // A caller still at tube 0 is brought to 1 at once, even with a point that only the first tube
  // holds, because the definition has already moved on.
  EXPECT_TRUE(definition.ChangeLimits(inFirst, lagging, low, high, radius, true));
  EXPECT_EQ(lagging, 1);

  // The argument is the tube being left. Leaving 1 makes the third tube current, with its target
  // at (0, 10, 0); leaving 2 fails, as no fourth tube exists.
  EXPECT_TRUE(definition.GoNextGuidingPath(1));
  EXPECT_TRUE(definition.GoNextGuidingPath(0));  // never back
  EXPECT_FALSE(definition.GoNextGuidingPath(2));
  EXPECT_EQ(definition.GetCurrentGuidingPathTarget(index)->toVector(),
            (std::vector<double>{0, 10, 0, 0, 0, 0}));
  EXPECT_FALSE(definition.TestChangeLimits(inBoth, index));

  planner.GetChecker().SetDistanceScale(100), planner.GetChecker().SetSteeringDistance(4);
  double smallest, largest, usual;
  ASSERT_EQ(definition.GetPreferedRadius(smallest, largest, usual, &planner), S_OK);
  EXPECT_EQ((std::vector{smallest, largest, usual}), (std::vector{1.5, 2.0, 2.0}));
}

TEST_F(Definition, KnowsEdgesFromBothEnds) {
  const auto a = At(1), b = At(2), c = At(3);
  EXPECT_EQ(definition.InsertSegment(a, nullptr, nullptr), E_FAIL);
  // A coordinate that is not a number makes an end as unusable as a null one.
  EXPECT_EQ(definition.InsertSegment(a, At(std::nan("")), nullptr), E_FAIL);
  EXPECT_EQ(definition.InsertSegment(a, b, &planner.GetChecker()), S_OK);
  EXPECT_EQ(definition.InsertSegment(b, c, nullptr), S_OK);
  // Position b ends one edge and starts the other. The neighbour it leads to comes before the one
  // it is reached from.
  EXPECT_EQ(definition.GetUserEdgeFrom(b), (std::vector{c, a}));
}

}  // namespace
