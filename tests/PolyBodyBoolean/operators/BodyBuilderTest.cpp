// The ways to build a body from an overlay that the boolean itself does not take, and the floods that drive
// them.
#include "BooleanJudge.h"
#include "PolyOverlayBorders.h"
#include "PolyOverlayFaceBuilderTriPropagationObserver.h"
#include "PolyOverlayResultServices.h"
#include "PolyOverlayTipGraph.h"
#include "PolyOverlayTriangleState.h"
#include "PolyOverlayTrianglesPatches.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBodyBooleanImpl.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayBodyBuilder.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayOperand.h"
#include "QORPolyOverlayWNPropagator.h"

namespace {

using namespace test;
using namespace PolyOverlay;

/// The overlay of two cubes that have the box [1, 4] x [2, 4] x [3, 4] in common, with its winding numbers.
class ShiftedCubes : public testing::Test {
 protected:
  void SetUp() override {
    boolean.AddOperand(*a, nullptr, 0);
    boolean.AddOperand(*b, nullptr, 1);
    ASSERT_EQ(boolean.Run(), S_OK);
    overlay = boolean.GetOverlay();
    ASSERT_GE(QORPolyOverlayWNPropagator(*overlay, nullptr).Run(), S_OK);
  }

  static bool IsOnUnion(QORPolyOverlayFace* face, int triangle) {
    int winding = 0;
    GetTriangleSecondWN(face, triangle, 1 - face->operand->index, winding);
    return winding == 0;
  }

