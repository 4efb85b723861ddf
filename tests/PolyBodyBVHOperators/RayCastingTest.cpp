#include <gtest/gtest.h>

#include <algorithm>
#include <set>

#include "Bodies.h"
#include "Measures.h"
#include "QORPolyBodyBVHTreeBuilder.h"
#include "QORPolyBodyRayCastingOper.h"

namespace {

using test::Soup;
using Hits = QORPolyBodyRayCastingIntersection;

zul::SharedPtr<QORBVHTree> MakeTree(const Soup& soup, const QORMathTransformation* position = nullptr) {
  return QORPolyBodyBVHTreeBuilder().Run(test::MakeBody(soup).get(), position);
}

TEST(RayCasting, FirstSteps) {
  QORBVHTreeSet scene;
  scene.AddTree(1, MakeTree(test::Box({0, 0, 0}, {1, 1, 1})).get());
  const QORMathTransformation aside(QORMathVector(5, 0, 0));
  scene.AddTree(2, MakeTree(test::Box({0, 0, 0}, {1, 1, 1})).get(), &aside);

  const QORPolyBodyRayCastingOper caster(scene);
  Hits hits;
  ASSERT_EQ(caster.CastRay({-1, 0.3, 0.6}, {1, 0, 0}, hits), S_OK);
  std::vector<std::pair<int, double>> found;
  for (hits.Begin(); !hits.End(); ++hits) found.emplace_back(hits.GetBodyId(), hits.GetIntersectionPoint().x);
  EXPECT_EQ(found, (std::vector<std::pair<int, double>>{{1, 0}, {1, 1}, {2, 5}, {2, 6}}));
  hits.Begin();
  EXPECT_EQ(hits.GetIntersectionNormal(), QORMathVector(-1, 0, 0));
}

struct Hit {
  double distance;
  int object, triangle;
  auto operator<=>(const Hit&) const = default;
};

/// The ray against one triangle after the other, by the signs of three volumes.
std::vector<Hit> CastAtAll(const std::vector<Soup>& world, const QORMathPoint& origin,
                           const QORMathVector& d) {
  std::vector<Hit> hits;
  for (std::size_t object = 0; object < world.size(); ++object)
    for (std::size_t t = 0; t < world[object].triangles.size(); ++t) {
      const QORMathVector a = world[object].Corner(t, 0) - origin, b = world[object].Corner(t, 1) - origin,
                          c = world[object].Corner(t, 2) - origin;
      const double ab = (a ^ b) * d, bc = (b ^ c) * d, ca = (c ^ a) * d;
      if (!((ab > 0 && bc > 0 && ca > 0) || (ab < 0 && bc < 0 && ca < 0))) continue;
      const double distance = (a ^ b) * c / (ab + bc + ca);
      if (distance > 1e-3) hits.push_back({distance, static_cast<int>(object), static_cast<int>(t) + 1});
    }
  std::sort(hits.begin(), hits.end());
  return hits;
}

void ExpectSame(const std::vector<Hit>& expected, QORPolyBodyRayCastingIntersection* hits,
                const QORMathPoint& origin) {
  if (expected.empty()) {
    EXPECT_EQ(hits, nullptr);
    return;
  }
  ASSERT_NE(hits, nullptr);
  hits->Begin();
  for (const Hit& hit : expected) {
    ASSERT_FALSE(hits->End());
    EXPECT_EQ(hits->GetBodyId(), hit.object);
    EXPECT_EQ(hits->GetTriangleIndex(), hit.triangle);
    EXPECT_NEAR(hits->GetIntersectionPoint().DistanceTo(origin), hit.distance, 1e-9);
    ++*hits;
  }
  EXPECT_TRUE(hits->End());
}

TEST(RayCasting, EqualsAllTrianglesInMovingScenes) {
  test::Random random(1);
  const auto large = QORMathTransformation::Scaling(1000);  // so that no two hits are within the resolution
  for (int scenes = test::Cases(12); scenes > 0; --scenes) {
    // Trees that stand aside by themselves, and objects that move between the casts.
    QORBVHTreeSet scene;
    std::vector<Soup> bodies, world;
    for (int object = 0; object < 4; ++object) {
      const QORMathTransformation own = large * test::RandomMotion(random);
      const Soup soup =
          object % 2 ? test::Torus({}, 1, 0.3, 20, 10 + scenes) : test::RandomPolyhedron(random, 6);
      bodies.push_back(test::Moved(soup, own));
      world.push_back(bodies.back());
      ASSERT_EQ(scene.AddTree(object, MakeTree(soup, &own).get()), S_OK);
    }
    const QORPolyBodyRayCastingOper alone(scene), together(scene, 8);
    for (int run = 0; run < 3; ++run) {
      QORMathSetOfPoints origins;
      QORMathSetOfVectors directions;
      for (int ray = 0; ray < 600; ++ray) {
        const auto number = [&] { return test::Uniform(random, -2000, 2000); };
        origins.push_back({number(), number(), number()});
        directions.push_back(QORMathVector(number(), number(), number()) * (ray % 2 ? 1 : 1e-6));
      }
      QORPolyBodyRayCastingIntersections many, one;
      ASSERT_EQ(together.CastMultipleRays(origins, directions, many), S_OK);
      ASSERT_EQ(alone.CastMultipleRays(origins, directions, one), S_OK);
      for (int ray = 0; ray < 600; ++ray) {
        const auto expected = CastAtAll(world, origins[ray], directions[ray].Normalized());
        ExpectSame(expected, many.Get(ray), origins[ray]);
        ExpectSame(expected, one.Get(ray), origins[ray]);
        Hits single;
        ASSERT_EQ(alone.CastRay(origins[ray], directions[ray], single), S_OK);
        ExpectSame(expected, single.IsEmpty() ? nullptr : &single, origins[ray]);
      }
      for (int object = 0; object < 4; ++object) {
        QORMathTransformation position =
            large * test::RandomMotion(random) * QORMathTransformation::Scaling(0.001);
        if (object == 2) position = position * QORMathTransformation::Scaling(0.01);
        scene.ModifyTreePosition(object, position);
        world[object] = test::Moved(bodies[object], position);
      }
    }
  }
}

}  // namespace
