// The ways to build a body from an overlay that the boolean itself does not take, and the floods that drive
// them.
#include "BooleanJudge.h"
#include "Overlays.h"
#include "PolyOverlayBorders.h"
#include "PolyOverlayFaceBuilderTriPropagationObserver.h"
#include "PolyOverlayFloodScope.h"
#include "PolyOverlayOperandsBodyBuilder.h"
#include "PolyOverlayResultServices.h"
#include "PolyOverlayTipGraph.h"
#include "PolyOverlayTriangleState.h"
#include "PolyOverlayTrianglesPatches.h"
#include "PolyOverlayVolumeFiliation.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBodyBooleanImpl.h"
#include "QORPolyBodyGeoServicesHelper.h"
#include "QORPolyBodyNaryObserver.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyCellQueries.h"
#include "QORPolyMeshNormalComputer.h"
#include "QORPolyOverlayBodyBuilder.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayOperand.h"
#include "QORPolyOverlayVolume.h"
#include "QORPolyOverlayWNPropagator.h"
#include "QORSoftwareConfiguration.h"
#include "QORTolerance.h"

namespace {

using namespace test;
using namespace PolyOverlay;

// Decides from the winding number of the other operand, whose index is 1 - index, so this works
// only for operands numbered 0 and 1. Zero means that the triangle lies outside the other body and
// thus on the skin of the union.
bool IsOnUnion(QORPolyOverlayFace* face, int triangle) {
  int winding = 0;
  GetTriangleSecondWN(face, triangle, 1 - face->operand->index, winding);
  return winding == 0;
}

/// Builds the union of the two operands of a run, without volumes.
BodyPtr BuildUnion(QORPolyBodyOverlay& overlay, QORPolyOverlayBodyBuilder& builder) {
  // The filter below reads winding numbers, so they have to be there before the flood. The fixture
  // has already run this step on its overlay, but the tests that cut their own bodies rely on this
  // call.
  QORPolyOverlayWNPropagator(overlay, nullptr).Run();
  QORSetOfInt operands;
  CollectOperandIds(overlay, operands);
  // The index is the dimension, 0 to 3, so this asks for a solid body only.
  const bool solid[4] = {false, false, false, true};
  EXPECT_EQ(builder.BeginBody(operands, solid, false, true, false), S_OK);
  // The observer feeds the builder through a plain pointer, so the flood has to run between
  // BeginBody and EndBody and while the builder exists.
  const auto observer = zul::MakeShared<FaceBuilderTriPropagationObserver>(&builder, -1);
  const PropagatorAroundBars::SideFilter filter = IsOnUnion;
  // Each crossing of a bar is left to the observer, which knows the face under construction. It
  // can then decide how the flood goes on in the front.
  const PropagatorAroundBars::Process process = [&](const auto& parameters, PropagationFront& front) {
    return observer->CrossInFace(parameters, front);
  };
  // The filter keeps the flood on triangles that lie outside the other operand. The filter and the
  // process go in by address, hence the named variables rather than temporaries.
  EXPECT_EQ(Propagate(overlay, nullptr, &filter, &process, observer.get(), nullptr, nullptr, false), S_OK);
  // Stays null if EndBody fails, so the caller gets an empty pointer and has to test it.
  QORPolyBody* made = nullptr;
  EXPECT_EQ(builder.EndBody(made), S_OK);
  return BodyPtr::Attach(made);
}

/// The overlay of two cubes that have the box [1, 4] x [2, 4] x [3, 4] in common, with its winding numbers.
class ShiftedCubes : public testing::Test {
 protected:
  // A failed ASSERT in here keeps googletest from running the test body, so the tests may use the
  // overlay without a null check.
  void SetUp() override {
    boolean.AddOperand(*a, nullptr, 0);
    boolean.AddOperand(*b, nullptr, 1);
    ASSERT_EQ(Cut(boolean, Road::Passes), S_OK);
    // The overlay is obtained from the boolean, which is a member of the fixture and so lasts as
    // long as the test.
    overlay = boolean.GetOverlay();
    // Compares with >= because a success code other than S_OK is positive, while failures are
    // negative.
    ASSERT_GE(QORPolyOverlayWNPropagator(*overlay, nullptr).Run(), S_OK);
  }

