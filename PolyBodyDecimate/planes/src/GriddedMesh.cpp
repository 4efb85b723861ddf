/*
 * Joins loose triangles into one indexed mesh by rounding their corners down to grid points, so
 * that corners falling on the same point share a vertex. An accepted triangle is entered under its
 * three sides, which later gives the way from it to its neighbours. Chosen triangles can be read
 * back as positions or as a new mesh with vertex numbers of its own.
 */
#include "GriddedMesh.h"

#include <algorithm>
#include <cmath>

#include "PolyMap.h"
#include "QORPolyComputeTriangleNormal.h"

namespace Poly::Decimate {

namespace {

constexpr double MostCells = 0x3FFFFFFF;
/// A point that rounding has left this share of a cell below a grid line lies on it.
constexpr double OnGridLine = 1e-6;

}  // namespace

GriddedMesh::GriddedMesh(const QORMathBox& box, double gridSize)
    : _origin(box.GetLow()), _extents(box.GetDiagonal()) {
  // The cell size is adapted so that whole cells fill the box: an extent of 10 with a grid size of
  // 3 gives 3 cells of 3.33. A flat axis still gets one cell, which keeps the later division by
  // the count valid.
  for (int axis = 0; axis < 3; ++axis)
    _counts[axis] =
        std::clamp(std::trunc(_extents[axis] / (gridSize > 0 ? gridSize : 1) + 0.5), 1.0, MostCells);
}

unsigned GriddedMesh::AddVertex(const QORMathPoint& position) {
  std::array<unsigned, 3> cell = {};
  QORMathPoint snapped;
  for (int axis = 0; axis < 3; ++axis) {
    const double share = _extents[axis] > 0 ? (position[axis] - _origin[axis]) / _extents[axis] : 0.0;
    // With an extent of 10 in 4 cells, 7.4 gives 2.96, thus cell 2 and an offset of 5. The far
    // side of the box gets index 4, one more than the last cell, and stays at 10.
    cell[axis] = static_cast<unsigned>(std::clamp(share * _counts[axis] + OnGridLine, 0.0, _counts[axis]));
    snapped[axis] = _origin[axis] + cell[axis] * _extents[axis] / _counts[axis];
  }
  const auto [entry, isNew] = _vertexOfCell.try_emplace(cell, static_cast<unsigned>(_positions.size()));
  if (isNew) _positions.push_back(snapped);
  return entry->second;
}

GriddedMesh::Triangle* GriddedMesh::AddTriangle(const Corners& corners,
                                                const std::optional<QORMathVector>& normal) {
  const std::array<unsigned, 3> v = {AddVertex(corners[0]), AddVertex(corners[1]), AddVertex(corners[2])};
  // The vertices entered above remain, but the readers go by triangles and so do not meet them on
  // account of this one.
  if (v[0] == v[1] || v[1] == v[2] || v[2] == v[0]) return nullptr;
  // The sides are entered before the triangle is stored, while the size still equals its coming
  // index.
  for (int i = 0; i < 3; ++i)
    _edges[std::minmax(v[i], v[(i + 1) % 3])].push_back(static_cast<unsigned>(_triangles.size()));
  const QORMathVector own =
      QORPolyComputeTriangleNormal(_positions[v[0]], _positions[v[1]], _positions[v[2]]);
  _triangles.push_back({v, normal && *normal != QORMathVector() ? *normal : own, own == QORMathVector()});
  // Valid only until the next triangle is added, since the vector may move its elements.
  return &_triangles.back();
}

GriddedMesh::Corners GriddedMesh::GetCorners(unsigned triangle) const {
  const auto& [a, b, c] = _triangles[triangle].vertices;
  return {_positions[a], _positions[b], _positions[c]};
}

void GriddedMesh::AppendEdgeNeighbours(unsigned triangle, std::deque<unsigned>& queue) const {
  const std::array<unsigned, 3>& v = _triangles[triangle].vertices;
  // A side can have more than two triangles, and the triangle itself is appended once per side, so
  // the caller has to skip repeats.
  for (int i = 0; i < 3; ++i)
    for (const unsigned neighbour : _edges.at(std::minmax(v[i], v[(i + 1) % 3]))) queue.push_back(neighbour);
}

std::vector<QORMathPoint> GriddedMesh::CollectVertexPositions(std::span<const unsigned> triangles) const {
  QORSetOfInt met;
  std::vector<QORMathPoint> positions;
  for (const unsigned triangle : triangles)
    for (const unsigned vertex : _triangles[triangle].vertices)
      if (met.Insert(vertex) == S_OK) positions.push_back(_positions[vertex]);
  return positions;
}

zul::SharedPtr<QORPolyMeshImpl> GriddedMesh::BuildMesh(std::span<const unsigned> triangles,
                                                       const QORMathVector& normal) const {
  const auto mesh =
      zul::SharedPtr<QORPolyMeshImpl>::Attach(QORPolyMeshImpl::New(Poly::DoublePrecision, true, false));
  const auto normals = mesh->GetVertexNormalLayer();
  QORMapOfIntToInt numbers;
  for (const unsigned triangle : triangles) {
    int corners[3] = {}, added;
    for (int i = 0; i < 3; ++i) {
      const unsigned vertex = _triangles[triangle].vertices[i];
      // A vertex shared by several of the triangles is made once and found here afterwards.
      if (numbers.Locate(vertex, corners[i])) continue;
      mesh->AddVertex(_positions[vertex], corners[i]);
      normals->Set(corners[i], normal);
      numbers.Insert(vertex, corners[i]);
    }
    mesh->AddTriangle(corners[0], corners[1], corners[2], added);
  }
  return mesh;
}

}  // namespace Poly::Decimate
