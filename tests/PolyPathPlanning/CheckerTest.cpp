/*
 * Records which configurations a checker tests between two points, in which order and with which
 * result. The Recorder stands in for the collision test and finds a contact where the first
 * coordinate is 2, which the straight way from (0, 0) to (8, 0) meets at its second inner
 * configuration. The spaces supply the interpolation and give ways that are straight, partly
 * invalid or bent. Each test gets a new fixture with its own space, ends and recorder.
 */
#include <gtest/gtest.h>

#include "PlanningWorld.h"
#include "QORPolyAssemblyPPFilterBox.h"

using Checker = QORPolyPPConfigurationChecker;

namespace {

/// Keeps all that it is asked, and which configuration of its segment that was.
class Recorder : public Checker {
 public:
  using Checker::RegisterObserver;
  using Checker::UnregisterObserver;
  // Holds on to the configurations themselves, so a checker that used one of them again for a
  // later step would show by a changed value.
  std::vector<zul::SharedPtr<const QORPolyPPPosition>> asked;
  std::vector<unsigned> indices;

  Recorder() { SetDistanceScale(110); }  // 7 configurations on a length of 8
  Collision TestConfiguration(const QORPolyPPPosition& configuration, unsigned char) override {
    asked.push_back(&configuration);
    indices.push_back(GetSegmentProgress().index);
    const Collision collision = configuration[0] == 2 ? Contact : Free;
    NotifyTestObservers(configuration, collision);
    return collision;
  }
};

QORPolyPPCartesianProduct::Factors Plane(QORPolyUniformRandomGenerator& generator) {
  QORPolyPPCartesianProduct::Factors factors;
  factors.push_back(std::make_unique<QORPolyPPTopologicalSpaceR2>(generator));
  return factors;
}

/// A plane in which interpolation fails at one place of the first axis.
class Line : public QORPolyPPCartesianProduct {
 public:
  // At -1 nothing is hit, as the ways tested here run from 0 to 8.
  double hole = -1;

