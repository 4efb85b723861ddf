#include <gtest/gtest.h>

#include <functional>

#include "Measures.h"
#include "PolyBoolean3DBoundary.h"
#include "PolyExceptionHR.h"
#include "PolyWeldPoints.h"
#include "QORPolyMeshArrangement.h"
#include "Soup.h"

namespace {

using Poly::WindingPair;
using test::Soup;

Poly::MeshArrangement::Triangles Join(const Soup& a, const Soup& b) {
  Poly::MeshArrangement::Triangles triangles;
  const int shift = static_cast<int>(a.points.size());
  triangles.points = a.points;
  triangles.points.insert(triangles.points.end(), b.points.begin(), b.points.end());
  triangles.corners = a.triangles;
  for (const auto& t : b.triangles) triangles.corners.push_back({t[0] + shift, t[1] + shift, t[2] + shift});
  triangles.multiplicities.assign(a.triangles.size(), {1, 0});
  triangles.multiplicities.resize(triangles.corners.size(), {0, 1});
  const std::vector<int> welded = Poly::WeldPoints(triangles.points);
  for (auto& t : triangles.corners)
    for (int& corner : t) corner = welded[corner];
  return triangles;
}

Soup Combine(const Soup& a, const Soup& b, const std::function<bool(WindingPair)>& rule) {
  const QORPolyMeshArrangement arrangement(Join(a, b), Poly::CallingThread);
  const Poly::Boolean3D::Regions regions(arrangement, Poly::CallingThread);
  const std::vector<WindingPair> windings = regions.ComputeWindings();
  if (windings.empty()) throw std::runtime_error("not closed");
  std::vector<bool> isInside;
  for (WindingPair w : windings) isInside.push_back(rule(w));
  const auto boundary = Poly::Boolean3D::MakeBoundary(arrangement, regions, isInside, 0.0);
  Soup result{boundary.points, {}};
  for (const auto& t : boundary.triangles) result.triangles.push_back(t.corners);
  return result;
}

TEST(Arrangement, VolumesOfTwoBodies) {
  test::Random random(1);
  for (int i = 0; i < test::Cases(200); ++i) {
    const Soup a = test::RandomHull(random, 4 + i % 20), b = test::RandomHull(random, 4 + i % 7);
    const double va = test::Volume(a), vb = test::Volume(b);
    const Soup both = Combine(a, b, [](WindingPair w) { return w.first > 0 && w.second > 0; });
    const Soup any = Combine(a, b, [](WindingPair w) { return w.first > 0 || w.second > 0; });
    const Soup less = Combine(a, b, [](WindingPair w) { return w.first > 0 && w.second == 0; });
    EXPECT_NEAR(test::Volume(both) + test::Volume(any), va + vb, 1e-12) << i;
    EXPECT_NEAR(test::Volume(less), va - test::Volume(both), 1e-12) << i;
    EXPECT_TRUE(test::IsClosed(any));
    EXPECT_TRUE(test::IsClosed(both));
    EXPECT_TRUE(test::IsClosed(less));
  }
}

}  // namespace