  // Both cubes have volume 64 and share 3 x 2 x 1 = 6. They are declared before the boolean, so
  // they are destroyed after it.
  const BodyPtr a = MakeSolid(Box({0, 0, 0}, {4, 4, 4})), b = MakeSolid(Box({1, 2, 3}, {5, 6, 7}));
  QORPolyBodyBooleanImpl boolean;
  QORPolyBodyOverlay* overlay = nullptr;
  const bool solid[4] = {false, false, false, true};
};

// The result must be the same whether or not the vertex and edge builder is used. A new builder is
// made for each pass, while the overlay is shared.
TEST_F(ShiftedCubes, AFloodBuildsTheUnionWithEitherKindOfEdges) {
  for (const bool fromFaces : {true, false}) {
    QORPolyOverlayBodyBuilder builder(*overlay, nullptr, nullptr, false, nullptr);
    builder.SetUseVertexAndEdgeBuilder(fromFaces);
    const BodyPtr result = BuildUnion(*overlay, builder);
    ASSERT_TRUE(result);
    EXPECT_TRUE(IsSound(*result));
    // 64 + 64 - 6 for the common box.
    EXPECT_NEAR(Volume(ToSoup(*result)), 122, 1e-12);
    // Each cube loses the one corner that lies inside the other. That leaves 7 + 7 corners plus 6
    // points where edges pierce sides, so 20 vertices. All 24 edges survive, three of each cube
    // shortened, and 6 new ones run along the crossing, so 30. Check: 20 - 30 + 12 = 2.
    EXPECT_EQ((std::array{result->GetNbFaces(), result->GetNbEdges(), result->GetNbVertices()}),
              (std::array{12, 30, 20}));
  }
}

// Compares two ways of crossing a bar by the number of separate runs that it takes to cover all
// triangles. No filter is given, so the parts inside the other cube count too.
TEST_F(ShiftedCubes, AFloodMayStopWhereTheCubesCross) {
  struct Counter : TrianglePropagator::Observer {
    HRESULT Begin(QORPolyOverlayFace*, int) override {
      ++nbRuns;
      return S_OK;
    }
    int nbRuns = 0;
  };
  // If every triangle at a crossed bar is pushed, the flood passes from one cube to the other and
  // one run covers all. If only a single one may be pushed, it stops at the crossing, which splits
  // each cube into an inner and an outer part: 2 x 2 = 4 runs.
  const std::pair<PropagatorAroundBars::Process, int> cases[] = {{PushEachCrossedTriangle, 1},
                                                                 {PushSingleCrossedTriangle, 4}};
  for (const auto& [process, expected] : cases) {
    const auto counter = zul::MakeShared<Counter>();
    ASSERT_GE(Propagate(*overlay, nullptr, nullptr, &process, counter.get(), nullptr, nullptr, false), 0);
    EXPECT_EQ(counter->nbRuns, expected);
  }
}

// Drives the builder by hand: the flood is held inside one face at a time and started again for
// each face. The tag -1 enters the triangles with reversed orientation.
TEST_F(ShiftedCubes, AnOperandCanBeBuiltFaceByFaceAndTurnedOver) {
  QORPolyOverlayBodyBuilder builder(*overlay, nullptr, nullptr, false, nullptr);
  QORSetOfInt operands;
  // Only the second cube is built, and no winding number is consulted, so its part inside the
  // first cube is kept as well.
  operands.Insert(1);
  ASSERT_EQ(builder.BeginBody(operands, solid, false, true, false), S_OK);
  const auto observer = zul::MakeShared<FaceBuilderTriPropagationObserver>(&builder, -1);
  observer->SetFixedTag(-1);
  const PropagatorAroundBars::Process process = PushEachCrossedTriangle;
  // The limit of the flood is the face that the observer is building at that moment. The answer
  // therefore changes from one run to the next, although the propagator stays the same.
  const auto staysInFace = [&](QORPolyOverlayFace* face, int triangle) {
    return observer->IsCurrentFace(face, triangle);
  };
  TrianglePropagator flood(
      zul::MakeShared<PropagatorAroundBars>(staysInFace, &process, nullptr, nullptr).get());
  flood.AddObserver(observer.get());
  {
    // One scope spans all runs, since the loop below skips the triangles that earlier runs have
    // marked as visited. The block closes it before the body is finished.
    const FloodScope scope(*overlay);
    for (QORPolyOverlayFace* const face : overlay->GetOperand(1)->faces)
      for (const int triangle : QORIPolyMeshTriangleIterator(*face->mesh))
        if (!face->IsTriangleVisited(triangle)) {
          // A run covers what it can reach within one face, so the loop has to offer every
          // triangle as a start.
          ASSERT_GE(flood.RunFromTriangle(face, triangle), 0);
        }
  }
  QORPolyBody* made = nullptr;
  ASSERT_EQ(builder.EndBody(made), S_OK);
  const BodyPtr result = BodyPtr::Attach(made);
  EXPECT_EQ(result->GetNbFaces(), 6);
  // The sign shows the orientation: a closed surface whose triangles all face inwards has the
  // negative of its volume, here -(4 x 4 x 4).
  EXPECT_NEAR(Volume(ToSoup(*result)), -64, 1e-12);
}

// Adds whole faces instead of flooding. The overlay is passed as const, so this way of building
// works on a read-only overlay.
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
  // These are the counts of a plain cube: the points and edges that the cut added along the
  // crossing must not turn up as cells of the result.
  EXPECT_EQ((std::array{result->GetNbFaces(), result->GetNbEdges(), result->GetNbVertices()}),
            (std::array{6, 12, 8}));
}

