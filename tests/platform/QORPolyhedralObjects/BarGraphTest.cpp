#include <gtest/gtest.h>

#include <set>

#include "Bodies.h"
#include "Measures.h"
#include "QORPolyBodyBarGraph.h"

namespace {

/// The loops of the graph have to be the triangles it was made from, and each fan has to turn clockwise.
TEST(BarGraph, LoopsAreTheTriangles) {
  test::Random random(7);
  for (int round = 0; round < test::Cases(60); ++round) {
    test::Soup soup = round % 3 == 0   ? test::Torus({}, 2, 0.5, 8, 5)
                      : round % 3 == 1 ? test::Sheet(1, 1, 5, 4, 0.1, random)
                                       : test::RandomPolyhedron(random, 3);
    // Two solids that touch along an edge need two bars there.
    if (round % 6 == 0)
      soup = test::Welded(test::Together({test::Box({0, 0, 0}, {1, 1, 1}), test::Box({1, 1, 0}, {2, 2, 1})}));
    std::vector<int> faces;
    for (std::size_t t = 0; t < soup.triangles.size(); ++t)
      faces.push_back(static_cast<int>(t * 4 / soup.triangles.size()));
    const auto body = test::MakeBody(soup, faces);
    QORPolyBodyBarGraph graph;
    ASSERT_EQ(graph.AddBody(*body), S_OK);
    ASSERT_EQ(graph.GetNbNodes(), static_cast<int>(soup.points.size()));
    ASSERT_EQ(graph.GetNbFaces(), 4);

    const auto at = [&](int node) {
      QORMathPoint p;
      graph.GetNodePosition(0, node, p);
      return p;
    };
    using Corners = std::array<std::array<double, 3>, 3>;
    const auto canonical = [](const QORMathPoint& a, const QORMathPoint& b, const QORMathPoint& c) {
      Corners corners{{{a.x, a.y, a.z}, {b.x, b.y, b.z}, {c.x, c.y, c.z}}};
      std::rotate(corners.begin(), std::min_element(corners.begin(), corners.end()), corners.end());
      return corners;
    };
    std::multiset<std::pair<int, Corners>> expected, found;
    for (std::size_t t = 0; t < soup.triangles.size(); ++t)
      for (int i = 0; i < 3; ++i)
        expected.insert({faces[t] + 1, canonical(soup.Corner(t, 0), soup.Corner(t, 1), soup.Corner(t, 2))});
    int nbEnds = 0;
    for (int node = 1; node <= graph.GetNbNodes(); ++node)
      for (QORPolyBarGraphNodeBarIterator bars(graph, node); !bars.End(); ++bars, ++nbEnds) {
        if (const int next = bars.NextInFan()) {
          ASSERT_EQ(graph.PreviousBarInFan(node, next), bars.GetBar());
        }
        int face;
        if (!graph.GetAdjacentFace(node, bars.GetBar(), face)) continue;
        const int second = bars.GetMate(), next = graph.NextBarInFan(second, bars.GetBar());
        const int third = graph.GetMate(next, second), last = graph.NextBarInFan(third, next);
        ASSERT_EQ(graph.GetMate(last, third), node);
        ASSERT_EQ(graph.NextBarInFan(node, last), bars.GetBar());
        found.insert({face, canonical(at(node), at(second), at(third))});
        ASSERT_GT(graph.GetSurfaceLayers(face)->GetSurfaceVertex(node), 0);
      }
    ASSERT_EQ(found, expected);
    ASSERT_EQ(nbEnds, 2 * graph.GetNbBars());
  }
}

}  // namespace
