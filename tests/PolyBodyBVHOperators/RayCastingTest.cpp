/*
 * Casts rays at scenes of triangle bodies and compares the hits with values known beforehand, with
 * a plain loop over all triangles, or with casts under other options. MakeTree turns a soup of
 * triangles into a tree, and a scene holds such trees by number, each with a position of its own.
 * The caster reads the scene at each cast, and its result is walked like an iterator with Begin,
 * End and ++. CastAtAll and ExpectSame form the reference for random scenes, and further tests
 * cover observers, filters, invalid input and results that are filled by hand.
 */
#include <gtest/gtest.h>

#include <algorithm>

#include "Bodies.h"
#include "Measures.h"
#include "QORPolyBVHAttribute.h"
#include "QORPolyBodyBVHTreeBuilder.h"
#include "QORPolyBodyRayCastingOper.h"

namespace {

using test::Soup;
using Hits = QORPolyBodyRayCastingIntersection;

// The position becomes part of the tree itself, apart from the one that the scene may add. The
// pointer to the body ends with this statement, so the tree has to keep what it needs of it.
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
  // At y = 0.3 and z = 0.6 the ray misses both diagonals of a unit square, so it meets one
  // triangle in each side. The boxes reach from 0 to 1 and from 5 to 6.
  ASSERT_EQ(caster.CastRay({-1, 0.3, 0.6}, {1, 0, 0}, hits), S_OK);
  std::vector<std::pair<int, double>> found;
  for (hits.Begin(); !hits.End(); ++hits) found.emplace_back(hits.GetBodyId(), hits.GetIntersectionPoint().x);
  EXPECT_EQ(found, (std::vector<std::pair<int, double>>{{1, 0}, {1, 1}, {2, 5}, {2, 6}}));
  // The loop has left the result at its end, hence the way back to the first hit.
  hits.Begin();
  EXPECT_EQ(hits.GetIntersectionNormal(), QORMathVector(-1, 0, 0));
}

TEST(RayCasting, LeavesOfACallersOwnTreeMayBeLarge) {
  // One type serves for the root, which knows the body, and for the nodes below it, which know the
  // root and the face. Each answers null for what the other one knows.
  struct Attribute final : QORPolyBVHAttribute {
    Attribute(QORPolyBody& ofBody, QORPolyBVHAttribute* ofRoot) : body(ofBody), root(ofRoot) {}
    QORPolyBody* GetPolyBody() const override { return root ? nullptr : &body; }
    QORPolyBVHAttribute* GetParentPolyBodyAttribute() const override { return root; }
    QORPolyCell* GetOwnerCell() const override { return root ? body.GetFace(1) : nullptr; }
    std::unique_ptr<QORBVHAttribute> NewLeaf(std::span<const QORBVHItem>) const override {
      return std::make_unique<Attribute>(body, root);
    }
    QORPolyBody& body;
    QORPolyBVHAttribute* root;  ///< null in the root itself
  };
  constexpr int Count = 200;
  Soup stack;
  std::vector<QORBVHItem> items;
  for (int i = 0; i < Count; ++i) {
    // The triangles lie above each other, 0.1 apart, and all contain x = y = 0. A ray up from
    // there has to hit each of them.
    stack.points.insert(stack.points.end(), {{-1, -1, 0.1 * i}, {2, -1, 0.1 * i}, {-1, 2, 0.1 * i}});
    stack.triangles.push_back({3 * i, 3 * i + 1, 3 * i + 2});
    // Items are numbered from 1, like the triangles of a mesh.
    items.push_back({QORPolyBoxf(QORMathBox({-1, -1, 0.1 * i}, {2, 2, 0.1 * i})), i + 1});
  }
  const auto body = test::MakeBody(stack);
  // With the last size, all 200 items fit into a single leaf.
  for (const int leafSize : {16, 40, Count}) {
    auto root = std::make_unique<Attribute>(*body, nullptr);
    std::vector<QORBVHGroup> groups;
    // The group takes the address of the root before the root is moved into the tree. Moving the
    // owning pointer leaves the object where it is, so the address stays valid.
    groups.push_back({std::make_unique<Attribute>(*body, root.get()), 0, Count});
    const auto tree = zul::SharedPtr<QORBVHTree>::Attach(
        QORBVHTree::New(std::move(root), items, std::move(groups), leafSize, 0.001));
    QORBVHTreeSet scene;
    ASSERT_EQ(scene.AddTree(1, tree.get()), S_OK);
    Hits hits;
    ASSERT_EQ(QORPolyBodyRayCastingOper(scene).CastRay({0, 0, -1}, {0, 0, 1}, hits), S_OK);
    int nbHits = 0;
    for (hits.Begin(); !hits.End(); ++hits) ++nbHits;
    EXPECT_EQ(nbHits, Count) << leafSize;
  }
}