/// The last face is missing or turned over, or all is well.
TEST_F(ShiftedCubes, AGapThatNoOperandHasCanBeRefused) {
  QORSetOfInt operands;
  operands.Insert(1);
  // The value is also the orientation that is given to AddFaceFromMesh: 1 keeps the face, -1 turns
  // it over, and 0 leaves it out.
  for (const int lastFace : {0, -1, 1})
    for (const bool isRefused : {false, true}) {
      SCOPED_TRACE(testing::Message() << "last face " << lastFace);
      QORPolyOverlayBodyBuilder builder(std::as_const(*overlay), nullptr, nullptr, false, nullptr);
      // Has to be set before the body is begun and finished, as the verdict comes from EndBody.
      builder.SetRefusesNewFaults(isRefused);
      ASSERT_EQ(builder.BeginBody(operands, solid, true, true, false), S_OK);
      const auto& faces = overlay->GetOperand(1)->faces;
      // The first five sides are always added the right way round, so any fault comes from the
      // sixth alone.
      for (int i = 0; i < 5; ++i) ASSERT_EQ(builder.AddFaceFromMesh(faces[i], 1, false), S_OK);
      if (lastFace != 0) {
        ASSERT_EQ(builder.AddFaceFromMesh(faces[5], lastFace, false), S_OK);
      }
      QORPolyBody* made = nullptr;
      // Both conditions are needed. With lastFace -1 and no refusal, EndBody still succeeds and
      // hands out the faulty body; with refusal it returns E_FAIL and no body.
      const bool fails = isRefused && lastFace != 1;
      EXPECT_EQ(builder.EndBody(made), fails ? E_FAIL : S_OK);
      const BodyPtr result = BodyPtr::Attach(made);
      EXPECT_EQ(static_cast<bool>(result), !fails);
    }
}

