/*
 * Works on a copy of a mesh's vertex positions, so that moves can be judged before the mesh itself
 * changes. The constructor records the fan of each vertex and, for triangles that are not wholly
 * locked, the initial normal and shape. IsAGoodVertex holds the current positions against these
 * records, and WritePositions hands the moved ones to the mesh. Fans and triangles are read once,
 * so the mesh must keep its connectivity meanwhile.
 */
#include "PolyRemeshingMapMesh.h"

#include <algorithm>
#include <cmath>

#include "PolyRemeshingFan.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORMathConstants.h"

namespace Poly::Remeshing {

namespace {

constexpr double CosineOfLargestTurn = 0.80901699437494742;  // 36 degrees
constexpr double LeastShareOfShape = 0.05;

int ToPercent(const Corners& corners) { return static_cast<int>(100 * ShapeQuality(corners)); }

}  // namespace

MapMesh::MapMesh(const QORIPolyMesh& mesh, const std::vector<bool>& isLocked)
    : _positions(mesh.GetMaxVertexIndex() + 1),
      _triangles(mesh.GetMaxTriangleIndex() + 1),
      _stars(_positions.size()) {
  Fan fan;
  for (const int vertex : QORIPolySurfaceVertexIterator(mesh)) {
    _positions[vertex] = PositionOf(mesh, vertex);
    if (!fan.Read(mesh, vertex)) continue;
    // The ring and the triangles of a fan lie one behind the other in _fans; the star holds the
    // start and both lengths.
    _stars[vertex] = {_fans.size(), fan.GetNbNeighbours(), fan.GetNbTriangles()};
    _fans.insert(_fans.end(), fan.ring.begin(), fan.ring.end());
    _fans.insert(_fans.end(), fan.triangles.begin(), fan.triangles.end());
  }
  for (const int number : QORIPolyMeshTriangleIterator(mesh)) {
    Triangle& triangle = _triangles[number];
    triangle.vertices = VerticesOf(mesh, number);
    if (std::ranges::all_of(triangle.vertices, [&](int vertex) { return isLocked[vertex]; })) continue;
    triangle.normal = NormalOf(GetCorners(triangle)).Normalized();
    triangle.percent = ToPercent(GetCorners(triangle));
  }
}

Corners MapMesh::GetCorners(const Triangle& triangle) const {
  return {_positions[triangle.vertices[0]], _positions[triangle.vertices[1]],
          _positions[triangle.vertices[2]]};
}

// Besides answering, this renews the recorded shape of the triangles that pass, even if a later
// one fails. The recorded normal stays the initial one, so small turns cannot add up unnoticed.
bool MapMesh::IsAGoodVertex(int vertex) {
  const Star& star = _stars[vertex];
  if (star.nbTriangles == 0) return false;
  const std::span<const int> ring(&_fans[star.start], star.nbNeighbours);
  QORMathVector sum;
  for (const int number : std::span(ring.data() + ring.size(), star.nbTriangles)) {
    Triangle& triangle = _triangles[number];
    const Corners corners = GetCorners(triangle);
    const QORMathVector normal = NormalOf(corners).Normalized();
    sum += normal;
    if (triangle.percent >= 0 && TurnsFrom(normal, triangle.normal, CosineOfLargestTurn)) return false;
    if (triangle.percent <= 0) continue;
    const int percent = ToPercent(corners);
    // A triangle may keep as little as a twentieth of its last recorded shape: from 60 percent, 4
    // is accepted and 2 refused.
    if (triangle.percent * LeastShareOfShape > percent) return false;
    triangle.percent = percent;
  }
  // Only a closed ring, with as many neighbours as triangles, has angles that must make a full
  // turn.
  return star.nbNeighbours != star.nbTriangles || !FoldsOver(vertex, ring, sum.Normalized());
}

/// Seen along the normal, the angles around the vertex add up to one turn unless some overlap.
bool MapMesh::FoldsOver(int vertex, std::span<const int> ring, const QORMathVector& normal) const {
  constexpr double Tolerance = 1e-3;
  const auto seen = [&](int neighbour) {
    const QORMathVector way = _positions[neighbour] - _positions[vertex];
    return way - normal * (way * normal);
  };
  double sum = 0;
  // Starting from the last neighbour includes the angle that closes the ring.
  QORMathVector before = seen(ring.back());
  for (const int neighbour : ring) {
    const QORMathVector now = seen(neighbour);
    sum += before.GetAngleTo(now);
    before = now;
  }
  // Negated so that a sum that is not a number counts as folded.
  return !(std::abs(sum - QOR2PI) <= Tolerance);
}

// A failure does not stop the loop: the other moved vertices are still written, and the first
// failure is returned.
HRESULT MapMesh::WritePositions(QORIPolyMesh& mesh) const {
  HRESULT result = S_OK;
  for (const int vertex : QORIPolySurfaceVertexIterator(mesh))
    if (PositionOf(mesh, vertex) != _positions[vertex])
      result = FirstFailure(result, mesh.SetVertexPosition(vertex, _positions[vertex]));
  return result;
}

}  // namespace Poly::Remeshing
