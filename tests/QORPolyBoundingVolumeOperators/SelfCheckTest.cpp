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
  Pairs intersecting, close;
};

Conflicts FindByBruteForce(const test::Soup& soup, double clearance) {
  Conflicts found;
  for (int s = 0; s < static_cast<int>(soup.triangles.size()); ++s)
    for (int t = 0; t < s; ++t)
      if (Intersect(soup, s, t))
        found.intersecting.insert({t, s});
      else if (!AreNeighbours(soup, s, t) &&
               test::SquareDistance(test::GetTriangle(soup, s), test::GetTriangle(soup, t)) <=
                   clearance * clearance)
        found.close.insert({t, s});
  return found;
}

/// Notes what is reported, each pair once, and tests the points that come with it.
class Collector final : public QORPolyBodySelfClearanceObserver {
 public:
  explicit Collector(const Part& part) : _part(part) {}
  Conflicts found;
  std::vector<std::pair<int, int>> inOrder;

  void AddClearance(QORCellId* f, int s, const QORMathPoint& weightsOfS, QORCellId* g, int t,
                    const QORMathPoint& weightsOfT, double distance) override {
    const test::Triangle a = Note(f, s, g, t, found.close), b = test::GetTriangle(_part.soup, _second);
    EXPECT_NEAR(distance, std::sqrt(test::SquareDistance(a, b)), 1e-9);
    EXPECT_NEAR(distance, Weigh(a, weightsOfS).DistanceTo(Weigh(b, weightsOfT)), 1e-9);
  }
  void AddIntersection(QORCellId* f, int s, QORCellId* g, int t,
                       const QORListValQORMathPoint& points) override {
    const test::Triangle a = Note(f, s, g, t, found.intersecting), b = test::GetTriangle(_part.soup, _second);
    ASSERT_TRUE(points.Size() == 1 || points.Size() == 2 || points.Size() == 6);
    for (int i = 1; i <= points.Size(); ++i) {
      const bool isOverArea = points.Size() == 6;
      EXPECT_TRUE((isOverArea && i > 3) || test::SquareDistance(points[i], a) < 1e-20);
      EXPECT_TRUE((isOverArea && i <= 3) || test::SquareDistance(points[i], b) < 1e-20);
    }
  }

 private:
  test::Triangle Note(QORCellId* f, int s, QORCellId* g, int t, Pairs& pairs) {
    const int first = _part.Find(f, s);
    _second = _part.Find(g, t);
    inOrder.push_back({first, _second});
    EXPECT_TRUE(pairs.insert(std::minmax(first, _second)).second) << "reported twice";
    return test::GetTriangle(_part.soup, first);
  }
  static QORMathPoint Weigh(const test::Triangle& t, const QORMathPoint& weights) {
    return QORMathPoint() + t[0].ToVector() * weights.x + t[1].ToVector() * weights.y +
           t[2].ToVector() * weights.z;
  }

  const Part& _part;
  int _second = 0;
};

/// A crumpled sheet; on a coarse grid of positions nearly every contact is degenerate.
test::Soup Crumpled(Random& random, bool onGrid) {
  test::Soup sheet =
      test::Sheet(1, 1, test::UniformInt(random, 1, 5), test::UniformInt(random, 1, 5), 0, random);
  for (QORMathPoint& p : sheet.points)
    for (double* x : {&p.x, &p.y, &p.z})
      *x = onGrid ? test::UniformInt(random, 0, 3) : test::Uniform(random, 0, 3);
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
  for (int i = 0; i < test::Cases(400); ++i) {
    SCOPED_TRACE(i);
    const test::Soup soup = i % 4 == 0   ? Boxes(random)
                            : i % 4 == 1 ? test::RandomPolyhedron(random, 3)
                                         : Crumpled(random, i % 4 == 2);
    if (soup.triangles.empty()) continue;
    const Part part(soup, test::UniformInt(random, 1, std::min<int>(4, soup.triangles.size())), random);
    const double clearance = test::Uniform(random, 0, 0.7);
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
      EXPECT_EQ(collector->found.intersecting, expected.intersecting);
      EXPECT_EQ(collector->found.close, expected.close);
      if (threads == 1) inOrder = collector->inOrder;
      EXPECT_EQ(collector->inOrder, inOrder);
      const auto triangles = clearances.GetTriangles();
      EXPECT_EQ(triangles ? triangles->GetNbTriangles() : 0, static_cast<int>(2 * expected.close.size()));
    }
  }
}

}  // namespace
