/*
 * Checks the conversion of a body made of many faces into one with a single mesh, on which the
 * former borders run as curves. Closed shapes are cut into patches, converted under a motion or a
 * mirror, and compared with the uncut shape and with the curves they had before. Further tests
 * follow analytic surfaces into the result and name inputs that give none.
 */
#include <gtest/gtest.h>

#include "Bodies.h"
#include "Measures.h"
#include "QORIPolyMeshCurve.h"
#include "QORPolyBodyNormalComputerImpl.h"
#include "QORPolyBodyQueries.h"
#include "QORPolyBodyWithMeshCurvesConverter.h"
#include "QORPolyCellQueries.h"
#include "QORPolyMathSurfaceSupport.h"

namespace {

using test::Random, test::Soup;

/// Bodies cut into random patches become one mesh again, with the borders of the patches as curves on it.
TEST(MeshCurvesConverter, PatchesBecomeOneMesh) {
  Random random(1);
  for (int i = 0; i < test::Cases(200); ++i) {
    SCOPED_TRACE(i);
    const Soup soup = i % 2 ? test::RandomPolyhedron(random, 4) : test::Torus({0, 0, 0}, 3, 1, 8, 6);
    // Patches are the triangles nearest to some points, so that most of them hang together.
    std::vector<QORMathPoint> centres;
    for (int k = 0; k < 5; ++k)
      centres.push_back(soup.points[test::UniformInt(random, 0, int(soup.points.size()) - 1)]);
    std::vector<int> patches;
    for (std::size_t t = 0; t < soup.triangles.size(); ++t) {
      const QORMathPoint middle = (soup.Corner(t, 0) + soup.Corner(t, 1) + soup.Corner(t, 2)) * (1 / 3.);
      // A tie goes to the first centre, so if a point was drawn twice, its later number gets no
      // triangles.
      const auto nearest = std::min_element(
          centres.begin(), centres.end(),
          [&](const auto& p, const auto& q) { return p.DistanceTo(middle) < q.DistanceTo(middle); });
      patches.push_back(static_cast<int>(nearest - centres.begin()));
    }
    const auto body = test::MakeBody(soup, patches, i % 3 == 0);
    // This must come before the conversion, which is expected to hand normals of length 1 on to
    // the result.
    QORPolyBodyNormalComputerImpl::ComputeVertexNormals(*body);
    // Half of the runs mirror the body, which reverses its handedness; the result must be a solid
    // all the same.
    const QORMathTransformation motion =
        i % 4 < 2 ? test::RandomMotion(random) : QORMathTransformation::Mirror(QORMathPlane());

    const auto result = QORPolyBodyWithMeshCurvesConverter().Run(*body, &motion);
    ASSERT_TRUE(result);
    ASSERT_EQ(result->GetNbFaces(), 1);
    const QORIPolyMesh& mesh = *result->GetFace(1)->GetMesh();
    const Soup merged = test::ToSoup(mesh);
    // Patches hold their own copies of the vertices on common borders. Joining them must bring the
    // count back to that of the uncut shape.
    EXPECT_EQ(merged.points.size(), soup.points.size());
    EXPECT_EQ(mesh.GetNbVertices(), soup.points.size());
    EXPECT_TRUE(test::IsManifold(merged));
    // Neither motion nor mirror changes the volume, so a difference points to lost or doubled
    // triangles.
    EXPECT_NEAR(test::Volume(merged), test::Volume(soup), 1e-12);
    EXPECT_EQ(QORPolyIsSolidBody(*result), S_OK);
    const auto normals = mesh.GetVertexNormalLayer();
    ASSERT_TRUE(normals);
    for (int vertex = 1; vertex <= mesh.GetNbVertices(); ++vertex) {
      QORMathVector normal;
      normals->Get(vertex, normal);
      EXPECT_NEAR(normal.Norm(), 1, 1e-12);
    }

    ASSERT_EQ(result->GetNbEdges(), body->GetNbEdges());
    EXPECT_EQ(result->GetNbVertices(), body->GetNbVertices());
    // Edges keep their numbers, which is why edge e can be compared with edge e.
    for (int e = 1; e <= body->GetNbEdges(); ++e) {
      const QORIPolyCurve& from = *Poly::GetCurve(body->GetEdge(e));
      const QORIPolyCurve& to = *Poly::GetCurve(result->GetEdge(e));
      EXPECT_TRUE(dynamic_cast<const QORIPolyMeshCurve&>(to).GetMesh() == &mesh);
      ASSERT_EQ(to.GetNbVertices(), from.GetNbVertices());
      // Row 0 ends the walk. Testing row alone is enough, because both curves were just found to
      // have equally many vertices.
      for (int row = from.GetFirstVertex(), other = to.GetFirstVertex(); row;
           row = from.GetNextVertex(row), other = to.GetNextVertex(other)) {
        QORMathPoint p, q;
        from.GetVertexPosition(row, p), to.GetVertexPosition(other, q);
        // Equality is exact and taken step by step, so a curve must also keep its start and
        // direction.
        EXPECT_EQ(motion * p, q);
      }
    }
  }
}

TEST(MeshCurvesConverter, AnalyticSurfacesGoAlong) {
  const Soup box = test::Box({0, 0, 0}, {1, 2, 3});
  const auto body = test::MakeBody(box, test::SidesOfBox(box));
  // Keeps the surfaces in the order of the faces, so that the result can be compared by identity.
  std::vector<zul::SharedPtr<QORPolyMathSurface>> planes;
  for (QORPolyFace* const face : body->GetFaces()) {
    const auto support = zul::MakeShared<QORPolyMathSurfaceSupport>();
    support->surface = planes.emplace_back(zul::MakeShared<QORPolyMathSurface>());
    face->GetSurface()->AddLayer(support.get());
  }
  const auto result = QORPolyBodyWithMeshCurvesConverter().Run(*body);
  const QORIPolyMesh& mesh = *result->GetFace(1)->GetMesh();
  const auto layer = mesh.GetLayer(Poly::LayerClass::FacetMathSurface);
  ASSERT_TRUE(layer);
  for (int triangle = 1; triangle <= 12; ++triangle) {
    zul::SharedPtr<QORPolyMathSurface> surface;
    static_cast<const QORIPolySurfaceFacetMathSurfaceLayer&>(*layer).Get(triangle, surface);
    // Triangles 1 and 2 belong to plane 0, and 11 and 12 to plane 5.
    EXPECT_TRUE(surface == planes[(triangle - 1) / 2]);  // two triangles a side, side after side
  }
  for (QORPolyEdge* const edge : result->GetEdges()) {
    int orientations = 0, count = 0;
    // An edge of the box borders two sides and needs a support for each; their opposite
    // orientations add up to 0.
    for (const auto& held : Poly::GetCurve(edge)->GetLayers())
      if (const auto* const support = dynamic_cast<const QORPolyMathSurfaceSupport*>(held.get()))
        orientations += support->orientation, ++count;
    EXPECT_EQ(count, 2);
    EXPECT_EQ(orientations, 0);  // one on each side
  }
}

TEST(MeshCurvesConverter, NothingToConvert) {
  // An empty body gives a null result, not an empty one.
  EXPECT_FALSE(QORPolyBodyWithMeshCurvesConverter().Run(*QORPolyBody::New()));
  const auto two = test::MakeBody(test::Box({0, 0, 0}, {1, 1, 1}), std::vector<int>(12, 0), true);
  two->MakeVolume();
  EXPECT_FALSE(QORPolyBodyWithMeshCurvesConverter().Run(*two));
}

}  // namespace
