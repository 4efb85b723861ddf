/*
 * Compares mesh arrangements, which cut triangles along their intersections into pieces, with
 * slower or independent ways to the same result. Whole arrangements are held against rational
 * arithmetic, the comparisons inside one triangle against exact predicates, and the quick cutter
 * against the general triangulator. Further tests limit the points made by coplanar faces, read
 * the timing output and compare one thread with many. Join makes the input for those that need two
 * soups in one, with a separate winding count for each.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <set>
#include <sstream>

#include "PolyExactPredicates.h"
#include "PolyMeshArrangementContactGraph.h"
#include "PolyMeshArrangementCoordinateInterface.h"
#include "PolyMeshArrangementSeams.h"
#include "PolyMeshArrangementTriangleCutter.h"
#include "PolyWeldPoints.h"
#include "QORPolyMeshArrangement.h"
#include "QORPolyPolygon2D.h"
#include "QORPolyTriangleIntersector.h"
#include "RationalPoints.h"

namespace {

using Poly::WindingPair;
using test::Soup;

Poly::MeshArrangement::MeshAccess Join(const Soup& a, const Soup& b) {
  Poly::MeshArrangement::MeshAccess triangles;
  // Points of b follow those of a: if a has 8 points, the triangle {0, 1, 2} of b becomes {8, 9,
  // 10}.
  const int shift = static_cast<int>(a.points.size());
  triangles.points = a.points;
  triangles.points.insert(triangles.points.end(), b.points.begin(), b.points.end());
  triangles.corners = a.triangles;
  for (const auto& t : b.triangles) triangles.corners.push_back({t[0] + shift, t[1] + shift, t[2] + shift});
  triangles.multiplicities.assign(a.triangles.size(), {1, 0});
  // resize fills only the new places, so triangles of a keep {1, 0} and those of b get {0, 1}.
  triangles.multiplicities.resize(triangles.corners.size(), {0, 1});
  // Gives the number to use for each point, so that corners of a and b in one place become one
  // vertex.
  const std::vector<int> welded = Poly::WeldPoints(triangles.points);
  for (auto& t : triangles.corners)
    for (int& corner : t) corner = welded[corner];
  return triangles;
}

/// No point has two numbers, no piece has a point on it but its corners, and every input triangle is made up
/// of pieces that carry the sum of all that lies on them, however large.
TEST(Arrangement, AgreesWithRationals) {
  test::Random random(1);
  for (int i = 0; i < test::Cases(500); ++i) {
    SCOPED_TRACE(i);
    const Soup soup = test::CrowdedTriangles(random);
    Poly::MeshArrangement::MeshAccess input = Join(soup, {});
    // Pieces whose sum is zero have to stay as well, or the areas added up below would fall short
    // of the whole triangle.
    input.keepsCancelled = true;
    for (WindingPair& m : input.multiplicities)
      m = {test::UniformInt(random, -99999, 99999), test::UniformInt(random, -99999, 99999)};
    const QORPolyMeshArrangement arrangement(input, Poly::CallingThread);

    std::vector<test::RationalPoint> at;
    for (int point = 0; point < arrangement.GetNbPoints(); ++point)
      at.push_back(test::ToRational(QORPolyMeshArrangement::ExactPoint(arrangement, point)));
    // A set drops equal points, so a smaller one would mean that two numbers stand for one place.
    ASSERT_EQ(at.size(), std::set(at.begin(), at.end()).size());

    const auto triangles = test::ToRational(soup);
    // For each input triangle, the points inside it or on its border.
    std::vector<std::set<int>> on(triangles.size());
    for (std::size_t t = 0; t < triangles.size(); ++t)
      for (int point = 0; point < std::ssize(at); ++point)
        if (triangles[t].Locate(at[point]) >= 0) on[t].insert(point);
    std::vector<test::Rational> areas(triangles.size());
    for (const auto& [corners, multiplicity, origin] : arrangement.GetPieces()) {
      const auto [a, b, c] = corners;
      const test::RationalTriangle piece(at[a], at[b], at[c]);
      // Only points on the triangle of origin are tried. Those that also lie on the piece must be
      // its corners.
      for (int point : on[origin])
        ASSERT_EQ(point == a || point == b || point == c, piece.Locate(at[point]) >= 0);
      WindingPair sum;
      for (std::size_t t = 0; t < triangles.size(); ++t) {
        // A piece lies on triangle t if all its corners do, as a triangle is convex. Pieces shared
        // by coplanar triangles count for each of them.
        if (!std::ranges::includes(on[t], std::set{a, b, c})) continue;
        const test::Rational area = triangles[t].AreaOf(at[a], at[b], at[c]);
        areas[t] += abs(area);
        // The sign tells whether the piece faces the same way as triangle t. If not, a
        // multiplicity of (3, -2) adds (-3, 2).
        sum += input.multiplicities[t] * sgn(area);
      }
      ASSERT_EQ(sum, multiplicity);
    }
    // The areas are shares of the input triangle. With rationals they add up to 1 without any
    // tolerance.
    for (const test::Rational& area : areas) ASSERT_EQ(1, area);
  }
}

/// Corners and crossings on a small grid, some of them off by a unit in the last place, so that doubles alone
/// cannot tell how many of them lie to each other.
TEST(Arrangement, PointsInATriangleAreComparedExactly) {
  using namespace Poly::MeshArrangement;
  test::Random random(5);
  int nbOnOneLine = 0;
  for (int i = 0; i < test::Cases(2000); ++i) {
    SCOPED_TRACE(i);
    // Scales are 2^-500, 2^-250, 1, 2^250 and 2^500. At the outer ones a product of three
    // coordinates leaves the range of doubles.
    const double scale = std::ldexp(1.0, 250 * (i % 5 - 2)), shift = i % 3 == 0 ? 1e5 : 0;
    const auto coordinate = [&] {
      const double x = shift + test::UniformInt(random, 0, 6) / 3.0;
      // One value in four moves up to the next double. The scale is a power of two, so multiplying
      // by it keeps that difference.
      return scale * (test::UniformInt(random, 0, 3) == 0 ? std::nextafter(x, 9e9) : x);
    };
    MeshAccess mesh;
    mesh.points = {{}, {scale, 0, 0}, {0, scale, 0}};
    mesh.corners = {{0, 1, 2}};
    QORPolyPolygon2D polygon;
    CoordinateInterface coordinates(polygon, mesh);
    std::vector<QORPolyVertex2D*> vertices;
    std::vector<VertexKey> keys;
    for (int point = 3; point < 11; ++point) {
      mesh.points.push_back({coordinate(), coordinate(), 0});
      keys.push_back(VertexKey::OfInput(point));
    }
    for (int point = 3; point < 8; ++point) {
      // Crosses the line through two points with the line through the next two, in the plane of
      // triangle 0. The last round takes 7, 8 and 9, 10, the end of the points.
      const VertexKey key = VertexKey::OfCrossing(0, BarSupport::OfEdge(point, point + 1),
                                                  BarSupport::OfEdge(point + 2, point + 3));
      // Parallel lines have no crossing, so the number of keys varies between 8 and 13.
      if (VertexPoint(mesh, key).Get().IsValid()) keys.push_back(key);
    }
    coordinates.Reset(0);
    for (const VertexKey& key : keys) {
      // All vertices get the same default position. Their real place comes from Define, which has
      // to be called in the order of the vertices, so that vertex n goes with key n.
      polygon.AddVertex(QORMathPoint2D(), vertices.emplace_back());
      coordinates.Define(key);
    }
    for (int n = 0; n < 60; ++n) {
      const auto any = [&] { return test::UniformInt(random, 0, static_cast<int>(keys.size()) - 1); };
      const int a = any(), b = any(), c = any();
      const VertexPoint p(mesh, keys[a]), q(mesh, keys[b]), r(mesh, keys[c]);
      const int turn = Poly::Exact::Orient2DXY(p, q, r);
      // Counts only triples of three different keys, since a repeated one is level by itself.
      nbOnOneLine += turn == 0 && a != b && b != c && c != a;
      ASSERT_EQ(turn, coordinates.Orientation(vertices[a], vertices[b], vertices[c]));
      ASSERT_EQ(Poly::Exact::CompareAlongAxis(0, p, q), coordinates.CompareX(vertices[a], vertices[b]));
      ASSERT_EQ(Poly::Exact::CompareAlongAxis(1, p, q), coordinates.CompareY(vertices[a], vertices[b]));
    }
  }
  // More than one such triple in a round on average, so that the hard case is known to have come
  // up.
  EXPECT_GT(nbOnOneLine, test::Cases(2000));
}

/// Pairs on a small grid, where many points of the cuts and corners are level.
TEST(Arrangement, TrianglesCutOnceGetThePiecesOfThePlanarGraph) {
  using namespace Poly::MeshArrangement;
  test::Random random(3);
  MeshAccess mesh;
  std::vector<Contact> contacts;
  QORPolyTriangleIntersector intersector{QORPolyExactArithmetic(QORPolyExactArithmetic::Floating)};
  const auto coordinate = [&] { return test::UniformInt(random, 0, 6) / 3.0; };
  // Each round adds two triangles that are intersected with each other only, so none gets more
  // than one contact.
  while (mesh.Size() < test::Cases(20000)) {
    const int first = mesh.Size(), point = static_cast<int>(mesh.points.size());
    for (int i = 0; i < 6; ++i) mesh.points.push_back({coordinate(), coordinate(), coordinate()});
    mesh.corners.insert(mesh.corners.end(),
                        {{point, point + 1, point + 2}, {point + 3, point + 4, point + 5}});
    mesh.multiplicities.resize(mesh.corners.size(), {1, 2});
    const auto isFlat = [&](int t) {
      // Corners are multiples of a third, so a cross product that is not zero is at least 1/9
      // long. The limit only has to catch rounding.
      return ((mesh.Corner(t, 1) - mesh.Corner(t, 0)) ^ (mesh.Corner(t, 2) - mesh.Corner(t, 0))).Norm() <
             1e-9;
    };
    Contact contact{first, first + 1, 0, {}};
    if (!isFlat(first) && !isFlat(first + 1))
      for (const QORPolyIntersectionPoint& where : mesh.Intersect(first, first + 1, intersector))
        contact.points[contact.count++] = where;
    // Pairs that miss each other or touch in a single point give no cut.
    if (contact.count == 2) contacts.push_back(contact);
  }
  const ContactGraph graph(std::move(contacts), mesh.Size());
  const Seams none;
  TriangleCutter cutter(mesh, graph, none);
  Triangulator triangulator(mesh, graph, none);
  for (int t = 0; t < mesh.Size(); ++t) {
    if (graph.GetContacts(t).empty()) continue;
    std::vector<Piece> pieces, expected;
    std::vector<VertexKey> keys, expectedKeys;
    cutter.Cut(t, pieces, keys);
    triangulator.TriangulateTriangle(t);
    triangulator.Collect(expected, expectedKeys);
    // Keys and pieces must agree in their order too, not just as sets.
    ASSERT_EQ(expectedKeys, keys) << t;
    ASSERT_TRUE(std::ranges::equal(expected, pieces, [](const Piece& a, const Piece& b) {
      return a.corners == b.corners && a.multiplicity == b.multiplicity && a.origin == b.origin;
    })) << t;
  }
}

/// Two fans in one plane: their spokes cross thousands of times, but only the rims make points.
TEST(Arrangement, EdgesInsideFlatFacesDoNotCutEachOther) {
  constexpr int Corners = 200;
  const Soup first = test::Prism(test::RegularPolygon(Corners, 1), 0, 1);
  Soup second = first;
  // A quarter turn and a shift within the plane. z stays, so the ends of both prisms lie in the
  // same planes.
  for (QORMathPoint& p : second.points) p = {0.3 + p.y, 0.1 - p.x, p.z};
  const QORPolyMeshArrangement arrangement(Join(first, second), Poly::AllThreads);
  if (!QORPolyMeshArrangement::IsCoplanarOptimDisabled()) {
    // The limit of 3200 grows with the number of corners, while crossings of spokes would grow
    // with its square.
    EXPECT_LT(arrangement.GetNbPoints(), 16 * Corners);
  }
}

TEST(Arrangement, TimesItsStages) {
  std::stringstream timing;
  const QORPolyMeshArrangement empty({}, Poly::AllThreads, &timing);
  for (const std::string stage : {"CreateBVH", "ComputeIntersections", "Triangulate", "FillMesh"}) {
    std::string name;
    // If the output ends early, the failed reading leaves -1 here and the check below fails.
    double seconds = -1;
    timing >> name >> seconds;
    EXPECT_EQ("QORPolyMeshArrangement::" + stage + ":", name);
    EXPECT_GE(seconds, 0);
  }
}

TEST(Arrangement, IsTheSameOnAnyNumberOfThreads) {
  test::Random random(2);
  for (int i = 0; i < test::Cases(20); ++i) {
    const auto triangles = Join(test::RandomPolyhedron(random, 8), test::RandomPolyhedron(random, 8));
    const QORPolyMeshArrangement one(triangles, Poly::CallingThread), many(triangles, Poly::AllThreads);
    // The counts come first, as the loops use the numbers of one result to read the other.
    ASSERT_EQ(one.GetNbPieces(), many.GetNbPieces());
    ASSERT_EQ(one.GetNbPoints(), many.GetNbPoints());
    for (int piece = 0; piece < one.GetNbPieces(); ++piece) {
      // Pieces are compared by number, so their order must not depend on the threads either.
      ASSERT_EQ(one.GetPiece(piece).corners, many.GetPiece(piece).corners);
    }
    for (int point = 0; point < one.GetNbPoints(); ++point)
      ASSERT_EQ(one.GetPosition(point), many.GetPosition(point));
  }
}

}  // namespace
