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
  std::vector<zul::SharedPtr<const QORPolyPPPosition>> asked;
  std::vector<unsigned> indices;

  Recorder() { SetDistanceScale(110); }  // 7 configurations on a length of 8
  Collision TestConfiguration(const QORPolyPPPosition& configuration, bool) override {
    asked.push_back(&configuration);
    indices.push_back(GetSegmentProgress().index);
    const Collision collision = configuration[0] == 2 ? Contact : Free;
    NotifyTestObservers(configuration, collision);
    return collision;
  }
};

/// A line on which interpolation fails at one place.
class Line : public QORPolyPPCartesianProduct {
 public:
  double hole = -1;

  explicit Line(QORPolyUniformRandomGenerator& generator) : QORPolyPPCartesianProduct(Plane(generator)) {}
  void Interpolate(const QORPolyPPPosition& a, const QORPolyPPPosition& b, double t,
                   QORPolyPPPosition& result) const override {
    QORPolyPPCartesianProduct::Interpolate(a, b, t, result);
    if (result[0] == hole) result.SetType(QORPolyPPPosition::Invalid);
  }

 private:
  static Factors Plane(QORPolyUniformRandomGenerator& generator) {
    Factors factors;
    factors.push_back(std::make_unique<QORPolyPPTopologicalSpaceR2>(generator));
    return factors;
  }
};

struct Checkers : testing::Test {
  test::Output output;
  QORPolyUniformRandomGenerator generator;
  zul::SharedPtr<Line> space = zul::MakeShared<Line>(generator);
  QORPolyPPPositionPtr a = space->CreatePosition({0, 0}, false), b = space->CreatePosition({8, 0}, false),
                       last;
  Recorder checker;
};

TEST_F(Checkers, VisitTheMiddleFirstAndLeaveKeptConfigurationsAlone) {
  checker.InitCache(*space, 20);
  EXPECT_EQ(checker.FastTestConfigurations(*a, *b), Checker::Contact);
  EXPECT_EQ(checker.TestConfigurationsCached(*space, *a, b, last, true), Checker::Free);  // the end's code
  EXPECT_EQ(last, b);
  EXPECT_EQ(checker.indices, (std::vector<unsigned>{3, 1, 5, 0, 2, 4, 6, 0, 1, 2, 3, 4, 5, 6, 7}));
  for (size_t i = 0; i < checker.asked.size(); ++i) EXPECT_EQ((*checker.asked[i])[0], checker.indices[i] + 1);
}

TEST_F(Checkers, TestNothingOnASegmentWithAnInvalidConfiguration) {
  space->hole = 3;
  EXPECT_EQ(checker.TestConfigurations(*a, *b), Checker::NoResult);
  EXPECT_EQ(output.Take(), "Invalid interpolation point on the scenario at Step 2/7\n");
  EXPECT_EQ(checker.FastTestConfigurations(*a, *b), Checker::NoResult);
  EXPECT_EQ(checker.TestConfigurations(*a, b, last, true), Checker::NoResult);
  EXPECT_EQ(last, nullptr);
  EXPECT_TRUE(checker.asked.empty());
  EXPECT_EQ(checker.TestConfigurations(*a, *b, 0u)[2], Checker::NoResult);
  space->hole = -1;
  EXPECT_EQ(checker.TestConfigurations(*a, *b), Checker::Contact);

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
  const auto counter = zul::MakeShared<Counter>();
  checker.RegisterTestObserver(counter), checker.RegisterTestObserver(counter);
  checker.TestConfigurations(*a, *b);
  checker.UnregisterTestObserver(counter.get());
  checker.TestConfigurations(*a, *b);
  EXPECT_EQ(counter->contacts, 1);

  Recorder dependent;
  checker.RegisterObserver({&dependent});
  checker.SetDistanceScale(20);
  checker.SetPrecisionLevel(Checker::MediumLevel);
  const auto filter = zul::MakeShared<QORPolyAssemblyPPFilterBox>(QORMathPoint(), QORMathBox());
  checker.AddFilter(filter);
  EXPECT_EQ(dependent.GetFilters().size(), 1u);
  checker.RemoveFilter(filter.get());
  EXPECT_EQ(dependent.GetFilters().size(), 0u);
  checker.UnregisterObserver({&dependent});
  checker.SetDistanceScale(1);
  EXPECT_DOUBLE_EQ(dependent.GetInterpolationStep(), 0.02);
  EXPECT_EQ(dependent.GetSteeringDistance(), 5);
}

}  // namespace
