#include "PolySortedMesh.h"

#include <algorithm>
#include <cstdint>
#include <tuple>

using namespace Poly::Builders;

namespace {

/// The bits of the three coordinates in the box, ten of each, in turn.
std::uint32_t PlaceOnCurve(const QORMathPoint& position, const QORMathPoint& low, double size) {
  std::uint32_t place = 0;
  for (int axis = 0; axis < 3; ++axis) {
    const double fraction = (position[axis] - low[axis]) / size;
    auto bits = fraction > 0 ? static_cast<std::uint32_t>(std::min(fraction, 1.0) * 1023) : 0;
    bits = (bits | bits << 16) & 0x030000ff;
    bits = (bits | bits << 8) & 0x0300f00f;
    bits = (bits | bits << 4) & 0x030c30c3;
    bits = (bits | bits << 2) & 0x09249249;
    place |= bits << axis;
  }
  return place;
}

/// The points that the triangles use, in their new order.
std::vector<std::pair<std::uint32_t, int>> SortPoints(const QORIPolyMesh& mesh,
                                                      const Poly::Corners& corners) {
  std::vector<bool> isUsed(mesh.GetMaxVertexIndex() + 1);
  for (const auto& triangle : corners)
    for (const int point : triangle) isUsed[point] = true;
  std::vector<std::pair<std::uint32_t, int>> order;
  QORMathBox box;
  for (int point = 1; point < std::ssize(isUsed); ++point)
    if (isUsed[point]) order.emplace_back(0, point), box.AddInside(Poly::PositionOf(mesh, point));
  const double size = box.GetDiagonal().Norm();
  for (auto& [place, point] : order) place = PlaceOnCurve(Poly::PositionOf(mesh, point), box.GetLow(), size);
  std::ranges::sort(order, [&](const auto& a, const auto& b) {
    if (a.first != b.first) return a.first < b.first;
    const QORMathPoint p = Poly::PositionOf(mesh, a.second), q = Poly::PositionOf(mesh, b.second);
    return std::tie(p.x, p.y, p.z) < std::tie(q.x, q.y, q.z);
  });
  return order;
}

}  // namespace

PolySortedMesh::PolySortedMesh(const QORIPolyMesh& mesh, std::span<const int> points) : positions(1) {
  Poly::Corners given = Poly::ReadCorners(mesh, points);
  std::vector<int> numbers(points.size());
  for (const auto& [place, point] : SortPoints(mesh, given)) {
    numbers[point] = static_cast<int>(positions.size());
    positions.push_back(Poly::PositionOf(mesh, point));
  }
  for (auto& triangle : given) {
    for (int& point : triangle) point = numbers[point];
    std::rotate(triangle.begin(), std::ranges::min_element(triangle), triangle.end());
  }
  triangles = Poly::SortTriangles(given, static_cast<int>(positions.size()));
  corners.reserve(triangles.size());
  for (const int triangle : triangles) corners.push_back(given[triangle]);
}