// Splits the first cube into the triangles inside and outside the second, then checks that walking
// a patch gives back as many triangles as were put in.
TEST_F(ShiftedCubes, PatchesAreWalkedFromTheirSeeds) {
  struct Layer : ConnexeTrianglesPatchLayerInfo {
    using ConnexeTrianglesPatchLayerInfo::ConnexeTrianglesPatchLayerInfo;
    bool IsPatchFlagged(int) const override { return false; }
  } layer(*overlay);
  // The numbers serve as indices into expected, so the first two patches have to be numbered 0 and
  // 1.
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
      // A key with triangle 0 stands for a whole face and counts for all its triangles: an uncut
      // side that is made of two triangles adds 2 in one visit. Any other key adds 1.
      count += key.triangle ? 1 : overlay->GetFace(key.cellId)->mesh->GetNbTriangles();
      return S_OK;
    });
    EXPECT_EQ(count, expected[patch]);
  }
  PolyOverlay::Triangle seed;
  ASSERT_TRUE(layer.GetSeed(outer, seed));
  EXPECT_EQ(layer.GetPatchOf(seed), outer);
  // Giving the seed a patch of its own takes it out of the outer patch, as the next check shows.
  // The counts above therefore have to be taken first.
  const int own = layer.AddPatch(overlay->GetFace(seed.cellId), seed.triangle);
  EXPECT_EQ(layer.GetPatchOf(seed), own);
  // No patch has been added with this number, so there is no seed to find.
  EXPECT_FALSE(layer.GetSeed(own + 1, seed));
}

TEST(ResultEdges, KeepTheTangentsOfTheirOrigins) {
  const Soup box = Box({0, 0, 0}, {4, 4, 4});
  const BodyPtr a = MakeBody(box, SidesOfBox(box), true), b = MakeSolid(Box({1, 2, 3}, {5, 6, 7}));
  // Takes the chord from the first to the last vertex. This is the tangent only because the edges
  // of a box are straight, and it needs ends that differ.
  const auto getDirection = [](const QORIPolyCurve& curve) {
    QORMathPoint start, end;
    curve.GetVertexPosition(curve.GetFirstVertex(), start);
    curve.GetVertexPosition(curve.GetLastVertex(), end);
    return (end - start).Normalized();
  };
  // Only the first cube gets tangents. Each use has its own curve, so the direction is taken per
  // use and follows the sense of that curve.
  for (QORPolyEdge* const edge : a->GetEdges())
    for (const QORPolyEdge::Use& use : edge->GetUses()) {
      const auto tangents = use.curve->AddVertexTangentLayer();
      for (const int vertex : QORPolyCurveVertexIterator(*use.curve))
        tangents->Set(vertex, getDirection(*use.curve));
    }
  QORPolyBody* made = nullptr;
  ASSERT_EQ(QORPolyBodyBoolean().Run(*a, nullptr, *b, nullptr, Union, made), S_OK);
  const BodyPtr result = BodyPtr::Attach(made);
  int nbWithTangents = 0;
  for (QORPolyEdge* const edge : result->GetEdges()) {
    const QORIPolyCurve& curve = *Poly::GetCurve(edge);
    const auto tangents = curve.GetVertexTangentLayer();
    nbWithTangents += tangents != nullptr;
    if (!tangents) continue;
    for (const int vertex : QORPolyCurveVertexIterator(curve)) {
      QORMathVector tangent;
      tangents->Get(vertex, tangent);
      // Two unit vectors have the product 1 only if they point the same way. A tangent left in the
      // sense of a reversed curve would give -1.
      EXPECT_NEAR(tangent * getDirection(curve), 1, 1e-12);
    }
  }
  // All 12 edges of the first cube are still in the union, three of them shortened. The edges of
  // the second cube and the 6 along the crossing have no origin with tangents.
  EXPECT_EQ(nbWithTangents, 12);
}

