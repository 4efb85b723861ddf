#pragma once

#include <vector>

#include "QORPolyBody.h"
#include "QORPolyCellPoint.h"
#include "QORPolyCellQueries.h"
#include "QORPolyMeshImpl.h"
#include "Soup.h"

/// From triangles to meshes and bodies and back.
namespace test {

/// Point i becomes vertex i + 1, triangle t becomes triangle t + 1. Not frozen.
zul::SharedPtr<QORPolyMeshImpl> MakeMesh(const Soup& soup, bool normals = false);
/// One face on one frozen mesh, without edges and vertices.
zul::SharedPtr<QORPolyBody> MakeBody(const Soup& soup);
/// One face for each number in `faces` (one entry a triangle, from 0 on), each on an editable mesh of its
/// own, with edges where faces meet or end and vertices where edges meet or faces touch. With a volume if
/// told so.
zul::SharedPtr<QORPolyBody> MakeBody(const Soup& soup, const std::vector<int>& faces, bool volume = false);
/// For a box made by `Box`: its six sides.
std::vector<int> SidesOfBox(const Soup& box);

/// Living triangles in ascending number, on the points that they use.
Soup ToSoup(const QORIPolyMesh& mesh);
/// All faces, each on points of its own: weld it to count by position.
Soup ToSoup(const QORPolyBody& body);

/// Where a point of a cell lies in space.
inline QORMathPoint GetPosition(const QORPolyCellPoint& place) {
  QORMathPoint position;
  if (const QORPolyVertex* const vertex = place.cell->CastToVertex()) Poly::GetPosition(vertex, position);
  if (const QORPolyFace* const face = place.cell->CastToFace())
    place.point.GetPosition(*face->GetMesh(), position);
  if (const QORPolyEdge* const edge = place.cell->CastToEdge())
    for (int i = 0; i < 3; ++i) {
      QORMathPoint corner;
      if (SUCCEEDED(Poly::GetCurve(edge)->GetVertexPosition(place.point.vertices[i], corner)))
        position += (corner - QORMathPoint()) * place.point.weights[i];
    }
  return position;
}

}  // namespace test
