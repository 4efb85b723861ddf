/*
 * Small helpers over the mesh interface: access to vertices and normals, areas and normals of
 * triangles, a path search between vertices and the splitting of a triangle. Results come back as
 * HRESULT where a caller must notice a failure, while the area functions count unreadable
 * triangles as 0.
 */
#include "PolyOverlayMeshUtilities.h"

#include <algorithm>
#include <array>
#include <functional>
#include <queue>
#include <utility>

#include "PolyMap.h"
#include "QORIPolyMesh.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORIPolySurfaceVertexFacetNeighborhood.h"
#include "QORIPolyVertexLayer.h"
#include "QORPolyComputeTriangleArea.h"
#include "QORPolyComputeTriangleNormal.h"

namespace PolyOverlay {

HRESULT GetMeshVertexPosition(const QORIPolyMesh& mesh, int vertex, QORMathPoint& position) {
  return mesh.GetVertexPosition(vertex, position);
}

HRESULT SetMeshVertexPosition(QORIPolyMesh& mesh, int vertex, const QORMathPoint& position) {
  return mesh.SetVertexPosition(vertex, position);
}

HRESULT GetMeshVertexNormal(const QORIPolyMesh& mesh, int vertex, QORMathVector& normal) {
  const auto normals = mesh.GetVertexNormalLayer();
  // A mesh without a normal layer gives E_FAIL and leaves the output untouched.
  return normals ? normals->Get(vertex, normal) : E_FAIL;
}

HRESULT SetMeshVertexNormal(QORIPolyMesh& mesh, int vertex, const QORMathVector& normal) {
  const auto normals = mesh.GetVertexNormalLayer();
  return normals ? normals->Set(vertex, normal) : E_FAIL;
}

bool AreMeshVerticesJoined(const QORIPolyMesh& mesh, int a, int b) {
  const auto neighborhood = mesh.GetVertexFacetNeighborhood();
  // False can also mean that the mesh offers no neighbourhood to ask.
  return neighborhood && neighborhood->IsBar(a, b);
}

// Searches from start, always expanding the waiting vertex nearest to the goal in a straight line.
// The path found is connected but need not be the shortest. If the goal is not reached, path keeps
// its old content.
void FindVertexPath(const QORIPolyMesh& mesh, int start, int goal, std::vector<int>& path) {
  QORMathPoint target, position;
  if (FAILED(GetMeshVertexPosition(mesh, goal, target))) return;
  using Entry = std::pair<double, int>;
  std::priority_queue<Entry, std::vector<Entry>, std::greater<>> queue;
  Poly::Map<int, int> predecessors;
  // The 0 marks the beginning of the path, so 0 must not be a vertex number. For 5 to 9 by way of
  // 7 the map holds 5 to 0, 7 to 5 and 9 to 7; walking back gives 9, 7, 5, which is then reversed.
  predecessors.Insert(start, 0);
  QORRawCollint neighbours;
  for (queue.emplace(0, start); !queue.empty() && !predecessors.Contains(goal);) {
    const int vertex = queue.top().second;
    queue.pop();
    if (FAILED(mesh.GetVertexNeighborsOfVertex(vertex, neighbours))) continue;
    for (const int neighbour : neighbours)
      if (predecessors.Insert(neighbour, vertex) == S_OK &&
          SUCCEEDED(GetMeshVertexPosition(mesh, neighbour, position)))
        queue.emplace(position.SquareDistanceTo(target), neighbour);
  }
  if (!predecessors.Contains(goal)) return;
  path.clear();
  for (int vertex = goal; vertex != 0; vertex = *predecessors.Find(vertex)) path.push_back(vertex);
  std::reverse(path.begin(), path.end());
}

double ComputeSurfaceMeasure(const QORIPolyMesh& mesh) {
  double area = 0;
  for (const int triangle : QORIPolyMeshTriangleIterator(mesh)) area += ComputeTriangleArea(mesh, triangle);
  return area;
}

double ComputeTriangleArea(const QORIPolyMesh& mesh, int triangle) {
  QORMathPoint a, b, c;
  return SUCCEEDED(mesh.GetTrianglePoints(triangle, a, b, c)) ? QORPolyComputeTriangleArea(a, b, c) : 0;
}

HRESULT ComputeTriangleNormal(const QORIPolyMesh& mesh, int triangle, QORMathVector& normal) {
  QORMathPoint a, b, c;
  const HRESULT code = mesh.GetTrianglePoints(triangle, a, b, c);
  if (SUCCEEDED(code)) normal = QORPolyComputeTriangleNormal(a, b, c);
  return code;
}

HRESULT SplitTriangleAtPoint(QORIPolyMesh& mesh, const QORMathPoint& position, int triangle, int& vertex) {
  QORMathVector normal;
  int corners[3];
  // The normal and corners are read while the triangle still exists, and a failure up to AddVertex
  // leaves it in place.
  HRESULT code = ComputeTriangleNormal(mesh, triangle, normal);
  if (SUCCEEDED(code)) code = mesh.GetTriangle(triangle, corners);
  if (SUCCEEDED(code)) code = mesh.AddVertex(position, vertex);
  if (FAILED(code)) return code;
  // The result is ignored, since a mesh need not have normals.
  SetMeshVertexNormal(mesh, vertex, normal);
  code = mesh.RemoveTriangle(triangle);
  // Replacing one corner at a time keeps the orientation: corners a, b, c and new vertex v give
  // (a, b, v), (a, v, c) and (v, b, c).
  for (const int replaced : {2, 1, 0}) {
    std::array piece = {corners[0], corners[1], corners[2]};
    piece[replaced] = vertex;
    int added = 0;
    if (SUCCEEDED(code)) code = mesh.AddTriangle(piece[0], piece[1], piece[2], added);
  }
  return code;
}

}  // namespace PolyOverlay