TEST(ResultDimension, IsTheHighestOfAnyOperandUnlessOneIsEmpty) {
  // Opens up the method under test and fills in the other two with stubs, since the dimension
  // depends on the operands alone.
  struct Builder final : OperandsBodyBuilder {
    using OperandsBodyBuilder::GetResultDimension;
    using OperandsBodyBuilder::OperandsBodyBuilder;
    bool IsInsideResult(const std::vector<int>&) const override { return false; }
    HRESULT ClassifyTriangle(QORPolyOverlayFace*, int, int&, int&) const override { return S_OK; }
  } builder(nullptr);
  Random random(1);
  const BodyPtr solid = MakeBody(Box({0, 0, 0}, {1, 1, 1}));
  const BodyPtr sheet = MakeBody(Sheet(1, 1, 2, 2, 0, random));
  const BodyPtr empty = QORPolyBody::New();
  // With an empty operand the dimension is -1, which matches no index from 0 to 3, so all four
  // flags must be false.
  const struct {
    std::vector<BodyPtr> operands;
    int dimension;
  } cases[] = {{{solid, sheet}, 3}, {{sheet, sheet}, 2}, {{sheet, empty}, -1}};
  for (const auto& [operands, dimension] : cases) {
    QORSetOfInt indices;
    // Left without initial values, because GetResultDimension has to write all four entries, the
    // false ones too.
    bool dimensions[4];
    ASSERT_EQ(builder.GetResultDimension(*MakeOverlay(operands), indices, dimensions), S_OK);
    // Both operands are listed even if one of them is empty.
    EXPECT_EQ(indices.Size(), 2u);
    for (int d = 0; d < 4; ++d) EXPECT_EQ(dimensions[d], d == dimension);
  }
}

// Three sides of the first cube meet at the origin and are uncut; the other three meet at (4, 4,
// 4) and are cut. The test needs faces[0] to be one of the uncut ones.
TEST_F(ShiftedCubes, WalksOverFacesAndAlongTheCrossing) {
  QORPolyOverlayFace* const untouched = overlay->GetOperand(0)->faces[0];
  FaceSet faces;
  // This walk ignores the cuts, so it finds all six sides.
  CollectConnectedFaces(untouched, faces);
  EXPECT_EQ(faces.Size(), 6u);
  {
    const FloodScope scope(*overlay);
    PropagationFront front;
    // The set still holds the six faces from the walk above, which would falsify the next count.
    faces.RemoveAll();
    PropagateFromWholeFace(untouched, faces, &front, nullptr, 1);
    EXPECT_EQ(faces.Size(), 2u);  // of its four neighbours, two are cut
    EXPECT_EQ(front.GetKeys().Size(), 2u);
  }

  // Finds any bar that shares its place with others, which is the mark of the crossing here. Gives
  // null if there is none.
  const auto crossing = [&] {
    for (QORPolyOverlayBar* bar : overlay->Bars())
      if (BarClusterIterator(bar).size() > 1) return bar;
    return static_cast<QORPolyOverlayBar*>(nullptr);
  };
  double length = 0;
  WalkBarChain(crossing(), {}, {}, [&](QORPolyOverlayBar* bar, int direction) {
    // Signed on purpose: the sum reaches +12 only if every bar is reported with direction -1. A
    // bar reported the other way would be subtracted.
    length -= direction * (bar->end[1] - bar->end[0]).Norm();
    return S_OK;
  });
  EXPECT_NEAR(length, 12, 1e-12);
}

TEST_F(ShiftedCubes, FacesAndPointsTellWhatLiesAtThem) {
  for (QORPolyOverlayOperand* operand : overlay->GetOperands())
    for (QORPolyOverlayFace* face : operand->faces) {
      OperandVolumes behind, inFront, other;
      // Accepts every volume, so the three lists are not thinned out by the filter.
      const auto all = [](const QORPolyOverlayVolume&) { return true; };
      ASSERT_EQ(GetVolumesFromFiliation(face, *QORIPolyMeshTriangleIterator(*face->mesh), behind, inFront,
                                        other, all),
                S_OK);
      // Each cube is a single solid, so a face has that volume on one side and nothing on the
      // other. The first triangle is enough to stand for the face.
      EXPECT_TRUE(behind.IsEmpty() && other.IsEmpty() && inFront.Size() == 1 &&
                  inFront[0] == operand->volumes[0]);
    }
  // All points lie on vertices that the cut has made, which the callers' cells do not have.
  for (const QORPolyOverlayPoint* point : overlay->Points()) {
    QORPolyCellPoint onCells[2];
    GetCellPoints(point, onCells);
    EXPECT_FALSE(onCells[0].cell || onCells[1].cell);
  }
}

