#include <gtest/gtest.h>

#include <cmath>
#include <map>
#include <set>

#include "Bodies.h"
#include "Measures.h"
#include "QORPolyBodyRemoveBestSetIntersectingTriangles.h"
#include "QORPolyBodySelfClearance.h"
#include "QORPolyBodySelfIntersector.h"

namespace {

using test::Random;
using Pairs = std::set<std::pair<int, int>>;

/// A body of some faces and the triangles of which it is made.
struct Part {
  test::Soup soup;
  std::vector<int> faceOf;                  ///< from 0, for each triangle
  std::vector<std::vector<int>> triangles;  ///< of each face
  zul::SharedPtr<QORPolyBody> body;

  Part(test::Soup soup_, int nbFaces, Random& random) : soup(std::move(soup_)), triangles(nbFaces) {
    const bool mixed = test::UniformInt(random, 0, 1);
    for (std::size_t t = 0; t < soup.triangles.size(); ++t) {
      const int inTurn = static_cast<int>(t * nbFaces / soup.triangles.size());
      faceOf.push_back(mixed ? test::UniformInt(random, 0, nbFaces - 1) : inTurn);
      triangles[faceOf.back()].push_back(static_cast<int>(t));
    }
    body = nbFaces == 1 ? test::MakeBody(soup) : test::MakeBody(soup, faceOf);
  }
  int Find(QORCellId* face, int triangle) const { return triangles[face->GetIndex() - 1][triangle - 1]; }
};

/// Whether two triangles meet elsewhere than in the corner or the bar that they share.
bool Intersect(const test::Soup& soup, int s, int t) {
  auto a = soup.triangles[s], b = soup.triangles[t];
  const test::Triangle first = test::GetTriangle(soup, s), second = test::GetTriangle(soup, t);
  // Shared corners to the front.
  int nbShared = 0;
  for (int& corner : a)
    if (const auto same = std::find(b.begin() + nbShared, b.end(), corner); same != b.end())
      std::swap(*same, b[nbShared]), std::swap(corner, a[nbShared]), ++nbShared;
  const auto& p = soup.points;
  if (nbShared == 0) return test::DoMeet(first, second);
  // From a shared corner, every other common point leads to one on the far side of either triangle.
  if (nbShared == 1)
    return test::DoesSegmentMeet(p[a[1]], p[a[2]], second) || test::DoesSegmentMeet(p[b[1]], p[b[2]], first);
  const QORMathVector bar = p[a[1]] - p[a[0]];
  return test::Orientation(p[a[0]], p[a[1]], p[a[2]], p[b[2]]) == 0 &&
         (bar ^ (p[a[2]] - p[a[0]])) * (bar ^ (p[b[2]] - p[a[0]])) > 0;
}

bool AreNeighbours(const test::Soup& soup, int s, int t) {
  for (const int corner : soup.triangles[s])
    if (std::ranges::count(soup.triangles[t], corner)) return true;
  return false;
}

struct Conflicts {
  Pairs intersecting;
  std::map<std::pair<int, int>, double> close;  ///< with the distance

  void ExpectSame(const Conflicts& expected) const {
    EXPECT_EQ(intersecting, expected.intersecting);
    ASSERT_EQ(close.size(), expected.close.size());
    for (auto mine = close.begin(); const auto& [pair, distance] : expected.close) {
      EXPECT_EQ(mine->first, pair);
      EXPECT_NEAR((mine++)->second, distance, 1e-9);
    }
  }
};

Conflicts FindByBruteForce(const test::Soup& soup, double clearance) {
  const auto boxOf = [&](int t) {
    return QORMathBox(soup.Corner(t, 0), soup.Corner(t, 1), soup.Corner(t, 2));
  };
  Conflicts found;
  for (int s = 0; s < static_cast<int>(soup.triangles.size()); ++s)
    for (int t = 0; t < s; ++t) {
      if (!boxOf(s).IsIntersecting(boxOf(t), clearance)) continue;
      if (Intersect(soup, s, t)) {
        found.intersecting.insert({t, s});
      } else if (!AreNeighbours(soup, s, t)) {
        const double distance =
            std::sqrt(test::SquareDistance(test::GetTriangle(soup, s), test::GetTriangle(soup, t)));
        if (distance <= clearance) found.close[{t, s}] = distance;
      }
    }
  return found;
}

/// Notes what is reported and tests the points that come with it.
class Collector final : public QORPolyBodySelfClearanceObserver {
 public:
  explicit Collector(const Part& part) : _part(part) {}
  Conflicts found;
  std::vector<std::pair<int, int>> inOrder;

