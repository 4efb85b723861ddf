/*
 * Checks that the fitted boxes of two bodies give a lower bound of the distance and spare work for
 * slanted parts. The first test compares the bounds for all pairs of nodes with the exact
 * distances of their triangles, over many sizes and placements. The second counts the pairs of
 * triangles tested for a shaft in a close shell.
 */
#include <gtest/gtest.h>

#include "Bodies.h"
#include "Measures.h"
#include "PolyFaceClashes.h"
#include "PolyFitBodies.h"
#include "QORPolyBodyBVHTreeBuilder.h"
#include "QORPolyMathGeoDistanceUtil.h"

namespace {

using namespace Poly::Clashes;
using Node = QORBVHNodeConst;

TEST(FittedPair, NoBoundExceedsTheDistance) {
  test::Random random(11);
  for (int round = 0; round < test::Cases(24); ++round) {
    SCOPED_TRACE(round);
    // Goes from 1e-8 to 1e8 in steps of 1e4, so a fixed tolerance hidden in the bounds would show.
    const double scale = std::pow(1e4, round % 5 - 2);
    const auto scaling = QORMathTransformation::Scaling(scale);
    const test::Soup soups[2] = {
        test::Moved(test::Prism(test::RegularPolygon(9, 0.05), -1, 1), scaling * test::RandomMotion(random)),
        test::Moved(test::RandomPolyhedron(random, 2), scaling)};
    const QORMathTransformation own(QORMathVector(scale * (round % 3), 0, 0));
    const QORMathTransformation far = QORMathTransformation(QORMathVector(0, scale * 1e4 * (round % 2), 0));
    const QORMathTransformation turn(round, QORMathLine({}, QORMathVector(3, 1, 2)));
    // In every fourth round the second body is mirrored through the origin, so a placement that is
    // no plain motion is tested too.
    const QORMathTransformation placements[2] = {far * turn,
                                                 round % 4 ? far : far * QORMathTransformation::Scaling(-1)};
    const auto first = QORPolyBodyBVHTreeBuilder().Run(test::MakeBody(soups[0]).get(), &own);
    const auto second = QORPolyBodyBVHTreeBuilder().Run(test::MakeBody(soups[1]).get());
    const test::Soup a = test::Moved(soups[0], placements[0] * own), b = test::Moved(soups[1], placements[1]);
    // The numbers of the items count from 1, the triangles of a soup from 0.
    const auto measure = [&](const QORBVHItem& ofFirst, const QORBVHItem& ofSecond) {
      return std::sqrt(QORPolyMathGeoDistanceUtil::SqDistanceMin_TriangleTriangle(
          test::GetTriangle(a, ofFirst.number - 1).data(), test::GetTriangle(b, ofSecond.number - 1).data()));
    };

    auto pair = FitBodies({*first->GetRoot(), placements[0]}, {*second->GetRoot(), placements[1]});
    ASSERT_TRUE(pair);
    QORMathTransformation toFirst;
    ASSERT_EQ(placements[0].ComputeInverse(toFirst), S_OK);
    // No way is known, a wrong one, and one that is about right.
    const QORMathVector ways[] = {
        {}, test::RandomMotion(random) * QORMathVector(1, 0, 0), toFirst * (b.points[0] - a.points[0])};
    std::vector<PolyFittedPair::Candidate> candidates;
    for (int m = 0; m < first->GetNbNodes(); ++m)
      for (int n = 0; n < second->GetNbNodes(); ++n) {
        const Node &p = first->GetNode(m), &q = second->GetNode(n);
        // The way is no more than a hint: a poor one may weaken the bound, but must not lift it
        // above the distance.
        pair->SetWay(ways[(m + n) % std::size(ways)]);
        const double gap =
            std::sqrt(std::max(pair->GetSquareGap(p, q, HUGE_VAL), pair->GetSquareGap(p, q, 0)));
        for (int i = 0; i < std::ssize(first->GetItems(p)); ++i)
          for (int j = 0; j < std::ssize(second->GetItems(q)); ++j) {
            const double distance = measure(first->GetItems(p)[i], second->GetItems(q)[j]);
            // Compared without any leeway, so the bound itself has to allow for rounding.
            ASSERT_LE(gap, distance);
            ASSERT_TRUE(pair->MayComeWithin(p, q, distance));
            if (!p.IsLeaf() || !q.IsLeaf()) continue;
            // The reach is the exact distance of this pair, so the pair must just be among the
            // candidates. They name triangles by their place in the node, not by their number.
            pair->FindCandidates(p, q, distance, candidates);
            ASSERT_TRUE(std::ranges::any_of(candidates, [&](const PolyFittedPair::Candidate& each) {
              return each.first == i && each.second == j && each.bound <= distance;
            }));
          }
      }
  }
}

TEST(FittedPair, SlantedPartsCostNoMoreThanUprightOnes) {
  // A shaft in a thin shell; by boxes along the axes each triangle would meet a hundred others.
  const QORMathTransformation askew(0.9, QORMathLine({}, QORMathVector(1, 2, 3)));
  test::Soup shell = test::Prism(test::RegularPolygon(256, 10), 0, 40);
  // Takes off the two ends, whose triangles have all corners at one height, since the shaft would
  // pass through them. This has to happen before the turn, after which the heights differ.
  std::erase_if(shell.triangles, [&](const auto& t) {
    return shell.points[t[0]].z == shell.points[t[1]].z && shell.points[t[0]].z == shell.points[t[2]].z;
  });
  // The flat sides of the shell come no nearer to the axis than about 9.999, so a shaft of radius
  // 9.9 stays clear of it by about 0.1.
  const test::Soup shaft = test::Prism(test::RegularPolygon(200, 9.9), -20, 60);
  const auto first = QORPolyBodyBVHTreeBuilder().Run(test::MakeBody(test::Moved(shell, askew)).get());
  const auto second = QORPolyBodyBVHTreeBuilder().Run(test::MakeBody(test::Moved(shaft, askew)).get());
  std::vector<PolyFaceClashes> parts;
  PolyFaceClashes::Find({*first->GetRoot(), {}}, {*second->GetRoot(), {}}, PolyFaceClashes::AnyClash,
                        Poly::CallingThread, parts);
  EXPECT_TRUE(parts[0].couples.empty());
  EXPECT_LT(parts[0].nbTrianglePairs, 100);
}

}  // namespace
