/*
 * Copies the points that the given triangles use into the frame that PolyOwnFrame finds for them,
 * and numbers them along a curve through space, so that points with close numbers tend to lie
 * close together. The triangles are then rewritten with these numbers and sorted. Number 0 stands
 * for no point, so the positions begin with one unused entry.
 */
#include "PolySortedMesh.h"

#include <algorithm>
#include <cstdint>
#include <tuple>

using namespace Poly::Builders;

namespace {

/// The bits of the three coordinates in turn, 21 of each.
std::uint64_t PlaceOnCurve(const QORMathPoint& position) {
  std::uint64_t place = 0;
  for (int axis = 0; axis < 3; ++axis) {
    // Nothing that parts often have, such as a middle, lies where a bit changes: rounding would decide there.
    const double fraction = (position[axis] + 0.6180339887) / 1.2720196495;
    auto bits = fraction > 0 && fraction < 1 ? static_cast<std::uint64_t>(fraction * (1 << 21)) : 0;
    // Spreads the bits three places apart, so that 0b11 becomes 0b1001, which leaves room for the
    // bits of the other two axes.
    bits = (bits | bits << 32) & 0x001f00000000ffff;
    bits = (bits | bits << 16) & 0x001f0000ff0000ff;
    bits = (bits | bits << 8) & 0x100f00f00f00f00f;
    bits = (bits | bits << 4) & 0x10c30c30c30c30c3;
    bits = (bits | bits << 2) & 0x1249249249249249;
    place |= bits << axis;
  }
  return place;
}

}  // namespace

PolySortedMesh::PolySortedMesh(const QORIPolyMesh& mesh, std::span<const int> points) : positions(1) {
  Poly::TriangleList given = Poly::ReadCorners(mesh, points);
  std::vector<int> numbers(points.size());
  for (const auto& triangle : given)
    for (const int point : triangle) numbers[point] = 1;
  numbers[0] = 0;  // the corners of triangles that do not exist
  std::vector<QORMathPoint> used;
  for (int point = 1; point < std::ssize(numbers); ++point)
    if (numbers[point]) used.push_back(Poly::PositionOf(mesh, point));
  frame = PolyOwnFrame(used);

  std::vector<std::tuple<std::uint64_t, double, double, double, int>> order;
  for (int point = 1; point < std::ssize(numbers); ++point) {
    if (!numbers[point]) continue;
    // Both loops pass the marked points in ascending order, so the size of the order so far is the
    // index of this point among the used ones.
    const QORMathPoint p = frame.ToOwn(used[order.size()]);
    order.emplace_back(PlaceOnCurve(p), p.x, p.y, p.z, point);
  }
  std::ranges::sort(order);
  for (const auto& [place, x, y, z, point] : order) {
    numbers[point] = static_cast<int>(positions.size());
    positions.emplace_back(x, y, z);
  }
  for (auto& triangle : given) {
    for (int& point : triangle) point = numbers[point];
    // Brings the smallest number to the front and keeps the sense of turning: 7, 3, 5 becomes 3,
    // 5, 7.
    std::rotate(triangle.begin(), std::ranges::min_element(triangle), triangle.end());
  }
  triangles = Poly::SortTriangles(given, static_cast<int>(positions.size()));
  corners.reserve(triangles.size());
  for (const int triangle : triangles) corners.push_back(given[triangle]);
}
