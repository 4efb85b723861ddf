// The hull is made of the cells of a grid, and is not convex, whatever its name says. Each triangle marks the
// cells that it touches, by the separating axis test of Akenine-Moeller for a box and a triangle. A flood
// from the rim of the grid then finds the outside, and whatever it does not reach is inside. Sides between an
// inner cell and the outside are the surface. They are covered greedily by rectangles, layer by layer, to
// save triangles.
//
// All is measured in cells: corners are scaled when they are read and scaled back when the result is written.
// `_cells` has a rim of one cell around the grid, so that no step out of it needs a test. The cost is the
// number of cells, and for each triangle the cells of its box.

#include "QORPolyVoxelConvexHull.h"

#include <algorithm>
#include <atomic>
#include <cmath>
#include <unordered_map>
#include <utility>

#include "PolyForEachRange.h"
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
  _cells.assign((nx + 2) * (ny + 2) * (nz + 2), Unknown);
  _box = box;
  _counts = {nx, ny, nz};
  return S_OK;
}

HRESULT QORPolyVoxelConvexHull::AddPolyBody(const QORPolyBody& body,
                                            const QORMathTransformation* transformation) {
  if (_cells.empty()) return E_FAIL;
  for (const QORPolyFace* face : body.GetFaces()) {
    const QORIPolyMesh* mesh = face->GetMesh();
    if (!mesh) return E_FAIL;
    std::vector<int> triangles;
    for (const int triangle : QORIPolyMeshTriangleIterator(*mesh)) {
      triangles.push_back(triangle);
      if (_observer) _observer->TriangleRead();
    }
    std::atomic<bool> isFinite = true;
    const auto add = [&](std::size_t begin, std::size_t end, unsigned) {
      for (std::size_t i = begin; i < end; ++i) {
        int vertices[3];
        mesh->GetTriangle(triangles[i], vertices);
        std::array<QORMathVector, 3> corners;
        for (int k = 0; k < 3; ++k) {
          QORMathPoint point;
          mesh->GetVertexPosition(vertices[k], point);
          corners[k] = (transformation ? *transformation * point : point) - _box.GetLow();
          for (int axis = 0; axis < 3; ++axis) corners[k][axis] *= _counts[axis] / _box.GetDiagonal()[axis];
          if (!std::isfinite(corners[k].SquareNorm())) {
            isFinite = false;
            return;
          }
        }
        AddTriangle(corners);
      }
    };
    constexpr std::size_t FewestTriangles = 100;
    Poly::ForEachRange(triangles.size(), GetGrain(triangles.size(), FewestTriangles), add);
    if (!isFinite) return E_INVALIDARG;
  }
  return S_OK;
}

std::size_t QORPolyVoxelConvexHull::GetGrain(std::size_t count, std::size_t least) const {
  return std::max(least, (count + _nbThreads - 1) / _nbThreads);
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
    std::atomic_ref(_cells[GetIndex(cell)]).store(Touched, std::memory_order_relaxed);
  });
}

std::array<int, 6> QORPolyVoxelConvexHull::GetSteps() const {
  const int row = _counts[0] + 2, layer = row * (_counts[1] + 2);
  return {-1, 1, -row, row, -layer, layer};
}

void QORPolyVoxelConvexHull::FloodOutside() {
  std::replace(_cells.begin(), _cells.end(), Outside, Unknown);
  const std::array<int, 6> steps = GetSteps();
  // From the rim a step leads to the grid, to the rim again, or out of the list.
  for (std::vector<int> front = {0}, next; !front.empty(); front.swap(next), next.clear())
    for (const int cell : front)
      for (const int step : steps) {
        const auto entered = static_cast<std::size_t>(cell + step);
        if (entered >= _cells.size() || _cells[entered] != Unknown) continue;
        _cells[entered] = Outside;
        next.push_back(cell + step);
      }
}

void QORPolyVoxelConvexHull::CoverSides(int axis, bool isUpper, std::vector<Cell>& cells,
                                        std::vector<Rectangle>& rectangles) const {
  const int u = (axis + 2 - isUpper) % 3, v = (axis + 1 + isUpper) % 3;
  std::ranges::sort(cells, {}, [&](const Cell& cell) { return std::pair(cell[v], cell[u]); });
  std::vector<bool> isOpen(_counts[u] * _counts[v]);
  const auto at = [&](int x, int y) { return isOpen[y * _counts[u] + x]; };
  for (const Cell& cell : cells) at(cell[u], cell[v]) = true;

  for (const Cell& cell : cells) {
    const int x = cell[u], y = cell[v];
    if (!at(x, y)) continue;
    int endX = x + 1, endY = y + 1;
    const auto isRowOpen = [&] {
      for (int i = x; i < endX; ++i)
        if (!at(i, endY)) return false;
      return true;
    };
    while (_mergeSides && endX < _counts[u] && at(endX, y)) ++endX;
    while (_mergeSides && endY < _counts[v] && isRowOpen()) ++endY;
    for (int j = y; j < endY; ++j)
      for (int i = x; i < endX; ++i) at(i, j) = false;
    Rectangle& rectangle = rectangles.emplace_back(Rectangle{cell, u, v, endX - x, endY - y});
    rectangle.corner[axis] += isUpper;
  }
}

