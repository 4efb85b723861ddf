#pragma once

#include <vector>

#include "QORResult.h"

class QORIPolyMesh;
class QORMathPoint;
class QORMathVector;

/// Small operations on a single mesh, which need no overlay.
namespace PolyOverlay {

/// These read and write one vertex. They change nothing and return E_FAIL when the mesh has no such vertex,
/// or no normals.
HRESULT GetMeshVertexPosition(const QORIPolyMesh& mesh, int vertex, QORMathPoint& position);
HRESULT SetMeshVertexPosition(QORIPolyMesh& mesh, int vertex, const QORMathPoint& position);  // spare
HRESULT GetMeshVertexNormal(const QORIPolyMesh& mesh, int vertex, QORMathVector& normal);
HRESULT SetMeshVertexNormal(QORIPolyMesh& mesh, int vertex, const QORMathVector& normal);
/// Returns true if the two vertices are joined by the side of a triangle.
bool AreMeshVerticesJoined(const QORIPolyMesh& mesh, int a, int b);  // spare

/// Finds a chain of vertices from the start to the goal by always going on from the vertex nearest to the
/// goal, so it need not be the shortest. The path is left as it is when there is none.
void FindVertexPath(const QORIPolyMesh& mesh, int start, int goal, std::vector<int>& path);  // spare

/// The area of all triangles.
double ComputeSurfaceMeasure(const QORIPolyMesh& mesh);
/// 0 when there is no such triangle.
double ComputeTriangleArea(const QORIPolyMesh& mesh, int triangle);
/// The normal has the length 1, or 0 for a triangle without area.
HRESULT ComputeTriangleNormal(const QORIPolyMesh& mesh, int triangle, QORMathVector& normal);

/// Replaces a triangle by three around a new vertex, which gets the triangle's normal if the mesh has
/// normals.
HRESULT SplitTriangleAtPoint(QORIPolyMesh& mesh, const QORMathPoint& position, int triangle,
                             int& vertex);  // spare

}  // namespace PolyOverlay
