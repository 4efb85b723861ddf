/*
 * Follows bodies through edits and copies, and checks that geometry, numbering and origins
 * survive. One group of tests turns shared meshes into editable ones and copies bodies whose
 * meshes have gaps in their numbers. The other runs several steps through a concatenator, which
 * must report each final cell, point or triangle in terms of the first operands. There the order
 * matters: Begins comes first, then the steps through the local observers, then Result.
 */
#include <gtest/gtest.h>

#include <map>

#include "BodyRules.h"
#include "Measures.h"
#include "Origins.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBodyCopier.h"
#include "QORPolyBodyCopierIndicesObserver.h"
#include "QORPolyBodyEdits.h"
#include "QORPolyBodyNaryObserverConcatenator.h"
#include "QORPolyBodyNaryObservers.h"
#include "QORPolyCellQueries.h"
#include "QORPolyMeshTriangleMultiplicityLayer.h"
#include "QORPolyPoint.h"
#include "QORPolySubMesh.h"

namespace {

// Gives positions rather than vertex numbers, so that triangles of differently numbered meshes can
// be compared. EXPECT is used because the ASSERT macros return without a value and do not compile
// in a function that returns one.
std::array<QORMathPoint, 3> CornersOf(const QORIPolyMesh& mesh, int triangle) {
  std::array<QORMathPoint, 3> corners;
  EXPECT_EQ(mesh.GetTrianglePoints(triangle, corners[0], corners[1], corners[2]), S_OK);
  return corners;
}

zul::SharedPtr<QORPolyBody> MakeCube() {
  const test::Soup box = test::Box({0, 0, 0}, {1, 1, 1});
  return test::MakeBody(box, test::SidesOfBox(box), true);
}

TEST(WorkingCopies, PartsOfOneMeshGetMeshesOfTheirOwnSize) {
  const int nbShells = 250, nbEach = 32;
  std::vector<test::Soup> shells;
  // Centers 3 apart keep the spheres of radius 1 disjoint.
  for (int i = 0; i < nbShells; ++i) shells.push_back(test::Sphere({3.0 * i, 0, 0}, 1, 2));
  const auto whole = test::MakeMesh(test::Together(shells));
  const auto counts = QORPolyMeshTriangleMultiplicityLayer::New(*whole);
  const auto body = QORPolyBody::New();
  for (int i = 0; i < nbShells; ++i) {
    const auto part = zul::SharedPtr<QORPolySubMesh>::Attach(QORPolySubMesh::New(whole.get()));
    // Triangles count from 1 and lie shell after shell in the joined mesh: shell 1 owns 33 to 64.
    for (int triangle = i * nbEach + 1; triangle <= (i + 1) * nbEach; ++triangle) {
      part->AddParentTriangle(triangle);
      // Each triangle carries its own number in the whole mesh, which lets the loop below trace
      // any piece back to its parent.
      counts->Set(triangle, triangle, 0);
    }
    body->MakeFace(part.get());
  }
  Poly::SubstitutedFaces substituted;
  ASSERT_EQ(Poly::SubstituteWithEditableGeometry(*body, &substituted), S_OK);
  ASSERT_TRUE(Poly::IsFullyEditable(body.get()));

  for (const QORPolyFace* const face : body->GetFaces()) {
    auto& mesh = static_cast<QORPolyMeshImpl&>(*face->GetMesh());
    // The highest number must be 32, not the 8000 of the whole mesh. A closed surface of this kind
    // has half as many vertices as triangles plus two: 32 / 2 + 2 = 18.
    ASSERT_EQ(mesh.GetMaxTriangleIndex(), nbEach);
    ASSERT_EQ(mesh.GetMaxVertexIndex(), nbEach / 2 + 2);
    ASSERT_EQ(CornersOf(mesh, 5), CornersOf(*whole, mesh.GetParentTriangle(5)));
    // Halves keep the parent and the layers of their triangle.
    int a = 0, b = 0, c = 0, first = 0, second = 0;
    mesh.GetTriangle(5, a, b, c);
    ASSERT_EQ(mesh.SplitBar(a, b, c), S_OK);
    // The split adds triangles but must leave the initial count alone.
    ASSERT_EQ(mesh.GetNbInitialTriangles(), nbEach);
    for (const int triangle : QORIPolyMeshTriangleIterator(mesh)) {
      ASSERT_EQ(QORPolyMeshTriangleMultiplicityLayer::Find(mesh)->Get(triangle, first, second), S_OK);
      ASSERT_EQ(first, mesh.GetParentTriangle(triangle));
    }
  }
  // Goes back with the help of the record that the first substitution filled. Faces count from 1,
  // so the check below looks at the last one.
  ASSERT_EQ(Poly::SubstituteWithNonEditableGeometry(*body, substituted), S_OK);
  EXPECT_FALSE(Poly::IsFullyEditable(body->GetFace(nbShells)->GetSurface()));
}

TEST(WorkingCopies, ACompactCopyTellsItsNumbers) {
  const auto body = MakeCube();
  for (QORPolyEdge* const edge : body->GetEdges()) {  // leaves gaps in all meshes
    int middle, quarter;
    // The two splits give the edge four vertices, and the merge leaves three. A face then has its
    // four corners and one more vertex on each of four sides, which makes the 8 expected of the
    // copy.
    Poly::GetCurve(edge)->SplitBar(1, 2, middle);
    Poly::GetCurve(edge)->SplitBar(middle, 2, quarter);
    ASSERT_EQ(Poly::MergeCurveVertices(*body, edge, 1), S_OK);
  }
  QORPolyBodyCopierIndicesObserver indices;
  const auto copy = QORPolyBodyCopier(QORPolyBodyCopier::Editable).DoCopy(*body, nullptr, &indices);
  ASSERT_EQ(test::FindBrokenRuleOfSolid(*copy, 2), "");
  for (const QORPolyFace* const face : body->GetFaces()) {
    const QORIPolyMesh& mesh = *(*indices.GetCellMap().Find(face))->CastToFace()->GetMesh();
    // The highest number in the copy equals the count of triangles in the source, so the copy has
    // no gaps although the source does.
    EXPECT_EQ(mesh.GetMaxTriangleIndex(), face->GetMesh()->GetNbTriangles());
    EXPECT_EQ(mesh.GetMaxVertexIndex(), 8);
    for (const int triangle : QORIPolyMeshTriangleIterator(face->GetMesh())) {
      // Numbers differ between source and copy, so the observer's map is the way from a triangle
      // to its twin. Without a transformation the corners must then agree exactly and in the same
      // order.
      const int twin = *indices.GetFaceTriangleIndicesMap(face)->Find(triangle);
      EXPECT_EQ(CornersOf(mesh, twin), CornersOf(*face->GetMesh(), triangle));
      int from[3], to[3];
      face->GetMesh()->GetTriangle(triangle, from);
      mesh.GetTriangle(twin, to);
      EXPECT_EQ(*indices.GetFaceVertexIndicesMap(face)->Find(from[0]), to[0]);
    }
  }
}

TEST(WorkingCopies, CopiesAreAddedToABody) {
  struct WithoutFirstFace final : QORPolyBodyCopier::Filter {
    bool operator()(const QORPolyCell& cell) const override {
      // True leaves the cell out: here the first face, but not its edges.
      return cell.GetDimension() == 2 && cell.GetIndex() == 1;
    }
  } filter;
  const auto cube = MakeCube(), target = MakeCube();
  const QORMathTransformation shift(QORMathVector(3, 0, 0)), tooFar(QORMathVector(INFINITY, 0, 0));
  ASSERT_EQ(QORPolyBodyCopier().DoCopy(*cube, &shift, *target), S_OK);
  EXPECT_EQ(test::FindBrokenRuleOfSolid(*target, 4), "");
  EXPECT_EQ(target->GetNbVolumes(), 2);
  // The infinite shift must fail and leave nothing behind; the counts of faces below would show
  // any remains.
  EXPECT_EQ(QORPolyBodyCopier().DoCopy(*cube, &tooFar, *target), E_FAIL);
  ASSERT_EQ(QORPolyBodyCopier().DoCopy(*cube, nullptr, *target, nullptr, &filter), S_OK);
  // The target's own 6 faces, 6 of the shifted copy and 5 of the filtered one make 17. The edges
  // of the omitted face are still copied, so there are 3 * 12 = 36.
  EXPECT_EQ(target->GetNbFaces(), 17);
  EXPECT_EQ(target->GetNbEdges(), 36);
  EXPECT_EQ(test::FindBrokenRule(*target), "");
}

TEST(Filiation, StepsAreComposed) {
  // Without the using declaration, the override below would hide the other EndFace overloads of
  // the base.
  struct Listener final : QORPolyBodyBinaryObserver {
    using QORPolyBodyBinaryObserver::EndFace;
    void EndFace(QORPolyFace* result, QORPolyCell* inFirst, QORPolyCell* inSecond) override {
      origins[result] = {inFirst, inSecond};
    }
    std::map<QORPolyFace*, std::pair<QORPolyCell*, QORPolyCell*>> origins;
  } listener;
  const auto first = MakeCube(), second = MakeCube();
  const QORPolyBodyOperandInfo operands[] = {{first.get(), nullptr, 7}, {second.get(), nullptr, 4}};
  QORPolyBodyNaryObserverConcatenator steps(&listener);
  steps.Begins(operands);

  // A copy of the first; then a step whose faces come, turned over, from that copy and from the second; then
  // a copy.
  const auto copy = QORPolyBodyCopier().DoCopy(*first, nullptr, steps.LocalUnaryObserver());
  // The concatenator gives the result of a step a tag of its own, above those of the operands, so
  // that a later step can name it as an origin.
  const int tag = steps.GetTagOfLocalResult();
  EXPECT_GT(tag, 7);
  const auto joined = MakeCube();
  // Face i comes from face i of the second cube and face 7 - i of the copy, so face 1 pairs with
  // face 6. The origins are listed with the second operand ahead, so it is the tag that must
  // decide which is which, not the place in the list.
  for (int i = 1; i <= 6; ++i) {
    const QORPolyBodyOperandCell origins[] = {{second.get(), second->GetFace(i), 4},
                                              {copy.get(), copy->GetFace(7 - i), tag, -1}};
    steps.LocalObserver()->EndFace(joined->GetFace(i), origins);
  }
  // After the flush only the test's own pointer holds the copy. What is known of its faces must by
  // then lead back to the first cube.
  steps.FlushLocalOperand(tag);
  EXPECT_EQ(copy->GetRefCount(), 1u);
  const auto last = QORPolyBodyCopier().DoCopy(*joined, nullptr, steps.LocalUnaryObserver());
  steps.Result(last.get(), nullptr);

  for (int i = 1; i <= 6; ++i) {
    EXPECT_EQ(listener.origins[last->GetFace(i)].first, first->GetFace(7 - i));
    EXPECT_EQ(listener.origins[last->GetFace(i)].second, second->GetFace(i));
    // The turn was stated in the middle step and has to survive the copy that follows.
    EXPECT_EQ(steps.GetOperandCells(last->GetFace(i)).back().orientation, -1);
  }
  EXPECT_TRUE(steps.GetOperandCells(last->GetEdge(1)).empty());  // the middle step said nothing of edges
}

/// A free vertex in the middle of each triangle and of each edge's first bar.
zul::SharedPtr<QORPolyBody> MarkMiddles(const QORPolyBody& body, QORPolyBodyNaryObserver& observer) {
  const auto marks = QORPolyBody::New();
  // BeginVertex announces the place before the vertex exists; EndVertex then names the new vertex
  // and the cell it came from. The vertex is made while the arguments of EndVertex are evaluated,
  // so after the announcement.
  const auto mark = [&](const QORPolyCellPoint& place) {
    const auto point = zul::SharedPtr<QORPolyPoint>::Attach(QORPolyPoint::New(test::GetPosition(place)));
    const QORPolyBodyOperandCell origin{place.cell->GetBody(), place.cell};
    observer.BeginVertex({&place, 1});
    observer.EndVertex(marks->MakeVertex(point.get()), {&origin, 1});
  };
  for (QORPolyFace* const face : body.GetFaces())
    for (const int triangle : QORIPolyMeshTriangleIterator(face->GetMesh())) {
      int a, b, c;
      face->GetMesh()->GetTriangle(triangle, a, b, c);
      // The weights add up to 1 and keep the mark inside the triangle. The third differs from the
      // others, so a mix-up of that corner would move the point.
      mark({face, {triangle, a, b, c, 0.25, 0.25, 0.5}});
    }
  for (QORPolyEdge* const edge : body.GetEdges()) {
    const QORIPolyCurve& curve = *Poly::GetCurve(edge);
    // Vertex numbers have gaps here, so the end of the first bar is asked for, not taken as the
    // next number.
    mark({edge, {curve.GetFirstVertex(), curve.GetNextVertex(curve.GetFirstVertex()), 0.5, 0.5}});
  }
  return marks;
}

TEST(Filiation, PointsAndTrianglesAreFollowed) {
  const auto input = MakeCube();
  for (QORPolyEdge* const edge : input->GetEdges()) {  // leaves gaps in all meshes
    int middle, quarter;
    Poly::GetCurve(edge)->SplitBar(1, 2, middle);
    Poly::GetCurve(edge)->SplitBar(middle, 2, quarter);
    ASSERT_EQ(Poly::MergeCurveVertices(*input, edge, 1), S_OK);
  }
  const int nbTriangles = static_cast<int>(test::ToSoup(*input).triangles.size());
  for (const bool asMarks : {false, true}) {
    // This listener does not ask for geometry, while the recorder beside it does. Points and
    // triangles must reach the recorder alone, so any that arrive here are a failure.
    struct CellsOnly final : QORPolyBodyNaryObserver {
      void AddTriangle(int, QORPolyFace*, int) override { ADD_FAILURE(); }
      void AddSurfaceVertex(int, Points) override { ADD_FAILURE(); }
      void EndVertex(QORPolyVertex*, Origins) override { ++nbVertices; }
      int nbVertices = 0;
    } cellsOnly;
    test::OriginRecorder recorder(/*withGeometry=*/true);
    QORPolyBodyNaryObservers listeners;
    listeners.Add(&cellsOnly);
    listeners.Add(&recorder);
    QORPolyBodyNaryObserverConcatenator steps(&listeners);
    const QORPolyBodyOperandInfo operand{input.get(), nullptr, 1};
    steps.Begins({&operand, 1});

    const auto copy = QORPolyBodyCopier().DoCopy(*input, nullptr, steps.LocalUnaryObserver());
    for (QORPolyFace* const face : copy->GetFaces()) {
      std::vector<int> vertices, triangles;
      ASSERT_EQ(Poly::CompactFace(*copy, *face, &vertices, &triangles), S_OK);
      // Compacting renumbers the copy's mesh after the step has reported its numbers. The
      // concatenator has to learn the new ones before the next copy refers to them.
      steps.ReactToCompactFace(*face, vertices, triangles);
    }
    auto last = QORPolyBodyCopier().DoCopy(*copy, nullptr, steps.LocalUnaryObserver());
    // The marks replace the copy they were taken from, and the test keeps no pointer to that copy.
    if (asMarks) last = MarkMiddles(*last, *steps.LocalObserver());
    steps.Result(last.get(), nullptr);
    steps.Ends(S_OK);

    EXPECT_TRUE(recorder.AreTrueOf(*last));
    EXPECT_EQ(cellsOnly.nbVertices, last->GetNbVertices());
    // Marks are free vertices without faces, so no triangle can be reported for them.
    EXPECT_EQ(recorder.GetNbTriangles(), asMarks ? 0 : nbTriangles);
    // Of the cube: its corners, three vertices on each edge, and eight in each face.
    EXPECT_EQ(recorder.GetNbPoints(), asMarks ? nbTriangles + 12 : 8 + 12 * 3 + 6 * 8);
  }
}

}  // namespace
