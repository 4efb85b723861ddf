/*
 * Measures the distances between bodies and decides whether two bodies are equal, with brute-force
 * distances over soups as the reference. QORPolyBodyDistance fills a layer with a distance, a
 * nearest point, a facet and a location for each vertex of its own copy of the first body, and
 * QORPolyBodyDistanceMin finds the single smallest distance. Both take their operands first and
 * give results after Run; before that their distances read -1. The comparator is tested for its
 * verdict and for the deviations that it leaves on the operands. Codes matter throughout, as
 * S_FALSE stands for unequal and E_FAIL for a refusal.
 */
#include <gtest/gtest.h>

#include "Bodies.h"
#include "PlainDistances.h"
#include "QORPolyBodyDistance.h"
#include "QORPolyBodyDistanceMin.h"
#include "QORPolyBodyGeoComparator.h"
#include "QORPolyBodyVertexDistanceLayerIterator.h"
#include "QORPolyMeshQueries.h"
#include "QORPolyVertexArrayLayer.h"

namespace {

using test::Random;

// Checks the vertex distances, the refinement and the smallest distance for a box and random
// polyhedra.
TEST(BodyComparison, DistancesOfVerticesEqualAllTriangles) {
  Random random(1);
  for (int i = 0; i < test::Cases(30); ++i) {
    const test::Soup first = test::Box({0, 0, 0}, {1, 2, 3}), second = test::RandomPolyhedron(random, 4);
    // Odd rounds limit the sides of the triangles to 0.4, and even rounds leave the mesh as it is.
    const double longest = i % 2 ? 0.4 : 0;
    const auto body = test::MakeBody(first, test::SidesOfBox(first)), other = test::MakeBody(second);
    QORPolyBodyDistance distance;
    distance.SetRefinementLimit(longest);
    ASSERT_EQ(distance.Initialize(body.get(), other.get()), S_OK);
    // A second call is refused while operands are set, and the first ones stay in use.
    EXPECT_EQ(distance.Initialize(body.get(), other.get()), E_FAIL);
    EXPECT_EQ(distance.GetMin(), -1);
    ASSERT_EQ(distance.Run(), S_OK);

    // Attach takes over the reference that GetResult hands out, so it must not be released again.
    const auto layer = zul::SharedPtr<QORPolyBodyVertexDistanceLayer>::Attach(distance.GetResult());
    zul::SharedPtr<QORPolyBody> copy;
    ASSERT_EQ(layer->GetPolyBody(copy), S_OK);
    ASSERT_EQ(layer->ExportToTextureCoordLayer(), S_OK);
    double minimum = HUGE_VAL, maximum = 0;
    int nbVertices = 0;
    for (QORPolyBodyVertexDistanceLayerIterator walk(*copy); !walk.End(); walk.Next(), ++nbVertices) {
      int face = 0, vertex = 0, facet, surface;
      walk.Get(face, vertex);
      QORMathPoint p, projection, corners[3];
      const QORIPolyMesh& mesh = *copy->GetFace(face)->GetMesh();
      mesh.GetVertexPosition(vertex, p);
      double found;
      const double expected = test::Distance(p, second);
      QORPolyBodyVertexDistanceLayer::Location location;
      ASSERT_EQ(layer->GetDistance(face, vertex, found), S_OK);
      ASSERT_NEAR(found, expected, 1e-13);
      layer->GetProjection(face, vertex, projection);
      EXPECT_NEAR(projection.DistanceTo(p), expected, 1e-13);
      layer->GetIdxFacet(face, vertex, facet), layer->GetIdxSurface(face, vertex, surface);
      ASSERT_EQ(surface, 1);
      other->GetFace(1)->GetMesh()->GetTrianglePoints(facet, corners[0], corners[1], corners[2]);
      // Works out the same pair once more from the facet that was reported, so the nearest point
      // and the location can be compared exactly.
      const auto record = QORPolyBodyDistance::PointTriangleDistance(p, corners[0], corners[1], corners[2]);
      EXPECT_EQ(record.closestPoint, projection);
      layer->GetLocation(face, vertex, location);
      EXPECT_EQ(location, record.location);

      QORMathPoint2D color;
      ASSERT_TRUE(mesh.GetLayer(Poly::LayerClass::VertexTextureCoord, "DEFAULT_TC_SET"));
      mesh.GetVertexTextureCoordLayer()->Get(vertex, color);
      // The export scales the distances so that the smallest becomes 0 and the largest 1.
      EXPECT_NEAR(color.x, (found - distance.GetMin()) / (distance.GetMax() - distance.GetMin()), 1e-13);
      minimum = std::min(minimum, found), maximum = std::max(maximum, found);
    }
    EXPECT_EQ(distance.GetMin(), minimum);
    EXPECT_EQ(distance.GetMax(), maximum);
    // The sides of the box have vertices of their own, so they are welded before the mesh can
    // count as closed. Refinement may not change the volume of 1 * 2 * 3 = 6.
    const test::Soup refined = test::Welded(test::ToSoup(*copy));
    EXPECT_TRUE(test::IsManifold(refined));
    EXPECT_NEAR(test::Volume(refined), 6, 1e-12);
    EXPECT_EQ(nbVertices > 24, longest > 0);  // a box has four corners on each side
    for (std::size_t t = 0; longest > 0 && t < refined.triangles.size(); ++t)
      for (int k = 0; k < 3; ++k)
        ASSERT_LE(refined.Corner(t, k).DistanceTo(refined.Corner(t, (k + 1) % 3)), longest);

    QORPolyBodyDistanceMin least;
    EXPECT_EQ(least.GetMinimalDistance(), -1);
    const QORMathTransformation away(QORMathVector(2, 2, 4));
    const test::Soup moved = test::Moved(second, away);
    // The second body is a temporary that ends with this statement, yet Run below must still work.
    ASSERT_EQ(least.Initialize(body.get(), test::MakeBody(moved).get()), S_OK);
    ASSERT_EQ(least.Run(), S_OK);
    EXPECT_NEAR(least.GetMinimalDistance(), test::Distance(first, moved), 1e-13);
    double length;
    QORMathPoint onFirst, onSecond;
    ASSERT_EQ(least.GetResults(length, onFirst, onSecond), S_OK);
    EXPECT_NEAR(onFirst.DistanceTo(onSecond), length, 1e-13);
    // The two points have to lie on their own bodies as well as the right distance apart.
    EXPECT_LE(test::Distance(onFirst, first) + test::Distance(onSecond, moved), 1e-12);

    // With sets of the caller's; the result outlives them.
    using DataSet = zul::SharedPtr<GenericDistanceMinOper_DataSet>;
    const auto ofBody = DataSet::Attach(QORPolyBodyDistanceMin::BuildDetachedDataSet(body.get()));
    // The operands from Initialize are still set. They have to go through Reboot first, after
    // which Run has nothing to work on and fails too.
    EXPECT_EQ(least.AttachDataSets(ofBody.get(), ofBody.get()), E_FAIL);
    least.Reboot();
    EXPECT_EQ(least.Run(), E_FAIL);
    // The same set on both sides must give a distance of 0.
    ASSERT_EQ(least.AttachDataSets(ofBody.get(), ofBody.get()), S_OK);
    ASSERT_EQ(least.Run(), S_OK);
    least.DetachDataSets();
    EXPECT_EQ(least.GetMinimalDistance(), 0);
  }
}

TEST(BodyComparison, TheBorderBelongsToTheTriangle) {
  using Layer = QORPolyBodyVertexDistanceLayer;
  // What counts is where the perpendicular meets the plane. If its foot lies in the triangle,
  // borders and corners included, the location is InTriangle, as for (2, 0, -3). OnBorder means
  // that the foot lies outside and the nearest point had to be moved to the border, as from (2, 2)
  // to (1, 1).
  const struct {
    QORMathPoint point, closest;
    Layer::Location location;
  } cases[] = {{{0.5, 0.5, 3}, {0.5, 0.5, 0}, Layer::InTriangle},
               {{1, 1, 3}, {1, 1, 0}, Layer::InTriangle},
               {{2, 0, -3}, {2, 0, 0}, Layer::InTriangle},
               {{2, 2, 3}, {1, 1, 0}, Layer::OnBorder},
               {{-1, -1, 0}, {0, 0, 0}, Layer::OnBorder}};
  for (const auto& [point, closest, location] : cases) {
    const auto found = QORPolyBodyDistance::PointTriangleDistance(point, {0, 0, 0}, {2, 0, 0}, {0, 2, 0});
    EXPECT_EQ(found.closestPoint, closest);
    EXPECT_EQ(found.squareDistance, point.SquareDistanceTo(closest));
    EXPECT_EQ(found.location, location);
  }
}

/// Shows only what is nearer than 1.
TEST(BodyComparison, LayersCanBeDerivedFrom) {
  // Changes values both on the way in and on the way out, so the export shows whether the base
  // class goes through the virtual methods.
  struct NearLayer final : QORPolyBodyVertexDistanceLayer {
    using QORPolyBodyVertexDistanceLayer::QORPolyBodyVertexDistanceLayer;
    HRESULT GetDistance(int face, int vertex, double& distance) const override {
      const HRESULT result = QORPolyBodyVertexDistanceLayer::GetDistance(face, vertex, distance);
      distance = std::min(distance, 1.0);
      return result;
    }
    HRESULT SetDistance(int face, int vertex, double distance) override {
      return QORPolyBodyVertexDistanceLayer::SetDistance(face, vertex, std::abs(distance));
    }
  };
  NearLayer layer(*test::MakeBody({{{0, 0, 0}, {1, 0, 0}, {0, 1, 0}}, {{0, 1, 2}}}));
  QORPolyBodyVertexDistanceLayer& base = layer;
  // Stored are 0, 0.25 and 7, and read back are 0, 0.25 and 1.
  for (const auto& [vertex, distance] : {std::pair(1, 0.0), {2, -0.25}, {3, 7.0}})
    EXPECT_EQ(base.SetDistance(1, vertex, distance), S_OK);
  ASSERT_EQ(base.ExportToTextureCoordLayer(), S_OK);
  zul::SharedPtr<QORPolyBody> copy;
  layer.GetPolyBody(copy);
  QORMathPoint2D coordinates;
  copy->GetFace(1)->GetMesh()->GetVertexTextureCoordLayer()->Get(2, coordinates);
  // The range runs from 0 to 1, so 0.25 stays 0.25. With the plain values it would run from -0.25
  // to 7, and this vertex would get 0.
  EXPECT_EQ(coordinates, QORMathPoint2D(0.25, 0.25));
}

TEST(BodyComparison, LayerRefusesWhatItDoesNotHave) {
  const test::Soup box = test::Box({0, 0, 0}, {1, 1, 1});
  const auto body = test::MakeBody(box);
  QORPolyBodyVertexDistanceLayer layer(*body);
  QORPolyBodyVertexDistanceLayer::Location location;
  double distance;
  int facet;
  // The body has one face with eight vertices, counted from 1, so these pairs lie just outside on
  // either side.
  for (const auto& [face, vertex] : {std::pair(0, 1), {2, 1}, {1, 0}, {1, 9}, {1, -1}}) {
    EXPECT_EQ(layer.GetLocation(face, vertex, location), E_FAIL);
    EXPECT_EQ(layer.SetDistance(face, vertex, 1), E_FAIL);
  }
  EXPECT_EQ(layer.GetLocation(1, 8, location), S_OK);
  EXPECT_EQ(location, QORPolyBodyVertexDistanceLayer::NotSet);
  EXPECT_EQ(layer.GetDistance(1, 8, distance), S_OK);
  EXPECT_EQ(distance, -1);
  EXPECT_EQ(layer.SetIdxFacet(1, 1, 5), S_OK);
  // A facet of 0 is refused, and the value stored before it must remain.
  EXPECT_EQ(layer.SetIdxFacet(1, 1, 0), E_FAIL);
  layer.GetIdxFacet(1, 1, facet);
  EXPECT_EQ(facet, 5);

  // A constructor has no code to return, so the failure for such a small limit shows in the
  // export.
  QORPolyBodyVertexDistanceLayer endless(*body, 1e-9);
  EXPECT_EQ(endless.ExportToTextureCoordLayer(), E_FAIL);
}

/// The same points and as many triangles, but one pair of neighbours lies on the other diagonal.
test::Soup WithOtherDiagonal(test::Soup soup) {
  // The names are copies, so triangle 0 can be overwritten below while they are still in use.
  const auto [a, b, c] = soup.triangles[0];
  for (auto& triangle : soup.triangles)
    for (int k = 0; k < 3; ++k)
      if (triangle[k] == b && triangle[(k + 1) % 3] == a) {
        const int d = triangle[(k + 2) % 3];
        // With (0, 1, 2) and its neighbour (1, 0, 3), the pair becomes (0, 3, 2) and (3, 1, 2):
        // the shared bar 0-1 gives way to 3-2 and the winding stays.
        soup.triangles[0] = {a, d, c}, triangle = {d, b, c};
        return soup;
      }
  return soup;
}

// Order must not matter to the verdict, while a shift of 1e-8, a dented corner or an additional
// box must.
TEST(BodyComparison, TellsEqualBodies) {
  Random random(3);
  const test::Soup soup = test::RandomPolyhedron(random, 4);
  test::Soup dented = soup, shaken = soup;
  dented.points[5] = dented.points[5] * 0.9;
  for (QORMathPoint& p : shaken.points) p.x += 1e-8;
  const test::Soup withBox = test::Together({soup, test::Box({5, 5, 5}, {6, 6, 6})});
  const auto compare = [&](const test::Soup& other, QORPolyBodyGeoComparator::PBCompareMode mode) {
    QORPolyBodyGeoComparator comparator;
    comparator.SetOperands(test::MakeBody(soup).get(), test::MakeBody(other).get());
    comparator.SetComparatorMode(mode);
    return comparator.Run();
  };
  for (const auto mode :
       {QORPolyBodyGeoComparator::OnVertices, QORPolyBodyGeoComparator::OnVerticesAndCentroids}) {
    EXPECT_EQ(compare(test::Shuffled(soup, random), mode), S_OK);
    EXPECT_EQ(compare(shaken, mode), S_FALSE);
    EXPECT_EQ(compare(dented, mode), S_FALSE);
    EXPECT_EQ(compare(withBox, mode), S_FALSE);
    // The mode itself is the condition: OnVertices is zero. The vertices are the same, so that
    // mode finds the bodies equal, and just the centroids give the other diagonal away.
    EXPECT_EQ(compare(WithOtherDiagonal(soup), mode), mode ? S_FALSE : S_OK);
    // Near 1e18 neighbouring doubles are 128 apart, so the x coordinates of the moved body fall
    // together.
    EXPECT_EQ(compare(test::Moved(soup, QORMathTransformation(QORMathVector(1e18, 0, 0))), mode), S_FALSE);
    EXPECT_EQ(compare({}, mode), E_FAIL);
  }
}

TEST(BodyComparison, LeavesTheDeviationsOnBothBodies) {
  // Two boxes, one a quarter higher: where one has no corner in the other's side, it is a quarter away.
  const auto low = test::MakeBody(test::Box({0, 0, 0}, {1, 1, 1})),
             high = test::MakeBody(test::Box({0, 0, 0.25}, {1, 1, 1.25}));
  QORPolyBodyGeoComparator comparator;
  EXPECT_EQ(comparator.Run(), E_FAIL);
  comparator.SetOperands(low.get(), high.get());
  comparator.AddDeviationLayers("deviation");
  ASSERT_EQ(comparator.Run(), S_FALSE);
  // The corners at z = 0 of the lower box and at z = 1.25 of the upper one are 0.25 away, and the
  // other eight touch a side. Half of 16 corners at 0.25 makes an average of 0.125.
  EXPECT_EQ(comparator.GetMin(), 0);
  EXPECT_EQ(comparator.GetMax(), 0.25);
  EXPECT_EQ(comparator.GetAverage(), 0.125);
  for (const auto& [body, away] : {std::pair(low, 0.0), std::pair(high, 1.25)}) {
    QORIPolyMesh& mesh = *body->GetFace(1)->GetMesh();
    for (const int vertex : QORIPolySurfaceVertexIterator(mesh)) {
      QORMathPoint p;
      double deviation = -1;
      mesh.GetVertexPosition(vertex, p);
      // Has to return the layer that the comparator left under this name. The -1 set above would
      // show if no value were read.
      Poly::AddNewLayer(mesh, "deviation")->Get(vertex, deviation);
      EXPECT_EQ(deviation, p.z == away ? 0.25 : 0);
    }
  }
}

}  // namespace