/// The surfaces cross along six edges of the common box.
TEST_F(ShiftedCubes, TheBorderOfARegionIsOneCycle) {
  // Collects the border bars of the region as pairs of tips. The bars have to be linked before
  // cycles can be read from the graph.
  TipGraph graph(*overlay);
  const auto isOfFirst = [](QORPolyOverlayFace* face) { return face->operand->index == 0; };
  // The region is the part of the first cube outside the second; its only border is the crossing.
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
  // Of the 12 edges of the common box, three meet at the corner of each cube that lies inside the
  // other. The remaining six form the cycle, two each of length 3, 2 and 1.
  EXPECT_NEAR(GetCyclePerimeter(*overlay, cycles[0]), 2 * (3 + 2 + 1), 1e-12);
}

/// Two paths between the ends of a diagonal of one side of a cube, and that diagonal.
TEST_F(ShiftedCubes, BordersAreClosedByTheShortestWay) {
  const QORPolyOverlayFace* const side = overlay->GetOperand(0)->faces[0];
  // The bars below name the vertices 1 to 4, so the side must be uncut: four corners and two
  // triangles.
  ASSERT_EQ(side->mesh->GetNbTriangles(), 2);
  const auto tip = [&](int vertex) { return Tip(side, vertex); };
  for (const bool withDiagonal : {false, true}) {
    TipGraph graph(*overlay);
    // The modulo closes the outline: 1-2, 2-3, 3-4, and 4 % 4 + 1 = 1 gives 4-1.
    for (const int vertex : {1, 2, 3, 4}) graph.AddBar(tip(vertex), tip(vertex % 4 + 1), true);
    // The diagonal is not single, so it can serve both cycles, once in each sense. That gives
    // 1-2-3 and 3-4-1 with three tips each, instead of one cycle of four.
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
    // A segment of the crossing has two sides; the others do not belong to the cycle.
    if (segment->IsSingleSided()) continue;
    // Neighbouring segments share points, so a node is added only the first time. Both nodes have
    // to exist before the bar that joins them.
    for (QORPolyOverlayPoint* point : {segment->begin, segment->end})
      if (!graph.GetNode(point)) graph.AddPointNode(point, number);
    ASSERT_EQ(graph.AddSegmentBar(segment, number), S_OK);
  }
  ASSERT_EQ(LinkBarsAtNodes(graph), S_OK);
  std::vector<std::vector<QORPolyOverlaySegment*>> cycles;
  Poly::Set<QORPolyOverlaySegment*> open;
  // Chains that do not close would end up in open, so an empty set shows that no segment was left
  // over.
  graph.GetClosedSegmentCycles(cycles, &open);
  ASSERT_EQ(cycles.size(), 1u);
  EXPECT_TRUE(open.IsEmpty());
  double length = 0;
  for (const QORPolyOverlaySegment* segment : cycles[0])
    length += (segment->end->GetPosition() - segment->begin->GetPosition()).Norm();
  EXPECT_NEAR(length, 12, 1e-12);
}