TEST(RayCasting, OnlyTheNewResultOfASingleRayIsNullWithoutHits) {
  QORBVHTreeSet scene;
  scene.AddTree(1, MakeTree(test::Box({0, 0, 0}, {1, 1, 1})).get());
  const QORPolyBodyRayCastingOper caster(scene);
  const QORMathPoint origin(-1, 0.3, 0.6);
  const QORMathVector towards(1, 0, 0), away(-1, 0, 0);

  std::unique_ptr<QORPolyBodyRayCastingIntersection> one;
  ASSERT_EQ(caster.CastRay(origin, towards, one, -1.0, 7), S_OK);
  ASSERT_TRUE(one);
  EXPECT_EQ(one->GetRayId(), 7);
  EXPECT_EQ(one->GetIntersectionPoint().x, 0);
  // The result of the cast before is still in place, and a miss has to replace it by null.
  ASSERT_EQ(caster.CastRay(origin, away, one, -1.0, 7), S_OK);
  EXPECT_FALSE(one);

  std::unique_ptr<QORPolyBodyRayCastingIntersections> many;
  ASSERT_EQ(caster.CastMultipleRays({origin, origin}, {away, towards}, many, -1.0, 16), S_OK);
  ASSERT_TRUE(many);
  // With several rays the set itself exists, and only the entry of the ray that misses is null.
  EXPECT_TRUE(!many->Get(0) && many->Get(1));
  ASSERT_EQ(caster.CastMultipleRays({origin}, {away}, many, -1.0, 16), S_OK);
  ASSERT_TRUE(many);
  // Even if no ray hits anything there is a set, with no rays in it. Only the invalid call without
  // rays below leaves null.
  EXPECT_EQ(many->GetNbOfRays(), 0);
  EXPECT_EQ(caster.CastMultipleRays({}, {}, many, -1.0, 16), E_INVALIDARG);
  EXPECT_FALSE(many);
}

// The members are compared in this order, so hits are sorted by distance, and at equal distance by
// object and triangle.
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
      const QORMathVector a = world[object].Corner(t, 0) - origin;
      const QORMathVector b = world[object].Corner(t, 1) - origin;
      const QORMathVector c = world[object].Corner(t, 2) - origin;
      // Each product is the signed volume spanned by the ray and one side of the triangle. The
      // line passes through the inside if all three have the same sign. A zero means that it meets
      // an edge, which does not count here; random rays hardly ever do.
      const double ab = (a ^ b) * d, bc = (b ^ c) * d, ca = (c ^ a) * d;
      if (!((ab > 0 && bc > 0 && ca > 0) || (ab < 0 && bc < 0 && ca < 0))) continue;
      const QORMathVector normal = (b - a) ^ (c - a);
      // Solves normal * (t * d - a) = 0 for t. With a triangle in the plane z = 5 above the origin
      // and d = (0, 0, 1) this is 5n / n = 5. It is a distance only if d has length 1, so callers
      // have to normalize it.
      const double distance = normal * a / (normal * d);
      // The test above takes the whole line, so triangles behind the origin come out with a
      // negative distance and go here, along with those that are hardly away from it.
      if (distance > 1e-3) hits.push_back({distance, static_cast<int>(object), static_cast<int>(t) + 1});
    }
  std::sort(hits.begin(), hits.end());
  return hits;
}

