/*
 * Checks the clash operators for polygon bodies against a plain search over pairs of triangles. A
 * Part keeps the triangles beside the tree built from them, so that FindByBruteForce can work out
 * the expected pairs of faces for the same placements that an operator gets. ExpectBruteForce
 * takes one operator through its ways of running, and ExpectSameFromPairs feeds the operators that
 * work on a stack of node pairs. The other tests cover broken placements, counters, copies,
 * steering by derived operators and the joining of bars. Oper::nbthreads is static and outlives
 * each operator, so the code that changes it ends with 0 again.
 */
#include <gtest/gtest.h>

#include <climits>
#include <limits>
#include <map>

#include "Bodies.h"
#include "BruteForce.h"
#include "QORBVHNodePairDescent.h"
#include "QORPolyBVHAttribute.h"
#include "QORPolyBVHClashOper.h"
#include "QORPolyBVHMultiThreadClashOper.h"
#include "QORPolyBodyBVHTreeBuilder.h"
#include "QORPolyBodySimpleClashOper.h"
#include "QORPolyBodySimpleClashResultIterator.h"
#include "QORPolyCurveFromBarsIterator.h"

namespace {

using Oper = QORPolyBodySimpleClashOper;
using Results = zul::SharedPtr<QORPolyBodySimpleClashResultIterator>;

/// A body of some faces, its tree, and the triangles of which they are made.
struct Part {
  test::Soup soup;
  std::vector<int> faceOf;  ///< from 0, for each triangle
  zul::SharedPtr<QORBVHTree> tree;
  QORMathTransformation position;  ///< that the tree was built with

  // The tree is built with the position, while the soup stays as it was given. Whoever compares
  // the two has to move the soup first, which is what Placed does.
  Part(test::Soup soup_, int nbFaces, const QORMathTransformation& position_ = {})
      : soup(std::move(soup_)), position(position_) {
    // The integer division cuts the triangles into runs of nearly equal length: of 12 triangles in
    // 6 faces, numbers 0 and 1 go to face 0, and 10 and 11 to face 5.
    for (std::size_t t = 0; t < soup.triangles.size(); ++t)
      faceOf.push_back(static_cast<int>(t * nbFaces / soup.triangles.size()));
    tree = QORPolyBodyBVHTreeBuilder().Run(test::MakeBody(soup, faceOf).get(), &position);
  }
  // The product acts from right to left: first the position from the building of the tree, then
  // the placement of the run.
  test::Soup Placed(const QORMathTransformation& placement) const {
    return test::Moved(soup, placement * position);
  }
};

/// Pairs of faces, from 1, with the segments along which they cross.
using FacePairs = std::map<std::pair<int, int>, std::vector<test::Bar>>;

// The map sorts by the first face and then by the second. ExpectBruteForce walks it in step with
// the reported cells, so this order is part of what is tested.
FacePairs FindByBruteForce(const Part& a, const QORMathTransformation& placeA, const Part& b,
                           const QORMathTransformation& placeB) {
  const test::Soup first = a.Placed(placeA), second = b.Placed(placeB);
  FacePairs result;
  for (const auto& [i, j] : test::MeetingPairs(first, second)) {
    // The entry is made before a segment is looked for, so faces that meet in a mere point or lie
    // in one plane stay in the result with an empty list. They count as a clash without a curve.
    std::vector<test::Bar>& bars = result[{a.faceOf[i] + 1, b.faceOf[j] + 1}];
    if (const auto bar = test::FindCommonSegment(test::GetTriangle(first, i), test::GetTriangle(second, j)))
      bars.push_back(*bar);
  }
  return result;
}

/// Hands on the leaves of two bodies that may meet.
struct LeafPairs : QORBVHNodePairDescent::BVHNodePairProcessor {
  QORPolyBVHNodePairStack pairs;
  // To be set before the descent starts, since each pair is given their addresses.
  QORMathTransformation placeFirst, placeSecond;  ///< of the meshes

