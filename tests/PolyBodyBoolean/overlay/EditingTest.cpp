/*
 * Edits the first operand of an overlay by splitting, moving, merging, duplicating and deleting
 * parts of it, then checks that the overlay's records still describe the meshes. Random solids, a
 * seamed cylinder, spheres and boxes serve as input. DoRecordsFitMeshes compares bars, tips,
 * triangles and box tables with the meshes that the faces hold at that moment, and GetSkin turns
 * the operand into a soup whose closedness can be judged. Bars can be drawn from an overlay after
 * AddAllElements has recorded them, so that call comes before the edits that pick a bar.
 */
#include "Overlays.h"
#include "PolyOverlayCellQueries.h"
#include "PolyOverlayCellWalks.h"
#include "PolyOverlayElementQueries.h"
#include "PolyOverlayElementsList.h"
#include "PolyOverlayTipPoints.h"
#include "PolyOverlayTriangleBoxTable.h"
#include "PolyOverlayTriangleState.h"
#include "QORPolyCellPoint.h"
#include "QORPolyOverlayMakeVertexCompatible.h"
#include "QORPolyOverlayOperandEditor.h"
#include "SeamedCylinder.h"

using namespace PolyOverlay;
using namespace test;
using Editor = QORPolyOverlayOperandEditor;