// Takes null for a ray without hits. A failed assertion leaves only this function, and the calling
// test goes on.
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
  // Nothing may follow the last expected hit.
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
      // The tori get more triangles or fewer with each scene, as their second count follows the
      // loop variable.
      const Soup soup =
          object % 2 ? test::Torus({}, 1, 0.3, 20, 10 + scenes) : test::RandomPolyhedron(random, 6);
      // The tree gets the bare soup and its motion, the reference the moved soup. Both describe
      // the same body, so the scene needs no position yet.
      bodies.push_back(test::Moved(soup, own));
      world.push_back(bodies.back());
      ASSERT_EQ(scene.AddTree(object, MakeTree(soup, &own).get()), S_OK);
    }
    // Both casters outlive the moves below, so they have to notice that positions in the scene
    // have changed.
    const QORPolyBodyRayCastingOper alone(scene), together(scene, 8);
    for (int run = 0; run < 3; ++run) {
      QORMathSetOfPoints origins;
      QORMathSetOfVectors directions;
      for (int ray = 0; ray < 600; ++ray) {
        const auto number = [&] { return test::Uniform(random, -2000, 2000); };
        origins.push_back({number(), number(), number()});
        // Every other direction is a million times shorter. The length must not matter: the
        // reference normalizes it.
        directions.push_back(QORMathVector(number(), number(), number()) * (ray % 2 ? 1 : 1e-6));
      }
      QORPolyBodyRayCastingIntersections many, one;
      // The last argument is 0, 7 and 14 in the three runs and must not influence the hits.
      ASSERT_EQ(together.CastMultipleRays(origins, directions, many, -1.0, 7 * run), S_OK);
      ASSERT_EQ(alone.CastMultipleRays(origins, directions, one), S_OK);
      for (int ray = 0; ray < 600; ++ray) {
        const auto expected = CastAtAll(world, origins[ray], directions[ray].Normalized());
        ExpectSame(expected, many.Get(ray), origins[ray]);
        ExpectSame(expected, one.Get(ray), origins[ray]);
        Hits single;
        ASSERT_EQ(alone.CastRay(origins[ray], directions[ray], single), S_OK);
        // A result passed by reference is empty without hits, while ExpectSame wants null.
        ExpectSame(expected, single.IsEmpty() ? nullptr : &single, origins[ray]);
      }
      for (int object = 0; object < 4; ++object) {
        // The bodies are already enlarged by 1000, so 0.001 and 1000 cancel out and their size
        // stays. Object 2 shrinks to a hundredth, which makes positions with a scale part of the
        // test.
        QORMathTransformation position =
            large * test::RandomMotion(random) * QORMathTransformation::Scaling(0.001);
        if (object == 2) position = position * QORMathTransformation::Scaling(0.01);
        scene.ModifyTreePosition(object, position);
        // Starts from the body as it was at first, not from its last place, because a new position
        // replaces the one before.
        world[object] = test::Moved(bodies[object], position);
      }
    }
  }
}

// Rewinds the result first, and leaves it at its end.
std::vector<std::pair<int, QORMathVector>> GetNormals(Hits& hits) {
  std::vector<std::pair<int, QORMathVector>> normals;
  for (hits.Begin(); !hits.End(); ++hits)
    normals.emplace_back(hits.GetBodyId(), hits.GetIntersectionNormal());
  return normals;
}

