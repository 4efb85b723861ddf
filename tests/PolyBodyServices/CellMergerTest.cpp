/*
 * Merges faces across their common edges and edges across their common vertices, and checks after
 * the merges that the solid itself has not changed. The usual path is to build a triangle soup,
 * give each triangle a patch number, let MakeBody turn patches into faces, and then merge in
 * random order. Faces are merged first, since that leaves vertices between just two edges, which
 * MergeEdges can then remove. Further tests build special cases by hand: seams, edges that turn
 * back, faces that do not touch, and input that has to be refused.
 */
#include <gtest/gtest.h>

#include "Bodies.h"
#include "Measures.h"
#include "PolyInterfaceEdge.h"
#include "QORPolyBodyChecker.h"
#include "QORPolyBodyIsClosed.h"
#include "QORPolyBodyQueries.h"
#include "QORPolyCellMerger.h"
#include "QORPolyCellQueries.h"
#include "QORPolySurfaceVertexLine.h"
#include "Voxels.h"

namespace {

using test::Random, test::Soup;

// Compares the body with the soup it was built from: merging may change the cells and the
// triangles, but not the shape. Returns void because the ASSERT macros need it.
void CheckShape(QORPolyBody& body, const Soup& soup) {
  const Soup now = test::ToSoup(body);
  ASSERT_NEAR(test::Volume(now), test::Volume(soup), 1e-11);
  ASSERT_NEAR(test::Area(now), test::Area(soup), 1e-11);
  // Each face has its own mesh, so points on common edges occur once per face and have to be
  // welded before neighbours can be found.
  ASSERT_TRUE(test::IsManifold(test::Welded(now)));
  ASSERT_EQ(QORPolyBodyIsClosed::IsBodyClosed(body), S_OK);
  ASSERT_EQ(QORPolyBodyChecker::FullCheck(body), S_OK);
}

/// A cube of unit squares, each a face of its own, becomes one with 6 faces and 12 straight edges again.
TEST(CellMerger, ACubeOfManyFacesBecomesACube) {
  Random random(1);
  for (int i = 0; i < test::Cases(20); ++i) {
    SCOPED_TRACE(i);
    test::Voxels voxels(random);
    // Overwrites the cells with a solid block of 4 * 4 * 4, whose skin has 6 * 16 = 96 unit
    // squares.
    std::fill_n(&voxels.filled[0][0][0], 64, true);
    const Soup soup = voxels.Skin();
    std::vector<int> squares;
    // Two triangles in a row make up one square, so 0 and 1 go to face 0, 2 and 3 to face 1.
    for (std::size_t t = 0; t < soup.triangles.size(); ++t) squares.push_back(static_cast<int>(t / 2));
    const auto body = test::MakeBody(soup, squares, i % 2);
    // Together with i % 2 above, six rounds cover bodies with and without a volume, each with
    // frozen and unfrozen meshes.
    if (i % 3 == 0)
      for (QORPolyFace* const face : body->GetFaces())
        static_cast<QORPolyMeshImpl*>(face->GetMesh())->Freeze();

    // The first triangle is enough, since only faces of one plane are merged and each face
    // therefore stays flat.
    const auto normalOf = [](const QORPolyFace& face) {
      const Soup part = test::ToSoup(*face.GetMesh());
      return ((part.Corner(0, 1) - part.Corner(0, 0)) ^ (part.Corner(0, 2) - part.Corner(0, 0))).Normalized();
    };
    // Edges between squares of one side, in any order.
    while (true) {
      // Collected anew in each round, because a merge removes edges and would leave old pointers
      // dangling.
      std::vector<QORPolyEdge*> inside;
      for (QORPolyEdge* const edge : body->GetEdges()) {
        const Poly::InterfaceEdge sides(edge);
        if (sides.face1 != sides.face2 && normalOf(*sides.face1) == normalOf(*sides.face2))
          inside.push_back(edge);
      }
      if (inside.empty()) break;
      ASSERT_EQ(Poly::MergeFaces(*body, inside[test::UniformInt(random, 0, int(inside.size()) - 1)]), S_OK);
    }
    ASSERT_EQ(body->GetNbFaces(), 6);
    CheckShape(*body, soup);

    // A copy, as MergeEdges takes vertices out of the body while the loop is running.
    std::vector<QORPolyVertex*> vertices(body->GetVertices().begin(), body->GetVertices().end());
    std::shuffle(vertices.begin(), vertices.end(), random);
    for (QORPolyVertex* const vertex : vertices) {
      // Three edges meet at a corner of the cube. The other vertices left lie along its sides
      // between two edges, and each of them must go.
      const bool isCorner = vertex->GetEdges().size() == 3;
      ASSERT_EQ(Poly::MergeEdges(*body, vertex), isCorner ? S_FALSE : S_OK);
      CheckShape(*body, soup);
    }
    EXPECT_EQ(body->GetNbVertices(), 8);
    EXPECT_EQ(body->GetNbEdges(), 12);
    for (QORPolyEdge* const edge : body->GetEdges()) EXPECT_EQ(Poly::GetCurve(edge)->GetNbVertices(), 2);
  }
}

/// On a bumpy body every point of an edge matters, so all stay.
TEST(CellMerger, BentEdgesKeepTheirPoints) {
  Random random(2);
  int nbMerged = 0;
  for (int i = 0; i < test::Cases(60); ++i) {
    SCOPED_TRACE(i);
    const Soup soup = test::RandomPolyhedron(random, 3);
    std::vector<int> patches;
    // Patches are drawn per triangle, so a face may be scattered over the body and border on
    // another in several places.
    for (std::size_t t = 0; t < soup.triangles.size(); ++t) patches.push_back(test::UniformInt(random, 0, 7));
    const auto body = test::MakeBody(soup, patches);
    const auto countPoints = [&] {
      int count = 0;
      // Counts the segments rather than the points, so the vertex where two edges join does not
      // matter: edges of 3 and 4 points count 2 + 3 = 5, and the merged edge of 6 points also
      // counts 5.
      for (QORPolyEdge* const edge : body->GetEdges()) count += Poly::GetCurve(edge)->GetNbVertices() - 1;
      return count;
    };
    while (body->GetNbFaces() > 2) {
      QORPolyEdge* const edge = body->GetEdge(test::UniformInt(random, 1, body->GetNbEdges()));
      const Poly::InterfaceEdge sides(edge);
      // The faces are passed in reverse, so the same edge must be found with its two sides
      // swapped.
      const auto between = Poly::GetInterfaceEdges(*sides.face2, *sides.face1);
      EXPECT_TRUE(sides.face1 == sides.face2 ||
                  std::any_of(between.begin(), between.end(), [&](const auto& other) {
                    return other.edge == edge && other.face1 == sides.face2 && other.curve1 == sides.curve2;
                  }));
      // With the same face on both sides there is nothing to merge; another edge is drawn.
      if (sides.face1 == sides.face2) continue;
      ASSERT_EQ(Poly::MergeFaces(*body, edge), S_OK);
      for (const int position : {1, body->GetNbVertices() / 2, body->GetNbVertices()}) {
        const int nbPoints = countPoints(), nbEdges = body->GetNbEdges();
        const HRESULT result = Poly::MergeEdges(*body, body->GetVertex(position));
        ASSERT_GE(result, 0);
        nbMerged += result == S_OK;
        ASSERT_EQ(countPoints(), nbPoints);
        ASSERT_EQ(body->GetNbEdges(), nbEdges - (result == S_OK));
        CheckShape(*body, soup);
      }
    }
  }
  // Makes sure that merges really took place, more than one per case on average; refusals alone
  // would pass the checks above.
  EXPECT_GT(nbMerged, test::Cases(60));
}

/// A tube of one face that meets itself along a seam of two edges.
TEST(CellMerger, SeamsAreMergedOnBothSides) {
  // The bulge moves the middle of the seam off the straight line. The values lie on both sides of
  // 0.005, where the point starts to matter.
  for (const double bulge : {0.0, 0.004, 0.006, 0.3}) {
    const int n = 8;
    const auto mesh = zul::SharedPtr<QORPolyMeshImpl>::Attach(QORPolyMeshImpl::New());
    int number;
    for (int row = 0; row < 3; ++row)
      for (int i = 0; i <= n; ++i) {
        const double angle = 2 * M_PI * (i % n) / n, radius = row == 1 ? 1 + bulge : 1;
        mesh->AddVertex({radius * std::cos(angle), radius * std::sin(angle), 1. * row}, number);
      }
    for (int row = 0; row < 2; ++row)
      for (int i = 1; i <= n; ++i) {
        // Vertices are numbered from 1, with n + 1 = 9 per row: for row 0 and i = 1, a is 1 and b
        // is 10, which gives the triangles 1, 2, 11 and 1, 11, 10.
        const int a = row * (n + 1) + i, b = a + n + 1;
        mesh->AddTriangle(a, a + 1, b + 1, number), mesh->AddTriangle(a, b + 1, b, number);
      }
    const Soup before = test::ToSoup(*mesh);
    const auto body = QORPolyBody::New();
    QORPolyFace* const face = body->MakeFace(mesh.get());
    QORPolyVertex* const ends[3] = {body->MakeVertex(), body->MakeVertex(), body->MakeVertex()};
    const auto lineOf = [&](int column, std::initializer_list<int> rows) {
      const auto line =
          zul::SharedPtr<QORPolySurfaceVertexLine>::Attach(QORPolySurfaceVertexLine::New(mesh.get()));
      for (const int row : rows) line->AppendSurfaceVertex(row * (n + 1) + column);
      return line;
    };
    // The second edge runs down, and its sides come in the other order.
    QORPolyEdge* const low = body->MakeFaceEdge(face, ends[0], ends[1], lineOf(1, {0, 1}).get());
    body->FaceAddEdge(face, low, lineOf(n + 1, {0, 1}).get());
    QORPolyEdge* const high = body->MakeFaceEdge(face, ends[2], ends[1], lineOf(n + 1, {2, 1}).get());
    body->FaceAddEdge(face, high, lineOf(1, {2, 1}).get());

    // The middle vertex joins low and high. One of them has to be turned round, and the sides must
    // be matched by column, not by the order of the uses.
    ASSERT_EQ(Poly::MergeEdges(*body, ends[1]), S_OK);
    ASSERT_EQ(body->GetNbEdges(), 1);
    ASSERT_EQ(body->GetNbVertices(), 2);
    const auto uses = body->GetEdge(1)->GetUses();
    ASSERT_EQ(uses.size(), 2);
    for (const auto& use : uses) {
      ASSERT_EQ(use.curve->GetNbVertices(), bulge > 0.005 ? 3 : 2);
      for (const int row : QORPolyCurveVertexIterator(*use.curve)) {
        QORMathPoint p, q;
        use.curve->GetVertexPosition(row, p), uses[0].curve->GetVertexPosition(row, q);
        EXPECT_EQ(p, q);
      }
    }
    // Equal positions are not enough: the two sides must still use different vertices of the mesh,
    // or the seam would have been mixed up.
    EXPECT_NE(QORIPolySurfaceVertexLine::Cast(uses[0].curve.get())->GetSurfaceVertex(1),
              QORIPolySurfaceVertexLine::Cast(uses[1].curve.get())->GetSurfaceVertex(1));
    // Only at 0.004 is a point dropped that was not quite on the line, so only there may the area
    // change a little.
    EXPECT_NEAR(test::Area(test::ToSoup(*body)), test::Area(before), bulge == 0.004 ? 0.01 : 1e-13);
  }
}

TEST(CellMerger, AnEdgeThatTurnsBackIsNotStraight) {
  // The edge runs from 0 out to 2 and back to 1.
  const Soup fan{{{2, 0, 0}, {0, 0, 0}, {0, 1, 0}, {1, 0, 0}, {0, 0, 1}},
                 {{0, 1, 2}, {0, 2, 3}, {0, 3, 4}, {0, 4, 1}}};
  const auto body = test::MakeBody(fan, {0, 0, 1, 2});
  QORPolyFace* last = body->GetFace(3);
  ASSERT_EQ(Poly::MergeFacesObsolete(*body, *body->GetFace(2), last), S_OK);
  // Counts down, so that a removed vertex does not shift the numbers of those still to be visited.
  for (int i = body->GetNbVertices(); i >= 1; --i) Poly::MergeEdges(*body, body->GetVertex(i));
  const auto between = Poly::GetInterfaceEdges(*body->GetFace(1), *body->GetFace(2));
  ASSERT_EQ(between.size(), 1u);
  // All three points lie on one line, yet the turning point at 2 must stay; without it the edge
  // would only run from 0 to 1.
  EXPECT_EQ(between[0].curve1->GetNbVertices(), 3);
}

TEST(CellMerger, OppositeSidesCanBeOneFace) {
  const Soup box = test::Box({0, 0, 0}, {1, 2, 3});
  const auto body = test::MakeBody(box, test::SidesOfBox(box), /*volume=*/true);
  for (int first = 1; first <= body->GetNbFaces(); ++first) {
    for (int second = first + 1; second <= body->GetNbFaces(); ++second) {
      QORPolyFace *const face = body->GetFace(first), *other = body->GetFace(second);
      // Neighbours are skipped, which leaves the three pairs of opposite sides. Merging such a
      // pair removes no edge or vertex, so 12 and 8 stay as they were.
      if (!Poly::GetInterfaceEdges(*face, *other).empty()) continue;
      ASSERT_EQ(Poly::MergeFacesObsolete(*body, *face, other), S_OK);
      // The second face no longer exists after the merge, and the pointer passed by reference is
      // cleared to show it.
      EXPECT_EQ(other, nullptr);
    }
  }
  EXPECT_EQ(body->GetNbFaces(), 3);
  EXPECT_EQ(body->GetNbEdges(), 12);
  EXPECT_EQ(body->GetNbVertices(), 8);
  EXPECT_EQ(test::Volume(test::ToSoup(*body)), 6);
}

TEST(CellMerger, RefusesWhatHasNotTwoSides) {
  Soup open = test::Box({0, 0, 0}, {1, 1, 1});
  std::vector<int> sides = test::SidesOfBox(open);
  // Dropping the last two of the 12 triangles opens the box and leaves edges with a single use.
  open.triangles.resize(10), sides.resize(10);
  const auto body = test::MakeBody(open, sides);
  for (QORPolyEdge* const edge : body->GetEdges())
    if (edge->GetUses().size() == 1) {
      EXPECT_EQ(Poly::MergeFaces(*body, edge), E_INVALIDARG);
      break;
    }
  EXPECT_EQ(Poly::MergeFaces(*body, nullptr), E_INVALIDARG);
  QORPolyFace* none = nullptr;
  // A missing second face or vertex counts as nothing to do, S_FALSE, whereas a missing edge in
  // MergeFaces is an error.
  EXPECT_EQ(Poly::MergeFacesObsolete(*body, *body->GetFace(1), none), S_FALSE);
  EXPECT_EQ(Poly::MergeEdges(*body, nullptr), S_FALSE);
}

}  // namespace
