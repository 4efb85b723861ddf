#include <gtest/gtest.h>

#include <set>

#include "Bodies.h"
#include "Measures.h"
#include "QOR3DPointSetKDTree.h"
#include "QORBVHTreeSet.h"
#include "QORIPolyInterfInputCoupleFilter.h"
#include "QORPolyBVHDirectionalMinimalDistance.h"
#include "QORPolyBVHMaximalDistance.h"
#include "QORPolyBVHMinimalDistance.h"
#include "QORPolyBodyBVHTreeBuilder.h"
#include "QORPolyMathGeoDistanceUtil.h"
#include "QORPolyPCAssemblyMinimalDistance.h"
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
      if (run == 1) first.Move(6, random), other.Move(other.objects.begin()->first, random);
      if (run == 2 || run == 3) first.Switch(9);
      double value;
      int firstId, secondId;
      QORMathPoint p, q;
      if (run >= 4 && measure.GetResultData(value, firstId, p, secondId, q) == S_OK)
        filter.pairs.insert({firstId, secondId});
      ASSERT_EQ(measure.Run(), S_OK);

      std::optional<double> best;
      for (const auto& [idA, a] : first.objects)
        for (const auto& [idB, b] : other.objects) {
          if (!a.active || !b.active || (isAlone && idA == idB) || filter.pairs.contains({idA, idB}))
            continue;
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
          if (onlyBest) continue;
          ASSERT_EQ(measure.GetResultData(idA, idB, value, p, q), S_OK);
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

TEST(SetMeasures, CloudAndAssemblyEqualAllPointsAndTriangles) {
  Random random(2);
  for (int i = 0; i < test::Cases(100); ++i) {
    SCOPED_TRACE(i);
    Scene scene;
    for (int id = 0; id < 8; ++id) scene.Add(id, random);
    scene.Switch(3);
    const QORMathTransformation placement = Scene::RandomPosition(random);
    std::vector<QORMathPoint> points(i % 2 ? 1 : 300);
    for (QORMathPoint& point : points) point = Scene::RandomPosition(random) * QORMathPoint();

    double least = HUGE_VAL;
    for (const auto& [id, object] : scene.objects) {
      if (!object.active) continue;
      const test::Soup soup = test::Moved(object.soup, placement * object.position);
      for (std::size_t t = 0; t < soup.triangles.size(); ++t)
        for (const QORMathPoint& point : points)
          least = std::min(least, QORPolyMathGeoDistanceUtil::SqDistanceMin_PointTriangle(
                                      point, {soup.Corner(t, 0), soup.Corner(t, 1), soup.Corner(t, 2)}));
    }

    QORPolyPCAssemblyMinimalDistance measure;
    const QOR3DPointSetKDTree cloud(points);
    double distance;
    QORMathPoint p, q;
    EXPECT_EQ(measure.Run(), E_FAIL);
    ASSERT_EQ(measure.SetAssembly(scene.set), S_OK);
    if (i % 2) {
      ASSERT_EQ(measure.RunOnePoint(points[0], &placement), S_OK);
    } else {
      measure.SetPointCLoud(&cloud);
      ASSERT_EQ(measure.Run(&placement), S_OK);
    }
    ASSERT_EQ(measure.GetResult(distance, p, q), S_OK);
    EXPECT_NEAR(distance, std::sqrt(least), 1e-12);
    EXPECT_NEAR(p.DistanceTo(q), distance, 1e-12);
    EXPECT_TRUE(std::find(points.begin(), points.end(), p) != points.end());
  }
}

}  // namespace
