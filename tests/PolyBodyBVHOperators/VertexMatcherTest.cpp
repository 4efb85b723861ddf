/*
 * Checks the vertex matcher against a plain search through all vertex pairs, then tries its list
 * observer and a check of solid orientation on bodies with known answers. The main test builds
 * bodies of free vertices, runs one matcher over them at several placements, and compares the
 * reported pairs and the return code with what the double loop finds. The matcher lives through
 * the whole test, so anything it keeps from one run must not disturb the next.
 */
#include "QORPolyBodyVertexMatcher.h"

#include <gtest/gtest.h>

#include <set>

#include "Bodies.h"
#include "QORPolyBodySolidOrientationChecker.h"
#include "QORPolyCellQueries.h"
#include "QORPolySurfaceVertex.h"

namespace {

using Pairs = std::vector<std::pair<const QORPolyVertex*, const QORPolyVertex*>>;

// Keeps the pairs in the order of the calls, because the test compares their order as well as
// their content.
class PairObserver final : public QORPolyBodyVertexMatcher::Observer {
 public:
  void Match(const QORPolyBody&, const QORPolyVertex& a, const QORPolyBody&,
             const QORPolyVertex& b) override {
    pairs.emplace_back(&a, &b);
  }
  Pairs pairs;
};

/// So many free vertices on a coarse grid, where many coincide or lie one step apart.
zul::SharedPtr<QORPolyBody> MakeVertices(test::Random& random, int count) {
  test::Soup soup;
  // Multiples of 0.25 are exact in binary, so two vertices one step apart are exactly 0.25 from
  // each other.
  const auto step = [&] { return test::UniformInt(random, 0, 12) * 0.25; };
  for (int i = 0; i < count; ++i) soup.points.push_back({step(), step(), step()});
  const auto mesh = test::MakeMesh(soup);
  const auto body = QORPolyBody::New();
  QORPolyFace* const face = body->MakeFace(mesh.get());
  // Surface vertices count from 1, the points of the soup from 0.
  for (int i = 1; i <= count; ++i)
    body->MakeFaceVertex(
        face, zul::SharedPtr<QORPolySurfaceVertex>::Attach(QORPolySurfaceVertex::New(mesh.get(), i)).get());
  return body;
}

QORMathPoint GetPoint(const QORPolyVertex* vertex) {
  QORMathPoint point;
  Poly::GetPosition(vertex, point);
  return point;
}

TEST(VertexMatcher, EqualsAllPairs) {
  test::Random random(3);
  QORPolyBodyVertexMatcher matcher;
  for (int i = test::Cases(20); i > 0; --i) {
    const auto first = MakeVertices(random, 1 + 40 * (i % 21)),
               second = MakeVertices(random, 1 + 60 * (i % 4));
    // The same second body comes back at other places, also without any.
    const QORMathTransformation aside(QORMathVector(0.25, 0.5, 0)), up(QORMathVector(0, 0, 0.25));
    for (const auto& [place1, place2] :
         {std::pair(&aside, &up), {&aside, &aside}, {nullptr, nullptr}, {&up, nullptr}})
      for (const auto& other : {second, first}) {
        Pairs expected;
        std::set<const QORPolyVertex*> matched1, matched2;
        for (const QORPolyVertex* const a : first->GetVertices())
          for (const QORPolyVertex* const b : other->GetVertices()) {
            const QORMathPoint p = place1 ? *place1 * GetPoint(a) : GetPoint(a);
            const QORMathPoint q = place2 ? *place2 * GetPoint(b) : GetPoint(b);
            // A distance equal to the tolerance still matches. When a body meets itself, a vertex
            // is never its own partner, even if the two placements differ, but each pair is
            // expected in both directions.
            if (a == b || p.DistanceTo(q) > 0.25) continue;
            expected.emplace_back(a, b);
            matched1.insert(a), matched2.insert(b);
          }
        // S_OK needs a partner for each vertex of both bodies; a single one left over on either
        // side gives S_FALSE.
        const bool isComplete =
            int(matched1.size()) == first->GetNbVertices() && int(matched2.size()) == other->GetNbVertices();
        PairObserver observer;
        EXPECT_EQ(matcher.MultiRun(*first, place1, *other, place2, 0.25, &observer),
                  isComplete ? S_OK : S_FALSE);
        EXPECT_EQ(observer.pairs, expected);
      }
  }
}

TEST(VertexMatcher, TellsSimilarBodies) {
  // The boxes share the four corners at z = 0, while those at z = 1 and z = 2 find no partner.
  const test::Soup box = test::Box({0, 0, 0}, {1, 1, 1}), longer = test::Box({0, 0, 0}, {1, 1, 2});
  const auto a = test::MakeBody(box, test::SidesOfBox(box)),
             b = test::MakeBody(longer, test::SidesOfBox(longer));
  QORSetOfPtr inA, inB;
  QORPolyBodyVertexMatcher::ListObserver list(*a, *b, inA, inB);
  EXPECT_EQ(QORPolyBodyVertexMatcher().Run(*a, nullptr, *b, nullptr, 1e-3, &list), S_FALSE);
  EXPECT_TRUE(list.AreSimilar(0.5));  // four of eight corners
  EXPECT_FALSE(list.AreSimilar(0.6));
}

TEST(SolidOrientation, TellsInsideFromOutside) {
  const QORPolyBodySolidOrientationChecker checker;
  const test::Soup torus = test::Torus({1000, 0, 0}, 2, 1, 12, 8);
  EXPECT_EQ(checker.Run(*test::MakeBody(torus), 1), S_OK);
  EXPECT_EQ(checker.Run(*test::MakeBody(test::Reversed(torus))), S_FALSE);
  EXPECT_EQ(checker.Run(*QORPolyBody::New()), S_FALSE);
}

}  // namespace
