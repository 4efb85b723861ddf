/*
 * Runs booleans and overlays on bodies held in bounding volume trees, and compares the results
 * with volumes, areas and curve lengths that can be worked out by hand, or with the operand
 * triangles. TreeOf turns a body into a tree, an operator combines two trees or two sets of trees,
 * and Results or Curves gather what it reports through callbacks. The collectors only add to what
 * they hold, so a run that is judged by itself needs a fresh one.
 */
#include <gtest/gtest.h>

#include "BooleanJudge.h"
#include "QORIPolyCurve.h"
#include "QORPolyBVHSetBooleanOperator.h"
#include "QORPolyBVHSetOverlayOperator.h"
#include "QORPolyBodyBVHTreeSet.h"
#include "QORPolyBodyBinaryObserver.h"
#include "QORPolySubMesh.h"
#include "QORSoftwareConfiguration.h"

namespace {

using namespace test;

struct Results : QORPolyBodyBinaryObserver {
  void Result(QORPolyBody* body, const QORMathTransformation*) override { bodies.emplace_back(body); }
  // Gives an empty soup unless exactly one body came, so a missing or surplus body shows up as a
  // wrong volume or area.
  Soup GetOnly() const { return bodies.size() == 1 ? Welded(ToSoup(*bodies[0])) : Soup(); }

  std::vector<BodyPtr> bodies;
};

zul::SharedPtr<QORBVHTree> TreeOf(const BodyPtr& body, const QORMathTransformation* position = nullptr) {
  return QORPolyBodyBVHTreeBuilder().Run(body.get(), position);
}

TEST(TreeOperators, BooleansAreThoseOfTheBodiesWhereverTheyArePlaced) {
  Random random(3);
  const Soup a = RandomHull(random, 30), b = RandomHull(random, 40);
  const QORMathTransformation inTree = RandomMotion(random), ofTree = RandomMotion(random);
  // The second box shares the planes y = 0, y = 2 and z = 2 with the first, so faces of the two
  // overlap in one plane.
  const Soup box = Box({0, 0, 0}, {2, 2, 2}), flush = Box({1, 0, 1}, {3, 2, 2});
  for (const bool withPasses : {true, false})
    for (const Operation operation : AllOperations) {
      QORPolyBVHBooleanOperator boolean;
      boolean.SetDisableIterativeOverlay(!withPasses);
      Results placed, coplanar;
      ASSERT_EQ(boolean.Run(*TreeOf(MakeSolid(a)), nullptr, *TreeOf(MakeSolid(b), &inTree), &ofTree,
                            operation, placed),
                S_OK);
      ASSERT_EQ(placed.bodies.size(), 1u);
      // The motion inside the tree acts first, then the one given to Run.
      EXPECT_TRUE(IsResultOf(*placed.bodies[0], operation, a, Moved(b, ofTree * inTree)));
      ASSERT_EQ(boolean.Run(*TreeOf(MakeSolid(box)), nullptr, *TreeOf(MakeSolid(flush)), nullptr, operation,
                            coplanar),
                S_OK);
      ASSERT_EQ(coplanar.bodies.size(), 1u);
      EXPECT_TRUE(IsResultOf(*coplanar.bodies[0], operation, box, flush));
    }
}

/// The trees number the triangles as the mesh does, and the overlay each face by itself.
TEST(TreeOperators, FacesMayBePartsOfOneMesh) {
  const auto mesh = MakeMesh(Together({Box({0, 0, 0}, {2, 2, 2}), Box({3, 0, 0}, {5, 2, 2})}));
  const BodyPtr parts = QORPolyBody::New();
  // The mesh numbers the first box 1 to 12 and the second 13 to 24. Taking 13 first makes the
  // faces come in another order than their triangles.
  for (const int first : {13, 1}) {
    const auto part = zul::SharedPtr<QORPolySubMesh>::Attach(QORPolySubMesh::New(mesh.get()));
    for (int triangle = first; triangle < first + 12; ++triangle) part->AddParentTriangle(triangle);
    parts->MakeFace(part.get());
  }
  for (const bool isTolerant : {false, true}) {
    QORPolyBVHBooleanOperator boolean;
    boolean.SetDoTolerant(isTolerant);
    Results results;
    ASSERT_EQ(boolean.Run(*TreeOf(parts), nullptr, *TreeOf(MakeSolid(Box({1, 1, 1}, {4, 3, 3}))), nullptr,
                          Subtraction, results),
              S_OK);
    // The boxes hold 8 each and the tool takes a unit cube from both: 16 - 2 = 14.
    EXPECT_NEAR(Volume(results.GetOnly()), 14, 1e-9);
  }
}

TEST(TreeOperators, AToleranceClosesGapsAtEitherLevelAndOnAnyThreads) {
  constexpr double Tolerance = 1e-3, Gap = 0.4 * Tolerance;
  const auto left = TreeOf(MakeSolid(Box({0, 0, 0}, {1, 1, 1}))),
             right = TreeOf(MakeSolid(Box({1 + Gap, 0, 0}, {2, 1, 1}))),
             ball = TreeOf(MakeSolid(Sphere({0, 0, 0}, 1, 24))),
             otherBall = TreeOf(MakeSolid(Sphere({0.3, 0.2, 0.1}, 1, 20)));
  for (const bool isLatest : {false, true}) {
    SCOPED_TRACE(isLatest);
    QORPolyBVHBooleanOperator boolean;
    boolean.SetDoTolerant(true);
    boolean.SetOverlayingTolerance(Tolerance);
    if (isLatest) boolean.SetSoftwareConfiguration(zul::MakeShared<QORSoftwareConfiguration>().get());
    Results united, onMany, onOne;
    ASSERT_EQ(boolean.Run(*left, nullptr, *right, nullptr, QORPolyBoolean::eBooleanUnion, united), S_OK);
    // The closed union is a box of 2 by 1 by 1 with area 10; an open gap would keep both facing
    // sides and an area near 12.
    EXPECT_NEAR(Area(united.GetOnly()), 10, 10 * Tolerance);

    ASSERT_EQ(boolean.Run(*ball, nullptr, *otherBall, nullptr, Subtraction, onMany), S_OK);
    boolean.SetDisableMultithreading(true);
    ASSERT_EQ(boolean.Run(*ball, nullptr, *otherBall, nullptr, Subtraction, onOne), S_OK);
    // Without this check two failed runs would pass, since two empty soups compare equal.
    ASSERT_FALSE(onOne.GetOnly().triangles.empty());
    EXPECT_TRUE(onOne.GetOnly().points == onMany.GetOnly().points);
    EXPECT_TRUE(onOne.GetOnly().triangles == onMany.GetOnly().triangles);
  }
}

struct Curves : QORPolyBVHOverlayOperator::Observer {
  void BeginInitialIntersectionCurves() override { stage = 0; }
  void BeginProcessedIntersectionCurves() override { stage = 1; }
  void IntersectionCurve(QORIPolyCurve& curve, QORPolyCell*, QORPolyCell*) override {
    QORMathPoint p, q;
    // A vertex without a next one adds nothing, so each bar counts once, under its first vertex.
    for (const int vertex : QORPolyCurveVertexIterator(curve))
      if (curve.GetNextVertex(vertex) && curve.GetVertexPosition(vertex, p) == S_OK &&
          curve.GetVertexPosition(curve.GetNextVertex(vertex), q) == S_OK)
        length[stage] += p.DistanceTo(q);
  }
  void MapPolyCells(QORPolyCell* cell, QORPolyCell* a, QORPolyCell* b) override {
    nbFaces += cell->CastToFace() && !a != !b;
  }
  void ProcessedOperand0(QORPolyBody& body) override { volume += Volume(ToSoup(body)); }
  void ProcessedOperand1(QORPolyBody& body) override { volume += Volume(ToSoup(body)); }

