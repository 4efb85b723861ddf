/*
 * Covers JSON values, progress callbacks, version levels and the timer. The JSON tests write
 * documents and load them back, take parts out of them, and feed in text or types that must be
 * refused without touching the caller's variables. The others check how nested progress steps
 * scale their reports, how the configuration orders levels, and whether a timer adds up separate
 * runs.
 */
#include <gtest/gtest.h>

#include <limits>

#include "JUVSysJSON.h"
#include "QORMathStreamJSONServices.h"
#include "QORProgressCallback.h"
#include "QORSoftwareConfiguration.h"
#include "QORechTimer.h"
#include "RandomCases.h"

namespace {

const QORMathStreamJSONServices& services = QORMathStreamJSONServices::Default();

TEST(Json, KeepsOrderAndEveryBit) {
  test::Random random(1);
  std::vector<double> numbers = {0.1, -0.0, 5.0, 1e300, std::numeric_limits<double>::denorm_min()};
  // The exponents run from -300 to 299, so both very small and very large numbers have to survive
  // as text.
  for (int i = 0; i < test::Cases(1000); ++i)
    numbers.push_back(std::ldexp(test::Uniform(random, -1, 1), i % 600 - 300));
  JUVSysJSONArray array;
  for (const double number : numbers) array.Push(number);
  JUVSysJSONObject object;
  object.Push({"z", 1});
  object.Push({"Numbers", array});
  object.Push({"a", "text \"\n\xff"});
  // The key z is pushed twice; after loading, the later value 2 is the one found.
  object.Push({"z", 2});
  const JUVSysJSONValue document(object);

  for (const bool onOneLine : {true, false}) {
    QORUnicodeString text;
    document.Stringify(text, onOneLine, " ");
    // Sorted keys would put Numbers before z, so this order shows that members are written as they
    // were pushed.
    EXPECT_LT(text.ToString().find("\"z\""), text.ToString().find("\"Numbers\""));
    JUVSysJSONValue read;
    ASSERT_EQ(JUVSysJSON().Load(read, text), S_OK);
    std::vector<double> back;
    ASSERT_TRUE(services.CheckAndGet(read, "Numbers", back));
    EXPECT_EQ(back, numbers);
    int z = 0;
    EXPECT_TRUE(services.CheckAndGet(read, "z", z));
    EXPECT_EQ(z, 2);
  }
}

TEST(Json, PartsOutliveTheirDocumentAndLeaveItAlone) {
  const char* const text = R"({"a":{"b":[1,{"c":2}]}})";
  JUVSysJSONValue document, part;
  std::vector<JUVSysJSONValue> elements;
  ASSERT_EQ(JUVSysJSON().Load(document, text), S_OK);
  // part is both the source and the target of the second GetMember, so that call has to cope with
  // overwriting the value it reads from.
  ASSERT_TRUE(document.GetMember("a", part) && part.GetMember("b", part) && part.Get(elements));
  JUVSysJSONArray array;
  array.Push(std::move(elements[1]));
  array.Push(std::move(part));
  QORUnicodeString written;
  document.Stringify(written, true, nullptr);
  // Moving the parts into the array must not have emptied them inside the document.
  EXPECT_EQ(written.ToString(), text);
  // Dropping the document and the elements leaves the array as the holder of the parts, which must
  // still print in full.
  document = JUVSysJSONValue();
  elements.clear();
  array.Stringify(written, true, nullptr);
  EXPECT_EQ(written.ToString(), R"([{"c":2},[1,{"c":2}]])");
}

TEST(Json, RefusesWhatDoesNotFit) {
  JUVSysJSONValue value(1);
  // A million open brackets fail for want of an end, but the closed version is well formed and
  // must fail too. Nesting depth is therefore limited.
  const std::string deep(1000000, '[');
  for (const std::string& text : {std::string(""), std::string("{\"a\":"), std::string("[1,]"), deep,
                                  deep + std::string(1000000, ']')}) {
    EXPECT_EQ(JUVSysJSON().Load(value, text), E_FAIL);
    // A failed load also clears the target, which held 1 or the result of an earlier load.
    EXPECT_TRUE(value.IsNull());
  }
  ASSERT_EQ(
      JUVSysJSON().Load(value, R"({"big": 3000000000, "real": 1.5, "list": [1, 2, 3], "mixed": [1, "2"]})"),
      S_OK);
  int number = 7;
  // In turn: 3000000000 exceeds the largest 32-bit int, 2147483647; 1.5 is not whole; the key is
  // absent; the value is not an object.
  EXPECT_FALSE(services.CheckAndGet(value, "big", number) || services.CheckAndGet(value, "real", number) ||
               services.CheckAndGet(value, "none", number) ||
               services.CheckAndGet(JUVSysJSONValue(), "real", number));
  EXPECT_EQ(number, 7);
  std::vector<double> pair = {8, 9};
  // A vector that arrives with two elements refuses a list of three, whereas the empty one in the
  // first test took all the numbers. The mixed list has the right length but holds a string.
  EXPECT_FALSE(services.CheckAndGet(value, "list", pair) || services.CheckAndGet(value, "mixed", pair));
  EXPECT_EQ(pair, std::vector<double>({8, 9}));
}

struct Listener : QORProgressCallback {
  double heard = -1;
  bool answer = true;
  bool SetProgress(double done, double total) override {
    heard = done / total;
    return answer;
  }
};

TEST(Progress, StepsReportIntoTheirShare) {
  Listener listener;
  // inner covers 50 to 100 percent of step, and step covers 40 to 80 percent of the listener. At 1
  // of 4, inner stands at 62.5 percent of step, which is 40 + 0.625 * 40 = 65 percent for the
  // listener.
  QORProgressCallback step(&listener, 40, 80), inner(&step, 50, 100), alone(nullptr, 0, 50);
  EXPECT_TRUE(inner.SetProgress(1, 4));
  EXPECT_DOUBLE_EQ(listener.heard, 0.65);
  listener.answer = false;
  // The listener's refusal has to travel back through both steps to the caller.
  EXPECT_FALSE(inner.SetProgress(4, 4));
  EXPECT_DOUBLE_EQ(listener.heard, 0.8);
  // With no parent and a total of zero there is nobody to tell and nothing to divide, and the
  // answer is still true.
  EXPECT_TRUE(alone.SetProgress(0, 0));
}

TEST(SoftwareConfiguration, IsNeededForNewBehaviour) {
  const QORSoftwareConfiguration latest, old(QORZULVersionLevel_PolyDeviation_TolerantBoundarySnap);
  EXPECT_EQ(GetZULLevel(nullptr, "GetDeviationLevel"), 0);
  EXPECT_GE(GetZULLevel(&latest, "GetDeviationLevel"),
            QORZULVersionLevel_MeasureBetween_QSortOptim_CellConvergence);
  EXPECT_LT(GetZULLevel(&old, "GetDeviationLevel"),
            QORZULVersionLevel_MeasureBetween_QSortOptim_CellConvergence);
}

TEST(Timer, AddsUpWhatLiesBetweenStartsAndStops) {
  QORechTimer always, halfTheTime;
  // This timer is never stopped, so it serves as the clock and must give readings while running.
  always.Start();
  // The clock may jump at any moment, so it is read on both sides of each start and stop.
  double least = 0, most = 0;
  for (int i = 1; i <= 4; ++i) {
    const double before = always.GetCPUTime();
    i % 2 ? halfTheTime.Start() : halfTheTime.Stop();
    const double after = always.GetCPUTime();
    // A start subtracts its reading and a stop adds one. Taking the later reading at starts and
    // the earlier at stops gives the shortest possible total; the opposite choice gives the
    // longest.
    least += i % 2 ? -after : before;
    most += i % 2 ? -before : after;
    while (always.GetCPUTime() < after + 5) continue;
  }
  EXPECT_GE(halfTheTime.GetCPUTime(), least - 1e-6);
  EXPECT_LE(halfTheTime.GetCPUTime(), most + 1e-6);
  // The timer runs during two waits of at least 5 each, so about 10 is expected, with 1 left as a
  // margin.
  EXPECT_GE(halfTheTime.GetElapsedTime(), 9);
}

}  // namespace