  explicit Line(QORPolyUniformRandomGenerator& generator) : QORPolyPPCartesianProduct(Plane(generator)) {}
  using QORPolyPPCartesianProduct::Interpolate;
  // Marks the matching positions instead of leaving them out, so the number of positions stays the
  // same.
  std::vector<QORPolyPPPositionPtr> Interpolate(const QORPolyPPPosition& a, const QORPolyPPPosition& b,
                                                unsigned count) const override {
    auto positions = QORPolyPPCartesianProduct::Interpolate(a, b, count);
    for (const auto& position : positions)
      if ((*position)[0] == hole) position->SetType(QORPolyPPPosition::Invalid);
    return positions;
  }
};

struct Checkers : testing::Test {
  test::Output output;
  // Stands before space, which is built from it; a and b in turn need space.
  QORPolyUniformRandomGenerator generator;
  zul::SharedPtr<Line> space = zul::MakeShared<Line>(generator);
  QORPolyPPPositionPtr a = space->CreatePosition({0, 0}, false);
  QORPolyPPPositionPtr b = space->CreatePosition({8, 0}, false);
  QORPolyPPPositionPtr last;
  Recorder checker;
};

TEST_F(Checkers, VisitTheMiddleFirstAndLeaveKeptConfigurationsAlone) {
  const auto straight = zul::MakeShared<QORPolyPPCartesianProduct>(Plane(generator));
  for (const QORPolyPPSpacePtr& each : {QORPolyPPSpacePtr(straight), QORPolyPPSpacePtr(space)}) {
    a = each->CreatePosition({0, 0}, false), b = each->CreatePosition({8, 0}, false);
    checker.asked.clear(), checker.indices.clear();
    checker.InitCache(*each, 20);
    EXPECT_EQ(checker.FastTestConfigurations(*a, *b), Checker::Contact);
    EXPECT_EQ(checker.TestConfigurationsCached(*each, *a, b, last, true), Checker::Free);  // the end's code
    EXPECT_EQ(last, b);
    // The fast test halves the range: 3 out of 0 to 6, then 1 and 5, then the rest, and it goes on
    // after the contact at index 1. The cached test runs in order and takes the end as index 7,
    // whose code it returns.
    EXPECT_EQ(checker.indices, (std::vector<unsigned>{3, 1, 5, 0, 2, 4, 6, 0, 1, 2, 3, 4, 5, 6, 7}));
    // Seven inner configurations divide the length 8 into steps of 1, so index i lies at i + 1.
    for (size_t i = 0; i < checker.asked.size(); ++i)
      EXPECT_EQ((*checker.asked[i])[0], checker.indices[i] + 1);
  }
}

TEST_F(Checkers, GoTheWayOfTheSpace) {
  /// Goes round the place where the recorder finds a contact.
  struct Bow : QORPolyPPCartesianProduct {
    using QORPolyPPCartesianProduct::QORPolyPPCartesianProduct;
    // Jumps from the first coordinate of p to that of q, so 2 does not occur on the way and a free
    // result shows that this way was taken.
    QORPolyPPPositionPtr Interpolate(const QORPolyPPPosition& p, const QORPolyPPPosition& q,
                                     double t) const override {
      return CreatePosition({t < 0.5 ? p[0] : q[0], 1}, false);
    }
    std::vector<QORPolyPPPositionPtr> Interpolate(const QORPolyPPPosition& p, const QORPolyPPPosition& q,
                                                  double, unsigned& count, bool) const override {
      // Tells the caller the number, too. The wanted distance is ignored, so three configurations
      // are tested whatever the distance scale.
      return Interpolate(p, q, count = 3);
    }
    std::vector<QORPolyPPPositionPtr> Interpolate(const QORPolyPPPosition& p, const QORPolyPPPosition& q,
                                                  unsigned count) const override {
      std::vector<QORPolyPPPositionPtr> positions;
      // For a count of 3 the parameters are 0.25, 0.5 and 0.75, which gives the first coordinates
      // 0, 8 and 8.
      for (unsigned k = 1; k <= count; ++k) positions.push_back(Interpolate(p, q, k / (count + 1.0)));
      return positions;
    }
    std::vector<QORPolyPPPositionPtr> Interpolates(const QORPolyPPPosition& p, const QORPolyPPPosition& q,
                                                   double, bool) const override {
      return Interpolates(p, q, 2u);
    }
    std::vector<QORPolyPPPositionPtr> Interpolates(const QORPolyPPPosition& p, const QORPolyPPPosition& q,
                                                   unsigned count) const override {
      return Interpolate(p, q, count);
    }
  };
  const auto bow = zul::MakeShared<Bow>(Plane(generator));
  a = bow->CreatePosition({0, 0}, false), b = bow->CreatePosition({8, 0}, false);
  EXPECT_EQ(checker.TestConfigurations(*a, *b), Checker::Free);
  EXPECT_EQ(checker.FastTestConfigurations(*a, *b), Checker::Free);
  EXPECT_EQ(checker.TestConfigurations(*a, b, last, true), Checker::Free);
  EXPECT_EQ(checker.TestConfigurationsCached(*bow, *a, b, last, true), Checker::Free);
  EXPECT_EQ(checker.TestConfigurations(*a, *b, 0u).size(), 2u);
  // Five calls: three in order, three from the middle, twice three in order, and at last the two
  // that Interpolates gives.
  EXPECT_EQ(checker.indices, (std::vector<unsigned>{0, 1, 2, 1, 0, 2, 0, 1, 2, 0, 1, 2, 0, 1}));
}

TEST_F(Checkers, TestNothingOnASegmentWithAnInvalidConfiguration) {
  // Position 3 has index 2 among the seven, which is the step that the message names.
  space->hole = 3;
  EXPECT_EQ(checker.TestConfigurations(*a, *b), Checker::NoResult);
  EXPECT_EQ(output.Take(), "Invalid interpolation point on the scenario at Step 2/7\n");
  EXPECT_EQ(checker.FastTestConfigurations(*a, *b), Checker::NoResult);
  EXPECT_EQ(checker.TestConfigurations(*a, b, last, true), Checker::NoResult);
  EXPECT_EQ(last, nullptr);
  // The invalid position is noticed before the first test, although two valid ones precede it.
  EXPECT_TRUE(checker.asked.empty());
  EXPECT_EQ(checker.TestConfigurations(*a, *b, 0u)[2], Checker::NoResult);
  space->hole = -1;
  EXPECT_EQ(checker.TestConfigurations(*a, *b), Checker::Contact);

  // Drops what the calls above may have printed, as the text taken below is compared in full.
  output.Take();
  checker.InterruptSegmentTest(true);
  EXPECT_EQ(checker.TestConfigurations(*a, *b), Checker::Interrupted);
  EXPECT_EQ(output.Take(),
            "[QORPolyPPConfigurationChecker] received interupt signal!\n[TestConfiguration] interupted!\n");
}

TEST_F(Checkers, TellThoseThatObserveThem) {
  struct Counter : Checker::TestObserver {
    int contacts = 0;
    void OnTest(const QORPolyPPPosition&, const Checker::Collision& collision) override {
      contacts += collision == Checker::Contact;
    }
  };
  struct Listener : QORPolyPathPlanningSolverCallback {
    int contacts = 0;
    void AddConfiguration(QORPolyPPPosition*, QORPolyPPRRTNode*, unsigned char, int) override {}
    void TestConfiguration(const QORPolyPPPosition*, int result) override {
      contacts += result == Checker::Contact;
    }
  };
  const auto counter = zul::MakeShared<Counter>();
  const auto listener = zul::MakeShared<Listener>();
  // Registered twice, yet told once per test and gone after one removal: counter hears the first
  // run, listener both.
  checker.RegisterTestObserver(counter), checker.RegisterTestObserver(counter);
  checker.SetConfigurationCallBack(listener);
  checker.TestConfigurations(*a, *b);
  checker.UnregisterTestObserver(counter.get());
  checker.TestConfigurations(*a, *b);
  EXPECT_EQ(counter->contacts, 1);
  EXPECT_EQ(listener->contacts, 2);

  Recorder dependent;
  // From here on dependent follows the scale, the precision level and the filters of checker.
  checker.RegisterObserver({&dependent});
  checker.SetDistanceScale(20);
  checker.SetPrecisionLevel(Checker::MediumLevel);
  const auto filter = zul::MakeShared<QORPolyAssemblyPPFilterBox>(QORMathPoint(), QORMathBox());
  checker.AddFilter(filter);
  EXPECT_EQ(dependent.GetFilters().size(), 1u);
  checker.RemoveFilter(filter.get());
  EXPECT_EQ(dependent.GetFilters().size(), 0u);
  // As a local, dependent ends before checker does, so it is taken off here. The scale of 1 must
  // no longer reach it, and its step stays at 0.02.
  checker.UnregisterObserver({&dependent});
  checker.SetDistanceScale(1);
  EXPECT_DOUBLE_EQ(dependent.GetInterpolationStep(), 0.02);
  EXPECT_EQ(dependent.GetSteeringDistance(), 5);
}

}  // namespace
