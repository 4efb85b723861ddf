/*
 * Runs whole bodies through QORPolyBodyToBRep and compares the faces, edges and vertices that come
 * out with hand-counted numbers. Prepare wraps the raw collections that Run works on, so that the
 * tests deal in owned bodies only. The last part leaves Run aside and calls single steps of the
 * conversion on small meshes, in the order in which each step needs the result of the one before.
 */
#include <unistd.h>

#include <cstdio>
#include <fstream>

#include "BodyRules.h"
#include "QORPolyBodyToBRep.h"
#include "QORPolyLine.h"
#include "QORPolySurfaceVertex.h"
#include "QORPolySurfaceVertexLine.h"
#include "Shapes.h"

namespace {

using test::Body;

// All bodies get the same sag and scale level. The transformations are passed on by reference
// because Run changes the list: bodies that end up in one result also end up with one
// transformation. Run hands back raw pointers, which are attached here, so the caller owns the
// results.
std::vector<Body> Prepare(const std::vector<Body>& bodies, QORListValQORMathTransformation& transformations,
                          float sag, int scaleLevel = 0) {
  QORRawCollPV inputs, results;
  QORRawCollint scaleLevels;
  QORRawCollfloat sags;
  for (const Body& body : bodies) {
    inputs.Append(body.get());
    sags.Append(sag);
    scaleLevels.Append(scaleLevel);
  }
  EXPECT_EQ(QORPolyBodyToBRep().Run(inputs, transformations, results, scaleLevels, sags, 1, 1, 1), S_OK);
  std::vector<Body> owned;
  for (void* const result : results) owned.push_back(Body::Attach(static_cast<QORPolyBody*>(result)));
  return owned;
}

TEST(ToBRep, CracksCloseUpToTwiceTheSag) {
  const Body body = QORPolyBody::New();
  // Side k is shifted by 0.002 * k, so two sides are at most 0.002 * 5 = 0.01 apart.
  for (int k = 0; k < 6; ++k)
    body->MakeFace(test::MakeMesh(test::Moved(test::CubeSide(k, 2),
                                              QORMathTransformation(QORMathVector(0.002 * k, 0, 0))))
                       .get());
  QORListValQORMathTransformation none;
  for (const float sag : {0.01f, 10.0f}) {  // the larger one is cut to the height of the triangles
    const std::vector<Body> results = Prepare({nullptr, body}, none, sag);
    ASSERT_EQ(results.size(), 2u);
    // A null body keeps its place in the results as a null, so indices still match the input.
    EXPECT_FALSE(results[0]);
    test::ExpectSolid(*results[1], 2);
    EXPECT_EQ(test::CountCells(*results[1]), (std::array{6, 12, 8}));
  }
  // Without a sag it is the resolution of the scale level that counts.
  for (const int level : {0, 2, 3, 4}) {
    const Body result = Prepare({body}, none, -1, level)[0];
    // The shifts are the same as above. Only level 4 is coarse enough to close them; at 0, 2 and 3
    // the welded skin must stay open.
    EXPECT_EQ(test::IsClosed(test::Welded(test::ToSoup(*result))), level == 4) << level;
  }
}

TEST(ToBRep, ATriangleWithoutAreaGoesAndAThinOneStays) {
  QORListValQORMathTransformation none;
  // Point 2 lies on the line from 0 to 1, so the first triangle has no area, while the other two
  // meet in the bar from 2 to 3. Three go in, two come out.
  const test::Soup flat = {{{0, 0, 0}, {2, 0, 0}, {1, 0, 0}, {1, 1, 0}}, {{0, 1, 2}, {0, 2, 3}, {2, 1, 3}}};
  EXPECT_EQ(Poly::GetNbFacets(*Prepare({test::MakeBody(flat)}, none, -1)[0]), 2);
  test::Random random(2);
  for (int round = 0; round < 10; ++round) {
    // A height of 0.1 over a base of 2 is thin but not flat, and the random motion keeps the test
    // from depending on the axes.
    const test::Soup thin =
        test::Moved({{{0, 0, 0}, {2, 0, 0}, {1, 0.1, 0}}, {{0, 1, 2}}}, test::RandomMotion(random));
    EXPECT_EQ(Poly::GetNbFacets(*Prepare({test::MakeBody(thin)}, none, -1)[0]), 1);
  }
}

TEST(ToBRep, AClosedWireBecomesTwoEdgesOfAFaceInTheSamePlace) {
  const auto line = zul::SharedPtr<QORPolyLine>::Attach(QORPolyLine::New());
  for (const QORMathPoint& p : {QORMathPoint(0, 0, 1), {1, 0, 1}, {1, 1, 1}, {0, 1, 1}, {0, 0, 1}})
    line->AppendVertex(p);
  const Body wire = QORPolyBody::New(), square = test::MakeBody(test::CubeSide(5, 1));
  wire->MakeEdge(line.get());
  QORListValQORMathTransformation transformations;
  // The wire and the first square share the shift of 1 and are joined; the second square, at 2,
  // stays alone. Three inputs thus leave two results and two transformations.
  for (const double x : {1.0, 1.0, 2.0})
    transformations.Append(QORMathTransformation(QORMathVector(x, 0, 0)));
  const std::vector<Body> results = Prepare({wire, square, square}, transformations, -1);
  ASSERT_EQ(results.size(), 2u);
  EXPECT_EQ(transformations.Size(), 2);
  EXPECT_EQ(test::CountCells(*results[0]), (std::array{1, 2, 2}));
  EXPECT_EQ(test::CountCells(*results[1]), (std::array{1, 1, 1}));
}

// Deriving brings the helper steps of the converter into scope, so that Check can call them one at
// a time without an object.
struct Tools : QORPolyBodyToBRep {
  static void Check() {
    test::Soup loose = test::Exploded(test::CubeSide(5, 2));
    // This is the first triangle turned round, on the same three corners. It has to go as a
    // duplicate, which leaves 8 of 9 triangles, and the loose corners then merge into the 3 * 3 =
    // 9 points of the grid.
    loose.triangles.push_back({2, 1, 0});
    const Body body = QORPolyBody::New();
    const auto mesh = test::MakeMesh(loose);
    body->MakeFace(mesh.get());
    EXPECT_EQ(RemoveDuplicatedTrianglesFromPolyBody(*body), S_OK);
    EXPECT_EQ(MergeSuperimposedMicroVerticesFromPolyBody(*body), S_OK);
    EXPECT_EQ(test::ToSoup(*mesh).points.size(), 9u);
    EXPECT_EQ(mesh->GetNbTriangles(), 8);
    EXPECT_EQ(GetMinLengthBarInBody(*body), 0.5);

    // The process number keeps test runs going on at the same time from writing to one file.
    const std::string name = testing::TempDir() + "vicinity" + std::to_string(getpid());
    for (const int nbRings : {0, 5}) {
      StreamTriangleVicinity(name, *mesh, 1, nbRings);
      std::ifstream file(name);
      int count = 0;
      for (std::string word; file >> word;) count += word == "t";
      // Without rings only triangle 1 itself is written; five rings reach all 8 triangles of the
      // small grid.
      EXPECT_EQ(count, nbRings ? 8 : 1);
    }
    std::remove(name.c_str());

    const Body square = test::MakeBody(test::CubeSide(5, 1), {0, 0});
    QORPolyFace* const face = square->GetFace(1);
    for (int vertex = 1; vertex <= 4; ++vertex)
      square->MakeFaceVertex(face, zul::SharedPtr<QORPolySurfaceVertex>::Attach(
                                       QORPolySurfaceVertex::New(face->GetSurface(), vertex))
                                       .get());
    EXPECT_TRUE(AreSeveralVerticesCoincident(*square));
    QORPolyBody* made;
    // The pointer has no value before the call, so success is asserted before anything is
    // attached.
    ASSERT_TRUE(MergeCoincidentVertices(*square, made));
    const Body merged = Body::Attach(made);
    SplitEdgesOnInternalPolyVertices(*merged);
    EXPECT_EQ(test::CountCells(*merged), (std::array{1, 4, 4}));

    // A ring without a vertex at its start.
    const Body disc = QORPolyBody::New();
    QORPolyFace* const inside = disc->MakeFace(test::MakeMesh(test::CubeSide(5, 1)).get());
    const auto ring =
        zul::SharedPtr<QORPolySurfaceVertexLine>::Attach(QORPolySurfaceVertexLine::New(inside->GetSurface()));
    // The corners are numbered row by row, so going round means 1, 2, 4, 3. Closing the line leads
    // from 3 back to 1 without repeating 1.
    for (const int vertex : {1, 2, 4, 3}) ring->AppendSurfaceVertex(vertex);
    ring->SetClosed(true);
    ASSERT_TRUE(disc->MakeFaceEdge(inside, nullptr, nullptr, ring.get()));
    for (const int vertex : {2, 4})
      disc->MakeFaceVertex(inside, zul::SharedPtr<QORPolySurfaceVertex>::Attach(
                                       QORPolySurfaceVertex::New(inside->GetSurface(), vertex))
                                       .get());
    SplitEdgesOnInternalPolyVertices(*disc);
    // Cut at 2 and 4, the ring gives the edges 2-4 and 4-3-1-2. The second runs across the start
    // of the ring, which must not become a cut of its own.
    EXPECT_EQ(test::CountCells(*disc), (std::array{1, 2, 2}));
    EXPECT_EQ(test::FindBrokenRule(*disc), "");
  }
};

TEST(ToBRep, Utilities) { Tools::Check(); }

}  // namespace
