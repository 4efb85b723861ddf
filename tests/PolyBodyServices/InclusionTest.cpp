/*
 * Checks the answers to whether a point lies inside a closed body, where the surface itself counts
 * as inside. The same question is put through a body, a tree over its triangles and custom face
 * iterators, and is compared with an independent count of windings. The other tests settle how
 * thick the surface is far from the origin, when a ray is replaced by another, and which inputs
 * are errors.
 */
#include "QORPolyBodyInclusion.h"

#include <gtest/gtest.h>

#include <array>
#include <set>

#include "Bodies.h"
#include "Measures.h"
#include "PolyForEachRange.h"
#include "QORIPolyBodyRayFaceIntersectionIterator.h"
#include "QORIPolyFastMesh.h"
#include "QORPolyBodyBVHTreeBuilder.h"

namespace {

using test::Soup;

TEST(Inclusion, FirstSteps) {
  const auto cube = test::MakeBody(test::Box({0, 0, 0}, {1, 1, 1}));
  const QORPolyBodyInclusion inclusion;
  EXPECT_EQ(inclusion.IsPointInsidePolyBody({0.5, 0.5, 0.5}, cube.get()), S_OK);
  EXPECT_EQ(inclusion.IsPointInsidePolyBody({0.5, 0.5, 1.5}, cube.get()), S_FALSE);

  // For many points, a tree over the body's triangles saves most of the work.
  const auto tree = QORPolyBodyBVHTreeBuilder().Run(cube.get());
  // The tree holds the cube at z from 0 to 1. The position given with the query lifts it to 1 to
  // 2, so the point that was outside is now inside.
  const QORMathTransformation up(QORMathVector(0, 0, 1));
  EXPECT_EQ(inclusion.IsPointInsidePolyBody({0.5, 0.5, 1.5}, *tree, &up), S_OK);
}

/// Points all around, at corners, and level with corners and middles of edges along the axes.
std::vector<QORMathPoint> ChoosePoints(const Soup& soup, test::Random& random) {
  const auto point = [&] { return soup.points[test::UniformInt(random, 0, int(soup.points.size()) - 1)]; };
  std::vector<QORMathPoint> points;
  for (int i = 0; i < 60; ++i) {
    const QORMathPoint a = point(), b = point(), c = point();
    points.push_back(a);
    points.push_back({a.x, b.y, c.z});
    points.push_back({a.x, a.y, b.z});
    points.push_back(a * 0.5 + b * 0.5);
    // The factors add up to 1, so the point stays in the plane of the three corners but may fall
    // outside their triangle.
    points.push_back(a * 1.5 + b * -1.0 + c * 0.5);
  }
  return points;
}

/// Up to the rounding of the coordinates.
bool IsOnSurface(const Soup& soup, const QORMathPoint& p) {
  // It is at least 1e-12 and grows with the coordinates: at 3e5 it is 3e-9.
  const double tolerance = 1e-14 * std::max({100.0, std::abs(p.x), std::abs(p.y), std::abs(p.z)});
  for (std::size_t t = 0; t < soup.triangles.size(); ++t) {
    const test::Triangle triangle = test::GetTriangle(soup, t);
    if (QORMathBox(triangle[0], triangle[1], triangle[2]).IsContaining(p, tolerance) &&
        test::SquareDistance(p, triangle) <= tolerance * tolerance)
      return true;
  }
  return false;
}

/// Knows its body by itself, and keeps a tree over it.
class FastFace final : public QORIPolyBodyRayFaceIntersectionIterator {
 public:
  explicit FastFace(const QORIPolyMesh* mesh)
      : _mesh(zul::SharedPtr<QORIPolyFastMesh>::Attach(QORIPolyFastMesh::New(mesh))) {}
  // Each ray starts anew with the single candidate; before Begin the iteration is already at its
  // end.
  void Begin(const QORMathPoint&, const QORMathDirection&, const QORPolyBody*) override { _end = false; }
  FastFace& operator++() override { return _end = true, *this; }
  bool End() override { return _end; }
  const QORIPolyMesh* GetCandidate() override { return nullptr; }
  const QORIPolyFastMesh* GetOptimizedCandidate() override { return _mesh.get(); }