TEST(RayCasting, EdgesCornersAndTouchingBodies) {
  const QORMathVector x(1, 0, 0), y(0, 1, 0), z(0, 0, 1);
  const auto cube = MakeTree(test::Box({0, 0, 0}, {1, 1, 1}));
  const QORMathTransformation beside(x);
  QORBVHTreeSet scene;
  // The same tree stands in the scene twice, the second time shifted by 1, so that the two cubes
  // touch at x = 1.
  scene.AddTree(7, cube.get(), &beside);
  scene.AddTree(3, cube.get());
  QORPolyBodyRayCastingOper caster(scene);
  Hits hits;
  // Through the middles of the sides, where two triangles meet each time.
  ASSERT_EQ(caster.CastRay({-1, 0.5, 0.5}, x, hits), S_OK);
  // Each side counts once although two triangles share the point. At x = 1 the ray leaves cube 3
  // before it enters cube 7.
  EXPECT_EQ(GetNormals(hits), (std::vector<std::pair<int, QORMathVector>>{{3, -x}, {3, x}, {7, -x}, {7, x}}));
  // Through two opposite corners: three sides there, in whatever order.
  scene.DesactivateTree(7);
  ASSERT_EQ(caster.CastRay({-1, -1, -1}, {1, 1, 1}, hits), S_OK);
  auto normals = GetNormals(hits);
  ASSERT_EQ(normals.size(), 6u);
  for (const QORMathVector& axis : {x, y, z}) {
    // The ray enters at (0, 0, 0) through three sides and leaves at (1, 1, 1) through the other
    // three. Within each group of three the order is open, so the test counts instead of comparing
    // lists.
    EXPECT_EQ(std::count(normals.begin(), normals.begin() + 3, std::pair(3, -axis)), 1);
    EXPECT_EQ(std::count(normals.begin() + 3, normals.end(), std::pair(3, axis)), 1);
  }
  // From a side: it is hit on request only.
  ASSERT_EQ(caster.CastRay({0, 0.3, 0.6}, x, hits), S_OK);
  EXPECT_EQ(GetNormals(hits), (std::vector<std::pair<int, QORMathVector>>{{3, x}}));
  caster.KeepOriginInResult(true);
  ASSERT_EQ(caster.CastRay({0, 0.3, 0.6}, x, hits), S_OK);
  EXPECT_EQ(GetNormals(hits), (std::vector<std::pair<int, QORMathVector>>{{3, -x}, {3, x}}));

  double a, b, c;
  hits.Begin();
  // The hits come from a cast without the full result, so they have no weights. Switching it on
  // below takes effect with the next cast.
  EXPECT_EQ(hits.GetTriangleWs(a, b, c), E_FAIL);
  caster.SetFullResult(true);
  ASSERT_EQ(caster.CastRay({-1, 0.3, 0.6}, x, hits), S_OK);
  QORMathPoint p, q, r;
  ASSERT_EQ(hits.GetTriangleWs(a, b, c), S_OK);
  ASSERT_EQ(hits.GetTrianglePoints(p, q, r), S_OK);
  // The weights blend the corners of the triangle into the point that was hit, here on the side x
  // = 0.
  EXPECT_LT((p * a + q * b + r * c).DistanceTo({0, 0.3, 0.6}), 1e-15);
  QORMathVector atP, atQ, atR;
  ASSERT_EQ(hits.GetTriangleNormals(atP, atQ, atR), S_OK);
  // A side of the cube is flat, so the normals at all three corners are -x, and adding x leaves
  // nothing.
  for (const QORMathVector& normal : {atP, atQ, atR}) EXPECT_LT((normal + x).Norm(), 1e-15);

  // A direction must be finite and not null.
  for (const QORMathVector& bad : {QORMathVector(), QORMathVector(NAN, 0, 1), QORMathVector(INFINITY, 0, 1)})
    EXPECT_EQ(caster.CastRay({0, 0, 0}, bad, hits), E_INVALIDARG);
  QORPolyBodyRayCastingIntersections results;
  // There must be as many origins as directions.
  EXPECT_EQ(caster.CastMultipleRays({}, {x}, results), E_INVALIDARG);
}

