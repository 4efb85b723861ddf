/*
 * Checks measures between whole sets of bodies against values found pair by pair. A scene keeps
 * its own record of trees, positions and switches beside the set, so each run over the set can be
 * compared with a plain loop over that record. Runs follow one another on one measure object while
 * bodies move, are switched or are filtered out, which would show stale values. Two more tests
 * cover a scene read by several threads, and pairs or measure types that have no value.
 */
#include <gtest/gtest.h>

#include <atomic>
#include <set>
#include <thread>

#include "Bodies.h"
#include "QORBVHTreeSet.h"
#include "QORIPolyInterfInputCoupleFilter.h"
#include "QORPolyBVHDirectionalMinimalDistance.h"
#include "QORPolyBVHMaximalDistance.h"
#include "QORPolyBVHMinimalDistance.h"
#include "QORPolyBodyBVHTreeBuilder.h"
#include "QORPolySetMeasureBetween.h"

namespace {

using test::Random;
using Sets = QORPolySetMeasureBetween;

/// Objects whose values for each other are measured one by one.
struct Scene {
  struct Object {
    test::Soup soup;
    zul::SharedPtr<QORBVHTree> tree;
    QORMathTransformation position;
    bool active = true;
  };
  // The set is given plain pointers to the tree and the position. A map leaves its elements in
  // place when others are added, which a vector would not.
  std::map<int, Object> objects;
  QORBVHTreeSet set;

