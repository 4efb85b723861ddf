#include <gtest/gtest.h>

#include <optional>
#include <set>

#include "Measures.h"
#include "PolyBoolean3DRegions.h"
#include "PolyExactPredicates.h"
#include "PolyWeldPoints.h"
#include "QORPolyMeshArrangement.h"
#include "Soup.h"

namespace {

using Poly::WindingPair;
using test::Soup;

Poly::MeshArrangement::MeshAccess Join(const Soup& a, const Soup& b) {
  Poly::MeshArrangement::MeshAccess triangles;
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

}  // namespace
namespace Poly::MeshArrangement {
static std::ostream& operator<<(std::ostream& out, const Element& e) {
  return out << "corner\0edge\0  inside" + 7 * e.kind << ' ' << e.a << ' ' << e.b;
}
}  // namespace Poly::MeshArrangement
namespace {
using Poly::MeshArrangement::Element;

/// Which part of a triangle holds a point, if any does, asked of the exact point itself.
std::optional<Element> Locate(const Poly::MeshArrangement::MeshAccess& triangles, int t,
                              const Poly::Exact::Point& p) {
  const auto& corners = triangles.corners[t];
  const Poly::Exact::UncachedExplicitPoint a(triangles.Corner(t, 0)), b(triangles.Corner(t, 1)),
      c(triangles.Corner(t, 2));
  if (Poly::Exact::Orient3D(a, b, c, p) != 0) return {};
  const Poly::Exact::Point* points[] = {&a, &b, &c};
  for (const auto orient : {Poly::Exact::Orient2DXY, Poly::Exact::Orient2DXZ, Poly::Exact::Orient2DYZ}) {
    const int turn = orient(a, b, c);
    if (turn == 0) continue;
    std::vector<int> edges;
    for (int k = 0; k < 3; ++k) {
      const int side = turn * orient(*points[k], *points[(k + 1) % 3], p);
      if (side < 0) return {};
      if (side == 0) edges.push_back(k);
    }
    if (edges.empty()) return Element{Element::Inside, t};
    if (edges.size() == 2)
      return Element{Element::Corner, corners[edges[0] == 0 && edges[1] == 2 ? 0 : edges[1]]};
    const auto [low, high] = std::minmax(corners[edges[0]], corners[(edges[0] + 1) % 3]);
    return Element{Element::Edge, low, high};
  }
  return {};
}

/// Every point names all input elements on which it lies, every triangle the pieces that make it up.
TEST(Arrangement, FiliationOfPointsAndPieces) {
  test::Random random(1);
  const auto corner = [&] {
    return QORMathPoint(test::UniformInt(random, 0, 3), test::UniformInt(random, 0, 3),
                        test::UniformInt(random, 0, 3));
  };
  for (int i = 0; i < test::Cases(1000); ++i) {
    Soup soups[2];
    for (Soup& soup : soups) do
        soup = test::Tetrahedron(corner(), corner(), corner(), corner());
      while (test::Volume(soup) == 0);
    Poly::MeshArrangement::MeshAccess triangles = Join(soups[0], soups[1]);
    triangles.keepsCancelled = triangles.keepsFiliation = true;
    const QORPolyMeshArrangement arrangement(triangles, Poly::AllThreads);
    const auto& filiation = arrangement.GetFiliation();

    for (int point = 0; point < arrangement.GetNbPoints(); ++point) {
      std::set<Element> expected;
      if (arrangement.IsInputPoint(point)) expected.insert({Element::Corner, point});
      for (int t = 0; t < triangles.Size(); ++t)
        if (const auto element = Locate(triangles, t, QORPolyMeshArrangement::ExactPoint(arrangement, point)))
          expected.insert(*element);
      const auto elements = filiation.GetElements(point);
      ASSERT_EQ(std::set<Element>(elements.begin(), elements.end()), expected) << i;
    }
    for (int t = 0; t < triangles.Size(); ++t) {
      const auto area = [&](const std::array<int, 3>& corners) {
        const QORMathPoint &a = arrangement.GetPosition(corners[0]), &b = arrangement.GetPosition(corners[1]),
                           &c = arrangement.GetPosition(corners[2]);
        return ((b - a) ^ (c - a)).Norm() / 2;
      };
      double sum = 0;
      for (int piece : filiation.GetPieces(t)) sum += area(arrangement.GetPiece(piece).corners);
      ASSERT_NEAR(sum, area(triangles.corners[t]), 1e-12) << i;
    }
  }
}

TEST(Arrangement, IsTheSameOnAnyNumberOfThreads) {
  test::Random random(2);
  for (int i = 0; i < test::Cases(20); ++i) {
    const auto triangles = Join(test::RandomPolyhedron(random, 8), test::RandomPolyhedron(random, 8));
    const QORPolyMeshArrangement one(triangles, Poly::CallingThread), many(triangles, Poly::AllThreads);
    ASSERT_EQ(one.GetNbPieces(), many.GetNbPieces());
    ASSERT_EQ(one.GetNbPoints(), many.GetNbPoints());
    const Poly::Boolean3D::Regions oneRegions(one, Poly::CallingThread), manyRegions(many, Poly::AllThreads);
    for (int piece = 0; piece < one.GetNbPieces(); ++piece) {
      ASSERT_EQ(one.GetPiece(piece).corners, many.GetPiece(piece).corners);
      ASSERT_EQ(oneRegions.InFrontOf(piece), manyRegions.InFrontOf(piece));
      ASSERT_EQ(oneRegions.Behind(piece), manyRegions.Behind(piece));
    }
    for (int point = 0; point < one.GetNbPoints(); ++point)
      ASSERT_EQ(one.GetPosition(point), many.GetPosition(point));
  }
}

}  // namespace
