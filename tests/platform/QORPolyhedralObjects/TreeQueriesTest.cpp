// What callers do with the tree of a body. Its boxes may spare them triangles, never one that counts.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

#include "Bodies.h"
#include "Measures.h"
#include "PolyDescendPairs.h"
#include "QORPolyBVBVOperations.h"
#include "QORPolyBodyBVHTreeBuilder.h"
#include "QORPolyBoundingCylinder.h"
#include "QORPolyMathGeoDistanceUtil.h"
#include "QORPolyRayTriangleIntersector.h"
#include "QORPolyTriangleIntersector.h"

namespace {

using Pairs = std::vector<std::pair<int, int>>;

/// The tree of a body at a position, and the triangles where that puts them.
struct Placed {
  // The soup is moved here, while the builder gets the body unmoved together with the position.
  // Both must end up in the same place, or the boxes would prune triangles that count.
  Placed(const test::Soup& own, const QORMathTransformation& position)
      : soup(test::Moved(own, position)),
        tree(QORPolyBodyBVHTreeBuilder().Run(test::MakeBody(own).get(), &position)) {}
  // Items count triangles from 1, the soup from 0.
  test::Triangle operator[](const QORBVHItem& item) const { return test::GetTriangle(soup, item.number - 1); }

  test::Soup soup;
  zul::SharedPtr<QORBVHTree> tree;
};

// Descends both trees at once and tests triangles only for the node pairs whose boxes overlap.
// Each call of the lambda writes just to the list it is handed and makes its own intersector, so
// calls share nothing that changes.
Pairs FindMeetingPairs(const Placed& a, const Placed& b) {
  const auto intersect = [&](const QORBVHNodeConst& inA, const QORBVHNodeConst& inB, Pairs& pairs) {
    QORPolyTriangleIntersector intersector{QORPolyExactArithmetic(QORPolyExactArithmetic::Floating)};
    for (const QORBVHItem& x : a.tree->GetItems(inA))
      for (const QORBVHItem& y : b.tree->GetItems(inB))
        if (intersector.Intersect(a[x].data(), b[y].data()) > 0)
          pairs.emplace_back(x.number - 1, y.number - 1);
  };
  // The pairs arrive in several lists whose order says nothing, so they are joined and sorted
  // before they are compared with brute force.
  Pairs all;
  for (const Pairs& pairs :
       Poly::DescendPairs<Pairs>(*a.tree->GetRoot(), *b.tree->GetRoot(), Poly::BoxOverlap(), intersect))
    all.insert(all.end(), pairs.begin(), pairs.end());
  std::ranges::sort(all);
  return all;
}

// Keeps the smallest square found so far and skips node pairs whose boxes are no nearer than that.
// Both lambdas use this one unguarded variable, which is why the descent has to stay on the
// calling thread.
double FindDistance(const Placed& a, const Placed& b) {
  double square = INFINITY;
  const auto mayBeNearer = [&](const QORBVHNodeConst& x, const QORBVHNodeConst& y) {
    return QORPolyBVBVOperations::GetSquareMinimumDistance(x.GetBoundingVolume(), y.GetBoundingVolume()) <
           square;
  };
  const auto measure = [&](const QORBVHNodeConst& inA, const QORBVHNodeConst& inB, int&) {
    // The square may have shrunk since the descent accepted this pair, so a second look can spare
    // all its triangle pairs.
    if (!mayBeNearer(inA, inB)) return;
    for (const QORBVHItem& x : a.tree->GetItems(inA))
      for (const QORBVHItem& y : b.tree->GetItems(inB))
        square = std::min(
            square, QORPolyMathGeoDistanceUtil::SqDistanceMin_TriangleTriangle(a[x].data(), b[y].data()));
  };
  Poly::DescendPairs<int>(*a.tree->GetRoot(), *b.tree->GetRoot(), mayBeNearer, measure, Poly::CallingThread);
  return std::sqrt(square);
}

/// The triangles that the line through p and q meets.
std::vector<int> FindHits(const Placed& body, const QORMathPoint& p, const QORMathPoint& q) {
  QORPolyBoundingCylinder line;
  line.Set(p, q - p, 0, -1);
  std::vector<int> hits;
  // A stack of nodes still to visit replaces recursion. A node whose box the line misses is
  // dropped with everything below it.
  for (std::vector left{body.tree->GetRoot()}; !left.empty();) {
    const QORBVHNodeConst& node = *left.back();
    left.pop_back();
    if (!QORPolyBVBVOperations::BVOverLap(&line, node.GetBoundingVolume())) continue;
    for (const QORBVHNodeConst& child : node.GetChildren()) left.push_back(&child);
    if (!node.IsLeaf()) continue;
    for (const QORBVHItem& item : body.tree->GetItems(node))
      if (const auto [a, b, c] = body[item]; QORPolyRayTriangleIntersector().Run(p, q - p, a, b, c) == 0)
        hits.push_back(item.number - 1);
  }
  std::ranges::sort(hits);
  return hits;
}

std::vector<int> TryAllHits(const test::Soup& soup, const QORMathPoint& p, const QORMathPoint& q) {
  std::vector<int> hits;
  for (int t = 0; t < static_cast<int>(soup.triangles.size()); ++t) {
    int turns = 0;
    for (int k = 0; k < 3; ++k)
      turns += test::Orientation(p, q, soup.Corner(t, k), soup.Corner(t, (k + 1) % 3));
    // The line passes through the inside of a triangle when it turns the same way around all three
    // sides, so the signs add up to 3 or -3. Signs of 1, 1 and 0, where the line touches an edge,
    // give 2 and are no hit.
    if (std::abs(turns) == 3) hits.push_back(t);
  }
  return hits;
}

TEST(TreeQueries, OverlapsDistancesAndRaysEqualBruteForce) {
  test::Random random(1);
  const auto any = [&] {
    return QORMathVector{test::Uniform(random, -1, 1), test::Uniform(random, -1, 1),
                         test::Uniform(random, -1, 1)};
  };
  for (int round = 0; round < test::Cases(40) && !HasFailure(); ++round) {
    SCOPED_TRACE(round);
    // Every fourth round moves the bodies up to 1e5 away along each axis, where coordinates have
    // fewer digits left for the shape.
    const QORMathPoint center = QORMathPoint() + any() * (round % 4 == 3 ? 1e5 : 1);
    const auto near = [&](const QORMathPoint& at) {
      return QORMathTransformation(at.ToVector()) * test::RandomMotion(random);
    };
    // The first body has half a million triangles, where the count of cases allows it.
    const int n = round == 0 ? std::clamp(test::Cases(256), 32, 256) : 4;
    const Placed a(test::RandomPolyhedron(random, n), QORMathTransformation(center.ToVector()));
    const Placed b(test::RandomPolyhedron(random, round == 0 ? 1 : 3), near(center + any()));
    EXPECT_EQ(FindMeetingPairs(a, b), test::MeetingPairs(a.soup, b.soup));
    if (round > 0) {
      // Rounding grows with the distance from the origin, and so does the tolerance: about 1e-13
      // close to it, about 1e-9 at a norm of 1e5.
      EXPECT_NEAR(FindDistance(a, b), test::Distance(a.soup, b.soup),
                  1e-14 * (10 + center.ToVector().Norm()));
    }
    for (int ray = 0; ray < 10; ++ray) {
      // The second point stays closer to the center than the first may, which steers many lines
      // through the body. Both searches take the whole line, so it does not matter if p lies
      // inside.
      const QORMathPoint p = center + any() * 3, q = center + any() * 0.6;
      EXPECT_EQ(FindHits(a, p, q), TryAllHits(a.soup, p, q));
    }
  }
}

}  // namespace