  int stage = 0, nbFaces = 0;
  double length[2] = {}, volume = 0;
};

TEST(TreeOperators, SetsGiveOneAnswerForEachPairThatMeets) {
  QORPolyBodyBVHTreeSet parts, tools;
  ASSERT_EQ(parts.AddPolyBody(1, *MakeSolid(Box({0, 0, 0}, {4, 4, 4}))), S_OK);
  ASSERT_EQ(parts.AddPolyBody(2, *MakeSolid(Box({20, 0, 0}, {24, 4, 4}))), S_OK);
  ASSERT_EQ(tools.AddPolyBody(1, *MakeSolid(Box({1, 2, 3}, {5, 6, 7}))), S_OK);

  Results results;
  QORPolyBVHSetBooleanOperator::Observer ofBoolean(results);
  ASSERT_EQ(QORPolyBVHSetBooleanOperator(0.5).Run(parts, tools, Subtraction, ofBoolean), S_OK);
  // The tool overlaps the first part in 3 by 2 by 1, which leaves 64 - 6 = 58. The second part
  // meets no tool and must give no body.
  EXPECT_NEAR(Volume(results.GetOnly()), 58, 1e-12);

  Curves curves;
  QORPolyBVHSetOverlayOperator::Observer ofOverlay(curves);
  ASSERT_EQ(QORPolyBVHSetOverlayOperator().Run(parts, tools, ofOverlay), S_OK);
  // The curve follows six edges of the 3 by 2 by 1 overlap, two in each direction, which makes 12
  // in both stages.
  for (const double length : curves.length) EXPECT_NEAR(length, 2 * (3 + 2 + 1), 1e-12);
  // Only the pair that meets is reported: 64 + 64, and six faces from either box.
  EXPECT_NEAR(curves.volume, 128, 1e-12);
  EXPECT_EQ(curves.nbFaces, 12);
}

}  // namespace
