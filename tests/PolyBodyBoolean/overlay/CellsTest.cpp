/*
 * Checks the records an overlay keeps: its options, its cells with the tips and bars they share,
 * how operands are read from bodies and placed, the state of single triangles, and a few geometric
 * helpers. The tests on cells build an overlay from small bodies, ask or change something through
 * a face, edge or operand, and compare with counts and lengths that follow from the input. Create
 * goes to ComputeOverlayRange directly, for the test that needs placements and failure codes.
 */
#include "Overlays.h"
#include "PolyOverlayFloodScope.h"
#include "PolyOverlayIncidentCells.h"
#include "PolyOverlayIterators.h"
#include "PolyOverlayKeySet.h"
#include "PolyOverlayOperandVertexCellIterator.h"
#include "PolyOverlayShapes.h"
#include "PolyOverlayTriangleState.h"
#include "PolyOverlayTriangleStateTable.h"
#include "QORPolyExactArithmetic.h"
#include "QORPolyLine.h"
#include "QORPolyPoint.h"
#include "QORTolerance.h"
#include "QORZULOverlayLevels.h"
#include "SeamedCylinder.h"

using namespace PolyOverlay;
using namespace test;

namespace {

zul::SharedPtr<QORPolyBody> MakeFaces(const Soup& soup, bool volume = true) {
  return MakeBody(soup, FacesByDirection(soup), volume);
}

HRESULT Create(const std::vector<QORPolyBodyOperandInfo>& operands, OverlayPtr& overlay,
               const QORPolyBodyOverlayOptions& options = {}) {
  const QORMathTransformation* frame = nullptr;
  return ComputeOverlayRange(std::make_shared<QORPolyBodyOverlayOptions>(options), operands, overlay, frame,
                             nullptr);
}

TEST(OverlayOptions, AChangeIsActiveFromItsLevelOn) {
  QORPolyBodyOverlayOptions options;
  EXPECT_EQ(GetOverlayLevel(nullptr), 1u << static_cast<int>(OverlayLevel::WithRules));
  EXPECT_EQ(GetJoinLevel(nullptr) | GetSplitterLevel(nullptr) | GetNaryCombineLevel(nullptr), 0u);
  EXPECT_EQ(GetHWOLevel(nullptr), 1u);
  for (const int step : {0, -1}) {
    // The copy must keep the state from before the change. The first step switches the change on
    // while the copy still has it off; the second goes one level below while the copy still has it
    // on.
    const QORPolyBodyOverlayOptions before = options;
    const auto level = static_cast<std::int16_t>(QORZULVersionLevel_PolyOverlay_EdgeMergeRemoveBar + step);
    options.SetSoftwareConfiguration(zul::MakeShared<QORSoftwareConfiguration>(level).get());
    EXPECT_EQ(options.IsOverlayChangeActive(OverlayLevel::EdgeMergeRemoveBar), step == 0);
    EXPECT_EQ(before.IsOverlayChangeActive(OverlayLevel::EdgeMergeRemoveBar), step != 0);
  }
  // The join window is open at this level and shut again at the next.
  const QORSoftwareConfiguration inWindow(QORZULVersionLevel_JoinWindowOneEnd),
      beyond(QORZULVersionLevel_JoinWindowOneEnd + 1);
  EXPECT_EQ(GetJoinLevel(&inWindow), 1u);
  EXPECT_EQ(GetJoinLevel(&beyond), 0u);
}

TEST(OverlayOptions, TolerancesAndKeptCells) {
  QORPolyBodyOverlayOptions options;
  const QORTolerance tolerance;
  options.SetGMTolerance(&tolerance);
  EXPECT_TRUE(options.DoTolerant());
  EXPECT_DOUBLE_EQ(options.GetReclassificationTolerance(), tolerance.GetResolution() / 10);
  options.SetGMTolerance(nullptr);
  EXPECT_FALSE(options.DoTolerant());
  EXPECT_EQ(options.GetOverlayingTolerance(), tolerance.GetResolution());

  options.SetNotKeepElementFromDegeneration(0, true);
  options.SetKeepFull(2, 2, true);
  options.SetKeepAllInnerSurfaces(true);
  EXPECT_TRUE(options.DoNotKeepElementFromDegeneration(2) && options.DoKeepFull(2, 3));
  EXPECT_FALSE(options.DoNotKeepElementFromDegeneration(1) || options.DoKeepFull(2, 2) ||
               options.DoKeepFull(1, 3));
}

TEST(OverlayCells, AllCellsAroundAVertexOrBarFindTheOneRecord) {
  for (const auto& body : {MakeFaces(Box({0, 0, 0}, {1, 2, 3})), MakeFaces(Torus({}, 3, 1, 12, 8)),
                           MakeSeamedCylinder(7, 3, 1, 2)}) {
    const OverlayPtr overlay = MakeOverlay({body});
    const QORPolyOverlayOperand& operand = *overlay->GetOperand(0);
    AddAllElements(operand);
    ASSERT_TRUE(IsConsistent(*overlay));
    const Soup welded = Welded(ToSoup(*body));
    EXPECT_EQ(overlay->GetNbTips(), welded.points.size());
    // On a closed surface each triangle has three bars and shares each of them with one other: a
    // box of 12 triangles has 18 bars and 8 tips.
    EXPECT_EQ(overlay->GetNbBars(), 3 * welded.triangles.size() / 2);
    for (const QORPolyOverlayVertex* const vertex : OperandVertexCellIterator(*overlay))
      EXPECT_TRUE(vertex->tip);

    // From a curve vertex over to the face and back again, each stop has to give the same tip.
    // Vertex numbers belong to one curve or mesh, so they cannot be compared across.
    for (const QORPolyOverlayEdge* const edge : operand.edges)
      for (const int vertex : QORPolyCurveVertexIterator(*edge->curve))
        for (const QORPolyOverlayFace* const face : EdgeOrbitFaceIterator(edge)) {
          const int inFace = face->GetVertexIndex(edge, vertex);
          ASSERT_TRUE(edge->GetTip(vertex));
          EXPECT_EQ(face->GetTip(inFace), edge->GetTip(vertex));
          EXPECT_EQ(edge->GetTip(edge->GetVertexIndex(face, inFace)), edge->GetTip(vertex));
        }

    // Cell ids start at 1. Once the last cell is detached no tip, bar or triangle may be left, nor
    // an entry in a face for one that is gone.
    for (unsigned id = 1; id <= overlay->GetMaxCellId(); ++id) overlay->GetCell(id)->DetachAll();
    EXPECT_EQ(overlay->GetNbTips() + overlay->GetNbBars() + overlay->GetNbTriangles(), 0u);
    for (const QORPolyOverlayFace* const face : operand.faces)
      EXPECT_TRUE(face->tips.IsEmpty() && face->bars.GetBars().empty());
  }
}

TEST(OverlayCells, AFloodTakesWhatLiesAmongUntouchedFacesAsAWhole) {
  const Soup box = Box({0, 0, 0}, {2, 2, 2});
  const OverlayPtr overlay = MakeOverlay({MakeBody(box, SidesOfBox(box), true)});
  const auto count = [&](bool isWhole) {
    int counts[3] = {0, 0, 0};  // vertices, edges, faces
    for (const PolyOverlay::TipOrWholeCell& item : PolyOverlay::OverlayTipIteratorCellWholeProp(*overlay))
      if (item.isWhole == isWhole) ++counts[item.cell->AsVertex() ? 0 : item.cell->AsEdge() ? 1 : 2];
    return std::array{counts[0], counts[1], counts[2]};
  };
  EXPECT_EQ(count(true), (std::array{8, 12, 6}));
  // A touched face is no longer whole, and neither are its 4 corners and 4 edges, which leaves 8 -
  // 4, 12 - 4 and 6 - 1.
  overlay->GetOperand(0)->faces[0]->flags |= QORPolyOverlayCell::Touched;
  EXPECT_EQ(count(true), (std::array{4, 8, 5}));
  // The corners are all the vertices there are.
  EXPECT_EQ(count(false), (std::array{4, 0, 0}));
}

TEST(OverlayCells, OperandsTellWhatTheyAreMadeOf) {
  Random random(1);
  const auto loose = QORPolyBody::New();
  const auto wire = zul::SharedPtr<QORPolyLine>::Attach(QORPolyLine::New());
  for (const double x : {0, 3, 7}) wire->AppendVertex({x, 0, 0});
  loose->MakeEdge(wire.get());
  loose->MakeVertex(zul::SharedPtr<QORPolyPoint>::Attach(QORPolyPoint::New({1, 1, 1})).get());
  const OverlayPtr overlay =
      MakeOverlay({MakeBody(Box({0, 0, 0}, {1, 1, 1})), MakeBody(Sheet(1, 1, 2, 2, 0, random)), loose});
  // The bits stand for the dimensions present: 1 << 3 for a solid, 1 << 2 for a sheet, and 2 + 1
  // for a wire and a point.
  EXPECT_EQ(overlay->GetOperand(0)->dimensions, 8u);
  EXPECT_EQ(overlay->GetOperand(1)->dimensions, 4u);
  EXPECT_EQ(overlay->GetOperand(2)->dimensions, 3u);
  // One entry for each operand: passing through this face changes the winding of its own solid by
  // 1 and leaves the other two alone.
  EXPECT_EQ(overlay->GetOperand(0)->faces[0]->jump, (std::vector{1, 0, 0}));
  EXPECT_TRUE(IsIsolatedVertexCell(overlay->GetOperand(2)->vertices[0]));
  QORPolyOverlayEdge* const edge = overlay->GetOperand(2)->edges[0];
  double length = 0;
  // The layer holds the length along the curve, 3 + 4 = 7 at the third vertex, and has to follow
  // when a vertex is appended: 7 + 2 = 9.
  edge->GetCurveParameterLayer()->Get(3, length);
  EXPECT_TRUE(edge->IsWire());
  EXPECT_EQ(length, 7);
  ASSERT_EQ(static_cast<QORPolyLine*>(edge->MakeEditable())->AppendVertex({7, 2, 0}), S_OK);
  edge->GetCurveParameterLayer()->Get(edge->curve->GetLastVertex(), length);
  EXPECT_EQ(length, 9);
}

TEST(OverlayCells, AnOperandMayEditABodyOfItsOwn) {
  const auto body = MakeFaces(Box({0, 0, 0}, {1, 1, 1}));
  const OverlayPtr overlay = MakeOverlay({body});
  const QORPolyOverlayOperand own(body.get(), /*tag=*/5, /*index=*/1, overlay.get());
  ASSERT_TRUE(own.IsUsable());
  // An operand made on its own works on the caller's body itself, so edits reach that body; the
  // one from MakeOverlay edits a different body.
  EXPECT_EQ(own.editable.get(), body.get());
  EXPECT_NE(overlay->GetOperand(0)->editable.get(), body.get());
  EXPECT_EQ(own.dimensions, QORPolyOverlayOperand::Solids);
}

TEST(OverlayCells, TheFirstVertexOfAClosedCurveHoldsItsLength) {
  const auto body = QORPolyBody::New();
  const auto ring = zul::SharedPtr<QORPolyLine>::Attach(QORPolyLine::New());
  for (const QORMathPoint& corner : {QORMathPoint(0, 0, 0), QORMathPoint(3, 0, 0), QORMathPoint(3, 4, 0)})
    ring->AppendVertex(corner);
  ring->SetClosed(true);
  body->MakeEdge(ring.get());
  const OverlayPtr overlay = MakeOverlay({body});
  double length = 0;
  // The curve ends where it began, so vertex 1 stands for both ends and gives the full 3 + 4 + 5 =
  // 12 instead of 0.
  overlay->GetOperand(0)->edges[0]->GetCurveParameterLayer()->Get(1, length);
  EXPECT_EQ(length, 12);
}

TEST(OverlayCells, OperandsLieInTheFrameOfTheFirstAndStaySolids) {
  const Soup box = Box({0, 0, 0}, {1, 2, 3});
  const auto body = MakeFaces(box);
  const QORMathTransformation first(QORMathVector(10, 0, 0));
  const QORMathTransformation mirror(QORMath3x3Matrix(-1, 0, 0, 0, 1, 0, 0, 0, 1), {});
  OverlayPtr overlay;
  ASSERT_EQ(Create({{body.get(), &first, 1}, {body.get(), &mirror, 2}, {body.get(), &first, 3}}, overlay),
            S_OK);
  // Seen from the first operand, the mirrored box lies at -x - 10, so its x runs from -11 to -10.
  EXPECT_EQ(overlay->GetBox().GetLow(), QORMathPoint(-11, 0, 0));
  // Operands 0 and 2 have the same transformation, so neither needs a placement relative to the
  // first.
  EXPECT_FALSE(overlay->GetOperand(0)->placement || overlay->GetOperand(2)->placement);
  EXPECT_EQ(overlay->GetOperand(1)->orientation, -1);
  // A mirror turns triangles inside out. The orientation of -1 makes up for it, so the volume
  // stays at plus 1 * 2 * 3.
  double volume = 0;
  for (const QORPolyOverlayFace* const face : overlay->GetOperand(1)->faces) {
    EXPECT_EQ(face->origin, body->FindCell(2, face->cell->GetTag()));
    for (const int triangle : QORIPolyMeshTriangleIterator(*face->mesh))
      volume += GetTriangleVolumeContribution(*overlay, {face, triangle});
  }
  EXPECT_NEAR(volume, 6, 1e-12);

  const QORMathTransformation flat = QORMathTransformation::Scaling(0), notFinite(QORMathVector(NAN, 0, 0));
  EXPECT_EQ(Create({}, overlay), S_FALSE);
  // One body may come several times, as above, but a tag may not.
  EXPECT_EQ(Create({{body.get(), nullptr, 1}, {body.get(), nullptr, 1}}, overlay), E_FAIL);
  EXPECT_EQ(Create({{body.get(), nullptr, 1}, {nullptr, nullptr, 2}}, overlay), E_FAIL);
  EXPECT_EQ(Create({{body.get(), nullptr, 1}, {body.get(), &notFinite, 2}}, overlay), E_FAIL);
  // Scaling by 0 has no inverse, so nothing can be brought into the frame of the first operand.
  EXPECT_EQ(Create({{body.get(), &flat, 1}, {body.get(), nullptr, 2}}, overlay), E_FAIL);
}

TEST(OverlayCells, OnTheGridOldAndNewVerticesAreSnapped) {
  QORPolyBodyOverlayOptions options;
  options.SetDoGriddedArithmetic(true);
  const OverlayPtr overlay = MakeOverlay({MakeFaces(Sphere({0.1, 0.2, 0.3}, 1, 3))}, options);
  const QORPolyOverlayOperand& operand = *overlay->GetOperand(0);
  int added = 0;
  // One vertex is made by a split and another is moved, and both must end on the grid. The
  // neighbouring faces have to follow, or the soup would no longer be closed.
  ASSERT_EQ(operand.edges[0]->curve->SplitBar(1, 2, added), S_OK);
  ASSERT_EQ(operand.vertices[0]->SetPositionAndPropagate({0.1, 0.7, 0.3}), S_OK);
  const Soup soup = Welded(ToSoup(*operand.editable));
  EXPECT_TRUE(IsClosed(soup));
  for (const QORMathPoint& point : soup.points)
    for (int axis = 0; axis < 3; ++axis) EXPECT_EQ(point[axis], overlay->GetArithmetic()->Grid(point[axis]));
}

TEST(TriangleState, TheTableTakesOverFromTheFaceAtItsFirstWrite) {
  const OverlayPtr overlay = MakeOverlay(Box({0, 0, 0}, {1, 1, 1}), Box({2, 0, 0}, {3, 1, 1}));
  QORPolyOverlayFace* const face = overlay->GetOperand(1)->faces[0];
  int wn = 0;
  EXPECT_EQ(face->SetFrontWN(wn, 1), S_OK);
  // The jump of 1 ties the two sides together: front 0 means back 0 - 1 = -1. Setting that again
  // changes nothing, hence S_FALSE, while 2 contradicts it.
  EXPECT_EQ(face->SetBackWN(-1, 1), S_FALSE);
  EXPECT_EQ(face->SetBackWN(2, 1), E_FAIL);
  {
    // Visit marks last only as long as the scope, and they do not make the face count as touched.
    const FloodScope flood(*overlay);
    face->MarkTriangleVisited(3);
    EXPECT_TRUE(face->IsUntouched() && face->IsTriangleVisited(3));
  }
  EXPECT_FALSE(face->IsTriangleVisited(3));
  std::vector<int> wns;
  EXPECT_EQ(GetTriangleSecondWNs(face, 5, wns), S_OK);
  EXPECT_EQ(wns, (std::vector{0, -1}));

  // The first write to a single triangle moves the state from the face into a table with rows for
  // the triangles. The windings set on the face, 0 and -1, have to be carried over.
  SetTriangleOrientation(face, 5, -1);
  UpdateTriangleOrientedWN(face, 5, 0, 1);
  SetTriangleForced(face, 6);
  GetTriangleSecondWNs(face, 5, wns);
  EXPECT_EQ(wns, (std::vector{0, -1}));
  EXPECT_EQ(face->states->UpdateWN(5, 1, 3), E_FAIL);
  // The triangle is turned round, so its back comes first and reads -1 where an unturned one reads
  // 0.
  EXPECT_EQ(GetTriangleOrientedFirstWN(face, 5, 1), -1);
  EXPECT_FALSE(GetTriangleSideFlag(face, 4, 1) || !IsInPlay(face, 5) || IsTriangleKeptNotForced(face, 6));
  EXPECT_FALSE(IsInPlay(face, 6));

  // A new triangle gets the row of a removed one, but nothing of its state.
  int corners[3], added = 0;
  // Triangle 6 was forced and so out of play. Its row is used again, which keeps the capacity at
  // 12, and a flag left in it would put the new triangle out of play too.
  face->RebuildEditableMesh()->GetTriangle(6, corners);
  face->mesh->RemoveTriangle(6);
  face->mesh->AddTriangle(corners[0], corners[1], corners[2], added);
  EXPECT_TRUE(IsInPlay(face, added));
  EXPECT_EQ(face->rows->GetCapacity(), 12);

  FiliationList filiation;
  ASSERT_EQ(MergeTriangleData(face, 1, added, -1), S_OK);
  GetTriangleFiliation(face, 1, filiation);
  EXPECT_EQ(GetTriangleFirstWN(face, 1, 1), 0);
  EXPECT_EQ(filiation, (FiliationList{{face, 0, 0}}));
}

TEST(OverlayShapes, SignsAndBounds) {
  const OverlayPtr overlay = MakeOverlay({MakeBody(Box({0, 0, 0}, {5, 0.25, 3}))});
  const QORPolyOverlayFace* const face = overlay->GetOperand(0)->faces[0];
  KeySet<PolyOverlay::Triangle> triangles;
  int nbUp = 0, orientation = 0;
  for (const int triangle : QORIPolyMeshTriangleIterator(*face->mesh)) {
    triangles.Insert({face, triangle});
    GetTriangleOrientation2D(face, triangle, orientation);
    nbUp += orientation > 0;
  }
  double thickness = 0;
  EXPECT_EQ(ComputeTrianglesTipsThickness(*overlay, triangles, thickness), S_OK);
  EXPECT_NEAR(thickness, 0.25, 1e-9);
  // Only the two triangles of one side have a positive sign; upright ones and those facing down
  // have not.
  EXPECT_EQ(nbUp, 2);
  EXPECT_EQ(SignOfTripleProduct({1, 0, 0}, {0, 1, 0}, {0, 0, 1}), 1);
  // Among equal points the last index wins.
  EXPECT_EQ(GetLowestOfThreePoints({}, {}, {}), 2);

  WeightedSphere sphere{{0, 0, 0}, 1, 0};
  sphere.Merge({{4, 0, 0}, 3, 0});
  // With weights 1 and 3 the centre moves to (0 * 1 + 4 * 3) / 4 = 3. The radius must still reach
  // the farther old centre, at distance 3.
  EXPECT_EQ(sphere.center, QORMathPoint(3, 0, 0));
  EXPECT_EQ(sphere.radius, 3);
}

}  // namespace
