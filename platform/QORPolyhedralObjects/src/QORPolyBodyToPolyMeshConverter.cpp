/*
 * Writes the faces of a body into one mesh. JoinedMesh first gathers the triangles and joins
 * points by position; Run then adds points and triangles to the target and records the numbers
 * they get there. If a map is set, FillMap walks the faces once more and notes the cell behind the
 * target's vertices and triangles.
 */
#include "QORPolyBodyToPolyMeshConverter.h"

#include "JoinedMesh.h"
#include "QORIPolyMesh.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORMathTransformation.h"
#include "QORPolyBodyToPolyMeshConverterMap.h"
#include "QORPolyFaceIteratorImpl.h"

using namespace Poly::Bodies;

namespace {

/// `vertices` and `triangles` are the numbers in the target of those of the joined mesh, 0 for those left
/// out.
void FillMap(const QORPolyBody& body, const JoinedMesh& joined, const std::vector<int>& vertices,
             const std::vector<int>& triangles, QORPolyBodyToPolyMeshConverterMap& map) {
  // Counts triangles across all faces, in step with joined.triangles. This holds only while both
  // go through faces and triangles in the same order.
  std::size_t position = 0;
  for (QORPolyFaceIteratorImpl faces(&body); !faces.End(); ++faces) {
    QORPolyFace* const face = faces.GetFace();
    const auto places = face->GetSurfaceVertexCellLayer();
    for (const int triangle : QORIPolyMeshTriangleIterator(*face->GetMesh())) {
      int corners[3];
      face->GetMesh()->GetTriangle(triangle, corners);
      // Puts the corners of a reversed face in the order of the joined triangle, so that corner k
      // is the same point in both.
      if (faces.GetFaceOrientation() < 0) std::swap(corners[1], corners[2]);
      for (int k = 0; k < 3; ++k) {
        QORPolyCell* cell = face;
        int number;
        places->GetCell(corners[k], cell, number);
        // Joined corners count from 1, the vector from 0.
        const int vertex = vertices[joined.triangles[position].corners[k] - 1];
        // Where several cells meet in one vertex, the lowest dimension wins: a body vertex (0)
        // replaces an edge (1) or a face (2), whatever the order of the faces.
        if (!map.GetVertex(vertex) || cell->GetDimension() < map.GetVertex(vertex)->GetDimension())
          map.SetVertex(vertex, cell);
      }
      // The position moves on even for a triangle left out, whose number is 0.
      if (const int number = triangles[position++]) map.SetTriangle(number, face);
    }
  }
}

}  // namespace

HRESULT QORPolyBodyToPolyMeshConverter::Run(const QORPolyBody& body, QORIPolyMesh& target,
                                            const QORMathTransformation* transformation) {
  JoinedMesh joined;
  if (const HRESULT result = joined.Build(body); FAILED(result)) return result;
  joined.JoinByPosition();

  std::vector<int> vertices;
  vertices.reserve(joined.points.size());
  for (const QORMathPoint& point : joined.points) {
    int vertex;
    const HRESULT result = target.AddVertex(transformation ? *transformation * point : point, vertex);
    if (FAILED(result)) return result;
    vertices.push_back(vertex);
  }
  // A reflection turns triangles inside out, so two corners are swapped to make up for it: 1, 2, 3
  // goes in as 1, 3, 2.
  const bool mirrored = transformation && transformation->IsReflection();
  std::vector<int> triangles;
  triangles.reserve(joined.triangles.size());
  for (const auto& triangle : joined.triangles) {
    // Entered before the test below, so a triangle left out keeps its place with a 0.
    int& number = triangles.emplace_back();
    const auto [a, b, c] = triangle.corners;
    if (a == b || b == c || c == a) continue;  // its corners are one point of the body
    const HRESULT result = target.AddTriangle(vertices[a - 1], vertices[(mirrored ? c : b) - 1],
                                              vertices[(mirrored ? b : c) - 1], number);
    if (FAILED(result)) return result;
  }
  if (_map) FillMap(body, joined, vertices, triangles, *_map);
  return S_OK;
}
