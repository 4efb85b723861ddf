/*
 * Splits a triangle in a mesh of two separate boxes, then uses the new vertex to check areas,
 * normals, positions and paths along bars.
 */
#include <gtest/gtest.h>

#include "Bodies.h"
#include "Measures.h"
#include "PolyOverlayMeshUtilities.h"

namespace {

using namespace test;

TEST(MeshUtilities, SplitsMeasuresAndWalks) {
  const Soup cube = Box({0, 0, 0}, {2, 2, 2});
  const auto mesh = MakeMesh(Together({cube, Box({5, 5, 5}, {6, 6, 6})}), true);
  int vertex = 0;
  // The weights 0.25, 0.25 and 0.5 put the point strictly inside the triangle, so one triangle
  // becomes three: 24 + 2.
  ASSERT_EQ(PolyOverlay::SplitTriangleAtPoint(
                *mesh, (cube.Corner(0, 0) + cube.Corner(0, 1)) * 0.25 + cube.Corner(0, 2) * 0.5, 1, vertex),
            S_OK);
  EXPECT_EQ(mesh->GetNbTriangles(), 24 + 2);
  EXPECT_TRUE(IsClosed(ToSoup(*mesh)));
  EXPECT_DOUBLE_EQ(PolyOverlay::ComputeSurfaceMeasure(*mesh), 24 + 6);

  QORMathVector normal;
  ASSERT_EQ(PolyOverlay::GetMeshVertexNormal(*mesh, vertex, normal), S_OK);
  EXPECT_EQ(normal, QORMathVector(0, 0, -1));
  // Three sides of the cube meet at vertex 1, so no single normal exists.
  EXPECT_EQ(PolyOverlay::GetMeshVertexNormal(*MakeMesh(cube), 1, normal), E_FAIL);
  QORMathPoint position;
  ASSERT_EQ(PolyOverlay::SetMeshVertexPosition(*mesh, vertex, {1, 1, 0}), S_OK);
  ASSERT_EQ(PolyOverlay::GetMeshVertexPosition(*mesh, vertex, position), S_OK);
  EXPECT_EQ(position, QORMathPoint(1, 1, 0));
  EXPECT_TRUE(PolyOverlay::AreMeshVerticesJoined(*mesh, vertex, 1));
  EXPECT_FALSE(PolyOverlay::AreMeshVerticesJoined(*mesh, vertex, 8));

  std::vector<int> path;
  // Vertices 1 to 8 belong to the cube and 9 to the other box, which no bar connects to it.
  PolyOverlay::FindVertexPath(*mesh, vertex, 9, path);
  EXPECT_TRUE(path.empty());
  for (int goal = 1; goal <= 8; ++goal) {
    PolyOverlay::FindVertexPath(*mesh, vertex, goal, path);
    EXPECT_EQ(path.front(), vertex);
    EXPECT_EQ(path.back(), goal);
    QORRawCollint triangles;
    for (std::size_t i = 1; i < path.size(); ++i) {
      // Successive vertices must share a bar that has a triangle.
      mesh->GetTriangleNeighborsOfBar(path[i - 1], path[i], triangles);
      EXPECT_FALSE(triangles.IsEmpty());
    }
  }
}

}  // namespace
