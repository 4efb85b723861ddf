/*
 * Checks that three ways of describing a subdivision split a cube alike, and that data inside a
 * triangle are weighted sums of its corners. Each input gets a new cube, as a run changes the body
 * in place. The second test calls the computer directly, without a subdivision.
 */
#include <gtest/gtest.h>

#include "Bodies.h"
#include "Measures.h"
#include "QORPolyBodyQueries.h"
#include "QORPolyBodySurfaceSubdivision.h"
#include "QORPolyBodyTriangleVertexDataComputer.h"
#include "QORPolyMeshNormalComputer.h"

namespace {

using Subdivision = QORPolyBodySurfaceSubdivision;

TEST(SurfaceSubdivision, EachKindOfInputHalvesTheBarsOfACube) {
  const test::Soup cube = test::Box({0, 0, 0}, {2, 2, 2});
  const auto manager = zul::SharedPtr<QORPolyBodySplitRefiner::BarDataManager>::Attach(
      QORPolyBodySplitRefiner::BarDataManager::CreateSplitMiddleDataManager());
  const auto filter = zul::SharedPtr<QORPolyBodySplitRefiner::Filter>::Attach(
      QORPolyBodySplitRefiner::Filter::CreateLengthFilter(1.5));
  const auto expectHalved = [&](const auto& input) {
    const auto body = test::MakeBody(cube, test::SidesOfBox(cube), true);
    ASSERT_EQ(Subdivision(input).Run(*body), S_OK);
    // Bars of 2 and 2.83 become 1 and 1.41, all below 1.5, so one split for each of the 18 is
    // enough: 12 + 2 * 18 = 48.
    EXPECT_EQ(Poly::GetNbFacets(*body), 48);
    EXPECT_TRUE(test::IsManifold(test::Welded(test::ToSoup(*body))));
  };
  expectHalved(Subdivision::SubdivInput<0>{1, nullptr});
  expectHalved(Subdivision::SubdivInput<1>{1.5, true, nullptr});
  expectHalved(Subdivision::SubdivInput<2>{manager.get(), filter.get(), nullptr});
}

TEST(TriangleVertexData, AreWeightedSumsOfTheCorners) {
  const auto mesh = test::MakeMesh({{{0, 0, 0}, {4, 0, 0}, {0, 8, 0}}, {{1, 2, 0}}}, true);
  mesh->AddVertexTextureCoordLayer();
  mesh->GetVertexTextureCoordLayer()->Set(3, {1, 2});
  QORPolyMeshNormalComputer::ComputeVertexNormals(*mesh);
  const auto body = QORPolyBody::New();
  const QORPolyFace* const face = body->MakeFace(mesh.get());
  const auto computer = zul::MakeShared<QORPolyBodyTriangleVertexDataComputer>();
  // The weights follow the corner order of the triangle, which starts at (4, 0, 0): 0.25 * 4 = 1
  // and 0.5 * 8 = 4.
  const double weights[] = {0.25, 0.5, 0.25};
  QORMathPoint point, coordinates(0, 0, 7);
  QORMathVector normal;
  EXPECT_EQ(computer->ComputePoint(face, mesh.get(), 1, weights, *mesh->GetVertexPositionConstLayer(), point),
            S_OK);
  EXPECT_EQ(point, QORMathPoint(1, 4, 0));
  EXPECT_EQ(computer->ComputeNormal(face, mesh.get(), 1, weights, *mesh->GetVertexNormalLayer(), normal),
            S_OK);
  EXPECT_EQ(normal, QORMathVector(0, 0, 1));
  EXPECT_EQ(computer->ComputeTex(face, mesh.get(), 1, weights, *mesh->GetVertexTextureCoordLayer(),
                                 coordinates, normal, normal),
            S_OK);
  // Vertex 3, the one with coordinates (1, 2), has weight 0.5. The third number is not written and
  // keeps its 7.
  EXPECT_EQ(coordinates, QORMathPoint(0.5, 1, 7));
  EXPECT_EQ(
      computer->ComputePoint(nullptr, mesh.get(), 1, weights, *mesh->GetVertexPositionConstLayer(), point),
      E_FAIL);
}

}  // namespace
