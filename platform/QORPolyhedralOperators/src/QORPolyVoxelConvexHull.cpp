#include "QORPolyVoxelConvexHull.h"

#include <algorithm>
#include <cmath>
#include <map>

#include "QORIPolyMesh.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORMathTransformation.h"
#include "QORPolyBody.h"
#include "QORPolyFace.h"

namespace {

/// Cells count as this much larger, so that no rounding leaves a triangle on the hull or outside it.
constexpr double Slack = 1e-4;

template <class Visit>
void ForEachCell(const std::array<int, 3>& low, const std::array<int, 3>& end, const Visit& visit) {
  for (int z = low[2]; z < end[2]; ++z)
    for (int y = low[1]; y < end[1]; ++y)
      for (int x = low[0]; x < end[0]; ++x) visit(std::array{x, y, z});
}

}  // namespace

HRESULT QORPolyVoxelConvexHull::DefineGrid(const QORMathBox& box, int nx, int ny, int nz) {
  if (!(box.Volume() > 0) || !std::isfinite(box.Volume()) || std::min({nx, ny, nz}) < 1 ||
      1.0 * nx * ny * nz > MaxNbCells)
    return E_INVALIDARG;
  _cells.assign(nx * ny * nz, Unknown);
  _box = box;
  _counts = {nx, ny, nz};
  _nbTriangles = 0;
  return S_OK;
}

HRESULT QORPolyVoxelConvexHull::AddPolyBody(const QORPolyBody& body,
                                            const QORMathTransformation* transformation) {
  if (_cells.empty()) return E_FAIL;
  for (const QORPolyFace* face : body.GetFaces()) {
    const QORIPolyMesh* mesh = face->GetMesh();
    if (!mesh) return E_FAIL;
    for (const int triangle : QORIPolyMeshTriangleIterator(*mesh)) {
      int vertices[3];
      mesh->GetTriangle(triangle, vertices);
      std::array<QORMathVector, 3> corners;
      for (int i = 0; i < 3; ++i) {
        QORMathPoint point;
        mesh->GetVertexPosition(vertices[i], point);
        corners[i] = (transformation ? *transformation * point : point) - _box.GetLow();
        for (int axis = 0; axis < 3; ++axis) corners[i][axis] *= _counts[axis] / _box.GetDiagonal()[axis];
        if (!std::isfinite(corners[i].SquareNorm())) return E_INVALIDARG;
      }
      AddTriangle(corners);
      ++_nbTriangles;
    }
  }
  return S_OK;
}

// A cell in the triangle's box is touched unless the normal, or a side across an axis, separates the two.
void QORPolyVoxelConvexHull::AddTriangle(const std::array<QORMathVector, 3>& corners) {
  const auto& [a, b, c] = corners;
  Cell low, end;
  for (int axis = 0; axis < 3; ++axis) {
    const auto [least, most] = std::minmax({a[axis], b[axis], c[axis]});
    low[axis] = static_cast<int>(std::clamp<double>(least - Slack, 0, _counts[axis]));
    end[axis] = static_cast<int>(std::clamp<double>(most + Slack + 1, 0, _counts[axis]));
  }
  struct Slab {
    QORMathVector normal;
    double low, high;  ///< of the centres of cells that it does not separate
  } slabs[10];
  int nbSlabs = 0;
  const auto addSlab = [&](const QORMathVector& n) {
    const auto [least, most] = std::minmax({n * corners[0], n * corners[1], n * corners[2]});
    const double radius = (0.5 + Slack) * (std::abs(n.x) + std::abs(n.y) + std::abs(n.z));
    slabs[nbSlabs++] = {n, least - radius, most + radius};
  };
  addSlab((b - a) ^ (c - a));
  for (const QORMathVector& side : {b - a, c - b, a - c})
    for (const QORMathVector& axis : {QORMathVector(1, 0, 0), QORMathVector(0, 1, 0), QORMathVector(0, 0, 1)})
      addSlab(side ^ axis);
  ForEachCell(low, end, [&](const Cell& cell) {
    const QORMathVector center(cell[0] + 0.5, cell[1] + 0.5, cell[2] + 0.5);
    for (const Slab& slab : slabs)
      if (const double height = slab.normal * center; height < slab.low || height > slab.high) return;
    _cells[GetIndex(cell)] = Touched;
  });
}

bool QORPolyVoxelConvexHull::IsOutside(const Cell& cell) const {
  for (int axis = 0; axis < 3; ++axis)
    if (cell[axis] < 0 || cell[axis] >= _counts[axis]) return true;
  return _cells[GetIndex(cell)] == Outside;
}

void QORPolyVoxelConvexHull::FloodOutside() {
  std::replace(_cells.begin(), _cells.end(), Outside, Unknown);
  std::vector<Cell> open;
  const auto enter = [&](const Cell& cell) {
    if (IsOutside(cell) || _cells[GetIndex(cell)] == Touched) return;
    _cells[GetIndex(cell)] = Outside;
    open.push_back(cell);
  };
  ForEachCell({}, _counts, [&](const Cell& cell) {
    for (int axis = 0; axis < 3; ++axis)
      if (cell[axis] == 0 || cell[axis] == _counts[axis] - 1) enter(cell);
  });
  while (!open.empty()) {
    const Cell cell = open.back();
    open.pop_back();
    for (int side = 0; side < 6; ++side) {
      Cell next = cell;
      next[side / 2] += side % 2 ? 1 : -1;
      enter(next);
    }
  }
}

HRESULT QORPolyVoxelConvexHull::Run(QORIPolyMesh& result) {
  if (_cells.empty()) return E_FAIL;
  FloodOutside();
  HRESULT code = S_OK;
  std::map<Cell, int> vertices;
  const auto getVertex = [&](const Cell& corner) {
    const auto [entry, isNew] = vertices.try_emplace(corner, 0);
    QORMathVector way = _box.GetDiagonal();
    for (int axis = 0; axis < 3; ++axis) way[axis] *= static_cast<double>(corner[axis]) / _counts[axis];
    if (isNew && FAILED(result.AddVertex(_box.GetLow() + way, entry->second))) code = E_FAIL;
    return entry->second;
  };
  ForEachCell({}, _counts, [&](const Cell& cell) {
    if (IsOutside(cell)) return;
    for (int side = 0; side < 6; ++side) {
      const int axis = side / 2, isUpper = side % 2;
      Cell next = cell, corner = cell;
      next[axis] += isUpper ? 1 : -1;
      if (!IsOutside(next)) continue;
      corner[axis] += isUpper;
      const int u = (axis + 2 - isUpper) % 3, v = (axis + 1 + isUpper) % 3;
      int quad[4], triangle;
      for (int i = 0; i < 4; ++i) {
        quad[i] = getVertex(corner);
        corner[i % 2 ? v : u] += i < 2 ? 1 : -1;
      }
      if (FAILED(result.AddTriangle(quad[0], quad[1], quad[2], triangle)) ||
          FAILED(result.AddTriangle(quad[0], quad[2], quad[3], triangle)))
        code = E_FAIL;
    }
  });
  return code;
}