 private:
  zul::SharedPtr<QORIPolyFastMesh> _mesh;
  bool _end = true;
};

TEST(Inclusion, EqualsSolidAngles) {
  test::Random random(2);
  std::vector<Soup> soups;
  for (int i = test::Cases(4); i > 0; --i) {
    soups.push_back(test::RandomPolyhedron(random, 8));
    const Soup hole = test::Moved(test::Box({-0.2, -0.2, -0.2}, {0.2, 0.2, 0.2}), test::RandomMotion(random));
    // Inside the reversed box the windings 1 and -1 cancel, so the hole counts as outside.
    soups.push_back(test::Together({test::Box({-3, -3, -3}, {3, 3, 3}), test::Reversed(hole)}));
    // The first two boxes touch at x = 3, and points on their common wall still count as surface.
    soups.push_back(test::Together({test::Box({0, 0, 0}, {3, 3, 3}), test::Box({3, 1, 0}, {5, 2, 3}),
                                    test::Reversed(test::Box({1, 1, 1}, {2, 2, 2}))}));
    soups.push_back(test::Torus({1, 2, 3}, 2, 1, 12, 8));
    soups.push_back(test::Together({soups.back(), test::Box({1.5, 0, 2}, {4, 4, 4})}));  // they overlap
    soups.push_back(test::UVSphere({1e5, -2e5, 3e5}, 10, 50, 20));  // slivers far out
  }
  int nbInside = 0, nbOnSurface = 0;
  const QORPolyBodyInclusion inclusion;
  for (const Soup& soup : soups) {
    const auto body = test::MakeBody(soup);
    const QORMathTransformation own = test::RandomMotion(random);
    const auto tree = QORPolyBodyBVHTreeBuilder().Run(body.get(), &own);
    const std::vector<QORMathPoint> points = ChoosePoints(soup, random);
    std::vector<HRESULT> expected;
    // The expected answers are worked out once, in the body's own coordinates, because moving body
    // and point together must not change them.
    for (const QORMathPoint& point : points) {
      const bool isOnSurface = IsOnSurface(soup, point);
      // The limit of 0.5 also admits overlaps, where the winding number is 2. Surface points are
      // sorted out first, because the number is not a whole one there.
      const bool isInside = !isOnSurface && test::WindingNumber(soup, point) > 0.5;
      nbOnSurface += isOnSurface, nbInside += isInside;
      expected.push_back(isOnSurface || isInside ? S_OK : S_FALSE);
    }
    FastFace face(body->GetFace(1)->GetMesh());
    QORPolyBodyInclusion byIterator;
    byIterator.SetFaceIterator(&face);
    for (std::size_t i = 0; i < points.size(); ++i)
      EXPECT_EQ(byIterator.IsPointInsidePolyBody(points[i], nullptr), expected[i]);

    for (int run = 0; run < 2; ++run) {
      // The tree already contains the motion own, so points for it are moved by both. The body
      // itself does not, so its points are moved by position alone.
      const QORMathTransformation position = test::RandomMotion(random), both = position * own;
      std::vector<HRESULT> answers(points.size());
      // Each range writes only its own elements of answers, and the shared inclusion is const, so
      // ranges may run at the same time.
      const auto ask = [&](std::size_t begin, std::size_t end, unsigned) {
        for (std::size_t i = begin; i < end; ++i)
          answers[i] = inclusion.IsPointInsidePolyBody(both * points[i], *tree, &position);
      };
      Poly::ForEachRange(points.size(), 10, ask);
      EXPECT_EQ(answers, expected);
      for (std::size_t i = 0; i < points.size(); ++i) {
        // The limit on rays must not alter the answer: i = 8 allows a single ray, i = 7 allows
        // 100.
        const int nbRays = i % 7 ? static_cast<int>(i % 7) : 100;
        EXPECT_EQ(inclusion.IsPointInsidePolyBody(position * points[i], body.get(), &position, nbRays),
                  expected[i]);
      }
    }
  }
  // Guards against a choice of points that hardly tries one of the cases.
  EXPECT_GT(nbInside, 100);
  EXPECT_GT(nbOnSurface, 100);
}

TEST(Inclusion, TheSurfaceIsAsThickAsRoundingWhereTheBodyIsPut) {
  test::Random random(3);
  const auto cube = test::MakeBody(test::Box({0, 0, 0}, {1, 1, 1}));
  for (int i = test::Cases(100); i > 0; --i) {
    // Near 9e5 neighbouring doubles are about 1e-10 apart. A point put on the surface may be off
    // by a few such steps and must still count, while one 1e-7 above it must not.
    const QORMathTransformation far =
        QORMathTransformation(QORMathVector(9e5, -8e5, 7e5)) * test::RandomMotion(random);
    const auto tree = QORPolyBodyBVHTreeBuilder().Run(cube.get(), &far);
    for (const double height : {-1e-7, 0.0, 1e-7}) {
      // x is 0, 0.5 or 1 and y a multiple of 0.25, so points fall on corners, edges and the inside
      // of the top; i = 7 gives (0.5, 0.5).
      const QORMathPoint point = far * QORMathPoint(i % 3 / 2.0, i % 5 / 4.0, 1 + height);
      EXPECT_EQ(QORPolyBodyInclusion().IsPointInsidePolyBody(point, cube.get(), &far),
                height > 0 ? S_FALSE : S_OK);
      EXPECT_EQ(QORPolyBodyInclusion().IsPointInsidePolyBody(point, *tree), height > 0 ? S_FALSE : S_OK);
    }
  }
}

/// Knows its body by itself, and first of all looks along an axis.
class OneMesh final : public QORIPolyBodyRayFaceIntersectionIterator {
 public:
  explicit OneMesh(const QORIPolyMesh& mesh) : _mesh(mesh) {}
  void Begin(const QORMathPoint&, const QORMathDirection&, const QORPolyBody*) override { _end = false; }
  QORIPolyBodyRayFaceIntersectionIterator& operator++() override {
    _end = true;
    return *this;
  }
  bool End() override { return _end; }
  const QORIPolyMesh* GetCandidate() override { return &_mesh; }
  HRESULT GetRayDirection(const QORMathPoint& point, const QORPolyBody* body, int index,
                          QORMathDirection& direction) override {
    // Overwritten at each request, so after a query it tells how many directions that query
    // needed.
    nbDirections = index + 1;
    if (index > 0)
      return QORIPolyBodyRayFaceIntersectionIterator::GetRayDirection(point, body, index, direction);
    direction = QORMathDirection(1, 0, 0);
    return S_OK;
  }
  mutable int nbDirections = 0;