  const BodyPtr a = MakeSolid(Box({0, 0, 0}, {4, 4, 4})), b = MakeSolid(Box({1, 2, 3}, {5, 6, 7}));
  QORPolyBodyBooleanImpl boolean;
  QORPolyBodyOverlay* overlay = nullptr;
  const bool solid[4] = {false, false, false, true};
};

TEST_F(ShiftedCubes, AFloodBuildsTheUnionWithEitherKindOfEdges) {
  for (const bool fromFaces : {true, false}) {
    QORSetOfInt operands;
    CollectOperandIds(*overlay, operands);
    QORPolyOverlayBodyBuilder builder(*overlay, nullptr, nullptr, false, nullptr);
    builder.SetUseVertexAndEdgeBuilder(fromFaces);
    ASSERT_EQ(builder.BeginBody(operands, solid, false, true, false), S_OK);

    const auto observer = zul::MakeShared<FaceBuilderTriPropagationObserver>(&builder, -1);
    const PropagatorAroundBars::SideFilter filter = IsOnUnion;
    const PropagatorAroundBars::Process process = [&](const auto& parameters, PropagationFront& front) {
      return observer->CrossInFace(parameters, front);
    };
    ASSERT_EQ(Propagate(*overlay, nullptr, &filter, &process, observer.get(), nullptr, nullptr, false), S_OK);

    QORPolyBody* made = nullptr;
    ASSERT_EQ(builder.EndBody(made), S_OK);
    const BodyPtr result = BodyPtr::Attach(made);
    EXPECT_TRUE(IsSound(*result));
    EXPECT_NEAR(Volume(ToSoup(*result)), 122, 1e-12);
    EXPECT_EQ((std::array{result->GetNbFaces(), result->GetNbEdges(), result->GetNbVertices()}),
              (std::array{12, 30, 20}));
  }
}

TEST_F(ShiftedCubes, ACutOperandIsRebuiltWithItsOwnCells) {
  QORSetOfInt operands;
  operands.Insert(1);
  QORPolyOverlayBodyBuilder builder(std::as_const(*overlay), nullptr, nullptr, false, nullptr);
  ASSERT_EQ(builder.BeginBody(operands, solid, true, true, false), S_OK);
  for (QORPolyOverlayFace* face : overlay->GetOperand(1)->faces)
    ASSERT_EQ(builder.AddFaceFromMesh(face, 1, false), S_OK);
  QORPolyBody* made = nullptr;
  ASSERT_EQ(builder.EndBody(made), S_OK);
  const BodyPtr result = BodyPtr::Attach(made);
  EXPECT_TRUE(IsSound(*result));
  EXPECT_NEAR(Volume(ToSoup(*result)), 64, 1e-12);
  EXPECT_EQ((std::array{result->GetNbFaces(), result->GetNbEdges(), result->GetNbVertices()}),
            (std::array{6, 12, 8}));
}

TEST_F(ShiftedCubes, PatchesAreWalkedFromTheirSeeds) {
  struct Layer : ConnexeTrianglesPatchLayerInfo {
    using ConnexeTrianglesPatchLayerInfo::ConnexeTrianglesPatchLayerInfo;
    bool IsPatchFlagged(int) const override { return false; }
  } layer(*overlay);
  const int inner = layer.AddPatch(), outer = layer.AddPatch();
  int expected[2] = {};
  for (QORPolyOverlayFace* face : overlay->GetOperand(0)->faces)
    for (const int triangle : QORIPolyMeshTriangleIterator(*face->mesh)) {
      const int patch = IsOnUnion(face, triangle) ? outer : inner;
      layer.AddTriangleToPatch(face, triangle, patch);
      ++expected[patch];
    }
  EXPECT_EQ(layer.GetNbPatches(), 2u);
  for (const int patch : {inner, outer}) {
    int count = 0;
    layer.Visit(patch, [&](const PolyOverlay::Triangle& key) {
      count += key.triangle ? 1 : overlay->GetFace(key.cellId)->mesh->GetNbTriangles();
      return S_OK;
    });
    EXPECT_EQ(count, expected[patch]);
  }
}

/// The surfaces cross along six edges of the common box.
TEST_F(ShiftedCubes, TheBorderOfARegionIsOneCycle) {
  TipGraph graph(*overlay);
  const auto isOfFirst = [](QORPolyOverlayFace* face) { return face->operand->index == 0; };
  const auto isOutside = [&](const PolyOverlay::Triangle& key) {
    return IsOnUnion(overlay->GetFace(key.cellId), key.triangle);
  };
  const auto add = [&](const Tip& from, const Tip& to, bool isSingle) {
    return graph.AddBar(from, to, isSingle);
  };
  ASSERT_EQ(NewGoThroughBorders(*overlay, isOfFirst, isOutside, add, false), S_OK);
  std::vector<std::vector<Tip>> cycles;
  ASSERT_EQ(graph.AdvancedBarLinker(), S_OK);
  ASSERT_EQ(graph.GetCycles(cycles), S_OK);
  ASSERT_EQ(cycles.size(), 1u);
  EXPECT_NEAR(GetCyclePerimeter(*overlay, cycles[0]), 2 * (3 + 2 + 1), 1e-12);
}

/// Two paths between the ends of a diagonal of one side of a cube, and that diagonal.
TEST_F(ShiftedCubes, BordersAreClosedByTheShortestWay) {
  const QORPolyOverlayFace* const side = overlay->GetOperand(0)->faces[0];
  ASSERT_EQ(side->mesh->GetNbTriangles(), 2);
  const auto tip = [&](int vertex) { return Tip(side, vertex); };
  for (const bool withDiagonal : {false, true}) {
    TipGraph graph(*overlay);
    for (const int vertex : {1, 2, 3, 4}) graph.AddBar(tip(vertex), tip(vertex % 4 + 1), true);
    if (withDiagonal) graph.AddBar(tip(1), tip(3), false);
    std::vector<std::vector<Tip>> cycles;
    graph.AdvancedBarLinker();
    ASSERT_EQ(graph.GetCycles(cycles), S_OK);
    ASSERT_EQ(cycles.size(), withDiagonal ? 2u : 1u);
    for (const std::vector<Tip>& cycle : cycles) EXPECT_EQ(cycle.size(), withDiagonal ? 3u : 4u);
  }
}

TEST_F(ShiftedCubes, TheSegmentsOfACrossingMakeOneCycle) {
  QORPolyOverlayGraph graph(*overlay);
  int number = 0;
  for (QORPolyOverlaySegment* segment : overlay->Segments()) {
    if (segment->IsSingleSided()) continue;
    for (QORPolyOverlayPoint* point : {segment->begin, segment->end})
      if (!graph.GetNode(point)) graph.AddPointNode(point, number);
    ASSERT_EQ(graph.AddSegmentBar(segment, number), S_OK);
  }
  ASSERT_EQ(LinkBarsAtNodes(graph), S_OK);
  std::vector<std::vector<QORPolyOverlaySegment*>> cycles;
  Poly::Set<QORPolyOverlaySegment*> open;
  graph.GetClosedSegmentCycles(cycles, &open);
  ASSERT_EQ(cycles.size(), 1u);
  EXPECT_TRUE(open.IsEmpty());
  double length = 0;
  for (const QORPolyOverlaySegment* segment : cycles[0])
    length += (segment->end->GetPosition() - segment->begin->GetPosition()).Norm();
  EXPECT_NEAR(length, 12, 1e-12);
}

}  // namespace
