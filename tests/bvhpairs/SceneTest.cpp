/*
 * Compares clash runs between scenes of moved bodies, and descents through sets of trees, with
 * results found by trying all pairs. Scene keeps two forms of its objects in step: trees in the
 * set, added with their places, and soups already moved there, which FindClashes tests. Recorder
 * serves as either kind of processor, noting pairs and returning a chosen answer that steers the
 * descent. Objects switched off are left out of the expected pairs.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

#include "Bodies.h"
#include "Measures.h"
#include "QORBVHTreeSetPairDescent.h"
#include "QORIPolyInterfInputNodeProcessor.h"
#include "QORPolyBodyBVHTreeBuilder.h"
#include "QORPolyBodySimpleClashOper.h"
#include "QORPolyBodySimpleClashResultIterator.h"
#include "QORPolyBodyTreeSetDescent.h"

namespace {

using IdPairs = std::vector<std::pair<int, int>>;

/// Small bodies at random places. Their numbers do not follow the order in which they are added.
struct Scene {
  struct Object {
    int id;
    test::Soup soup;  ///< in the scene
    bool active;
  };
  std::vector<Object> objects;
  QORBVHTreeSet set;

  Scene(test::Random& random, int nbObjects) {
    for (int i = 0; i < nbObjects; ++i) {
      const test::Soup soup = test::RandomPolyhedron(random, 2);
      const auto draw = [&] { return test::Uniform(random, 0, 5); };
      const QORMathTransformation place =
          QORMathTransformation(QORMathVector(draw(), draw(), draw())) * test::RandomMotion(random);
      // The ids fall as objects are added, 100, 93, 86 and so on, and turn negative with the
      // sixteenth object, -5.
      const int id = 100 - 7 * i;
      set.AddTree(id, QORPolyBodyBVHTreeBuilder().Run(test::MakeBody(soup).get()).get(), &place);
      objects.push_back({id, test::Moved(soup, place), i % 6 != 5});
      if (!objects.back().active) set.DesactivateTree(id);
    }
  }
};

// Within one scene j starts after i, so a pair is listed once and no object meets itself. The
// order of adding is part of the result, since the test compares lists.
IdPairs FindClashes(const Scene& a, const Scene& b, const QORMathTransformation& placeB) {
  IdPairs pairs;
  for (std::size_t i = 0; i < a.objects.size(); ++i)
    for (std::size_t j = &a == &b ? i + 1 : 0; j < b.objects.size(); ++j)
      if (a.objects[i].active && b.objects[j].active &&
          !test::MeetingPairs(a.objects[i].soup, test::Moved(b.objects[j].soup, placeB)).empty())
        pairs.emplace_back(a.objects[i].id, b.objects[j].id);
  return pairs;
}

TEST(SceneClash, FindsTheObjectsThatMeet) {
  test::Random random(3);
  for (int i = 0; i < test::Cases(5); ++i) {
    const Scene a(random, 20), b(random, 12);
    const QORMathTransformation place = test::RandomMotion(random);
    QORPolyBodySimpleClashOper oper;
    const auto run = [&](int threads) {
      // The number of threads is static, so it outlives this operator; the test ends by setting it
      // to 0.
      QORPolyBodySimpleClashOper::nbthreads = threads;
      zul::SharedPtr<QORPolyBodySimpleClashResultIterator> results;
      EXPECT_EQ(oper.Run(QORPolyBodySimpleClashOper::FirstClash, QORPolyBodySimpleClashOper::FaceFace,
                         results, false, true),
                S_OK);
      IdPairs found;
      for (results->Begin(); !results->End(); ++*results)
        found.emplace_back(results->GetFirstID(), results->GetSecondID());
      return found;
    };
    // A run with 8 threads must yield the same pairs in the same order as one with 0.
    for (const int threads : {0, 8}) {
      oper.SetFirstOperand(&a.set);
      oper.SetSecondOperand(nullptr);
      const IdPairs inside = FindClashes(a, a, {});
      EXPECT_EQ(run(threads), inside);
      for (const auto& [first, second] : inside)
        EXPECT_TRUE(oper.GetClashingTreesFromSet1().Contains(first) &&
                    oper.GetClashingTreesFromSet1().Contains(second));

      oper.SetSecondOperand(&b.set, &place);
      EXPECT_EQ(run(threads), FindClashes(a, b, place));

      oper.SetSecondOperand(&a.set, nullptr, true);
      EXPECT_EQ(run(threads).size(), 2 * inside.size()) << "both ways, but nothing against itself";
    }
  }
  QORPolyBodySimpleClashOper::nbthreads = 0;
}

/// Remembers the pairs that it gets, and answers as it is told.
struct Recorder : QORIPolyInterfInputNodeProcessor, QORBVHTreeSetPairDescent::BVHTreePairProcessor {
  HRESULT answer = S_OK;
  IdPairs pairs;
  int started = 0, ended = 0;
  std::size_t nbTreePairs = 0;

  void StartProcessing() override { ++started; }
  void EndProcessing() override { ++ended; }
  HRESULT ProcessInputNodes(QORBVHTree&, const QORMathTransformation&, int first, QORBVHTree&,
                            const QORMathTransformation&, int second, double) override {
    pairs.emplace_back(first, second);
    return answer;
  }
  HRESULT ProcessTreePair(QORBVHTree*, const QORMathTransformation*, QORBVHTree*,
                          const QORMathTransformation*) override {
    ++nbTreePairs;
    return answer;
  }
};

TEST(TreeSetDescent, HandsOverPairsWithinTheTolerance) {
  // Boxes at whole numbers: many are exactly as far apart as the tolerance.
  test::Random random(4);
  const auto cube =
      QORPolyBodyBVHTreeBuilder().Run(test::MakeBody(test::Box({}, QORMathPoint(1, 1, 1))).get());
  QORBVHTreeSet scene;
  std::vector<QORMathVector> places;
  // Ids 4, 9, 14 and so on are switched off, 12 of 60, which leaves 48.
  const auto isActive = [](int id) { return id % 5 != 4; };
  for (int id = 0; id < 60; ++id) {
    const auto draw = [&] { return test::UniformInt(random, 0, 9); };
    const QORMathTransformation place(places.emplace_back(draw(), draw(), draw()));
    scene.AddTree(id, cube.get(), &place);
    if (!isActive(id)) scene.DesactivateTree(id);
  }

  for (const int tolerance : {0, 2}) {
    IdPairs expected;
    int nbFound = 0;
    for (int i = 0; i < 60; ++i)
      for (int j = i + 1; j < 60; ++j) {
        const QORMathVector way = places[j] - places[i];
        // Unit cubes that are d apart on an axis leave a gap of d - 1. With tolerance 2, an offset
        // of 3 still counts and 4 does not. The largest axis decides, not the length of the way.
        if (std::max({std::abs(way.x), std::abs(way.y), std::abs(way.z)}) > 1 + tolerance) continue;
        ++nbFound;
        if (isActive(i) && isActive(j)) expected.emplace_back(i, j);
      }
    Recorder first, second;
    QORPolyBodyTreeSetDescent descent(0.0);
    descent.SetInput(&scene);
    descent.SetTolerance(tolerance);
    // Processors are asked in the order of adding, and S_OK passes the pair on to the next one.
    descent.AddInputNodeProcessor(&first);
    descent.AddInputNodeProcessor(&second);
    EXPECT_EQ(descent.Run(), S_OK);
    EXPECT_EQ(first.pairs, expected);
    EXPECT_EQ(second.pairs, expected);
    EXPECT_EQ(descent.GetNbCalls(), nbFound) << "objects that are switched off count as found";

    // S_FALSE claims the pair and the run goes on; E_ABORT ends the run at the first pair but
    // counts as success; E_FAIL ends it and is handed back.
    struct {
      HRESULT answer, result;
      std::size_t nbSeen;
    } const cases[] = {{S_FALSE, S_OK, expected.size()}, {E_ABORT, S_OK, 1}, {E_FAIL, E_FAIL, 1}};
    second.pairs.clear();
    for (const auto& [answer, result, nbSeen] : cases) {
      first.answer = answer;
      first.pairs.clear();
      EXPECT_EQ(descent.Run(), result);
      EXPECT_EQ(first.pairs.size(), nbSeen);
      EXPECT_TRUE(second.pairs.empty()) << "the first one has dealt with the pair";
    }
    // One run before the cases and three in them make 4; start and end stay matched in the runs
    // that were cut short.
    EXPECT_EQ(std::pair(first.started, first.ended), std::pair(4, 4));

    // Two scenes meet in each pair both ways, and every object meets itself.
    Recorder both;
    EXPECT_EQ(QORBVHTreeSetPairDescent(scene, scene, tolerance).Descend(both), S_OK);
    // The 48 active objects add one pair each with themselves.
    EXPECT_EQ(both.nbTreePairs, 2 * expected.size() + 48);
    both.answer = E_FAIL;
    // A failing processor shows here as S_FALSE, not as the E_FAIL that Run hands back above.
    EXPECT_EQ(QORBVHTreeSetPairDescent(scene, scene, tolerance).Descend(both), S_FALSE);
  }
  const QORBVHTreeSet empty;
  Recorder none;
  // A set without trees, or a descent without input, is an error and not an empty result.
  EXPECT_EQ(QORBVHTreeSetPairDescent(scene, empty, 0.0).Descend(none), E_FAIL);
  EXPECT_EQ(QORPolyBodyTreeSetDescent(0.0).Run(), E_FAIL);
}

}  // namespace