  void AddClearance(QORCellId* f, int s, const QORMathPoint& weightsOfS, QORCellId* g, int t,
                    const QORMathPoint& weightsOfT, double distance) override {
    const auto [first, second] = inOrder.emplace_back(_part.Find(f, s), _part.Find(g, t));
    EXPECT_TRUE(found.close.insert({std::minmax(first, second), distance}).second) << "reported twice";
    EXPECT_NEAR(distance, Weigh(first, weightsOfS).DistanceTo(Weigh(second, weightsOfT)), 1e-9);
  }
  void AddIntersection(QORCellId* f, int s, QORCellId* g, int t,
                       const QORListValQORMathPoint& points) override {
    const auto [first, second] = inOrder.emplace_back(_part.Find(f, s), _part.Find(g, t));
    EXPECT_TRUE(found.intersecting.insert(std::minmax(first, second)).second) << "reported twice";
    ASSERT_TRUE(points.Size() == 1 || points.Size() == 2 || points.Size() == 6);
    const test::Triangle a = test::GetTriangle(_part.soup, first), b = test::GetTriangle(_part.soup, second);
    for (int i = 1; i <= points.Size(); ++i) {
      if (points.Size() == 6)
        EXPECT_EQ(points[i], i <= 3 ? a[i - 1] : b[i - 4]);
      else
        EXPECT_LT(test::SquareDistance(points[i], a) + test::SquareDistance(points[i], b), 1e-20);
    }
  }

 private:
  QORMathPoint Weigh(int triangle, const QORMathPoint& weights) const {
    const test::Triangle t = test::GetTriangle(_part.soup, triangle);
    return QORMathPoint() + t[0].ToVector() * weights.x + t[1].ToVector() * weights.y +
           t[2].ToVector() * weights.z;
  }

  const Part& _part;
};

/// A crumpled sheet; where few positions are possible nearly every contact is degenerate.
test::Soup Crumpled(Random& random, int steps) {
  test::Soup sheet =
      test::Sheet(1, 1, test::UniformInt(random, 1, 5), test::UniformInt(random, 1, 5), 0, random);
  for (QORMathPoint& p : sheet.points)
    for (double* x : {&p.x, &p.y, &p.z}) *x = test::UniformInt(random, 0, 3 * steps) / double(steps);
  std::erase_if(sheet.triangles, [&](const auto& t) {
    const auto& p = sheet.points;
    return ((p[t[1]] - p[t[0]]) ^ (p[t[2]] - p[t[0]])).SquareNorm() == 0;
  });
  return sheet;
}

/// Boxes that touch, overlap or lie apart, in one body.
test::Soup Boxes(Random& random) {
  std::vector<test::Soup> boxes;
  for (int i = 0; i < 3; ++i) {
    const QORMathPoint low(test::UniformInt(random, 0, 3), test::UniformInt(random, 0, 3),
                           test::UniformInt(random, 0, 3));
    boxes.push_back(test::Box(low, low + QORMathVector(1, 1, test::UniformInt(random, 1, 2))));
  }
  return test::Together(boxes);
}

TEST(SelfCheck, FindsWhatAllPairsOfTrianglesTell) {
  Random random(1);
  for (int i = 0; i < test::Cases(80); ++i) {
    SCOPED_TRACE(i);
    test::Soup soup = i % 4 == 0   ? Boxes(random)
                      : i % 4 == 1 ? test::RandomPolyhedron(random, 2)
                                   : Crumpled(random, i % 4 == 2 ? 1 : 1024);
    if (soup.triangles.empty()) continue;
    for (QORMathPoint& p : soup.points)  // few digits make rational numbers quick
      for (double* x : {&p.x, &p.y, &p.z}) *x = std::round(*x * 1024) / 1024;
    const Part part(soup, test::UniformInt(random, 1, std::min<int>(4, soup.triangles.size())), random);
    const double clearance = test::Uniform(random, 0, 0.4);
    const Conflicts expected = FindByBruteForce(soup, clearance);

    QORPolyBodySelfIntersector intersector(*part.body);
    QORPolyBodySelfClearance clearances(*part.body);
    clearances.ComputeCurvesAndTriangles();
    const auto collector = zul::MakeShared<Collector>(part);
    clearances.RegisterObserver(collector.get());
    std::vector<std::pair<int, int>> inOrder;
    for (const int threads : {1, 8, 8}) {
      intersector.ForceNumberOfThreads(threads);
      clearances.ForceNumberOfThreads(threads);
      bool intersects = expected.intersecting.empty();
      ASSERT_EQ(intersector.Check(intersects), S_OK);
      EXPECT_EQ(intersects, !expected.intersecting.empty());

      collector->found = {};
      collector->inOrder.clear();
      int findings = -1;
      ASSERT_EQ(clearances.Check(clearance, findings), S_OK);
      EXPECT_EQ(findings, (expected.intersecting.empty() ? 0 : 1) + (expected.close.empty() ? 0 : 2));
      collector->found.ExpectSame(expected);
      if (threads == 1) inOrder = collector->inOrder;
      EXPECT_EQ(collector->inOrder, inOrder);
      const auto triangles = clearances.GetTriangles();
      EXPECT_EQ(triangles ? triangles->GetNbTriangles() : 0, static_cast<int>(2 * expected.close.size()));
    }
  }
}

}  // namespace