// Two balls of one face each, without any edges, so all edges of the result come from the
// crossing.
TEST(BodyBuilder, ACrossingOfFacesWithNormalsGetsTangents) {
  const BodyPtr balls[] = {QORPolyBody::New(), QORPolyBody::New()};
  QORPolyBodyBooleanImpl boolean;
  for (const int i : {0, 1}) {
    const auto mesh = MakeMesh(Sphere({0.9 * i, 0.01 * i, 0.02 * i}, 1, 8), true);
    // Done before the meshes become faces, since tangents of the crossing are to come from the
    // normals of both surfaces.
    QORPolyMeshNormalComputer::ComputeVertexNormals(*mesh);
    balls[i]->MakeFace(mesh.get());
    boolean.AddOperand(*balls[i], nullptr, i);
  }
  ASSERT_EQ(Cut(boolean, Road::Passes), S_OK);
  QORPolyOverlayBodyBuilder builder(*boolean.GetOverlay(), nullptr, nullptr, false, nullptr);
  builder.SetUseVertexAndEdgeBuilder(false);
  const BodyPtr result = BuildUnion(*boolean.GetOverlay(), builder);
  ASSERT_TRUE(result && IsSound(*result));
  // The crossing is one closed circle, which is cut into two edges.
  ASSERT_EQ(result->GetNbEdges(), 2);
  for (const QORPolyEdge* edge : result->GetEdges()) {
    const QORIPolyCurve& curve = *Poly::GetCurve(edge);
    ASSERT_TRUE(curve.GetVertexTangentLayer());
    for (const int vertex : QORPolyCurveVertexIterator(curve)) {
      QORMathPoint p;
      QORMathVector tangent;
      curve.GetVertexPosition(vertex, p);
      curve.GetVertexTangentLayer()->Get(vertex, tangent);
      // The vector (0, -z, y) is as long as the radius of the circle, about sqrt(1 - 0.45 * 0.45)
      // = 0.89 for unit balls 0.9 apart. The bound 0.6 thus allows for the coarse mesh, and the
      // absolute value for either sense of the edge.
      EXPECT_GT(std::abs(tangent * QORMathVector(0, -p.z, p.y)), 0.6);  // the circle runs around the x axis
    }
  }
}

/// Nearly all points of the kite's outline lie within the resolution of its corner at the origin, the middle
/// ones too.
TEST(BodyBuilder, ALoopIsCutWhereItLeavesItsFirstPoint) {
  std::vector<QORMathPoint2D> kite;
  // Puts 17 points on a tiny arc: the middle one is (1e-4, 0) and the ends are (3.6e-5, -8e-5) and
  // (3.6e-5, 8e-5), so all lie within 1e-4 of the origin.
  for (int i = -8; i <= 8; ++i) kite.emplace_back(1e-4 - 1e-6 * i * i, 1e-5 * i);
  kite.insert(kite.end(), {{-1, 1}, {-4, 0}, {-1, -1}});
  const BodyPtr a = QORPolyBody::New(), b = QORPolyBody::New();
  a->MakeFace(MakeMesh(Prism(kite, -1, 1), true).get());
  // The top of this box is at z = 0 and cuts the prism halfway up, so the surfaces cross along the
  // outline of the kite.
  b->MakeFace(MakeMesh(Box({-29, -9, -3}, {9, 9, 0}), true).get());
  QORPolyBodyBooleanOptions options;
  options.SetGMTolerance(&QORGetDefaultTolerance());
  options.SetDoTolerant(false);
  QORPolyBodyBooleanImpl boolean(&options);
  boolean.AddOperand(*a, nullptr, 0);
  boolean.AddOperand(*b, nullptr, 1);
  ASSERT_EQ(Cut(boolean, Road::Exact), S_OK);
  QORPolyOverlayBodyBuilder builder(*boolean.GetOverlay(), nullptr, nullptr, false, nullptr);
  builder.SetUseVertexAndEdgeBuilder(false);
  const BodyPtr result = BuildUnion(*boolean.GetOverlay(), builder);
  ASSERT_TRUE(result && IsSound(*result));
  ASSERT_EQ(result->GetNbEdges(), 2);
  // Either edge would do: the two close one loop and so have the same ends.
  const QORIPolyCurve& curve = *Poly::GetCurve(result->GetEdges()[0]);
  std::vector<QORMathPoint> points;
  for (const int vertex : QORPolyCurveVertexIterator(curve))
    curve.GetVertexPosition(vertex, points.emplace_back());
  // The sides of the kite have a point in their middle, where the walls are cut in triangles.
  EXPECT_NEAR(points.front().DistanceTo(points.back()), std::sqrt(0.5), 1e-3);
}