/// With somebody watching, hits are found in a fixed order; without, in a quicker one, and the nearest before
/// the others. That must not show, also where many hits share a place, far from the origin and along the
/// axes.
TEST(RayCasting, FindsTheSameWhenWatchedAndWhenOnlyTheNearestCounts) {
  // Does nothing but listen; its presence alone makes the caster keep to the fixed order.
  struct Watcher final : QORPolyBodyRayCastingObserver {
    Status ReactToIntersection(int, const QORMathPoint&, const QORMathVector&, int, QORCellId*, int,
                               int) override {
      return Continue;
    }
    Status ReactToRayResult(int, QORPolyBodyRayCastingIntersection*) override { return Continue; }
  };
  test::Random random(4);
  for (const double away : {0.0, 3e5}) {
    QORBVHTreeSet scene;
    // A wall of blocks that touch, some of them of many triangles.
    for (int object = 0; object < 6; ++object) {
      // Lays the six blocks out in two rows of three: object 4 stands at 4 % 3 = 1 and 4 / 3 = 1.
      // The shift has opposite signs in x and z.
      const QORMathTransformation position(QORMathVector(away + object % 3, object / 3, -away));
      const Soup block =
          object % 2 ? test::Box({0, 0, 0}, {1, 1, 1}) : test::Prism(test::RegularPolygon(200, 0.5), 0, 1);
      ASSERT_EQ(scene.AddTree(object, MakeTree(block).get(), &position), S_OK);
    }
    const QORPolyBodyRayCastingOper alone(scene);
    QORPolyBodyRayCastingOper watched(scene), shortSighted(scene);
    shortSighted.KeepNearestOnly(true);
    watched.AddObserver(zul::MakeShared<Watcher>().get());
    int nbHits = 0;
    for (int ray = 0; ray < test::Cases(4000); ++ray) {
      // Yields multiples of a quarter, so that many rays run exactly through edges and corners or
      // along an axis. Such numbers are exact in a double even when 300,000 is added.
      const auto number = [&](int low, int high) {
        return test::UniformInt(random, 4 * low, 4 * high) / 4.0;
      };
      const QORMathPoint origin(away + number(-2, 4), number(-2, 4), number(-2, 2) - away),
          target(away + number(0, 3), number(0, 2), number(0, 1) - away);
      const QORMathVector direction = target - origin;
      // Origin and target may coincide, and the caster refuses a null direction.
      if (direction == QORMathVector()) continue;
      Hits quick, slow, nearest;
      ASSERT_EQ(alone.CastRay(origin, direction, quick), S_OK);
      ASSERT_EQ(shortSighted.CastRay(origin, direction, nearest), S_OK);
      // Rays without hits come here too, so the getters have to give equal answers for two empty
      // results.
      ASSERT_EQ(nearest.GetIntersectionPoint(), quick.GetIntersectionPoint());
      ASSERT_EQ(nearest.GetBodyId(), quick.GetBodyId());
      ASSERT_EQ(nearest.GetTriangleIndex(), quick.GetTriangleIndex());
      ASSERT_EQ(nearest.IsEmpty(), quick.IsEmpty());
      // There is at most one hit, so a single step reaches the end.
      ASSERT_TRUE((++nearest).End());
      ASSERT_EQ(watched.CastRay(origin, direction, slow), S_OK);
      // Both results advance together up to the end of the watched one. The check after the loop
      // finds hits that only the quick one has.
      for (quick.Begin(), slow.Begin(); !slow.End(); ++quick, ++slow, ++nbHits) {
        ASSERT_EQ(quick.GetIntersectionPoint(), slow.GetIntersectionPoint());
        ASSERT_EQ(quick.GetIntersectionNormal(), slow.GetIntersectionNormal());
        ASSERT_EQ(quick.GetBodyId(), slow.GetBodyId());
        ASSERT_EQ(quick.GetTriangleIndex(), slow.GetTriangleIndex());
        ASSERT_EQ(quick.GetFaceId()->GetCell(), slow.GetFaceId()->GetCell());
      }
      ASSERT_TRUE(quick.End());
    }
    // Makes sure that the comparison had something to compare: more than one hit per ray on
    // average.
    EXPECT_GT(nbHits, test::Cases(4000));
  }
}

/// A small body has its tree for rays from the first one on, a large one is still without. The scene may hand
/// out either of them first.
TEST(RayCasting, TheNearestHitIsThatOfAllBodies) {
  const auto large = MakeTree(test::Sphere({0, 0, 0}, 1, 30));
  for (const double side : {-1.0, 1.0}) {
    QORBVHTreeSet scene;
    scene.AddTree(1, large.get());
    scene.AddTree(2, MakeTree(test::Box({5 * side - 1, -1, -1}, {5 * side + 1, 1, 1})).get());
    QORPolyBodyRayCastingOper caster(scene);
    caster.KeepNearestOnly(true);
    Hits hits;
    // The ray comes from the side away from the box, so it meets the ball at the origin first. The
    // ray below comes from the other end and meets the box first.
    ASSERT_EQ(caster.CastRay({-9 * side, 0.1, 0.2}, {side, 0, 0}, hits), S_OK);
    EXPECT_EQ(hits.GetBodyId(), 1);
    ASSERT_EQ(caster.CastRay({9 * side, 0.1, 0.2}, {-side, 0, 0}, hits), S_OK);
    EXPECT_EQ(hits.GetBodyId(), 2);
  }
}

