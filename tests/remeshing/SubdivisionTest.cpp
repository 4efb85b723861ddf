/*
 * Tests the ways of splitting triangles in four without changing the shape: in place on a mesh, in
 * place on a body, and as a copy that leaves its input alone. Bodies and meshes come from the
 * shared fixtures, and the results are judged mainly by triangle counts, volume, area, closedness
 * and cell counts. Where one body goes through both body variants, the copy is made first, since
 * the in-place run changes that body.
 */
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBodyLoopSubdivisionImpl.h"
#include "QORPolyBodyQueries.h"
#include "QORPolyBodySubdivisionOper.h"
#include "QORPolyCellQueries.h"
#include "RemeshingFixtures.h"

namespace {

using namespace test;

TEST(Subdivision, OfACubeReadsLikeThis) {
  const zul::SharedPtr<QORPolyBody> cube = SixFaces(FineCube(0));

  QORPolyBodySubdivisionOper oper(cube.get(), /*level=*/3);
  ASSERT_EQ(oper.Run(), S_OK);
  std::unique_ptr<QORMapOfPtrToPtr> origins;
  const zul::SharedPtr<QORPolyBody> fine = oper.GetBodyResult(origins);

  // Each level multiplies by four, so three levels turn each of the 12 triangles into 64, while an
  // edge of one segment becomes 8 segments with 9 vertices.
  EXPECT_EQ(Poly::GetNbFacets(*fine), 12 * 64);
  EXPECT_EQ(Poly::GetCurve(fine->GetEdge(1))->GetNbVertices(), 9);
  // The map leads from a cell of the result to the cell of the input it came from.
  EXPECT_EQ(*origins->Find(fine->GetFace(4)), cube->GetFace(4));
  EXPECT_EQ(Poly::GetNbFacets(*cube), 12);
}

TEST(Subdivision, AllThreeKindsMultiplyTrianglesAndKeepTheShape) {
  Random random(1);
  const Soup ring = Torus({}, 10, 3, 12, 6);
  std::vector<int> halves;  // two bands, between closed edges
  for (std::size_t t = 0; t < ring.triangles.size(); ++t)
    halves.push_back(ring.Corner(t, 0).z + ring.Corner(t, 1).z + ring.Corner(t, 2).z > 0);
  for (const int level : {0, 1, 2, 4})
    for (const auto& body :
         {SixFaces(Sphere({}, 10, 3), RandomMotion(random)), MakeBody(ring, halves), MakeBody(ring)}) {
      // Taken now because the last of the three runs refines body itself; afterwards it would be
      // no reference.
      const auto input = Welded(ToSoup(*body));
      const auto expectRefined = [&](const Soup& soup) {
        // The product binds tighter than the shift, so the factor is 4 to the power of level: 1 at
        // level 0, 256 at level 4.
        EXPECT_EQ(soup.triangles.size(), input.triangles.size() << 2 * level);
        EXPECT_TRUE(IsManifold(Welded(soup)));
        EXPECT_NEAR(Volume(soup), Volume(input), 1e-8);
        EXPECT_NEAR(Area(soup), Area(input), 1e-8);
      };
      const auto mesh = MakeMesh(input);
      ASSERT_EQ(QORPolyMeshLoopSubdivisionOper(mesh.get(), level).Run(), S_OK);
      expectRefined(ToSoup(*mesh));

      QORPolyBodySubdivisionOper oper(body.get(), level);
      ASSERT_EQ(oper.Run(), S_OK);
      std::unique_ptr<QORMapOfPtrToPtr> origins;
      const auto copy = oper.GetBodyResult(origins);
      expectRefined(ToSoup(*copy));
      ExpectSameKind(*copy, *body);

      ASSERT_EQ(QORPolyBodyMeshLoopSubdivision(level).Run(*body), S_OK);
      expectRefined(ToSoup(*body));
      ExpectSameKind(*body, *copy);
    }
}

TEST(Subdivision, TexturesFollow) {
  Random random(2);
  const auto mesh = MakeMesh(Sheet(4, 4, 2, 2, 1, random));
  mesh->AddVertexTextureCoordLayer();
  // The same walk first writes and later checks the coordinates. They are linear in the position,
  // so the middle of an edge gets the mean of its ends, and each new vertex can be checked from
  // its position alone.
  const auto forEachVertex = [](QORIPolyMesh& of, const auto& visit) {
    for (const int vertex : QORIPolySurfaceVertexIterator(of))
      if (QORMathPoint p; SUCCEEDED(of.GetVertexPosition(vertex, p)))
        visit(*of.GetVertexTextureCoordLayer(), vertex, QORMathPoint2D(p.x + p.y, 2 * p.y));
  };
  forEachVertex(*mesh, [](auto& layer, int vertex, QORMathPoint2D wanted) { layer.Set(vertex, wanted); });
  const auto body = QORPolyBody::New();
  body->MakeFace(mesh.get());

  QORPolyBodySubdivisionOper oper(body.get(), 2);
  ASSERT_EQ(oper.Run(), S_OK);
  ASSERT_EQ(QORPolyBodyMeshLoopSubdivision(2).Run(*body), S_OK);
  std::unique_ptr<QORMapOfPtrToPtr> origins;
  for (const auto& result : {body, oper.GetBodyResult(origins)})
    forEachVertex(*result->GetFace(1)->GetMesh(), [](auto& layer, int vertex, QORMathPoint2D wanted) {
      QORMathPoint2D found(-1, -1);
      layer.Get(vertex, found);
      EXPECT_LT(found.DistanceTo(wanted), 1e-12);
    });
}

TEST(Subdivision, AComputerThatLiftsEachFaceOrFailsLeavesTheBodyClosed) {
  struct Lifter : QORPolyBodyMeshLoopSubdivision::SubdivMeshLayerComputer {
    using SubdivMeshLayerComputer::ComputePosition;
    HRESULT ComputePosition(int a, int x, int b, double t, const QORPolyFace* face,
                            QORIPolySurfaceVertexPositionLayer& layer) override {
      if (--patience < 0) return E_UNEXPECTED;
      // The lift depends on the face, so two faces sharing an edge ask for different heights
      // there; the body has to stay closed all the same.
      SubdivMeshLayerComputer::ComputePosition(a, x, b, t, face, layer);
      QORMathPoint position;
      layer.Get(x, position);
      return layer.Set(x, position + QORMathVector(0, 0, 0.01 * face->GetIndex()));
    }
    int patience = 0;
  };
  // With a patience of 30 the 31st call fails, and the body must be sound then too.
  for (const int patience : {30, 1000}) {
    const auto body = SixFaces(FineCube(0));
    const auto lifter = zul::MakeShared<Lifter>();
    lifter->patience = patience;
    EXPECT_EQ(QORPolyBodyLoopSubdivisionImpl(2, lifter.get()).Run(*body),
              patience == 30 ? E_UNEXPECTED : S_OK);
    ExpectSameKind(*body, *SixFaces(FineCube(0)));
  }
}

TEST(Subdivision, RefusesWhatWouldFillTheMemory) {
  const auto body = SixFaces(FineCube(0));
  const auto mesh = MakeMesh(FineCube(0));
  // Level 12 would make 12 * 4^12, about 201 million, triangles.
  for (const auto& [level, code] : {std::pair(40, E_INVALIDARG), std::pair(12, E_OUTOFMEMORY)}) {
    EXPECT_EQ(QORPolyBodySubdivisionOper(body.get(), level).Run(), code);
    EXPECT_EQ(QORPolyBodyMeshLoopSubdivision(level).Run(*body), code);
    EXPECT_EQ(QORPolyMeshLoopSubdivisionOper(mesh.get(), level).Run(), code);
  }
  EXPECT_EQ(QORPolyMeshLoopSubdivisionOper(body->GetFace(1)->GetMesh(), 1).Run(),
            E_FAIL);  // it would leave its edges
  // There are 12 triangles in each, so no refusal has changed its input.
  EXPECT_EQ(Poly::GetNbFacets(*body) + mesh->GetNbTriangles(), 24);
}

}  // namespace