namespace {

// Freezes the face meshes once MakeBody has filled them, so that edits of an overlay on this body
// have to go to meshes of the overlay's own.
zul::SharedPtr<QORPolyBody> MakeFrozenFaces(const Soup& soup) {
  const auto body = MakeBody(soup, FacesByDirection(soup), true);
  // The cast is unchecked, so each face's mesh has to be a QORPolyMeshImpl.
  for (const QORPolyFace* const face : body->GetFaces())
    static_cast<QORPolyMeshImpl*>(face->GetMesh())->Freeze();
  return body;
}

// Copies the range into a vector to reach an item by a random index. The range must not be empty,
// as the upper bound of the draw would then be -1.
template <class Range>
auto Draw(Range range, Random& random) {
  std::vector<std::decay_t<decltype(*range.begin())>> all;
  for (const auto item : range) all.push_back(item);
  return all[UniformInt(random, 0, static_cast<int>(all.size()) - 1)];
}

/// Every record stands for something that its mesh has, in the lowest cell, and all faces find it.
testing::AssertionResult DoRecordsFitMeshes(QORPolyBodyOverlay& overlay) {
  // A bar between two faces belongs to their edge. If the record sat on one of the faces instead,
  // GetOwnerOfBar would name another cell than bar->cell and the check would fail.
  for (const QORPolyOverlayBar* const bar : overlay.Bars()) {
    int a = bar->vertex[0], b = bar->vertex[1];
    if (!AreAdjacentVertices(bar->cell, a, b) || bar->cell->GetOwnerOfBar(a, b) != bar->cell)
      return testing::AssertionFailure() << "bar " << a << "-" << b << " of cell " << bar->cell->id;
  }
  // Only operand 0 is compared with its meshes here, whereas the bars above come from the whole
  // overlay.
  for (const QORPolyOverlayFace* const face : overlay.GetOperand(0)->faces)
    for (const int triangle : QORIPolyMeshTriangleIterator(*face->mesh)) {
      int corners[3];
      face->mesh->GetTriangle(triangle, corners);
      // A triangle without a record passes. With one, the three vertices must agree in order too,
      // so a record that starts at another corner counts as a mismatch.
      const QORPolyOverlayTriangle* const record = face->GetTriangle(triangle);
      if (record && !std::equal(corners, corners + 3, record->vertex))
        return testing::AssertionFailure() << "triangle";
      // The box is built anew from the positions that the face reports and compared without
      // tolerance, so a table that is merely close after a move fails.
      QORPolyBoxf box;
      for (int vertex : corners) {
        QORMathPoint position;
        face->GetVertexPosition(vertex, position);
        box.AddInside(position);
        // The face and the owning cell must give the same tip under the same vertex number. Null
        // from both is fine and means that no tip is recorded.
        const QORPolyOverlayTip* const tip = face->GetTip(vertex);
        const QORPolyOverlayCell* const owner = face->GetOwnerOfVertex(vertex);
        if (tip != owner->GetTip(vertex)) return testing::AssertionFailure() << "tip";
      }
      if (face->boxes && face->boxes->Get(triangle) != box) return testing::AssertionFailure() << "box";
    }
  return IsConsistent(overlay);
}

/// The operand's triangles, each as often as its jump says, on equal positions.
Soup GetSkin(const QORPolyOverlayOperand& operand) {
  // Each triangle first gets three points of its own. Welded then joins equal positions, also
  // across faces, without which no two triangles would share a bar.
  Soup skin;
  for (const QORPolyOverlayFace* const face : operand.faces)
    for (const int triangle : QORIPolyMeshTriangleIterator(*face->mesh)) {
      // The index is taken before the resize, so it is that of the first of the three new points.
      const int first = static_cast<int>(skin.points.size()),
                jump = GetTriangleFirstWN(face, triangle, operand.index);
      skin.points.resize(first + 3);
      face->mesh->GetTrianglePoints(triangle, skin.points[first], skin.points[first + 1],
                                    skin.points[first + 2]);
      // The sign of the jump sets the winding and its size the number of copies: -2 adds {first,
      // first + 2, first + 1} twice, and 0 adds nothing.
      skin.triangles.insert(skin.triangles.end(), std::abs(jump),
                            {first, first + (jump > 0 ? 1 : 2), first + (jump > 0 ? 2 : 1)});
    }
  return Welded(skin);
}

/// Adds a point between a tip and a place on an element.
QORPolyOverlayPoint* Pin(QORPolyOverlayTip* tip, QORPolyOverlayElement* element,
                         std::array<double, 3> weights) {
  // Stays null unless AddPointOnElement sets it, as the result of that call is not looked at.
  QORPolyOverlayPoint* point = nullptr;
  AddPointOnElement(*tip->GetOverlay(), tip, element, false, weights.data(), point);
  return point;
}

// Applies 60 random edits per round to one overlay and checks records and skin after each, so a
// failure names the round, the step and the kind of edit that caused it. Every third round,
// starting with round 0, takes the seamed cylinder.
TEST(OperandEditing, RandomEditsKeepRecordsTablesAndFacesInStep) {
  Random random(7);
  int nbMerges = 0;
  for (int round = 0; round < Cases(30); ++round) {
    const auto body =
        round % 3 ? MakeFrozenFaces(RandomPolyhedron(random, 3)) : MakeSeamedCylinder(8, 4, 1, 2);
    // Taken before the overlay exists, for the comparison at the end of the round.
    const Soup before = ToSoup(*body);
    const OverlayPtr overlay = MakeOverlay({body});
    const QORPolyOverlayOperand& operand = *overlay->GetOperand(0);
    for (QORPolyOverlayFace* const face : operand.faces) face->ComputeTriangleBoxes();
    for (int step = 0; step < 60; ++step) {
      SCOPED_TRACE(testing::Message() << "round " << round << " step " << step);
      // Edits change which elements have a record. Refilling in every fourth step only lets the
      // edits meet complete records as well as partial ones, and step 0 makes sure that there is a
      // bar to draw.
      if (step % 4 == 0) AddAllElements(operand);
      // This is a copy, so its cell and vertex numbers stay readable whatever the edit does to the
      // record.
      const QORPolyOverlayBar bar = *Draw(overlay->Bars(), random);
      QORPolyOverlayTip *kept = bar.GetTip(0), *removed = bar.GetTip(1);
      // The tip on the cell of lower dimension is kept. If one end belongs to a vertex and the
      // other to a face, the face's tip is the one to go; with equal dimensions the order of the
      // bar stands.
      if (kept->cell->GetDimension() > removed->cell->GetDimension()) std::swap(kept, removed);
      const QORMathVector shift{Uniform(random, 0, 0.01), Uniform(random, 0, 0.01), Uniform(random, 0, 0.01)};
      const int kind = UniformInt(random, 0, 3);
      if (int added = 0; kind == 0) {
        // A bar of an edge is split through the edge, as its neighbor faces share it. A bar inside
        // a face concerns the mesh of that face alone.
        QORPolyOverlayEdge* const edge = bar.cell->AsEdge();
        ASSERT_EQ(
            edge ? edge->MakeEditable()->SplitBar(bar.vertex[0], bar.vertex[1], added)
                 : bar.cell->AsFace()->RebuildEditableMesh()->SplitBar(bar.vertex[0], bar.vertex[1], added),
            S_OK);
      } else if (kind == 1) {
        ASSERT_EQ(overlay->SetTipPosition(kept, kept->position + shift), S_OK);
      } else {
        // Kinds 2 and 3 both land here, so half of the four kinds are merges. A merge may be
        // turned down with another success code or E_NOTIMPL; only S_OK means that it happened,
        // and then MergeTip has set `removed` to null.
        const HRESULT result = Editor::MergeTip(kept, removed);
        ASSERT_TRUE(SUCCEEDED(result) || result == E_NOTIMPL);
        ASSERT_EQ(result == S_OK, !removed);
        nbMerges += result == S_OK;
      }
      ASSERT_TRUE(DoRecordsFitMeshes(*overlay)) << kind;
      ASSERT_TRUE(IsClosed(GetSkin(operand))) << kind;
    }
    // The edits must have stayed in the overlay: points and triangles of the body are compared
    // exactly.
    EXPECT_EQ(ToSoup(*body).points, before.points);
    EXPECT_EQ(ToSoup(*body).triangles, before.triangles);
  }
  // Demands more than one merge per round on average, so that the checks above cannot pass merely
  // because merges were turned down.
  EXPECT_GT(nbMerges, Cases(30));
}

TEST(OperandEditing, ContactsComeBackAtTheirPlaceAfterAMerge) {
  Random random(3);
  for (int round = 0; round < Cases(200); ++round) {
    const OverlayPtr overlay = MakeOverlay({MakeFrozenFaces(Sphere({}, 1, 4)), MakeBody(Sphere({}, 1, 9))});
    AddAllElements(*overlay->GetOperand(0));
    // The parity of the round decides which end of the drawn bar survives.
    const QORPolyOverlayBar* const collapsing = Draw(overlay->Bars(), random);
    QORPolyOverlayTip *kept = collapsing->GetTip(round % 2), *removed = collapsing->GetTip(1 - round % 2);
    // Moving the tip first gives the bar zero length. The places computed below then already
    // belong to the shape after the merge, which makes them comparable with the places found
    // afterwards.
    overlay->SetTipPosition(removed, kept->position);

    // Each element around the tip that goes gets a point with a tip of the other operand.
    std::vector<QORPolyOverlayElement*> elements = {removed};
    for (QORPolyOverlayBar* const bar : overlay->Bars())
      if (IsVertexOfElement(removed, bar)) elements.push_back(bar);
    for (QORPolyOverlayTriangle* const triangle : overlay->Triangles())
      if (IsVertexOfElement(removed, triangle)) elements.push_back(triangle);
    std::vector<std::pair<QORPolyOverlayTip*, QORMathPoint>> pins;
    for (QORPolyOverlayElement* const element : elements) {
      // Pins use the vertices 1, 2, 3 and so on of the other operand. A separate tip for each
      // element keeps two contacts from having the same pair of supports after the merge.
      QORPolyOverlayTip* const pin =
          overlay->GetOperand(1)->faces[0]->GetOrAddTip(static_cast<int>(pins.size()) + 1);
      // The weights of a triangle add up to 1 and all differ, so a merge that confuses two corners
      // would move the point.
      const QORPolyOverlayPoint* const point =
          Pin(pin, element, element->IsTriangle() ? std::array{0.1, 0.3, 0.6} : std::array{0.2, 0.8, 0.0});
      QORMathPoint place = kept->position;
      // The comparison serves as an index: if side 0 lies on the pin, it yields 1 and picks the
      // side on the element. A point on the tip itself needs no computation, as its place is that
      // of the kept tip.
      if (!element->IsTip()) point->side[point->side[0].support == pin].ComputePosition(place);
      pins.emplace_back(pin, place);
    }

    // Rounds in which the merge is turned down have nothing to compare and are skipped.
    if (Editor::MergeTip(kept, removed) != S_OK) continue;
    ASSERT_TRUE(DoRecordsFitMeshes(*overlay));
    // Two pins on elements that have become one keep their own points, as their tips differ.
    for (const auto& [pin, place] : pins) {
      ASSERT_TRUE(pin->points) << round;
      // Each pin has one contact, so the mate of the first side in its list lies on whatever
      // element has taken over.
      const QORPolyCopoint* const side = pin->points->GetMate();
      QORMathPoint now = side->GetPosition();
      if (!side->support->IsTip()) side->ComputePosition(now);
      EXPECT_LT(now.DistanceTo(place), 1e-12) << round;
    }
  }
}

TEST(OperandEditing, ANewEdgeVertexEntersAllFaces) {
  const OverlayPtr overlay = MakeOverlay({MakeFrozenFaces(Box({0, 0, 0}, {4, 4, 4}))});
  QORPolyOverlayEdge* const edge = overlay->GetOperand(0)->edges[0];
  const QORPolyOverlayBar* const bar = edge->GetOrAddBar(1, 2);
  // A quarter of the way from end 0 to end 1 corresponds to the weights 0.75 and 0.25 passed
  // below. The call names the bar as 2, 1 and the point as 1, 2, so the two orders need not agree.
  const QORMathPoint position = bar->end[0] + (bar->end[1] - bar->end[0]) / 4;
  int vertex = 0;
  ASSERT_EQ(Editor::SplitEdgeBar(edge, 2, 1, {edge->cell, {1, 2, 0.75, 0.25}}, position, vertex), S_OK);
  EXPECT_EQ(edge->GetNbCurveBars(), 2);
  // The edge and each of its faces number the new vertex on their own, so GetEdgeVertex translates
  // it before the tips are compared.
  for (const QORPolyEdge::Use& use : edge->GetPolyEdge()->GetUses()) {
    QORPolyOverlayFace* const face = edge->operand->FindFace(use.face);
    const QORPolyOverlayTip* const tip = face->GetOrAddTip(face->GetEdgeVertex(edge, vertex));
    EXPECT_EQ(tip, edge->GetTip(vertex));
    EXPECT_EQ(face->GetOriginVertex(face->GetEdgeVertex(edge, vertex)), 0);
  }
  EXPECT_EQ(edge->GetTip(vertex)->position, position);
}

// Gives each corner of a cube a second vertex in one of its faces and expects the compatibility
// step to join the two again without changing the solid.
TEST(OperandEditing, ASecondVertexForOneCornerOfAFaceGoes) {
  const Soup cube = Box({0, 0, 0}, {1, 1, 1});
  const OverlayPtr overlay = MakeOverlay({MakeFrozenFaces(cube)});
  QORPolyOverlayOperand& operand = *overlay->GetOperand(0);
  AddAllElements(operand);
  QORPolyBody& body = *operand.BuildPolyBody();
  for (QORPolyOverlayVertex* const corner : operand.vertices) {
    const QORPolyVertex::PointUse use = corner->GetPolyVertex()->GetPointUses().front();
    QORPolyOverlayFace* const face = operand.FindFace(use.face);
    const int vertex = QORPolySurfaceVertex::Cast(use.point.get())->GetSurfaceVertex();
    int twin = 0, corners[3];
    ASSERT_EQ(Editor::DuplicateFaceVertex(face, vertex, twin, false), S_OK);
    QORRawCollint triangles;
    face->mesh->GetTriangleNeighborsOfVertex(vertex, triangles);
    face->mesh->GetTriangle(triangles[1], corners);
    // Only this one triangle changes over to the twin. Replacing in place keeps the winding, and
    // the other triangles stay on the old vertex.
    std::replace(corners, corners + 3, vertex, twin);
    ASSERT_EQ(face->mesh->UpdateTriangle(triangles[1], corners), S_OK);
    const auto point =
        zul::SharedPtr<QORPolySurfaceVertex>::Attach(QORPolySurfaceVertex::New(use.face->GetSurface(), twin));
    // S_FALSE is accepted as well, since failure codes are negative.
    ASSERT_GE(body.FaceAddVertex(use.face, corner->GetPolyVertex(), point.get()), S_OK);
  }

  ASSERT_EQ(QORPolyOverlayMakeVertexCompatible(*overlay).Run(), S_OK);
  // Each side of the cube is back to its four corners, so no twin is left. The volume below would
  // change if a triangle had been lost or turned over.
  for (const QORPolyOverlayFace* const face : operand.faces) EXPECT_EQ(face->mesh->GetNbVertices(), 4);
  EXPECT_TRUE(DoRecordsFitMeshes(*overlay));
  const Soup skin = ToSoup(body);
  EXPECT_TRUE(IsManifold(Welded(skin)));
  EXPECT_NEAR(Volume(skin), 1, 1e-12);
}

TEST(OperandEditing, AWalkOverTheFacesMayDeleteThem) {
  const OverlayPtr overlay = MakeOverlay({MakeFrozenFaces(Box({0, 0, 0}, {1, 1, 1}))});
  const QORPolyOverlayOperand& operand = *overlay->GetOperand(0);
  int nbFaces = 0;
  const auto deleteFace = [&](QORPolyOverlayFace* face) {
    // DeleteCell sets the caller's pointer to null and needs a variable of the cell type for that.
    QORPolyOverlayCell* cell = face;
    ++nbFaces;
    return Editor::DeleteCell(cell, false);
  };
  EXPECT_EQ(ForEachOperandFace(&operand, deleteFace), S_OK);
  // All six faces are visited once, although the list shrinks during the walk.
  EXPECT_EQ(nbFaces, 6);
  EXPECT_TRUE(operand.faces.empty());
}

TEST(OperandEditing, DeletedCellsLeaveTheirVerticesTied) {
  const auto body = MakeFrozenFaces(Box({0, 0, 0}, {1, 1, 1}));
  const OverlayPtr overlay = MakeOverlay({body});
  QORPolyOverlayOperand& operand = *overlay->GetOperand(0);
  AddAllElements(operand);
  QORPolyOverlayCell* cell = operand.vertices[0];
  // The list has to exist before the deletion to follow it.
  Poly::Overlay::ElementsList elements(*overlay);
  elements.changedTips.Insert(Tip(cell, 0));
  ASSERT_EQ(Editor::DeleteCell(cell, true), S_OK);
  EXPECT_FALSE(cell);
  // The tip of the deleted corner has given way to one tip for each of the three faces that met
  // there.
  EXPECT_EQ(elements.changedTips.Size(), 3u);
  for (const Tip& tip : elements.changedTips) EXPECT_TRUE(overlay->GetFace(tip.cellId));
  // A box has 12 edges, and the three at the deleted corner went with it.
  EXPECT_EQ(operand.editable->GetNbEdges(), 9);
  // The corner now is one vertex in each of its three faces.
  EXPECT_EQ(overlay->GetNbPoints(), 3u);
  // Three face vertices form three pairs, each tied by one permanent point.
  for (const QORPolyOverlayPoint* const point : overlay->Points()) EXPECT_TRUE(point->IsPermanent());
  EXPECT_TRUE(DoRecordsFitMeshes(*overlay));

  // This pointer keeps the mesh alive after its face is deleted, so that AddFace can use it below.
  const auto mesh = operand.faces[0]->mesh;
  while (!operand.faces.empty()) {
    cell = operand.faces[0];
    ASSERT_EQ(Editor::DeleteCell(cell, false), S_OK);
    ASSERT_TRUE(DoRecordsFitMeshes(*overlay));
  }
  EXPECT_EQ(overlay->GetNbBars() + overlay->GetNbTriangles(), 0u);

  QORPolyOverlayFace* face = nullptr;
  int duplicate = 0;
  ASSERT_EQ(Editor::AddFace(&operand, mesh.get(), face), S_OK);
  ASSERT_EQ(Editor::DuplicateFaceVertex(face, 1, duplicate, true), S_OK);
  // With true as the last argument, duplicating also ties the copy to the original by a point.
  EXPECT_TRUE(overlay->FindPoint(face->GetTip(1), face->GetTip(duplicate)));
  // The body still has 6 faces, 12 edges and 8 vertices, although the operand lost its own.
  EXPECT_EQ(body->GetNbFaces() + body->GetNbEdges() + body->GetNbVertices(), 26);
}

}  // namespace
