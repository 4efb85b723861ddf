/*
 * Builds cube-shaped test bodies and checks finished ones. A cube starts as six grids of
 * triangles, is welded along their common borders and becomes a body with one face per side. The
 * checks go the other way, from a body to a welded soup, so that topology is judged across the
 * borders of faces.
 */
#pragma once

#include <gtest/gtest.h>

#include <array>
#include <vector>

#include "Bodies.h"
#include "Measures.h"
#include "QORPolyBodyChecker.h"
#include "QORPolyBodyIsClosed.h"
#include "QORPolyBodyQueries.h"

namespace test {

using Body = zul::SharedPtr<QORPolyBody>;

/// Side k, from 0 to 5, of the cube [0, 1]^3 as a grid of n by n squares.
inline Soup CubeSide(int k, int n) {
  Random unused(0);
  Soup side = Sheet(1, 1, n, n, 0, unused);
  for (QORMathPoint& p : side.points) {
    const QORMathPoint flat = p;
    // The axes shift in a cycle, which keeps the winding: for k = 4, y is 1, z is flat.x and x is
    // flat.y.
    p[k % 3] = k / 3;
    p[(k + 1) % 3] = flat.x;
    p[(k + 2) % 3] = flat.y;
  }
  // Sides 0 to 2 lie at 0, where outwards is down the axis.
  return k < 3 ? Reversed(side) : side;
}

inline Body FineCube(int n, const QORMathTransformation& motion = {}) {
  std::vector<Soup> sides;
  std::vector<int> faces;
  for (int k = 0; k < 6; ++k) {
    sides.push_back(CubeSide(k, n));
    // One entry per triangle, two to a square.
    faces.resize(faces.size() + 2 * n * n, k);
  }
  return MakeBody(Moved(Welded(Together(sides)), motion), faces, true);
}

/// Faces, edges and vertices.
inline std::array<int, 3> CountCells(const QORPolyBody& body) {
  return {body.GetNbFaces(), body.GetNbEdges(), body.GetNbVertices()};
}

inline void ExpectSolid(QORPolyBody& body, int eulerNumber) {
  const Soup soup = Welded(ToSoup(body));
  EXPECT_TRUE(IsManifold(soup));
  EXPECT_EQ(EulerNumber(soup), eulerNumber);
  EXPECT_EQ(QORPolyBodyChecker::FullCheck(body), S_OK);
  EXPECT_EQ(QORPolyBodyIsClosed::IsBodyClosed(body), S_OK);
}

/// Calls `visit(mesh, vertex, position)` for the vertices of all faces.
template <class Visit>
void ForEachVertex(const QORPolyBody& body, const Visit& visit) {
  for (const QORPolyFace* const face : body.GetFaces())
    for (int vertex = 1; vertex <= face->GetMesh()->GetMaxVertexIndex(); ++vertex)
      if (QORMathPoint p; SUCCEEDED(face->GetMesh()->GetVertexPosition(vertex, p)))
        visit(static_cast<QORPolyMeshImpl&>(*face->GetMesh()), vertex, p);
}

}  // namespace test
