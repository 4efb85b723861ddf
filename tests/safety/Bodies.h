/*
 * Builds triangles from boxes, turns them into a mesh and reads the meshes of a body back as plain
 * numbers. Triangles counts its points from 0, and MakeMesh shifts them to the mesh's count from
 * 1. Describe flattens a body into a vector, which tests can compare before and after a run.
 */
#pragma once

#include <array>
#include <vector>

#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBody.h"
#include "QORPolyMeshImpl.h"

namespace test {

using Body = zul::SharedPtr<QORPolyBody>;
using Mesh = zul::SharedPtr<QORPolyMeshImpl>;

struct Triangles {
  std::vector<QORMathPoint> points;
  std::vector<std::array<int, 3>> corners;  ///< positions in `points`

  void AddBox(const QORMathPoint& low, const QORMathVector& size) {
    const int first = static_cast<int>(points.size());
    // Bits 0, 1 and 2 of i choose the far end in x, y and z, so i = 5 gives low + (size.x, 0,
    // size.z).
    for (int i = 0; i < 8; ++i)
      points.push_back(low + QORMathVector(i & 1 ? size.x : 0, i & 2 ? size.y : 0, i & 4 ? size.z : 0));
    // Two triangles per side, wound so that the normals point outwards for positive sizes: {0, 2,
    // 1} looks towards -z. The side of the highest x comes last.
    for (const auto& [a, b, c] : {std::array{0, 2, 1},
                                  {1, 2, 3},
                                  {4, 5, 6},
                                  {5, 7, 6},
                                  {0, 1, 4},
                                  {1, 5, 4},
                                  {2, 6, 3},
                                  {3, 6, 7},
                                  {0, 4, 2},
                                  {2, 4, 6},
                                  {1, 3, 5},
                                  {3, 7, 5}})
      corners.push_back({first + a, first + b, first + c});
  }
};

inline Mesh MakeMesh(const Triangles& triangles) {
  const Mesh mesh = Mesh::Attach(QORPolyMeshImpl::New());
  int number;
  for (const QORMathPoint& point : triangles.points) mesh->AddVertex(point, number);
  for (const auto& [a, b, c] : triangles.corners) mesh->AddTriangle(a + 1, b + 1, c + 1, number);
  return mesh;
}

/// Every number that can be read from the meshes of a body.
inline std::vector<double> Describe(const QORPolyBody& body) {
  std::vector<double> numbers;
  for (const QORPolyFace* const face : body.GetFaces())
    for (const int triangle : QORIPolyMeshTriangleIterator(*face->GetMesh())) {
      int corners[3];
      face->GetMesh()->GetTriangle(triangle, corners);
      for (const int corner : corners) {
        QORMathPoint point;
        face->GetMesh()->GetVertexPosition(corner, point);
        // Twelve numbers per triangle: the vertex number and three coordinates for each corner.
        // Renumbered vertices therefore count as a change too.
        numbers.insert(numbers.end(), {1.0 * corner, point.x, point.y, point.z});
      }
    }
  return numbers;
}

}  // namespace test