  // Holds for each pair with an inner node, so that two leaves are left for ProcessNodePair, where
  // meshOf asks the attribute of each for its surface.
  bool MustDescend(const QORBVHNodeConst& a, const QORBVHNodeConst& b) override {
    return !a.IsLeaf() || !b.IsLeaf();
  }
  HRESULT ProcessNodePair(const QORBVHNodeConst& a, const QORMathTransformation*, const QORBVHNodeConst& b,
                          const QORMathTransformation*) override {
    const auto meshOf = [](const QORBVHNodeConst& leaf) {
      return QORIPolyMesh::Cast(QORPolyBVHAttribute::Get(leaf)->GetSurface());
    };
    QORPolyBVHNodePair pair;
    pair.SetFirst(&a, meshOf(a), &placeFirst);
    pair.SetSecond(&b, meshOf(b), &placeSecond);
    return pairs.Push(pair);
  }
};

/// The same with a descent of one's own, whose pairs are tested afterwards or while they come.
void ExpectSameFromPairs(const Part& a, const QORMathTransformation& placeA, const Part& b,
                         const QORMathTransformation& placeB, const std::vector<test::Bar>& expected,
                         Oper::ClashStatus expectedStatus) {
  // The trees already contain the position of their part, so the descent takes the bare
  // placements. The meshes do not contain it, which is why the pairs below get the placement times
  // the position.
  const QORBVHNodePairDescent descent(&placeA, &placeB, 1e-6);
  for (const Oper::ClashMode mode : {Oper::FirstClash, Oper::AllCurves}) {
    // Declared before the operator and therefore destroyed after it, since the threads of the
    // operator take their pairs from this stack.
    LeafPairs found;
    found.placeFirst = placeA * a.position, found.placeSecond = placeB * b.position;
    QORPolyBVHMultiThreadClashOper meanwhile;
    // The stack is still empty here, and the threads have to take the pairs while the descent
    // pushes them. A second run before Join must be refused without disturbing the first.
    ASSERT_EQ(meanwhile.Run(mode, found.pairs, 8), S_OK);
    EXPECT_EQ(meanwhile.Run(mode, found.pairs, 8), E_FAIL);
    descent.Descend(*a.tree->GetRoot(), *b.tree->GetRoot(), found);
    // Belongs between the last push and Join: in a search for all curves, the threads cannot tell
    // otherwise that an empty stack will stay empty.
    found.pairs.SetFinish();
    EXPECT_EQ(meanwhile.Join(), S_OK);
    Oper::ClashStatus status;
    EXPECT_FALSE(QORPolyBVHMultiThreadClashOper(meanwhile).GetResult(status));  // a copy has no curves
    EXPECT_EQ(status, expectedStatus);
    std::unique_ptr<QORIPolyCurveIterator> curves = meanwhile.GetResult(status);
    EXPECT_EQ(status, expectedStatus);
    const std::vector<test::Bar> bars = test::GetBars(curves.get());
    // A search for the first clash gives no curves, and GetBars turns a null iterator into an
    // empty list.
    EXPECT_TRUE(test::AreSame(bars, mode == Oper::AllCurves ? expected : std::vector<test::Bar>()));

    while (found.pairs.QueueSize() > 0) {  // what the first clash has left over
      QORPolyBVHNodePair pair;
      found.pairs.Pop(pair);
    }
    // Brings back the pairs that were popped. Without it the second operator would find nothing to
    // test and could not report the expected clash.
    found.pairs.Reset();
    QORPolyBVHClashOper afterwards;
    afterwards.SetOperands(found.pairs);
    ASSERT_EQ(afterwards.Run(mode, curves, status), S_OK);
    EXPECT_EQ(status, expectedStatus);
    // Compared as lists, so the order and each coordinate must agree with the run in threads,
    // whereas AreSame accepts another order and ends up to 1e-5 apart.
    EXPECT_EQ(test::GetBars(curves.get()), bars);
  }
}

/// Runs one operator on the same parts again and again, at other places, with one thread and with many.
void ExpectBruteForce(Oper& oper, const Part& a, const QORMathTransformation& placeA, const Part& b,
                      const QORMathTransformation& placeB) {
  // An ASSERT that fails in here leaves this function alone; the calling test goes on with its
  // next placement.
  const FacePairs expected = FindByBruteForce(a, placeA, b, placeB);
  std::vector<test::Bar> allBars, barsOfOneThread;
  for (const auto& [faces, bars] : expected) allBars.insert(allBars.end(), bars.begin(), bars.end());
  // The pairs of faces decide, not the bars: two boxes that share just a corner have no bar and
  // still clash.
  const Oper::ClashStatus expectedStatus = expected.empty() ? Oper::NoClash : Oper::Clash;

  oper.SetTrees(a.tree.get(), b.tree.get(), &placeA, &placeB);
  // One thread comes first, because its bars are the measure for the run with eight.
  for (const int threads : {1, 8}) {
    Oper::nbthreads = threads;
    std::unique_ptr<QORIPolyCurveIterator> curves;
    Oper::ClashStatus status;
    ASSERT_EQ(oper.Run(Oper::FirstClash, curves, status), S_OK);
    EXPECT_EQ(status, expectedStatus);
    EXPECT_EQ(curves, nullptr);
    ASSERT_EQ(oper.Run(Oper::AllCurves, curves, status), S_OK);
    EXPECT_EQ(status, expectedStatus);
    const std::vector<test::Bar> bars = test::GetBars(curves.get());
    EXPECT_TRUE(test::AreSame(bars, allBars));
    if (threads == 1) barsOfOneThread = bars;
    EXPECT_EQ(bars, barsOfOneThread) << "not a bit differs with many threads";

    for (const Oper::ClashMode mode : {Oper::FirstClash, Oper::AllCurves}) {
      const auto results = zul::MakeShared<QORPolyBodySimpleClashResultIterator>();
      // The numbers 3 and 5 are arbitrary names for the two bodies, which have to come back
      // unchanged in the results.
      ASSERT_EQ(oper.RunOneAgainstOne(mode, Oper::FaceFace, results.get(), 3, 5), S_OK);
      ASSERT_EQ(results->End(), expected.empty());
      if (results->End()) continue;
      EXPECT_EQ(std::pair(results->GetFirstID(), results->GetSecondID()), std::pair(3, 5));
      const auto cells = results->GetFaceEdgeIterator();
      // Both modes must report all pairs of faces that meet. The search for the first clash
      // differs merely in that its cells have no curves.
      for (const auto& [faces, expectedBars] : expected) {
        ASSERT_FALSE(cells->End());
        EXPECT_EQ(std::pair(cells->GetFirstFaceIndex(), cells->GetSecondFaceIndex()), faces);
        EXPECT_TRUE(test::AreSame(test::GetBars(cells->GetIntersectionCurve()),
                                  mode == Oper::AllCurves ? expectedBars : std::vector<test::Bar>()));
        ++*cells;
      }
      // Together with the check at the head of the loop this shows that there are neither too few
      // cells nor too many.
      EXPECT_TRUE(cells->End());
    }
  }

  ExpectSameFromPairs(a, placeA, b, placeB, allBars, expectedStatus);

  // The same as scenes of one body each.
  QORBVHTreeSet first, second;
  first.AddTree(1, a.tree.get());
  second.AddTree(2, b.tree.get());
  // The operator still holds the single trees from before; the sets have to take their place.
  oper.SetFirstOperand(&first, &placeA);
  oper.SetSecondOperand(&second, &placeB);
  Results results;
  ASSERT_EQ(oper.Run(Oper::FirstClash, Oper::FaceFace, results), S_OK);
  EXPECT_EQ(results->End(), expected.empty());
  Oper::nbthreads = 0;
}

// One operator serves all cases, so anything that it kept from an earlier pair of bodies would
// show up as a wrong result. The first part has a position built into its tree and the second has
// none.
TEST(Clash, BodiesThatCrossAnywhere) {
  test::Random random(1);
  Oper oper;
  for (int i = 0; i < test::Cases(10); ++i) {
    const Part a(test::RandomPolyhedron(random, 4), 3, test::RandomMotion(random)),
        b(test::RandomPolyhedron(random, 3), 2);
    for (int place = 0; place < 3; ++place) {
      // Applied after the random motion, so the shift of 0 to 2.5 runs along the x axis of the
      // world however the body is turned.
      const QORMathTransformation away(QORMathVector(test::Uniform(random, 0, 2.5), 0, 0));
      ExpectBruteForce(oper, a, test::RandomMotion(random), b, away * test::RandomMotion(random));
    }
  }
}

TEST(Clash, BodiesThatTouch) {
  // On a coarse grid nearly every two boxes have corners, edges or sides in common planes.
  test::Random random(2);
  const auto box = [&] {
    const auto draw = [&] { return test::UniformInt(random, 0, 3); };
    // The low corner has whole coordinates from 0 to 3 and each side a length from 1 to 4, so the
    // boxes lie between 0 and 7 and often share a plane.
    const QORMathPoint low(draw(), draw(), draw());
    return test::Box(low, low + QORMathVector(1 + draw(), 1 + draw(), 1 + draw()));
  };
  Oper oper;
  for (int i = 0; i < test::Cases(60); ++i) {
    const test::Soup second = box();
    // The second box is stored moved back by this shift and then placed with it, which brings it
    // to its grid position again. A corner with y = 2 is stored at y = -5 and placed at 2; whole
    // numbers of this size come through without rounding.
    const QORMathTransformation shift(QORMathVector(test::UniformInt(random, -5, 5), 7, 0));
    QORMathTransformation back;
    shift.ComputeInverse(back);
    const Part a(box(), 6), b(test::Moved(second, back), 6);
    ExpectBruteForce(oper, a, {}, b, shift);
    // Far away and turned, rounding decides whether they still touch: what counts is the triangles as they
    // are then.
    const QORMathTransformation motion =
        QORMathTransformation(QORMathVector(1e6, -3e5, 7e5)) * test::RandomMotion(random);
    ExpectBruteForce(oper, a, motion, b, motion * shift);
  }
}

TEST(Clash, OneMeshMayStandAtSeveralPlaces) {
  const test::Soup cube = test::Box({}, QORMathPoint(1, 1, 1));
  const auto mesh = test::MakeMesh(cube);
  const Part part(cube, 1);
  QORPolyBVHNodePairStack pairs;
  // A unit cube against itself: moved by 0.5 it crosses, at 1.0 the two share the plane x = 1, and
  // at 5 and 7 they are apart. That makes the two clashing pairs counted below.
  for (const double x : {5.0, 0.5, 7.0, 1.0}) {
    const QORMathTransformation aside(QORMathVector(x, 0.25, 0.25));
    QORPolyBVHNodePair pair;
    pair.SetFirst(part.tree->GetRoot(), mesh.get());
    pair.SetSecond(part.tree->GetRoot(), mesh.get(), &aside);
    pairs.Push(pair);
  }
  QORPolyBVHClashOper oper;
  // SetFinish was not called on this stack, so the operator has to make do with the pairs that are
  // there and must not wait for more.
  oper.SetOperands(pairs);
  std::unique_ptr<QORIPolyCurveIterator> curves;
  Oper::ClashStatus status;
  ASSERT_EQ(oper.Run(Oper::AllCurves, curves, status), S_OK);
  std::int64_t clashing, triangles;
  oper.GetDebugInfos(clashing, triangles);
  EXPECT_EQ(clashing, 2);
}

// In a search for the first clash, one clash outweighs a broken pair before or after it, and the
// error comes out only when nothing clashes. A search for all curves needs each pair, so there a
// single broken one spoils the result.
TEST(Clash, TheFirstOneCountsWhateverElseIsBroken) {
  const test::Soup cube = test::Box({}, QORMathPoint(1, 1, 1));
  const auto mesh = test::MakeMesh(cube);
  const Part part(cube, 1);
  const double nowhere = std::numeric_limits<double>::quiet_NaN();
  const struct {
    std::vector<double> shifts;
    Oper::ClashMode mode;
    HRESULT result;
  } cases[] = {{{nowhere, 5, 0.5}, Oper::FirstClash, S_OK},
               {{0.5, 5, nowhere}, Oper::FirstClash, S_OK},
               {{nowhere, 5, 7}, Oper::FirstClash, E_INVALIDARG},
               {{0.5, 5, nowhere}, Oper::AllCurves, E_INVALIDARG}};
  for (const auto& [shifts, mode, result] : cases) {
    SCOPED_TRACE(testing::Message() << shifts[0] << " " << mode);
    QORPolyBVHNodePairStack pairs;
    for (const double x : shifts) {
      const QORMathTransformation aside(QORMathVector(x, 0.25, 0.25));
      QORPolyBVHNodePair pair;
      pair.SetFirst(part.tree->GetRoot(), mesh.get());
      pair.SetSecond(part.tree->GetRoot(), mesh.get(), &aside);
      for (int i = 0; i < 50; ++i) pairs.Push(pair);  // more than a thread takes at a time
    }
    pairs.SetFinish();
    // After a failure the status must be Unknown, as NoClash would claim something that was not
    // tested.
    const Oper::ClashStatus expected = result == S_OK ? Oper::Clash : Oper::Unknown;
    std::unique_ptr<QORIPolyCurveIterator> curves;
    Oper::ClashStatus status;
    QORPolyBVHClashOper alone;
    // The stack is not reset between the two operators, so this one has to leave the pairs for the
    // threads that come next.
    alone.SetOperands(pairs);
    EXPECT_EQ(alone.Run(mode, curves, status), result);
    EXPECT_EQ(status, expected);
    QORPolyBVHMultiThreadClashOper together;
    // The threads work on after Run has returned, so the result is taken from Join.
    together.Run(mode, pairs, 8);
    EXPECT_EQ(together.Join(), result);
    together.GetResult(status);
    EXPECT_EQ(status, expected);
  }
}

TEST(NodePair, RemembersTheFacesOfItsNodes) {
  const Part box(test::Box({}, QORMathPoint(1, 1, 1)), 6);
  const QORBVHNodeConst* leaf = box.tree->GetRoot();
  while (!leaf->IsLeaf()) leaf = leaf->GetChild(1);
  const QORPolyFace* const face = QORPolyBVHAttribute::Get(*leaf)->GetOwnerFace();
  QORPolyBVHNodePair pair;
  EXPECT_EQ(pair.SetFirst(nullptr, nullptr), E_INVALIDARG);
  EXPECT_EQ(pair.GetAssociatedFaceId1(), nullptr);
  // Nothing but the node is given here, so the mesh and the face have to come from the attribute
  // of the leaf.
  pair.SetFirstUserData(leaf);
  EXPECT_EQ(pair.GetFirstUserMesh(), face->GetMesh());
  EXPECT_EQ(pair.GetAssociatedFaceId1()->GetCell(), face);
}

/// A ball in a shell that fits it closely, but for one spike at most.
TEST(Clash, FindsASingleContactAmongManyNearMisses) {
  const Part shell(test::Sphere({}, 1.001, 24), 1);
  test::Random random(3);
  for (int i = 0; i < 6; ++i) {
    test::Soup ball = test::Sphere({}, 1, 24);
    QORMathPoint& spike = ball.points[test::UniformInt(random, 0, static_cast<int>(ball.points.size()) - 1)];
    // The ball is centred at the origin, so the factor moves the point straight outwards from 1 to
    // 1.01 and through the shell at 1.001. Round 0 leaves the ball whole and must find no clash.
    if (i > 0) spike = spike * 1.01;
    Oper oper;
    oper.SetTrees(Part(ball, 1).tree.get(), shell.tree.get());
    for (const int threads : {8, 0}) {
      Oper::nbthreads = threads;
      std::unique_ptr<QORIPolyCurveIterator> curves;
      Oper::ClashStatus status;
      EXPECT_EQ(oper.Run(Oper::FirstClash, curves, status), S_OK);
      EXPECT_EQ(status, i > 0 ? Oper::Clash : Oper::NoClash);
    }
  }
}

TEST(Clash, TellsWhatItHasTested) {
  const Part a(test::Sphere({}, 1, 8), 3), b(test::Sphere({1, 0, 0}, 1, 8), 2);
  Oper oper;
  oper.SetTrees(a.tree.get(), b.tree.get());
  std::unique_ptr<QORIPolyCurveIterator> curves;
  Oper::ClashStatus status;
  std::array<std::int64_t, 5> counts[2];
  for (auto& [boxes, none, couples, clashing, triangles] : counts) {
    // Turns 0 into 8 and 8 into 0, so the two rounds differ in their threads and the static is
    // back at its old value afterwards.
    Oper::nbthreads = 8 - Oper::nbthreads;
    oper.Run(Oper::AllCurves, curves, status);
    oper.GetDebugInfos(boxes, none, couples, clashing, triangles);
    EXPECT_TRUE(boxes > couples && couples > clashing && clashing > 0 && triangles > clashing);
  }
  EXPECT_EQ(counts[0], counts[1]);
  QORPolyBVHNodePair pair;
  EXPECT_EQ(oper.GetDebugCouples().Pop(pair), E_FAIL) << "nobody waits for pairs that never come";

  oper.Run(Oper::BoxesOnly, curves, status);
  // Overwrites the second set of counts, which has been compared by now. The first set still has
  // the numbers of the search for curves, and its element 2 is the couples.
  auto& [boxes, none, couples, clashing, triangles] = counts[1];
  oper.GetDebugInfos(boxes, none, couples, clashing, triangles);
  EXPECT_EQ(oper.GetDebugCouples().FullSize(), couples);
  EXPECT_GE(couples, counts[0][2]) << "a search for curves also prunes by fitted boxes";
  ASSERT_EQ(oper.GetDebugCouples().Pop(pair), S_OK);
  const QORBVHNodeConst &leaf = *pair.GetFirstNode(), &root = *a.tree->GetRoot();
  EXPECT_TRUE(Oper::IsPolyCell(leaf) && !Oper::IsPolyEdge(leaf) && !Oper::IsPolyBody(leaf));
  EXPECT_TRUE(Oper::IsPolyBody(root) && !Oper::IsPolyCell(root));
  EXPECT_EQ(Oper::GetId(leaf)->GetCell()->GetDimension(), 2);

  QORPolyBodySimpleClashResultIterator results;
  EXPECT_EQ(oper.RunOneAgainstOne(Oper::AllCurves, Oper::ClashEntities(6), &results, 1, 2), S_OK);
  EXPECT_TRUE(results.End());
}

TEST(Clash, CopiedResultsAreWalkedByThemselves) {
  QORPolyBodySimpleClashResultIterator results;
  results.Add(1, 2, std::make_unique<QORPolyCurveFromBarsIterator>(), Oper::Clash);
  results.Add(3, 4, std::make_unique<QORPolyCurveFromBarsIterator>(), Oper::Clash);
  QORPolyBodySimpleClashResultIterator copy = results;
  ++copy;
  // Added after the copy was made, so the copy must not see it: the copy stands at its second
  // entry, and one more step has to bring it to the end.
  results.Add(5, 6, std::unique_ptr<QORIPolyCurveIterator>(), Oper::Clash);
  EXPECT_EQ(results.GetFirstID(), 1);
  EXPECT_EQ(copy.GetFirstID(), 3);
  results = {};
  EXPECT_TRUE(copy.GetCurveIterator()->End()) << "the copy holds its curves";
  EXPECT_TRUE((++copy).End());
}

/// Takes every step as it comes, but may leave out one face of the second body or stop after some leaves.
class SteeredOper final : public Oper {
 public:
  // Faces count from 1, so 0 leaves out none. nbOpen goes up for each pair that Filter lets
  // through and down in End, and has to be 0 after a run.
  int leftFace = 0, patience = INT_MAX, nbOpen = 0, nbLeafPairs = 0;

