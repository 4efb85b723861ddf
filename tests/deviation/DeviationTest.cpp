/*
 * Checks the signed distances that the deviation operators write into a map, one entry for each
 * point of a cloud, against plain searches over the triangles. The helpers make solids and points
 * that are hard to get right, such as wedges, slivers and points close to an edge. A test calls
 * Initialize with a cloud and a tree or one of its nodes, then Run, and reads the map, the
 * extremes or what an observer was told. The last test fills maps by hand to check their
 * statistics.
 */
#include <gtest/gtest.h>

#include <optional>

#include "Bodies.h"
#include "PlainDistances.h"
#include "QOR3DPointSetKDTree.h"
#include "QORPolyBVHAttribute.h"
#include "QORPolyBodyBVHTreeBuilder.h"
#include "QORPolyBodyDeviation.h"
#include "QORPolyDeviationCellPointObserver.h"
#include "QORSoftwareConfiguration.h"

namespace {

using test::Random;

/// Distance to the nearest of all triangles, negative inside.
double SignedDistance(const test::Soup& solid, const QORMathPoint& p) {
  return test::Distance(p, solid) * (test::WindingNumber(solid, p) > 0.5 ? -1 : 1);
}

QORMathPoint RandomPoint(Random& random, double size) {
  const auto draw = [&] { return test::Uniform(random, -size, size); };
  return {draw(), draw(), draw()};
}

/// Close to corners, edges and triangles of the solid, down to that distance, and anywhere.
std::vector<QORMathPoint> RandomPoints(Random& random, const test::Soup& solid, int count, double closest) {
  std::vector<QORMathPoint> points;
  for (int i = 0; i < count; ++i) {
    const int t = test::UniformInt(random, 0, static_cast<int>(solid.triangles.size()) - 1);
    // By i % 4: 0 takes corner 0 itself, 1 a place on the edge from corner 0 to 1, 2 a place
    // within the triangle, 3 again a place on that edge, but moved far off below. Drawing w up to
    // 1 - v keeps the three weights from going negative.
    const double v = i % 4 ? test::Uniform(random, 0, 1) : 0;
    const double w = i % 4 == 2 ? test::Uniform(random, 0, 1 - v) : 0;
    const QORMathPoint onSolid =
        solid.Corner(t, 0) * (1 - v - w) + solid.Corner(t, 1) * v + solid.Corner(t, 2) * w;
    // A random exponent spreads the distances evenly over the decades: with closest = 1e-6 an
    // exponent of 0.5 gives 1e-3.
    const double away = i % 4 == 3 ? 1.5 : std::pow(closest, test::Uniform(random, 0, 1));
    QORMathVector direction = RandomPoint(random, 1).ToVector();
    // Across an edge: from a corner this leads to where the edge just ends to be the nearest.
    if (i % 8 < 4) direction = direction ^ (solid.Corner(t, 1) - solid.Corner(t, 0));
    points.push_back(onSolid + direction.Normalized() * away);
  }
  return points;
}

/// Cuts some triangles in two while their neighbours stay whole: corners lie on edges. With a height, they
/// lie that part of the triangle beside the edge, and a sliver fills the gap.
test::Soup WithCornersOnEdges(test::Soup solid, std::optional<double> height = {}) {
  for (std::size_t t = 0, count = solid.triangles.size(); t < count; t += 2) {
    // A copy, because triangles[t] is overwritten below and push_back can move the array. The
    // count was taken before the loop, so appended triangles are not cut again.
    const auto [a, b, c] = solid.triangles[t];
    const int middle = static_cast<int>(solid.points.size());
    const QORMathPoint onEdge = (solid.points[a] + solid.points[b]) * 0.5;
    solid.points.push_back(onEdge + (solid.points[c] - onEdge) * height.value_or(0));
    solid.triangles[t] = {a, middle, c};
    solid.triangles.push_back({middle, b, c});
    if (height) solid.triangles.push_back({a, b, middle});
  }
  return solid;
}

test::Soup RandomSolid(Random& random, int kind) {
  // A thin wedge lying on its back: the plane that is farthest from a point above its tip has it on the wrong
  // side.
  if (kind == 0)
    return test::Tetrahedron({0, 0, 0}, {0.01, 0.05, -0.01}, {-0.01, 0.05, -0.01}, {0, 1, -0.01});
  if (kind == 1) return WithCornersOnEdges(test::RandomHull(random, 8));
  if (kind == 2) {
    // The smallest heights, near 1e-17, are below the rounding of a double beside 1, so the new
    // corner may fall back onto the edge and leave a sliver without area.
    const double height = std::pow(10, test::Uniform(random, -17, -6));
    return WithCornersOnEdges(test::RandomHull(random, 6), height);
  }
  if (kind == 3) return test::RandomPolyhedron(random, 5);
  return test::Sphere({0, 0, 0}, 0.01, 3);  // far from the origin, boxes around its triangles are coarse
}

TEST(Deviation, EqualsAllTrianglesWithTheSideOfTheWindingNumber) {
  Random random(1);
  for (int i = 0; i < test::Cases(200); ++i) {
    SCOPED_TRACE(i);
    // Each kind serves five rounds in a row, 0 to 4 the wedge, 5 to 9 the next, and so on. The
    // first of each five is the far one, so a kind is seen both far from the origin and near it.
    const test::Soup solid = RandomSolid(random, i / 5 % 5);
    // Every fifth body stands far from the origin.
    const QORMathTransformation away(QORMathVector(i % 5 ? 0 : 1e5, 0, 0));
    // At 1e5 neighbouring doubles are about 1.5e-11 apart, so a tolerance of 1e-13 could not hold
    // there.
    const double rounding = i % 5 ? 1e-13 : 1e-9;
    // The determinant is 1 * -2 * 0.5 = -1: every third round mirrors the body and scales it
    // unevenly, so a distance taken in the body's own frame would be wrong.
    const QORMathTransformation stretch(QORMath3x3Matrix({1, 0.2, 0}, {0, -2, 0}, {0, 0, 0.5}), {1, 2, 3});
    const QORMathTransformation inTree = away * test::RandomMotion(random);
    const QORMathTransformation placement = test::RandomMotion(random);
    const QORMathTransformation position = i % 3 ? test::RandomMotion(random) : stretch;
    // The rightmost acts first: inTree goes into the tree when it is built, placement is given to
    // Initialize and position to Run. The reference needs them in that order.
    const test::Soup placed = test::Moved(solid, position * placement * inTree);
    // The least step off the solid is a million times the tolerance, 1e-7 near the origin and 1e-3
    // far from it; closer to the surface, rounding could decide the side.
    const std::vector<QORMathPoint> points = RandomPoints(random, placed, 400, 1e6 * rounding);

    const QOR3DPointSetKDTree cloud(points);
    const auto tree = QORPolyBodyBVHTreeBuilder().Run(test::MakeBody(solid).get(), &inTree);
    QORPolyDeviation deviation;
    ASSERT_EQ(deviation.Initialize(&cloud, tree.get(), &placement), S_OK);
    ASSERT_EQ(deviation.Run(&position), S_OK);
    const auto map = deviation.GetDeviationMap();
    std::vector<double> distances;
    for (std::size_t k = 0; k < points.size(); ++k) {
      const double expected = SignedDistance(placed, points[k]);
      ASSERT_NEAR((*map)[k], expected, rounding) << k << points[k];
      EXPECT_NEAR((*map)(k).DistanceTo(points[k]), std::abs(expected), rounding);
      distances.push_back((*map)[k]);
    }
    const auto [least, most] = std::minmax_element(distances.begin(), distances.end());
    EXPECT_EQ(deviation.GetMin(), *least);
    EXPECT_EQ(deviation.GetMax(), *most);

    // The run without a position comes between, so the last one cannot pass by leaving the first
    // results in the map. On the calling thread it has to give the same doubles, without
    // tolerance.
    ASSERT_EQ(deviation.Run(), S_OK);
    ASSERT_EQ(deviation.Run(&position, Poly::CallingThread), S_OK);
    for (std::size_t k = 0; k < points.size(); ++k) ASSERT_EQ((*map)[k], distances[k]);
  }
}

TEST(Deviation, ProjectionsAreFoundOnTheFacesOfTheBody) {
  Random random(2);
  const test::Soup box = test::Box({0, 0, 0}, {1, 1, 1});
  const auto body = test::MakeBody(box, test::SidesOfBox(box));
  for (int i = 0; i < test::Cases(40); ++i) {
    const QORMathTransformation inTree = test::RandomMotion(random), placement = test::RandomMotion(random);
    const auto tree = QORPolyBodyBVHTreeBuilder().Run(body.get(), &inTree);
    // Around the box: how many coordinates lie outside tells what the point is nearest to.
    std::vector<QORMathPoint> inBody, points;
    for (int k = 0; k < 200; ++k) {
      inBody.push_back(RandomPoint(random, 1) + QORMathVector(0.5, 0.5, 0.5));
      points.push_back(placement * inTree * inBody.back());
    }
    const QOR3DPointSetKDTree cloud(points);
    QORPolyDeviation deviation;
    QORPolyDeviationCellPointObserver observer;
    QORPolyCellPoint at;
    EXPECT_EQ(observer.GetPolyCellPoint(0, at), E_FAIL);
    deviation.SetObserver(&observer);
    deviation.SetInfiniteValue(0.3);
    deviation.Initialize(&cloud, tree.get(), &placement);
    ASSERT_EQ(deviation.Run(), S_OK);
    const auto map = deviation.GetDeviationMap();
    for (std::size_t k = 0; k < points.size(); ++k) {
      int nbOutside = 0;
      QORMathPoint nearest = inBody[k];
      for (int axis = 0; axis < 3; ++axis) {
        // Clamping leaves a coordinate within the box untouched, so the exact comparison counts
        // those that moved: (1.2, 0.5, -0.1) becomes (1, 0.5, 0) with two outside, which means an
        // edge.
        nearest[axis] = std::clamp(nearest[axis], 0.0, 1.0);
        nbOutside += nearest[axis] != inBody[k][axis];
      }
      // For a point within the box the clamped point is the point itself, not its projection on
      // the surface.
      if (nbOutside == 0) continue;
      const bool isNear = nearest.DistanceTo(inBody[k]) < 0.3;
      ASSERT_EQ(map->IsValid(k), isNear);
      ASSERT_EQ(observer.GetPolyCellPoint(k, at), isNear ? S_OK : S_FALSE);
      if (!isNear) continue;
      zul::SharedPtr<QORPolyBody> owner;
      QORMathTransformation position;
      QORMathPoint found;
      EXPECT_EQ(observer.GetPolyBody(k, owner), S_OK);
      EXPECT_EQ(observer.GetPolyBodyPosition(k, position), S_OK);
      EXPECT_EQ(owner, body);
      // The position is the one the tree was built with, without the placement given to
      // Initialize, so the place found on the mesh compares with nearest in the frame of the body.
      EXPECT_EQ(position, inTree);
      ASSERT_EQ(at.point.GetPosition(*at.cell->CastToFace()->GetMesh(), found), S_OK);
      EXPECT_LT(found.DistanceTo(nearest), 1e-14);
      if (nbOutside > 1) {  // else on a side, or on its diagonal
        EXPECT_EQ(at.point.GetType(), 4 - nbOutside);
      }
    }
  }
}

/// Two cubes side by side as two volumes with a wall between them; some faces turn their back to the outside.
TEST(Deviation, SidesFollowTheVolumesOfTheBody) {
  Random random(3);
  const auto body = QORPolyBody::NewNative(true);
  QORPolyVolume* const volumes[] = {body->MakeVolume(), body->MakeVolume()};
  for (int k = 0; k < 2; ++k) {
    const test::Soup cube = test::Box({k + 0., 0, 0}, {k + 1., 1, 1});
    for (std::size_t t = 0; t < cube.triangles.size(); ++t) {
      // The wall at x = 1 is a side of both cubes. It is made once, with the first cube, and given
      // to the second volume with the opposite orientation.
      const bool isWall = cube.Corner(t, 0).x == 1 && cube.Corner(t, 1).x == 1 && cube.Corner(t, 2).x == 1;
      if (isWall && k == 1) continue;
      const test::Soup triangle{cube.points, {cube.triangles[t]}};
      // Each triangle becomes a face of its own. Every third one is stored reversed and entered
      // with -1, so seen from its volume it still faces outward.
      const int orientation = t % 3 ? 1 : -1;
      QORPolyFace* const face =
          body->MakeFace(test::MakeMesh(orientation > 0 ? triangle : test::Reversed(triangle)).get());
      body->VolumeAddFace(volumes[k], face, orientation);
      if (isWall) body->VolumeAddFace(volumes[1], face, -orientation);
    }
  }
  // The wall counts for the distance but not for the side: (0.9, 0.5, 0.5) lies 0.1 from it and
  // inside the whole, so -0.1 is expected.
  const test::Soup whole = test::Box({0, 0, 0}, {2, 1, 1}), all = test::ToSoup(*body);
  const std::vector<QORMathPoint> points = RandomPoints(random, all, test::Cases(4000), 1e-6);
  const QOR3DPointSetKDTree cloud(points);
  QORPolyDeviation deviation;
  ASSERT_EQ(deviation.Initialize(&cloud, QORPolyBodyBVHTreeBuilder().Run(body.get()).get()), S_OK);
  ASSERT_EQ(deviation.Run(), S_OK);
  for (std::size_t k = 0; k < points.size(); ++k)
    ASSERT_NEAR((*deviation.GetDeviationMap())[k],
                std::copysign(test::Distance(points[k], all), SignedDistance(whole, points[k])), 1e-14);
}

TEST(Deviation, ToOneFaceWithAnObserver) {
  struct Observer final : QORPolyDeviationObserver {
    HRESULT answer = S_OK;
    bool isPlaced = false, marksFirst = false;
    std::vector<test::Triangle> triangles;
    QORPolyDeviationMap* map = nullptr;

    HRESULT AfterInitialize(const QOR3DPointSetKDTree&, QORPolyDeviationMap& map_) override {
      map = &map_;
      return S_OK;
    }
    HRESULT Finish() override {
      // Changes the distance of point 0 at the end of a run, so GetMax shows whether the extremes
      // are taken after Finish.
      if (marksFirst) (*map) ^ 0 = 100;
      return S_OK;
    }
    HRESULT BeforeRun(const QORMathTransformation* placement) override {
      isPlaced = placement;
      return answer;
    }
    // The index of the point is dropped, so the test relies on one call for each point, in order:
    // triangles[k] is later read as the one nearest to point k.
    void Update(std::size_t, std::size_t triangle, const QORBVHNodeConst& leaf) override {
      const test::Soup ofLeaf = test::ToSoup(*QORPolyBVHAttribute::Get(leaf)->GetSurface()->CastToTriMesh());
      triangles.push_back(test::GetTriangle(ofLeaf, triangle));
    }
  } observer;

  Random random(4);
  const test::Soup rock = test::RandomPolyhedron(random, 4);
  std::vector<int> faces(rock.triangles.size());
  std::fill(faces.begin() + 50, faces.end(), 1);
  const auto tree = QORPolyBodyBVHTreeBuilder().Run(test::MakeBody(rock, faces).get());
  const QORBVHNodeConst* const node = tree->GetRoot()->GetChild(1);
  const test::Soup face = test::ToSoup(*QORPolyBVHAttribute::Get(*node)->GetFace()->GetMesh());
  const std::vector<QORMathPoint> points = RandomPoints(random, rock, 200, 1e-3);
  const QOR3DPointSetKDTree cloud(points);
  QORPolyDeviation deviation;
  deviation.SetObserver(&observer);
  ASSERT_EQ(deviation.Initialize(&cloud, node), S_OK);

  // A run that is refused leaves nothing behind.
  const QORMathTransformation away(QORMathVector(5, 0, 0));
  observer.answer = E_ABORT;
  EXPECT_EQ(deviation.Run(&away), E_ABORT);
  EXPECT_TRUE(observer.isPlaced);
  observer.answer = S_OK;
  ASSERT_EQ(deviation.Run(), S_OK);
  EXPECT_FALSE(observer.isPlaced);
  ASSERT_EQ(observer.triangles.size(), points.size());
  for (std::size_t k = 0; k < points.size(); ++k) {
    // One face of the rock bounds no volume, so only the size of the distance is compared.
    EXPECT_NEAR(std::abs((*deviation.GetDeviationMap())[k]), test::Distance(points[k], face), 1e-14);
    EXPECT_NEAR(test::Distance(points[k], observer.triangles[k]), test::Distance(points[k], face), 1e-14);
  }
  observer.marksFirst = true;
  ASSERT_EQ(deviation.Run(), S_OK);
  EXPECT_EQ(deviation.GetMax(), 100);
}

TEST(Deviation, OptionsAndBadInput) {
  const auto tree = QORPolyBodyBVHTreeBuilder().Run(test::MakeBody(test::Box({0, 0, 0}, {1, 1, 1})).get());
  // Beside the unit cube the first point is exactly 1 away from the side x = 1, the second 5e-7
  // off a corner, and the third on that side, 1e-4 from its edge at z = 0.
  const std::vector<QORMathPoint> points = {{2, 0.3, 0.5}, {1 + 5e-7, 1, 1}, {1, 0.5, 1e-4}};
  const QOR3DPointSetKDTree cloud(points);
  QORPolyDeviation deviation;
  EXPECT_EQ(deviation.Run(), E_FAIL);
  EXPECT_EQ(deviation.GetMin(), -1);
  EXPECT_EQ(deviation.Initialize(nullptr, tree.get()), E_FAIL);
  EXPECT_EQ(deviation.Initialize(&cloud, QORPolyBodyBVHTreeBuilder().Run(QORPolyBody::New().get()).get()),
            E_FAIL);
  const std::vector<QORMathPoint> broken = {{0, NAN, 0}};
  const QOR3DPointSetKDTree brokenCloud(broken), emptyCloud({});
  EXPECT_EQ(deviation.Initialize(&brokenCloud, tree.get()), E_FAIL);
  EXPECT_EQ(deviation.Initialize(&emptyCloud, tree.get()), S_OK);
  EXPECT_EQ(deviation.Run(), S_FALSE);

  ASSERT_EQ(deviation.Initialize(&cloud, tree.get()), S_OK);
  const auto map = deviation.GetDeviationMap();
  deviation.SetInfiniteValue(1);  // a point exactly that far is out, but not for the other operator
  EXPECT_EQ(deviation.Run(), S_OK);
  EXPECT_FALSE(map->IsValid(0));
  EXPECT_NEAR((*map)[1], 5e-7, 1e-15);
  EXPECT_EQ((*map)(2), points[2]);
  QORPolyBodyDeviation other;
  other.SetInfiniteValue(1);
  ASSERT_EQ(other.Initialize(&cloud, tree.get()), S_OK);
  EXPECT_EQ(other.Run(), S_OK);
  EXPECT_EQ(other.GetMax(), 1);

  deviation.MatchVertices(true);
  const QORSoftwareConfiguration latest;
  EXPECT_EQ(QORPolyDeviationUtils::GetDeviationLevel(nullptr), QORPolyDeviationUtils::Plain);
  deviation.SetLevel(QORPolyDeviationUtils::GetDeviationLevel(&latest));
  EXPECT_EQ(deviation.Run(), S_OK);
  EXPECT_NEAR((*map)[1], 5e-7, 1e-15) << "only equal coordinates match";
  // The third point lies on the side, so its distance stays 0, yet its projection is now the place
  // on the edge 1e-4 away; in the run above it was the point itself.
  EXPECT_EQ((*map)[2], 0);
  EXPECT_EQ((*map)(2), QORMathPoint(1, 0.5, 0));

  deviation.SetInfiniteValue(1e-9);
  const QORMathTransformation away(QORMathVector(5, 0, 0)), nowhere(QORMathVector(NAN, 0, 0));
  EXPECT_EQ(deviation.Run(&nowhere), E_FAIL);
  // The body now stands between x = 5 and 6, so no point is within 1e-9. The extremes are then
  // NAN, unlike the -1 before the first run, and need isnan because NAN does not equal itself.
  EXPECT_EQ(deviation.Run(&away), S_FALSE);
  EXPECT_TRUE(std::isnan(deviation.GetMin()) && std::isnan(deviation.GetMax()));
}

TEST(Deviation, Statistics) {
  const auto fill = [](std::initializer_list<double> distances) {
    const auto map =
        zul::MakeShared<QORPolyDeviationMap>(distances.size() + 1);  // the last one stays invalid
    std::size_t i = 0;
    for (const double distance : distances) *map ^ i++ = distance;
    return map;
  };
  const auto ten = fill({3, 1, 4, 0, 5, 9, 2, 6, 8, 7})->GetStatisticalData(true);
  // Of the sorted values 0 to 9, decile k is the one at index k. The median is an element too, 5,
  // and not 4.5, the mean of the middle two.
  for (int k = 1; k <= 9; ++k) EXPECT_EQ(ten.deciles[k - 1], k);
  EXPECT_EQ(ten.median, 5);
  const auto two = fill({-2, 2});
  // With true the signs count: -2 and 2 average to 0 and deviate by the root of (4 + 4) / 2 = 2,
  // divided by the count and not by one less. With false both count as 2, so nothing deviates.
  EXPECT_EQ(two->GetStatisticalData(true).average, 0);
  EXPECT_EQ(two->GetStatisticalData(true).standardDeviation, 2);
  EXPECT_EQ(two->GetStatisticalData(false).minimum, 2);
  EXPECT_EQ(two->GetStatisticalData(false).standardDeviation, 0);
  EXPECT_EQ(two->GetStatisticalData(true).deciles[8], 2);
  EXPECT_EQ(fill({})->GetStatisticalData(true).average, 0);
  EXPECT_EQ(fill({})->GetStatisticalData(true).maximum, -1);
}

}  // namespace