std::vector<QORPolyVoxelConvexHull::Rectangle> QORPolyVoxelConvexHull::FindRectangles() const {
  struct Layer {
    std::vector<Cell> open[2];  ///< cells with the outside beyond their lower and upper sides
    std::vector<Rectangle> rectangles;
  };
  std::vector<Layer> layers[3];
  for (int axis = 0; axis < 3; ++axis) layers[axis].resize(_counts[axis]);
  const std::array<int, 6> steps = GetSteps();
  ForEachCell({}, _counts, [&](const Cell& cell) {
    const int index = GetIndex(cell);
    if (_cells[index] == Outside) return;
    for (int side = 0; side < 6; ++side)
      if (_cells[index + steps[side]] == Outside)
        layers[side / 2][cell[side / 2]].open[side % 2].push_back(cell);
  });

  std::vector<Rectangle> all;
  for (int axis = 0; axis < 3; ++axis) {
    const auto cover = [&](std::size_t begin, std::size_t end, unsigned) {
      for (std::size_t i = begin; i < end; ++i)
        for (const bool isUpper : {false, true})
          CoverSides(axis, isUpper, layers[axis][i].open[isUpper], layers[axis][i].rectangles);
    };
    Poly::ForEachRange(layers[axis].size(), GetGrain(layers[axis].size(), 1), cover);
    for (const Layer& layer : layers[axis])
      all.insert(all.end(), layer.rectangles.begin(), layer.rectangles.end());
  }
  return all;
}

// Every corner of a rectangle becomes a vertex of all rectangles on whose border it lies, so no gap opens.
HRESULT QORPolyVoxelConvexHull::Run(QORIPolyMesh& result) {
  if (_cells.empty()) return E_FAIL;
  FloodOutside();
  const std::vector<Rectangle> rectangles = FindRectangles();
  HRESULT code = S_OK;
  std::unordered_map<std::int64_t, int> vertices;
  const auto getKey = [&](const Cell& point) {
    return (point[2] * (_counts[1] + std::int64_t{1}) + point[1]) * (_counts[0] + std::int64_t{1}) + point[0];
  };
  /// Calls the visitor with the lattice points of the border in their order, beginning at the corner.
  const auto walk = [](const Rectangle& rectangle, bool cornersOnly, const auto& visit) {
    Cell point = rectangle.corner;
    for (int side = 0; side < 4; ++side) {
      const int length = side % 2 ? rectangle.height : rectangle.width, step = cornersOnly ? length : 1;
      for (int i = 0; i < length; i += step) {
        visit(side, point);
        point[side % 2 ? rectangle.v : rectangle.u] += side < 2 ? step : -step;
      }
    }
  };
  for (const Rectangle& rectangle : rectangles)
    walk(rectangle, true, [&](int, const Cell& corner) {
      const auto [entry, isNew] = vertices.try_emplace(getKey(corner), 0);
      QORMathVector way = _box.GetDiagonal();
      for (int axis = 0; axis < 3; ++axis) way[axis] *= static_cast<double>(corner[axis]) / _counts[axis];
      if (isNew && FAILED(result.AddVertex(_box.GetLow() + way, entry->second))) code = E_FAIL;
    });

  const auto add = [&](int a, int b, int c) {
    if (int triangle; FAILED(result.AddTriangle(a, b, c, triangle))) code = E_FAIL;
  };
  // Between a diagonal and two sides: the far end sees the first side, its last inner vertex the second one.
  const auto fillHalf = [&](const std::vector<int>& first, const std::vector<int>& second, int end) {
    for (std::size_t i = 1; i < first.size(); ++i) add(first[i - 1], first[i], end);
    for (std::size_t i = 1; i < second.size(); ++i) add(first.back(), second[i - 1], second[i]);
    add(first.back(), second.back(), end);
  };
  for (const Rectangle& rectangle : rectangles) {
    std::vector<int> sides[4];  // without their ends
    walk(rectangle, false, [&](int side, const Cell& point) {
      if (const auto found = vertices.find(getKey(point)); found != vertices.end())
        sides[side].push_back(found->second);
    });
    fillHalf(sides[0], sides[1], sides[2].front());
    fillHalf(sides[2], sides[3], sides[0].front());
  }
  return code;
}
