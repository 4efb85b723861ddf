// Which attempts at a boolean of bodies follow each other, and what a caller hears of them.
#include <gtest/gtest.h>

#include "BooleanAttempts.h"
#include "BooleanJudge.h"
#include "Progress.h"
#include "QORPolyBodyBooleanImpl.h"
#include "QORPolyBodyOverlayDiagnosis.h"
#include "QORPolyBodySelfIntersector.h"
#include "QORProgressCallback.h"
#include "QORSoftwareConfiguration.h"

namespace {

using namespace test;
using namespace PolyOverlay;
using Way = BooleanAttempt::Way;

TEST(BooleanAttempts, FollowEachOtherUntilNoneIsLeft) {
  constexpr double Tolerance = 0.1;
  enum Request { Exact, KeepingWalls, Decimated, Gridded, Tolerant, AtOnce, AtOnceKeepingWalls, Unfiltered };
  using enum BooleanAttempt::Way;
  using enum Refusal;
  const struct {
    Request request;
    Refusal first, others;
    std::vector<Way> ways;
  } cases[] = {
      // Only an overlay knows cells that bound no solid, and all origins.
      {Exact, Cells, Result, {WithoutOverlay, BetweenOperands, WithinRounding, OnExactPoints}},
      {Exact, Origins, Result, {WithoutOverlay, BetweenOperands, WithinRounding, WithoutOverlay}},
      {Exact, Cells, Numbers, {WithoutOverlay, BetweenOperands, OnExactPoints}},
      {Exact, Result, Passes, {WithoutOverlay, WithinRounding, WithoutOverlay}},
      {KeepingWalls, Numbers, Numbers, {BetweenOperands, OnExactPoints}},
      // With all vertices it tells whether an operand is to blame.
      {Decimated, Numbers, Numbers, {BetweenOperands, BetweenOperands, OnExactPoints}},
      {Decimated, Numbers, Result, {BetweenOperands, BetweenOperands, WithinRounding, OnExactPoints}},
      {Exact, Stopped, None, {WithoutOverlay}},
      {Exact, Operands, None, {WithoutOverlay}},
      {Tolerant, Sheet, None, {InPasses}},
      {Gridded, Passes, None, {InPasses}},
      {Unfiltered, Passes, None, {InPasses}},
      {Tolerant, Passes, Volume, {InPasses, JoiningCorners}},
      {Tolerant, FirstCut, FirstCut, {InPasses, JoiningCorners}},
      {Tolerant, Wall, Stopped, {InPasses, InPasses}},
      {Tolerant, Wall, Wall, {InPasses, InPasses, InPasses, InPasses, InPasses, JoiningCorners}},
      {AtOnce, Result, Result, {InOneRun, InPasses, JoiningCorners}},
      {AtOnceKeepingWalls, Passes, Result, {InPasses, JoiningCorners}},
  };
  for (const auto& [request, first, others, ways] : cases) {
    QORPolyBodyBooleanOptions asked;
    asked.SetDoTolerant(request >= Tolerant);
    asked.SetOverlayingTolerance(request >= Tolerant ? Tolerance : 0);
    asked.SetDoGriddedArithmetic(request == Gridded);
    const bool isAtOnce = request == AtOnce || request == AtOnceKeepingWalls;
    asked.SetKeepDividingInnerSurfaces(request == KeepingWalls || request == Decimated ||
                                       request == AtOnceKeepingWalls);
    if (request == Decimated)
      asked.SetSoftwareConfiguration(zul::MakeShared<QORSoftwareConfiguration>().get());
    asked.SetDisableIterativeOverlay(isAtOnce);
    asked.SetDoFiltering(request != Unfiltered);
    asked.SetActivateRegularization(true);
    std::vector<AttemptReport> made;
    std::vector<Way> planned;
    while (const auto attempt = PlanAttempt(asked, made)) {
      ASSERT_LT(made.size(), 20u);
      planned.push_back(attempt->way);
      EXPECT_EQ(attempt->options.DoIterativeConstruction(), attempt->way != Way::InOneRun);
      EXPECT_EQ(attempt->options.DoGriddedArithmetic(), request == Gridded);
      // Passes that help out where the caller's level knows none are those of the latest level.
      const bool helpsOut = isAtOnce && attempt->way != Way::InOneRun;
      EXPECT_EQ(attempt->options.GetSoftwareConfiguration() != nullptr, request == Decimated || helpsOut);
      // Without the caller's tolerance nothing says what is thin.
      EXPECT_NE(attempt->options.DoRegularization(), attempt->way == Way::WithinRounding);
      // What is lost once is spared from then on.
      EXPECT_EQ(attempt->sparedWalls.Size(),
                std::ranges::count(made, Refusal::Wall, &AttemptReport::refusal));
      AttemptReport& report = made.emplace_back();
      report.attempt = *attempt;
      report.refusal = made.size() == 1 ? first : others;
      report.rounding = 1e-9;
      if (report.refusal == Refusal::Wall)
        report.lostWalls.Insert(PolyOverlay::Triangle(1, static_cast<int>(made.size())));
    }
    EXPECT_EQ(planned, ways) << request;
  }
}

/// The planes meet a corner of the cube but for rounding. Exact points that lie beside it are then rounded to
/// its place, or to one where triangles would fold.
TEST(BooleanAttempts, TheFirstCutsThroughACorner) {
  const Soup cube = Box({0, 0, 0}, {4, 4, 4}), half = Box({-9, -9, 0}, {9, 9, 9});
  const auto turned = [](const Soup& soup, double angle, const QORMathVector& axis) {
    return Moved(soup, QORMathTransformation(angle, QORMathLine({0, 0, 0}, axis)));
  };
  for (const int turn : {7, 10, 14, 15, 26, 27, 28}) {
    const Soup first = turned(cube, 0.05 * turn, {0.3, 0.5, 0.8});
    const QORMathTransformation toCorner(first.points[turn % 8] - QORMathPoint());
    const Soup second = Moved(turned(half, 0.1 * turn, {1, 0.3, 0.2}), toCorner);
    const BodyPtr a = MakeSolid(first), b = MakeSolid(second);
    QORPolyBodyBooleanImpl boolean;
    boolean.AddOperand(*a, nullptr, 0);
    boolean.AddOperand(*b, nullptr, 1);
    ASSERT_EQ(boolean.Make(*PlanAttempt(boolean.GetOptions(), {})), S_OK);
    QORPolyBody* result = nullptr;
    ASSERT_EQ(boolean.GetResult(result, nullptr, Intersection), S_OK) << turn;
    const BodyPtr body = BodyPtr::Attach(result);
    EXPECT_TRUE(IsResultOf(*body, Intersection, first, second)) << turn;
  }
}

TEST(BooleanAttempts, ACallerHearsThatAnOperandIsOpen) {
  struct Diagnosis : QORPolyBodyOverlayDiagnosis {
    void ReportError(unsigned code) override { errors.push_back(code); }
    std::vector<unsigned> errors;
  };
  Soup open = Box({1, 1, 1}, {3, 3, 3});
  open.triangles.pop_back();
  const BodyPtr solid = MakeSolid(Box({0, 0, 0}, {2, 2, 2})), sheet = MakeBody(open);
  for (const std::int16_t level : {0, INT16_MAX})
    for (const bool isTolerant : {false, true})
      for (const auto& [first, second, operation] :
           {std::tuple(solid, sheet, Union), {sheet, solid, Union}, {solid, sheet, Subtraction}}) {
        Diagnosis diagnosis;
        QORPolyBodyBooleanOptions options;
        options.SetSoftwareConfiguration(zul::MakeShared<QORSoftwareConfiguration>(level).get());
        options.SetDoTolerant(isTolerant);
        options.SetOverlayingTolerance(isTolerant ? 0.01 : 0);
        options.SetDiagnosis(&diagnosis);
        QORPolyBody* result = nullptr;
        EXPECT_EQ(QORPolyBodyBoolean(&options).Run(*first, nullptr, *second, nullptr, operation, result),
                  E_FAIL);
        EXPECT_EQ(diagnosis.errors, std::vector<unsigned>{Diagnosis::eOperandNotWatertight});
      }
}

TEST(BooleanAttempts, AGridCoarserThanAnOperandIsRefused) {
  constexpr double Far = 1e9;
  QORPolyBodyBooleanOptions options;
  options.SetDoGriddedArithmetic(true, nullptr);
  QORPolyBody* result = nullptr;
  EXPECT_TRUE(FAILED(QORPolyBodyBoolean(&options).Run(
      *MakeSolid(Box({-150, -150, -150}, {150, 150, 150})), nullptr,
      *MakeSolid(Box({-Far, -Far, -Far}, {Far, Far, 0})), nullptr, Subtraction, result)));
}

/// What counts as rounding goes with the box of both operands, and here that is a tenth of a bar.
TEST(BooleanAttempts, AVastHalfSpaceTakesHalfOfASmallBar) {
  constexpr double Far = 1e9, Tolerance = 1e-3;
  const BodyPtr space = MakeSolid(Box({-Far, -Far, -Far}, {Far, Far, 0}));
  Random random(1);
  for (int i = 0; i < Cases(8); ++i) {
    const QORMathTransformation turn(Uniform(random, 0, 3), QORMathLine({}, QORMathVector(1, 2, 3)));
    const Soup bar = Moved(Prism(RegularPolygon(100, 1), -1, 1), turn);
    for (const bool isTolerant : {false, true}) {
      QORPolyBodyBooleanOptions options;
      options.SetDoTolerant(isTolerant);
      if (isTolerant) options.SetOverlayingTolerance(Tolerance);
      QORPolyBody* rest = nullptr;
      ASSERT_EQ(
          QORPolyBodyBoolean(&options).Run(*MakeSolid(bar), nullptr, *space, nullptr, Subtraction, rest),
          S_OK);
      EXPECT_NEAR(Volume(ToSoup(*BodyPtr::Attach(rest))), Volume(bar) / 2, 10 * Tolerance) << i << isTolerant;
    }
  }
}

/// A prism whose side faces are cut into layers of uneven height, up to `layered`, and are rough by so much.
Soup Pillar(Random& random, int nbSides, double radius, double layered, double height, double roughness) {
  constexpr int NbLayers = 4;
  const std::vector<QORMathPoint2D> foot = RegularPolygon(nbSides, radius);
  Soup pillar;
  for (int layer = 0; layer <= NbLayers; ++layer)
    for (const QORMathPoint2D& p : foot) {
      const double z = layer == 0          ? 0
                       : layer == NbLayers ? height
                                           : layered * (layer + Uniform(random, -0.4, 0.4)) / NbLayers;
      pillar.points.push_back(
          {p.x + Uniform(random, -roughness, roughness), p.y + Uniform(random, -roughness, roughness), z});
    }
  const int last = NbLayers * nbSides;
  for (int i = 0; i < nbSides; ++i) {
    const int next = (i + 1) % nbSides;
    if (i > 0 && next > 0) {
      pillar.triangles.push_back({0, next, i});
      pillar.triangles.push_back({last, last + i, last + next});
    }
    for (int a = i, b = next; a < last; a += nbSides, b += nbSides) {
      const bool rises = UniformInt(random, 0, 1) == 1;
      pillar.triangles.push_back({a, b, rises ? b + nbSides : a + nbSides});
      pillar.triangles.push_back({rises ? a : b, b + nbSides, a + nbSides});
    }
  }
  return pillar;
}

/// The walls of the pillars lie in one plane with those of their copies but for rounding, and the pins are
/// rougher. What is within rounding for the one is not for the other.
TEST(BooleanAttempts, TheLastLeavesNoCrossings) {
  for (const int seed : {5, 16, 24, 30, 33}) {  // of forty, those with which no other attempt succeeds
    Random random(seed);
    const Soup part =
        Together({Pillar(random, 6, 10, 4, 4, 1e-14), Moved(Pillar(random, 6, 0.1, 0.1, 0.25, 1e-8),
                                                            QORMathTransformation(QORMathVector(15, 0, 0)))});
    const Soup copy = Moved(part, QORMathTransformation(QORMathVector(0, 0, 0.05)));
    const BodyPtr result = BooleanRun(Road::Operator, *MakeSolid(part), *MakeSolid(copy))(Union);
    EXPECT_TRUE(IsResultOf(*result, Union, part, copy, {.precision = 1e-9, .sameShape = false}));
    const BodyPtr surface = MakeBody(Welded(ToSoup(*result)));
    unsigned char crosses = 1;
    EXPECT_EQ(QORPolyBodySelfIntersector(*surface).Check(crosses), S_OK);
    EXPECT_FALSE(crosses) << seed;

    // Only an overlay makes results that can be edited, and all that it could make of these cross themselves.
    QORPolyBodyBooleanOptions options;
    options.BuildEditableResult(true);
    BodyPtr edited;
    BooleanRun run(Road::Operator, *MakeSolid(part), *MakeSolid(copy), options);
    EXPECT_EQ(run.GetResult(Union, edited), E_FAIL) << seed;
  }
}

/// The sides of the rod are much narrower than the tolerance, which takes several attempts.
TEST(BooleanAttempts, ProgressNeverGoesBack) {
  constexpr double Tolerance = 1e-3;
  const Soup rod = Prism(RegularPolygon(12, 5 * Tolerance), 0, 0.8 * Tolerance);
  const BodyPtr first = MakeBody(rod);
  const BodyPtr second =
      MakeBody(Moved(rod, QORMathTransformation(0.21, QORMathLine({0, 0, 0}, QORMathVector(0.3, 0.5, 0.8)))));
  QORPolyBodyBooleanOptions options;
  options.SetSoftwareConfiguration(zul::MakeShared<QORSoftwareConfiguration>().get());
  options.SetDoTolerant(true);
  options.SetOverlayingTolerance(Tolerance);
  QORPolyBodyBoolean boolean(&options);
  const auto listener = zul::MakeShared<RisingProgress>();
  boolean.SetProgressCallback(listener.get());
  boolean.Run(*first, nullptr, *second, nullptr);
  boolean.GetResult(nullptr, Subtraction);
  EXPECT_GT(listener->share, 0.7);  // where the first attempt ends
}

/// One run cannot tell these near copies of a thin angle from each other, so the passes follow.
TEST(BooleanAttempts, PassesServeFurtherResults) {
  struct Listener : QORProgressCallback {
    bool SetProgress(double, double) override { return ++nbCalls > 0; }
    int nbCalls = 0;
  };
  constexpr double Tolerance = 0.01, Wall = 3 * Tolerance;
  const Soup angle = Prism({{0, 0}, {0.7, 0}, {0.7, Wall}, {Wall, Wall}, {Wall, 0.8}, {0, 0.8}}, 0, 0.5);
  const QORMathVector turn(-0.021, -0.002, 0.002);
  Soup copy = Moved(angle, QORMathTransformation(turn.Norm(), QORMathLine({0, 0, 0}, turn)));
  for (QORMathPoint& p : copy.points) p = p + QORMathVector(-0.7, 2.9, 2.7) * Tolerance;
  QORPolyBodyBooleanOptions options;
  options.SetDoTolerant(true);
  options.SetOverlayingTolerance(Tolerance);
  QORPolyBodyBoolean boolean(&options);
  const auto listener = zul::MakeShared<Listener>();
  boolean.SetProgressCallback(listener.get());
  const BodyPtr first = MakeSolid(angle), second = MakeSolid(copy);
  ASSERT_EQ(boolean.Run(*first, nullptr, *second, nullptr), S_OK);
  int nbCalls[2];
  for (int& nbNow : nbCalls) {
    listener->nbCalls = 0;
    EXPECT_TRUE(boolean.GetResult(nullptr, Union));
    nbNow = listener->nbCalls;
  }
  EXPECT_LT(nbCalls[1], nbCalls[0] / 2) << nbCalls[0];
}

}  // namespace