/// In a scene of so many triangles, rays are not cast in the order in which they are given.
TEST(RayCasting, EachRayGetsItsOwnHitsInALargeScene) {
  QORBVHTreeSet scene;
  const auto ball = MakeTree(test::Sphere({}, 1, 40));
  for (int object = 0; object < 20; ++object) {
    // The balls have radius 1 and stand 3 apart, so a ray along z meets one of them at most.
    const QORMathTransformation position(QORMathVector(3 * object, 0, 0));
    ASSERT_EQ(scene.AddTree(object, ball.get(), &position), S_OK);
  }
  test::Random random(6);
  QORMathSetOfPoints origins;
  QORMathSetOfVectors directions;
  for (int ray = 0; ray < 1000; ++ray) {
    // Each ray starts below the centre of a ball, shifted in y by up to 2. About half of them pass
    // beside it.
    origins.push_back({3.0 * test::UniformInt(random, 0, 19), test::Uniform(random, -2, 2), -5});
    directions.push_back({0, 0, 1});
  }
  QORPolyBodyRayCastingIntersections hits;
  ASSERT_EQ(QORPolyBodyRayCastingOper(scene, 4).CastMultipleRays(origins, directions, hits), S_OK);
  std::vector<Hits> copies(1000);
  std::vector<int> triangles(1000);
  for (int ray = 0; ray < 1000; ++ray)
    if (hits.Get(ray)) {
      // Steps to the second hit and copies the result there, so the copy should take over the
      // current place as well as the hits.
      copies[ray] = ++*hits.Get(ray);
      triangles[ray] = hits.Get(ray)->GetTriangleIndex();
    }
  // The copies must not depend on the set that they were taken from.
  hits = {};
  for (int ray = 0; ray < 1000; ++ray) {
    // A ray with |y| < 1 hits ball x / 3, for example ball 4 at x = 12. The others kept an empty
    // result, whose body is -1.
    const int object = std::abs(origins[ray].y) < 1 ? static_cast<int>(origins[ray].x / 3) : -1;
    ASSERT_EQ(copies[ray].GetBodyId(), object);
    if (object < 0) continue;
    ASSERT_EQ(copies[ray].GetTriangleIndex(), triangles[ray]);  // they stand where the original stood
    // Back at the first hit, the ray is on the lower half of the ball.
    ASSERT_LT(copies[ray].Begin().GetIntersectionPoint().z, 0);
  }
}

/// A radius only widens the search, here to all 5,000 leaves of the tree: far more than wait at once
/// otherwise.
// In single precision, their quotients and products overflow.
TEST(RayCasting, TakesBodiesWithHardlyAnyHeightAndRaysFromVeryFar) {
  // The heights grow from 1e-39, which is below the smallest normal float of about 1.2e-38, to
  // about 6.6e-36.
  for (double height = 1e-39; height < 1e-35; height *= 3) {
    QORBVHTreeSet scene;
    scene.AddTree(1, MakeTree(test::Box({0, 0, 0}, {1, 1, height})).get());
    const QORPolyBodyRayCastingOper caster(scene);
    Hits hits;
    for (int ray = 0; ray < 200; ++ray) {  // the first ones need no tree of their own
      // 1e300 does not fit into a float. The answer to this ray is not checked; it only must not
      // disturb the next one, which has to find the box.
      caster.CastRay({1e300, 0.3, 0.6}, {-1, 0.1, 0.2}, hits);
      ASSERT_EQ(caster.CastRay({0.3, 0.6, 5}, {0, 0, -1}, hits), S_OK);
      hits.Begin();
      ASSERT_FALSE(hits.End());
    }
  }
}

TEST(RayCasting, AWideRayHitsNoMoreThanAThinOne) {
  QORBVHTreeSet scene;
  scene.AddTree(1, MakeTree(test::Sphere({}, 10, 100)).get());
  const QORPolyBodyRayCastingOper caster(scene);
  test::Random random(5);
  for (int ray = 0; ray < 20; ++ray) {
    const auto number = [&] { return test::Uniform(random, -4, 4); };
    // A ray starts at most 4 off the axis in x and y and drifts by at most 0.1 * 20 = 2 until z =
    // 0. There it is at most 6 off in each, about 8.5 in all, so it passes inside the radius of 10
    // and has two hits.
    const QORMathPoint origin(number(), number(), -20);
    const QORMathVector direction(number() / 40, number() / 40, 1);
    Hits thin, wide;
    ASSERT_EQ(caster.CastRay(origin, direction, thin), S_OK);
    // The radius of 100 is ten times that of the ball, so it covers the whole body.
    ASSERT_EQ(caster.CastRay(origin, direction, wide, 100), S_OK);
    int nbHits = 0;
    for (thin.Begin(), wide.Begin(); !thin.End(); ++thin, ++wide, ++nbHits)
      ASSERT_EQ(thin.GetIntersectionPoint(), wide.GetIntersectionPoint());
    EXPECT_TRUE(nbHits == 2 && wide.End());
  }
}

