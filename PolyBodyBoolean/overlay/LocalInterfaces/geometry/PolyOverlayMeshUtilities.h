#pragma once

#include <vector>

#include "QORResult.h"

class QORIPolyMesh;
class QORMathPoint;
class QORMathVector;

/// Small operations on a single mesh, which need no overlay.
namespace PolyOverlay {

/// Finds a chain of vertices from the start to the goal by always going on from the vertex nearest to the
/// goal, so it need not be the shortest. The path is left as it is when there is none.
void FindVertexPath(const QORIPolyMesh& mesh, int start, int goal, std::vector<int>& path);

/// The area of all triangles.
double ComputeSurfaceMeasure(const QORIPolyMesh& mesh);
/// 0 when there is no such triangle.
double ComputeTriangleArea(const QORIPolyMesh& mesh, int triangle);
/// The normal has the length 1, or 0 for a triangle without area.
HRESULT ComputeTriangleNormal(const QORIPolyMesh& mesh, int triangle, QORMathVector& normal);

/// Replaces a triangle by three around a new vertex, which gets the triangle's normal if the mesh has
/// normals.
HRESULT SplitTriangleAtPoint(QORIPolyMesh& mesh, const QORMathPoint& position, int triangle, int& vertex);

}  // namespace PolyOverlay