 private:
  const QORIPolyMesh& _mesh;
  bool _end = true;
};

TEST(Inclusion, RaysThroughEdgesDoNotVote) {
  const auto mesh = test::MakeMesh(test::Box({0, 0, 0}, {1, 1, 1}));
  OneMesh faces(*mesh);
  QORPolyBodyInclusion inclusion;
  inclusion.SetFaceIterator(&faces);
  // The ray leaves the side x = 1 at (0.3, 0.6), off both of its diagonals, so one direction is
  // enough.
  EXPECT_EQ(inclusion.IsPointInsidePolyBody({0.5, 0.3, 0.6}, nullptr), S_OK);
  EXPECT_EQ(faces.nbDirections, 1);
  EXPECT_EQ(inclusion.IsPointInsidePolyBody({0.5, 0.5, 0.5}, nullptr), S_OK);  // where two triangles meet
  // The first ray hits the diagonal of the side and is discarded; the second one decides.
  EXPECT_EQ(faces.nbDirections, 2);
  EXPECT_EQ(inclusion.IsPointInsidePolyBody({-0.5, 1, 1}, nullptr), S_FALSE);  // along an edge
  EXPECT_EQ(faces.nbDirections, 2);
}

// Has nothing to hit and serves to reach the directions that the base class supplies.
struct NoFaces : QORIPolyBodyRayFaceIntersectionIterator {
  void Begin(const QORMathPoint&, const QORMathDirection&, const QORPolyBody*) override {}
  QORIPolyBodyRayFaceIntersectionIterator& operator++() override { return *this; }
  bool End() override { return true; }
  const QORIPolyMesh* GetCandidate() override { return nullptr; }
};

TEST(RayDirections, AreFixedObliqueAndDifferent) {
  std::set<std::array<double, 3>> all;
  QORMathDirection direction;
  for (int ray = 0; ray < 40; ++ray) {
    ASSERT_EQ(NoFaces().GetRayDirection({}, nullptr, ray, direction), S_OK);
    EXPECT_NEAR(direction.Norm(), 1.0, 1e-15);
    EXPECT_TRUE(direction.x != 0 && direction.y != 0 && direction.z != 0);
    all.insert({direction.x, direction.y, direction.z});
  }
  EXPECT_EQ(all.size(), 40u);
  // The loop leaves the direction of ray 39 here. Fixed numbers reveal any change to the sequence,
  // which ends with that ray.
  EXPECT_NEAR(direction.x, 0.205547, 1e-6);
  EXPECT_NEAR(direction.y, 0.417547, 1e-6);
  EXPECT_EQ(NoFaces().GetRayDirection({}, nullptr, 40, direction), S_FALSE);
}

TEST(Inclusion, RefusesWhatItCannotAnswer) {
  const auto cube = test::MakeBody(test::Box({0, 0, 0}, {1, 1, 1}));
  const auto bare = zul::SharedPtr<QORBVHTree>::Attach(
      QORBVHTree::New({{QORPolyBoxf(QORMathBox({0, 0, 0}, {1, 1, 1})), 1}}, 16));
  // Scaling by 0 collapses everything into one point and has no inverse.
  const QORMathTransformation flat = QORMathTransformation::Scaling(0.0);
  const QORPolyBodyInclusion inclusion;
  EXPECT_LT(inclusion.IsPointInsidePolyBody({0.5, 0.5, 0.5}, cube.get(), nullptr, 0), 0);
  EXPECT_LT(inclusion.IsPointInsidePolyBody({NAN, 0.5, 0.5}, cube.get()), 0);
  EXPECT_LT(inclusion.IsPointInsidePolyBody({0.5, 0.5, 0.5}, cube.get(), &flat), 0);
  EXPECT_LT(inclusion.IsPointInsidePolyBody({0.5, 0.5, 0.5}, *bare), 0);
  // A null body is no error, unlike the cases above: it simply contains no point.
  EXPECT_EQ(inclusion.IsPointInsidePolyBody({0.5, 0.5, 0.5}, nullptr), S_FALSE);
}

}  // namespace