TEST(RayCasting, ResultsCanBePutTogetherByHand) {
  const QORMathVector x(1, 0, 0), slanted(-0.6, 0.8, 0);
  // The result belongs to ray 5 from the origin, and hits closer together than 1e-3 count as one
  // place.
  Hits hits({0, 0, 0}, 5, 1e-3);
  EXPECT_EQ(hits.AddIntersectionPoint({2, 0, 0}, x, 1, nullptr, 1, 10), S_OK);
  // The copy must not follow the hits that are added to the original from here on.
  const Hits before = hits;
  EXPECT_EQ(hits.AddIntersectionPoint({2, 0, 0}, slanted, 1, nullptr, 1, 11), S_OK);
  EXPECT_EQ(hits.AddIntersectionPoint({2.0005, 0, 0}, -x, 1, nullptr, 1, 12), S_OK);
  EXPECT_EQ(hits.AddIntersectionPoint({2.0001, 0, 0}, x, 0, nullptr, 1, 13), S_OK);
  EXPECT_EQ(hits.AddIntersectionPoint({1, 0, 0}, x, 9, nullptr, 1, 14), S_OK);
  // This repeats triangle 10: the same body and normal, only 0.0001 away. It is left out, and
  // S_FALSE says so.
  EXPECT_EQ(hits.AddIntersectionPoint({1.9999, 0, 0}, x, 1, nullptr, 1, 15), S_FALSE);
  std::vector<int> triangles;
  // The walk needs no Begin, as adding hits leaves the result at its first one.
  for (; !hits.End(); ++hits) triangles.push_back(hits.GetTriangleIndex());
  // Triangle 14 is nearest. The others share a place, where body 0 precedes body 1. Within body 1
  // the x of the normal decides, not the small difference in distance: -1 for triangle 12, -0.6
  // for 11 and 1 for 10.
  EXPECT_EQ(triangles, (std::vector{14, 13, 12, 11, 10}));
  EXPECT_EQ(before.GetTriangleIndex(), 10);

  QORPolyBodyRayCastingIntersections some({Hits(), before, Hits()}), others;
  // The count is the highest ray with an entry plus one, and the empty result at the end does not
  // add to it.
  EXPECT_EQ(some.GetNbOfRays(), 2);
  // So high a number shows that the set must not reserve a place for each ray below it.
  others.AddIntersection(2'000'000'000, hits);
  others.AddIntersection(1, hits);
  // The first result is that of ray 0, not of the lowest ray that has one.
  EXPECT_FALSE(others.GetFirst());
  others.Absorb(&some);
  // The absorbed entry replaces the one that was there for ray 1, and the entry of the high ray
  // stays.
  EXPECT_EQ(others.Get(1)->GetTriangleIndex(), 10);
  EXPECT_EQ(others.GetNbOfRays(), 2'000'000'001);
  some.AddIntersection(5, std::nullopt);
  // Absorbing has taken the entry of ray 1 out of this set. An explicit nullopt counts as an
  // entry, so ray 5 makes six rays.
  EXPECT_TRUE(some.GetNbOfRays() == 6 && !some.Get(1) && !some.Get(5));
  some.AddIntersection(0, hits);
  // The result keeps the number it was made with, although it is filed under ray 0. Asking for the
  // first one also empties the set, as the count below shows.
  EXPECT_EQ(some.GetFirst()->GetRayId(), 5);
  EXPECT_EQ(some.GetNbOfRays(), 0);
}

/// Answers by the ray's number, and counts how often it is asked.
class Steering final : public QORPolyBodyRayCastingObserver {
 public:
  // Of four rays in turn, the first goes on, the second ignores the hits on object 1, the third
  // stops at a hit and the fourth goes on until its result is dropped below.
  Status ReactToIntersection(int rayId, const QORMathPoint&, const QORMathVector&, int object,
                             QORCellId* face, int faceIndex, int) override {
    EXPECT_EQ(face->GetCell()->GetIndex(), faceIndex);
    ++nbHits;
    return rayId % 4 == 1 && object == 1 ? IgnoreHit : rayId % 4 == 2 ? StopRay : Continue;
  }
  Status ReactToRayResult(int rayId, QORPolyBodyRayCastingIntersection*) override {
    return rayId % 4 == 3 ? DropResult : rayId == stopAt ? StopAll : Continue;
  }
  void BeginCastMultipleRays(int, const QORMathSetOfPoints&, const QORMathSetOfVectors&, double,
                             int) override {
    // A pointer from the cast before must not pass for that of the new one.
    ended = nullptr;
  }
  void EndCastMultipleRays(int, HRESULT, QORPolyBodyRayCastingIntersections* results) override {
    ended = results;
  }
  void EndCastRay(int, HRESULT, QORPolyBodyRayCastingIntersection* result) override { hasHit = result; }
  QORPolyBodyRayCastingIntersections* ended = nullptr;
  bool hasHit = false;
  int nbHits = 0;  // without a lock: calls never overlap
  int stopAt = -1;
};

TEST(RayCasting, ObserversAndFiltersSteer) {
  struct OnlyOne final : QORIPolyBodyBVHInputFilter {
    bool IsIgnored(int object) const override { return object != 1; }
  };
  struct NoFace final : QORIPolyBodyBVHInputFaceFilter {
    bool IsIgnored(int object, unsigned) const override { return object == 1; }
  };
  QORBVHTreeSet scene;
  for (int object = 0; object < 3; ++object) {
    const QORMathTransformation position(QORMathVector(2 * object, 0, 0));
    scene.AddTree(object, MakeTree(test::Box({0, 0, 0}, {1, 1, 1})).get(), &position);
  }
  const int nbRays = 4000;
  // All rays are the same, so differences between their results come from the observer alone. Each
  // crosses three boxes, which makes six sides.
  const QORMathSetOfPoints origins(nbRays, {-1, 0.3, 0.6});
  const QORMathSetOfVectors directions(nbRays, {1, 0, 0});
  for (const int nbThreads : {1, 8}) {
    QORPolyBodyRayCastingOper caster(scene, nbThreads);
    const auto observer = zul::MakeShared<Steering>();
    caster.AddObserver(observer.get());
    QORPolyBodyRayCastingIntersections results;
    // Looks at the results as they are when it is called, so it serves after every cast.
    const auto getNbHits = [&](int rayId) {
      QORPolyBodyRayCastingIntersection* const hits = results.Get(rayId);
      return hits ? GetNormals(*hits).size() : 0;
    };
    ASSERT_EQ(caster.CastMultipleRays(origins, directions, results), S_OK);
    for (int ray = 0; ray < nbRays; ++ray)
      ASSERT_EQ(getNbHits(ray), (std::vector<std::size_t>{6, 4, 3, 0}[ray % 4]));  // of one stopped: one each
    // Ignored and dropped hits are reported as well, so these rays count 6 each and only the
    // stopped one counts 3: 1000 * 21 = 21,000 calls.
    EXPECT_EQ(observer->nbHits, nbRays / 4 * (6 + 6 + 3 + 6));
    EXPECT_EQ(observer->ended, &results);

    // 1000 is a multiple of 4, so its result is not dropped, and it has to be complete although it
    // ends the cast.
    observer->stopAt = 1000;
    ASSERT_EQ(caster.CastMultipleRays(origins, directions, results), S_OK);
    EXPECT_EQ(getNbHits(1000), 6u);
    // One thread takes the rays in order and leaves out those after 1000. With several threads,
    // later ones may already be done.
    if (nbThreads == 1) {
      EXPECT_EQ(results.GetNbOfRays(), 1001);
    }

    observer->stopAt = -1;
    caster.SetFilter(zul::MakeShared<OnlyOne>().get());
    ASSERT_EQ(caster.CastMultipleRays(origins, directions, results), S_OK);
    EXPECT_EQ(getNbHits(0), 2u);
    QORPolyBodyRayCastingIntersection hits;
    // At 1.6 the ray passes above the boxes, and the observer gets null at the end.
    for (const double height : {0.6, 1.6}) {
      ASSERT_EQ(caster.CastRay({-1, 0.3, height}, {1, 0, 0}, hits), S_OK);
      EXPECT_EQ(observer->hasHit, height < 1);
    }
    // The object filter remains in force: it leaves only object 1, and this one takes away the
    // faces of that object. With the face filter alone, objects 0 and 2 would still be hit.
    caster.SetFilter(zul::MakeShared<NoFace>().get());
    ASSERT_EQ(caster.CastMultipleRays(origins, directions, results), S_OK);
    EXPECT_EQ(results.GetNbOfRays(), 0);
  }
}

}  // namespace