 protected:
  // Overriding Filter replaces the test of the boxes, so BVOverlap has to be called here. A node
  // without an id belongs to no single face and is judged by its box alone.
  bool Filter(const QORBVHNodeConst* first, const QORBVHNodeConst* second) override {
    const auto face = GetId(*second);
    const bool isLet = (!face || face->GetIndex() != leftFace) && BVOverlap(first, second);
    nbOpen += isLet;
    return isLet;
  }
  // The answer of the base class comes first, so that its own reasons to stop still count.
  int Cancel() override { return Oper::Cancel() || nbLeafPairs >= patience; }
  HRESULT ProcessLeafNodes(const QORBVHNodeConst* first, const QORBVHNodeConst* second) override {
    ++nbLeafPairs;
    return Oper::ProcessLeafNodes(first, second);
  }
  int Choose(const QORBVHNodeConst* first, const QORBVHNodeConst* second) override {
    // Turns 1 into 2 and 2 into 1, so the descent opens the other node than usual. The pairs come
    // in another order, but the result has to be the same.
    return 3 - Oper::Choose(first, second);
  }
  void End(const QORBVHNodeConst*, const QORBVHNodeConst*) override { --nbOpen; }
};

TEST(Clash, DerivedOperatorsSteerTheDescent) {
  // The ball of radius 1 sits on the side x = 4 of the box. Moved aside by 0.5 its centre is at x
  // = 4.5, so it still passes through that side.
  const Part box(test::Box({}, {4, 4, 4}), 6), ball(test::Sphere({4, 2, 2}, 1, 16), 4);
  const QORMathTransformation aside(QORMathVector(0.5, 0.25, 0.125));
  for (const Oper::ClashMode mode : {Oper::FirstClash, Oper::AllCurves, Oper::BoxesOnly})
    for (const int leftFace : {0, 4}) {
      SCOPED_TRACE(testing::Message() << mode << " " << leftFace);
      Oper plain;
      SteeredOper steered;
      steered.leftFace = leftFace;
      std::vector<test::Bar> bars[2];
      for (Oper* const oper : {&plain, static_cast<Oper*>(&steered)}) {
        oper->SetTrees(box.tree.get(), ball.tree.get(), nullptr, &aside);
        std::unique_ptr<QORIPolyCurveIterator> curves;
        Oper::ClashStatus status;
        ASSERT_EQ(oper->Run(mode, curves, status), S_OK);
        EXPECT_EQ(status, Oper::Clash);
        bars[oper != &plain] = test::GetBars(curves.get());
      }
      EXPECT_EQ(steered.nbOpen, 0) << "each pair of nodes is ended";
      EXPECT_GT(steered.nbLeafPairs, 0);
      if (leftFace == 0) {
        EXPECT_TRUE(test::AreSame(bars[0], bars[1]));
      } else if (mode == Oper::AllCurves) {
        // Checked for this mode alone, because in the other two both lists are empty and none can
        // be shorter.
        EXPECT_LT(bars[1].size(), bars[0].size());
      }
    }
  SteeredOper impatient;
  // Cancel holds before the first pair of leaves. The bodies do cross, but a run that is stopped
  // is no error and reports what it has found so far, which is nothing.
  impatient.patience = 0;
  impatient.SetTrees(box.tree.get(), ball.tree.get());
  std::unique_ptr<QORIPolyCurveIterator> curves;
  Oper::ClashStatus status;
  EXPECT_EQ(impatient.Run(Oper::AllCurves, curves, status), S_OK);
  EXPECT_EQ(status, Oper::NoClash);
}

TEST(Clash, RefusesWhatCannotBePlaced) {
  const Part a(test::Box({}, QORMathPoint(1, 1, 1)), 6);
  // The last row of zeros presses everything into a plane, so this placement has no inverse.
  const QORMathTransformation flat(QORMath3x3Matrix({1, 0, 0}, {0, 1, 0}, {0, 0, 0}), {}),
      nowhere(QORMathVector(0, NAN, 0));
  const QORPolyBodyBVHTreeBuilder builder;
  const auto edges = builder.Run(test::MakeBody(a.soup, a.faceOf).get(), nullptr, builder.Edges);
  const auto empty = builder.Run(QORPolyBody::New().get());
  const struct {
    QORBVHTree *first, *second;
    const QORMathTransformation *placeFirst, *placeSecond;
    HRESULT result;
  } cases[] = {
      {a.tree.get(), nullptr, nullptr, nullptr, E_INVALIDARG},
      {edges.get(), a.tree.get(), nullptr, nullptr, E_INVALIDARG},
      {a.tree.get(), a.tree.get(), &flat, nullptr, E_INVALIDARG},
      {a.tree.get(), a.tree.get(), &nowhere, nullptr, E_INVALIDARG},
      {a.tree.get(), a.tree.get(), nullptr, &nowhere, E_INVALIDARG},
      {a.tree.get(), empty.get(), nullptr, nullptr, S_OK},
  };
  for (const auto& [first, second, placeFirst, placeSecond, result] : cases) {
    Oper oper;
    oper.SetTrees(first, second, placeFirst, placeSecond);
    std::unique_ptr<QORIPolyCurveIterator> curves;
    // Starts with a value that none of the cases expects, so a run that forgets to set the status
    // is noticed.
    Oper::ClashStatus status = Oper::Clash;
    EXPECT_EQ(oper.Run(Oper::AllCurves, curves, status), result);
    EXPECT_EQ(status, FAILED(result) ? Oper::Unknown : Oper::NoClash);
  }
}

/// Two sides of a square that meet at a corner only if ends 0.1 apart are one.
TEST(Curves, JoinWhereTheCallerSaysSo) {
  struct InCells final : QORCompareFloatPoints {
    int Compare(const float a[3], const float b[3]) const override {
      float p[3], q[3];
      // Rounds to whole numbers before comparing, so 4.1 and 4 become the same coordinate.
      for (int axis = 0; axis < 3; ++axis) p[axis] = std::round(a[axis]), q[axis] = std::round(b[axis]);
      return QORCompareFloatPoints::Compare(p, q);
    }
  };
  const InCells inCells;
  const QORCompareFloatPoints equal;
  // Compare gets floats, which near 4 are about 5e-7 apart. A gap of 1e-9 vanishes in them and
  // even an exact comparison joins the bars, while 0.1 remains and needs InCells.
  const struct {
    const QORCompareFloatPoints* comparator;
    double gap;
    int nbCurves;
  } cases[] = {
      {nullptr, 1e-9, 1}, {nullptr, 0.1, 2}, {&equal, 1e-9, 1}, {&equal, 0.1, 2}, {&inCells, 0.1, 1}};
  for (const auto& [comparator, gap, nbCurves] : cases) {
    QORPolyCurveFromBarsIterator curves(comparator, 0);
    curves.GetConcatenator().AddBar({0, 0, 0}, {4, 0, 0});
    // Both bars end at the corner, so one of them has to be turned round to make a single curve.
    curves.GetConcatenator().AddBar({4, 4, 0}, {4 + gap, 0, 0});
    int count = 0;
    for (curves.Begin(); !curves.End(); ++curves) ++count;
    EXPECT_EQ(count, nbCurves) << gap;
  }
}

}  // namespace