/// The second cube stands out from the first by less than the resolution, which leaves four tiny edges.
TEST(BodyBuilder, SmallCellsGoAndTheObserverHearsOfWhatIsLeft) {
  struct Counter : QORPolyBodyNaryObserver {
    // Counts an edge only if it comes with origins.
    void EndEdge(QORPolyEdge*, Origins origins) override { nbEdges += !origins.empty(); }
    void Result(QORPolyBody*, const QORMathTransformation*) override { ++nbResults; }
    int nbEdges = 0, nbResults = 0;
  } counter;
  const BodyPtr a = MakeSolid(Box({0, 0, 0}, {4, 4, 4})), b = MakeSolid(Box({1, 1, 1}, {3, 3, 4.0001}));
  // The options are given its address, so it is declared ahead of them and outlives them.
  const QORTolerance tolerance;
  QORPolyBodyBooleanOptions options;
  options.SetGMTolerance(&tolerance);
  options.SetDoTolerant(false);
  QORPolyBodyBooleanImpl boolean(&options);
  boolean.AddOperand(*a, nullptr, 0);
  boolean.AddOperand(*b, nullptr, 1);
  ASSERT_EQ(Cut(boolean, Road::Exact), S_OK);
  // The observer goes in by address and has to last until the body is finished.
  QORPolyOverlayBodyBuilder builder(*boolean.GetOverlay(), nullptr, &counter, true, nullptr);
  const BodyPtr result = BuildUnion(*boolean.GetOverlay(), builder);
  ASSERT_TRUE(result);
  // With nothing removed there would be 12 edges of the first cube and 12 of the part that stands
  // out: four on top, four along the crossing and the four tiny upright ones.
  EXPECT_LT(result->GetNbEdges(), 12 + 12);
  // The observer must hear neither of edges that were dropped nor twice of one that stayed.
  EXPECT_EQ(counter.nbEdges, result->GetNbEdges());
  EXPECT_EQ(counter.nbResults, 1);
}

/// The meshes that two shifted cubes keep as they are belong to the caller.
TEST(BodyBuilder, ATolerantResultAndItsNewMeshesCarryACertificate) {
  const Soup first = Box({0, 0, 0}, {4, 4, 4}), second = Box({1, 2, 3}, {5, 6, 7});
  const BodyPtr a = MakeBody(first, SidesOfBox(first), true), b = MakeBody(second, SidesOfBox(second), true);
  for (const bool tolerant : {false, true}) {
    QORPolyBodyBooleanOptions options;
    options.SetGMTolerance(&QORGetDefaultTolerance());
    options.SetDoTolerant(tolerant);
    options.SetSoftwareConfiguration(zul::MakeShared<QORSoftwareConfiguration>().get());
    QORPolyBody* made = nullptr;
    ASSERT_EQ(QORPolyBodyBoolean(&options).Run(*a, nullptr, *b, nullptr, QORPolyBoolean::eBooleanUnion, made),
              S_OK);
    const BodyPtr result = BodyPtr::Attach(made);
    // Only the tolerant run marks the body; the other pass serves as the counterexample.
    EXPECT_EQ(result->GetAttributes()->certificate.has_value(), tolerant);
    int nbCertificates = 0;
    for (const QORPolyFace* face : result->GetFaces()) {
      const auto certificate = QORPolyBodyGeoServicesHelper::GetCertificate(*face->GetSurface());
      if (!certificate) continue;
      ++nbCertificates;
      // The label ties the mesh to the certificate of the body that it was made for.
      EXPECT_EQ(certificate->originLabel, result->GetAttributes()->certificate->originLabel);
    }
    // The union has 12 faces. Three sides of each cube are uncut and keep the caller's mesh, which
    // must not be marked; the other 3 + 3 are cut and get new meshes.
    EXPECT_EQ(nbCertificates, tolerant ? 6 : 0);
  }
}

TEST(BodyBuilder, AMeshHasTheLayersThatAreAskedFor) {
  for (const bool isOn : {false, true}) {
    // A single triangle with three vertices is enough here. A layer that was not asked for has to
    // be absent, which the getters report as null.
    const auto mesh = NewResultEditableMesh(3, 1, isOn, isOn);
    EXPECT_EQ(mesh->GetVertexNormalLayer().get() != nullptr, isOn);
    EXPECT_EQ(mesh->GetVertexTextureCoordLayer().get() != nullptr, isOn);
  }
}

}  // namespace
