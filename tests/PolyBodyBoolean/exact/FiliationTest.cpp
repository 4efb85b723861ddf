/*
 * Tests the triangulator that splits triangles where they meet and tells on which input elements
 * each vertex lies. A soup of triangles becomes a scene: each pair is intersected, and the
 * contacts are handed on as names of corners, edges and interiors, without coordinates. The
 * results are compared with rational arithmetic, with a run on one thread, or with the exception
 * expected for spoiled input. Soups count vertices and triangles from 0 but mesh, names, groups
 * and results from 1, hence the steps of 1 throughout.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <map>
#include <numeric>
#include <set>

#include "PolyDisjointSets.h"
#include "PolyExceptionHR.h"
#include "PolyMeshArrangementTriangulatorWithFiliation.h"
#include "QORPolyMeshImpl.h"
#include "QORPolyTriangleIntersector.h"
#include "RationalPoints.h"

namespace {

using Poly::MeshElement32;
using Poly::MeshIntersection64;
using Poly::MeshArrangement::TriangulatorWithFiliation;
using test::Rational;
using test::RationalPoint;
using test::Soup;

/// A mesh with what a caller knows about it.
struct Scene {
  zul::SharedPtr<QORPolyMeshImpl> mesh = zul::SharedPtr<QORPolyMeshImpl>::Attach(QORPolyMeshImpl::New());
  std::vector<MeshIntersection64> points;
  std::vector<TriangulatorWithFiliation::Segment> segments;
  // One entry per triangle. The last test sets an entry to 0 to leave a triangle out.
  std::vector<int> groups;

  /// Overlaps in one plane become groups, or else segments around them.
  Scene(const Soup& soup, bool hasGroups) {
    int number;
    // The returned numbers are ignored: all that follows relies on vertex or triangle i of the
    // soup getting number i + 1.
    for (const QORMathPoint& point : soup.points) mesh->AddVertex(point, number);
    for (const auto& [a, b, c] : soup.triangles) mesh->AddTriangle(a + 1, b + 1, c + 1, number);
    const int nbTriangles = static_cast<int>(soup.triangles.size());
    Poly::DisjointSets sets(nbTriangles);
    QORPolyTriangleIntersector intersector{QORPolyExactArithmetic(QORPolyExactArithmetic::Floating)};
    for (int t = 0; t < nbTriangles; ++t)
      for (int u = 0; u < t; ++u) {
        // Triangle t goes in first, so side 0 of a found point speaks of t and side 1 of u. As u <
        // t, a key names the later triangle first.
        intersector.Intersect(soup.Corner(t, 0), soup.Corner(t, 1), soup.Corner(t, 2), soup.Corner(u, 0),
                              soup.Corner(u, 1), soup.Corner(u, 2));
        int count;
        const QORPolyIntersectionPoint* found = intersector.GetIntersectionPoints(count);
        const auto key = [&](int i) {
          return MeshIntersection64{ElementOf(t, found[i], 0), ElementOf(u, found[i], 1)};
        };
        if (count == 1) points.push_back(key(0));
        if (count == 2) segments.push_back({key(0), key(1)});
        if (count > 2 && hasGroups) sets.Unite(t, u);
        // The remainder closes the outline: 3 points give the segments 0-1, 1-2 and 2-0.
        if (count > 2 && !hasGroups)
          for (int i = 0; i < count; ++i) segments.push_back({key(i), key((i + 1) % count)});
      }
    // Has to wait for all pairs, since a later one can still unite two sets. Without overlaps,
    // triangles 1, 2, 3 get groups 1, 2, 3.
    for (int t = 0; t < nbTriangles; ++t) groups.push_back(sets.Find(t) + 1);
  }

  static MeshElement32 ElementOf(int t, QORPolyIntersectionPoint point, int side) {
    if (point.GetKind(side) == QORPolyIntersectionPoint::Inside) return MeshElement32::Triangle(t + 1);
    return (point.GetKind(side) == QORPolyIntersectionPoint::Edge
                ? MeshElement32::Edge
                : MeshElement32::Corner)(t + 1, point.GetNumber(side));
  }

  TriangulatorWithFiliation Triangulate(Poly::ThreadMode mode = Poly::AllThreads) const {
    TriangulatorWithFiliation triangulator(*mesh, points, segments, groups, mode);
    triangulator.Triangulate();
    return triangulator;
  }
};

/// What the filiation calls a place on these edges of a triangle.
MeshElement32 NameOf(const Soup& soup, int t, int edges) {
  const auto edge = [&](int u, int k) {
    return std::set{soup.triangles[u][k], soup.triangles[u][(k + 1) % 3]};
  };
  if (edges == 0) return MeshElement32::Triangle(t + 1);
  // Bit k of the mask stands for edge k. Two bits mean the corner between two edges: 3 is corner
  // 1, 6 is corner 2, and 5, edges 0 and 2, is corner 0.
  if (!std::has_single_bit(unsigned(edges)))
    return MeshElement32::Vertex(soup.triangles[t][edges == 5 ? 0 : edges / 3] + 1);
  // An edge shared by several triangles goes by the first that has it, in either direction. The
  // loop ends at the latest at the edge of t itself.
  for (int i = 0;; ++i)
    if (edge(i / 3, i % 3) == edge(t, edges / 2)) return MeshElement32::Edge(i / 3 + 1, i % 3);
}

TEST(Filiation, AgreesWithRationals) {
  test::Random random(1);
  for (int i = 0; i < test::Cases(1000); ++i) {
    SCOPED_TRACE(i);
    Soup soup = test::CrowdedTriangles(random);
    if (i % 2) soup = test::Welded(soup);
    // With welding in every second case, six cases in a row cover all four combinations.
    const bool hasGroups = i % 3 != 0;
    const Scene scene(soup, hasGroups);
    const TriangulatorWithFiliation result = scene.Triangulate();
    const auto triangles = test::ToRational(soup);
    const int nbTriangles = static_cast<int>(triangles.size()),
              nbVertices = static_cast<int>(soup.points.size());

    // Every vertex is a point of its own and names exactly the elements on which it lies.
    std::map<int, RationalPoint> at;
    std::set<RationalPoint> distinct;
    std::vector<std::set<int>> on(nbTriangles);
    std::pair<std::size_t, std::vector<MeshElement32>> previous;
    // Only EXPECT is used in here, because a failing ASSERT would leave just the lambda and not
    // the test.
    result.ForEachVertexFiliation([&](int vertex, TriangulatorWithFiliation::Filiation filiation) {
      const bool isNew = vertex > nbVertices;
      at[vertex] = isNew ? test::ToRational(*result.GetNewVertexPoint(vertex))
                         : test::ToRational(soup.points[vertex - 1]);
      EXPECT_TRUE(distinct.insert(at[vertex]).second);
      std::set<MeshElement32> expected;
      for (int t = 0; t < nbTriangles; ++t)
        if (const int edges = triangles[t].Locate(at[vertex]); edges >= 0)
          on[t].insert(vertex), expected.insert(NameOf(soup, t, edges));
      // The set is sorted and free of duplicates, so the filiation has to be both as well.
      EXPECT_TRUE(std::ranges::equal(expected, filiation));
      // New vertices must come in strictly rising order, first by how many names they have, then
      // by the names. Strictness also means that no two have the same names.
      const decltype(previous) order(filiation.size(), {filiation.begin(), filiation.end()});
      if (isNew) {
        EXPECT_TRUE(std::exchange(previous, order) < order);
      }
    });

    // The records of a triangle turn like it, fill it, and use all vertices on it.
    std::vector<std::set<std::set<int>>> bars(nbTriangles), faces(nbTriangles);
    for (int t = 0; t < nbTriangles; ++t) {
      Rational sum = 0;
      std::set<int> used;
      for (const auto& [vertices, winding] : result.GetRecords(t + 1)) {
        const auto [a, b, c] = vertices;
        const Rational area = triangles[t].AreaOf(at.at(a), at.at(b), at.at(c));
        ASSERT_GT(area, 0);
        sum += area;
        used.insert({a, b, c});
        bars[t].insert({{a, b}, {b, c}, {c, a}});
        const std::set<int> face{a, b, c};
        faces[t].insert(face);
        const auto covers = [&](const std::set<int>& onOther) {
          return std::ranges::includes(onOther, face);
        };
        // A face whose three vertices all lie on a triangle is covered by it. Its own triangle
        // counts too, so a face shared with one overlapping triangle expects 2.
        ASSERT_EQ(hasGroups ? std::ranges::count_if(on, covers) : 1, winding.first);
      }
      ASSERT_EQ(on[t], used);
      // Areas are fractions of the input triangle, so the pieces add up to 1. A triangle without
      // records must have no visited vertex on it either, not even its corners.
      ASSERT_EQ(used.empty() ? 0 : 1, sum);
    }

    // Where two triangles meet they have the same bars, or the same faces.
    for (int t = 0; t < nbTriangles; ++t)
      for (int u = 0; u < nbTriangles; ++u) {
        std::vector<int> common;
        std::ranges::set_intersection(on[t], on[u], std::back_inserter(common));
        // Sorted by position, points in a line follow each other along it, so each neighbouring
        // pair must be a bar.
        std::ranges::sort(common, {}, [&](int vertex) { return at[vertex]; });
        const auto isInLine = [&](int v) {
          return test::NormalOf(at[common[0]], at[common.back()], at[v]) == RationalPoint();
        };
        // Also true if nothing is common; the lambda, which reads the first and last element, is
        // then not called.
        if (std::ranges::all_of(common, isInLine)) {
          for (std::size_t k = 1; k < common.size(); ++k)
            ASSERT_TRUE(bars[t].contains({common[k - 1], common[k]}));
        } else if (hasGroups) {
          for (const std::set<int>& face : faces[t])
            ASSERT_EQ(std::ranges::includes(on[u], face), faces[u].contains(face));
        }
      }
    // Stops at the first bad case, as failed EXPECTs alone would let the loop go on.
    if (HasFailure()) return;
  }
}

TEST(Filiation, IsTheSameOnAnyNumberOfThreads) {
  test::Random random(2);
  const Scene scene(test::Together({test::RandomPolyhedron(random, 6), test::RandomPolyhedron(random, 6),
                                    test::RandomPolyhedron(random, 6)}),
                    true);
  const auto one = scene.Triangulate(Poly::CallingThread), many = scene.Triangulate(Poly::AllThreads);
  // Makes sure that there is enough to do: over 500 vertices must be new.
  ASSERT_GT(one.GetLastVertexId(), scene.mesh->GetMaxVertexIndex() + 500);
  ASSERT_EQ(one.GetLastVertexId(), many.GetLastVertexId());
  for (int vertex = 1; vertex <= one.GetLastVertexId(); ++vertex)
    ASSERT_TRUE(std::ranges::equal(one.GetVertexFiliation(vertex), many.GetVertexFiliation(vertex)));
  // Records are compared by their vertices and in order; windings are left out.
  const auto vertices = &TriangulatorWithFiliation::Record::vertices;
  for (int t = 1; t <= one.GetNbInputTriangles(); ++t)
    ASSERT_TRUE(std::ranges::equal(one.GetRecords(t), many.GetRecords(t), {}, vertices, vertices));
}

TEST(Filiation, PassesOverWhatIsNotNamedAndRefusesWhatDoesNotFit) {
  // The second triangle stands on the first with one edge; the third is far away.
  const Soup soup{
      {{0, 0, 0}, {4, 0, 0}, {0, 4, 0}, {1, 1, 0}, {2, 1, 0}, {1, 1, 1}, {9, 0, 0}, {9, 1, 0}, {9, 0, 1}},
      {{0, 1, 2}, {3, 4, 5}, {6, 7, 8}}};
  Scene scene(soup, true);
  scene.mesh->RemoveTriangle(3);
  const auto result = scene.Triangulate();
  // Two inner points joined by a segment split a triangle into 2 * 5 - 2 - 3 = 5 pieces.
  EXPECT_EQ(5u, result.GetRecords(1).size());
  EXPECT_EQ(0u, result.GetRecords(3).size());
  EXPECT_THROW(result.GetVertexFiliation(7), Poly::ExceptionHR);
  // The contact ends at input vertices 4 and 5, so nothing follows the nine given ones.
  EXPECT_THROW(result.GetNewVertexPoint(10), Poly::ExceptionHR);
  // With the second triangle left out nothing touches the first, which then has no records.
  scene.groups[1] = 0;
  EXPECT_EQ(0u, scene.Triangulate().GetRecords(1).size());

  using E = MeshElement32;
  // Each entry spoils a fresh scene in one way. The first three concern groups: one entry too few,
  // then triangles 1 and 2 united under either number although their planes differ. The last makes
  // the two ends of a segment name different pairs of triangles.
  const std::function<void(Scene&)> faults[] = {
      [](Scene& s) { s.groups.pop_back(); },
      [](Scene& s) { s.groups[1] = 1; },
      [](Scene& s) { s.groups[0] = 2; },
      [](Scene& s) {
        // There are only three triangles.
        s.points.push_back({E::Corner(4, 0), E::Triangle(1)});
      },
      [](Scene& s) {
        // Two interiors meet along a line, which fixes no single point.
        s.points.push_back({E::Triangle(2), E::Triangle(1)});
      },
      [](Scene& s) {
        // This edge lies in the plane of the first triangle, so it does not cross it at one point.
        s.points.push_back({E::Edge(2, 0), E::Triangle(1)});
      },
      [](Scene& s) {
        // This corner is (1, 1, 1), off the plane z = 0 of the first triangle.
        s.points.push_back({E::Corner(2, 2), E::Triangle(1)});
      },
      [](Scene& s) { s.segments[0].second.first = E::Corner(3, 0); }};
  for (const auto& spoil : faults) {
    Scene spoiled(soup, true);
    spoil(spoiled);
    EXPECT_THROW(spoiled.Triangulate(), Poly::ExceptionHR) << &spoil - faults;
  }
}

}  // namespace