  void Add(int id, Random& random) {
    Object& object = objects[id];
    object.soup = test::RandomPolyhedron(random, 2);
    object.tree = QORPolyBodyBVHTreeBuilder().Run(test::MakeBody(object.soup).get());
    object.position = RandomPosition(random);
    set.AddTree(id, object.tree.get(), &object.position);
  }
  void Move(int id, Random& random) {
    set.ModifyTreePosition(id, objects[id].position = RandomPosition(random));
  }
  void Switch(int id) {
    Object& object = objects[id];
    object.active = !object.active;
    object.active ? set.ActivateTree(id) : set.DesactivateTree(id);
  }
  static QORMathTransformation RandomPosition(Random& random) {
    const auto anywhere = [&] { return test::Uniform(random, -6, 6); };
    return QORMathTransformation(QORMathVector(anywhere(), anywhere(), anywhere())) *
           test::RandomMotion(random);
  }
};

// True leaves the pair out. The order of the ids counts: {2, 3} says nothing about {3, 2}.
struct Without final : QORIPolyInterfInputCoupleFilter {
  std::set<std::pair<int, int>> pairs;
  bool Filter(int firstId, int secondId) override { return pairs.contains({firstId, secondId}); }
};

TEST(SetMeasures, EqualMeasuresOfEachPair) {
  Random random(1);
  const QORMathVector direction(1, 2, -1);
  for (int i = 0; i < test::Cases(60); ++i) {
    SCOPED_TRACE(i);
    const Sets::MeasureType type = std::array{Sets::Minimal, Sets::DirectionalMinimal, Sets::Maximal}[i % 3];
    // Together with i % 3 above, six cases in a row go through every type with one scene and with
    // two.
    const bool isAlone = i % 2;
    Scene first, second;
    for (int id = 0; id < 8; ++id) first.Add(3 * id, random), second.Add(id - 100, random);
    Scene& other = isAlone ? first : second;

    Sets measure(type);
    measure.SetDirection(direction);
    Without filter;
    measure.AddInputCoupleFilter(&filter);
    measure.SetFirstOperand(&first.set);
    if (!isAlone) measure.SetSecondOperand(&second.set);
    for (int run = 0; run < 6; ++run) {
      SCOPED_TRACE(run);
      // One after the other: as built, moved, switched off and on again, without the best pair.
      const bool onlyBest = (run + i / 6) % 2;
      measure.SetMeasureMode(onlyBest ? Sets::BestCouple : Sets::EveryPair);
      // Ids 6 and 9 exist in the first scene, whose ids are the multiples of 3 up to 21. begin()
      // is id 0 with one scene and -100 with two.
      if (run == 1) first.Move(6, random), other.Move(other.objects.begin()->first, random);
      if (run == 2 || run == 3) first.Switch(9);
      double value;
      int firstId, secondId;
      QORMathPoint p, q;
      // The best pair of the run before is dropped, so this run has to find the next best. Run 5
      // leaves out up to two pairs.
      if (run >= 4 && measure.GetResultData(value, firstId, p, secondId, q) == S_OK)
        filter.pairs.insert({firstId, secondId});
      ASSERT_EQ(measure.Run(), S_OK);

      std::optional<double> best;
      for (const auto& [idA, a] : first.objects)
        for (const auto& [idB, b] : other.objects) {
          if (!a.active || !b.active || (isAlone && idA == idB) || filter.pairs.contains({idA, idB}))
            continue;
          // Swapping the bodies changes neither the smallest nor the largest distance, so one
          // order will do. Along a direction the two orders differ, and both are checked.
          if (isAlone && type != Sets::DirectionalMinimal && idA > idB) continue;
          QORPolyBVHMinimalDistance minimal;
          QORPolyBVHMaximalDistance maximal;
          QORPolyBVHDirectionalMinimalDistance directional;
          directional.SetDirection(direction);
          QORPolyBVHMeasureBetween& single =
              type == Sets::Minimal   ? static_cast<QORPolyBVHMeasureBetween&>(minimal)
              : type == Sets::Maximal ? static_cast<QORPolyBVHMeasureBetween&>(maximal)
                                      : directional;
          ASSERT_EQ(single.Run(a.tree.get(), b.tree.get(), &a.position, &b.position), S_OK);
          double known;
          QORMathPoint knownP, knownQ;
          QORPolyBVHMeasureBetween::DistanceType kind;
          const bool exists = single.GetResult(known, knownP, knownQ, kind) == S_OK;
          if (exists && (!best || !single.BetterMeasure(*best, known))) best = known;
          // Pairs that cannot be the best may be passed over in this mode, so their single values
          // are not asked for.
          if (onlyBest) continue;
          ASSERT_EQ(measure.GetResultData(idA, idB, value, p, q), S_OK);
          // Without a result the value still has to equal that of the single measure; just the
          // points are then left unchecked.
          EXPECT_EQ(value, known);
          EXPECT_TRUE(!exists || (p == knownP && q == knownQ));
        }
      ASSERT_EQ(measure.GetResultData(value, firstId, p, secondId, q), best ? S_OK : E_FAIL);
      if (best) {
        EXPECT_DOUBLE_EQ(value, *best);
      }
    }
    double value;
    QORMathPoint p, q;
    EXPECT_EQ(measure.GetResultData(1, 2, value, p, q), E_FAIL);
    EXPECT_EQ(value, -1);
  }
}

TEST(SetMeasures, ThreadsShareAScene) {
  const auto cube = QORPolyBodyBVHTreeBuilder().Run(test::MakeBody(test::Box({0, 0, 0}, {1, 1, 1})).get());
  const QORMathTransformation aside(QORMathVector(4, 0, 0));
  QORBVHTreeSet scene;
  scene.AddTree(1, cube.get());
  scene.AddTree(2, cube.get(), &aside);
  std::atomic<int> nbRight = 0;
  std::vector<std::thread> threads;
  for (int thread = 0; thread < 4; ++thread)
    threads.emplace_back([&] {
      for (int run = 0; run < 500; ++run) {
        Sets measure(Sets::Minimal);
        measure.SetFirstOperand(&scene);
        double value;
        QORMathPoint p, q;
        // The cubes span 0 to 1 and 4 to 5 along x, so the gap is 3 and its square 9. Four threads
        // with 500 runs each add up to 2000.
        nbRight += measure.Run() == S_OK && measure.GetResultData(1, 2, value, p, q) == S_OK && value == 9;
      }
    });
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(nbRight, 2000);
}

TEST(SetMeasures, PairsThatWereNotMeasuredHaveNoValue) {
  const auto cube = QORPolyBodyBVHTreeBuilder().Run(test::MakeBody(test::Box({0, 0, 0}, {1, 1, 1})).get());
  const auto at = [](double x) { return QORMathTransformation(QORMathVector(x, 0, 0)); };
  QORBVHTreeSet first, second;
  first.AddTree(1, cube.get());
  for (const int id : {2, 3, 4, 5}) second.AddTree(id, cube.get()), second.ModifyTreePosition(id, at(2 * id));
  second.DesactivateTree(5);
  Sets measure(Sets::Minimal);
  const auto getValue = [&](int firstId, int secondId) {
    double value;
    QORMathPoint p, q;
    const HRESULT result = measure.GetResultData(firstId, secondId, value, p, q);
    EXPECT_EQ(result, value < 0 ? E_FAIL : S_OK);
    return value;
  };
  EXPECT_EQ(measure.Run(), E_FAIL);
  measure.SetFirstOperand(&first), measure.SetSecondOperand(&second);
  ASSERT_EQ(measure.Run(), S_OK);
  // Cube 3 starts at x = 6 and cube 1 ends at 1, so the value is 5 * 5.
  EXPECT_EQ(getValue(1, 3), 25);
  EXPECT_EQ(getValue(1, 5), -1);

  // Moved away, it is passed over: its old value must not stay.
  second.ModifyTreePosition(3, at(100));
  measure.SetMeasureMode(Sets::BestCouple);
  ASSERT_EQ(measure.Run(), S_OK);
  EXPECT_EQ(getValue(1, 2), 9);
  EXPECT_EQ(getValue(1, 3), -1);
  EXPECT_EQ(getValue(1, 4), 49);

  // One scene on both sides.
  Without filter;
  filter.pairs = {{2, 3}, {2, 4}, {4, 2}};
  measure.SetFirstOperand(&second);
  measure.SetMeasureMode(Sets::EveryPair);
  measure.AddInputCoupleFilter(&filter);
  ASSERT_EQ(measure.Run(), S_OK);
  // The second operand is still this same scene, so a cube also meets itself.
  EXPECT_EQ(getValue(2, 2), 0);
  // {2, 3} is filtered but {3, 2} is not, and its value answers for both orders: cube 2 ends at 5
  // and cube 3 starts at 100. For 2 and 4 both orders are filtered, so there is no value.
  EXPECT_EQ(getValue(2, 3), 95 * 95);
  EXPECT_EQ(getValue(2, 4), -1);

  Sets unknown(static_cast<Sets::MeasureType>(4));
  unknown.SetFirstOperand(&second);
  EXPECT_EQ(unknown.Run(), E_FAIL);
}

}  // namespace
