/*
 * Divides space into boxes and finds out which are clear of a set of triangles, doing the work
 * only where it is asked for. The cells form a binary tree in one vector with the root at 0:
 * Expand settles a cell as Free or Occupied or has Divide split it, and Locate expands just the
 * cells that hold its point. GetNeighbors changes nothing, so it also returns cells that are still
 * Unknown, and a caller has to Expand those to learn their state. Divide can move the vector, so
 * no reference to a cell may be used after it.
 */
#include "QORBIHTree.h"

#include <algorithm>
#include <cmath>
#include <new>
#include <numeric>

#include "QORPolyMathGeoDistanceUtil.h"

namespace {

constexpr std::size_t MostCells = 2'000'000;

QORMathBox Part(const QORMathBox& box, int axis, double low, double high) {
  QORMathPoint lowCorner = box.GetLow(), highCorner = box.GetHigh();
  lowCorner[axis] = low, highCorner[axis] = high;
  return {lowCorner, highCorner};
}

}  // namespace

QORBIHTree::QORBIHTree(std::vector<Triangle> triangles, QORMathBox box, double tolerance)
    : _triangles(std::move(triangles)), _tolerance(tolerance) {
  for (const Triangle& triangle : _triangles)
    box.AddInside(QORMathBox(triangle[0], triangle[1], triangle[2]));
  box.Inflate(4 * tolerance);
  Cell& root = _cells.emplace_back();
  root.box = box;
  root.triangles.resize(_triangles.size());
  std::iota(root.triangles.begin(), root.triangles.end(), 0);
}

/// Whether the triangle meets the box after that has grown by the tolerance: no axis keeps the two apart.
bool QORBIHTree::IsNear(const Triangle& triangle, const QORMathBox& box) const {
  const QORMathPoint center = box.GetBoxCenter();
  const QORMathVector half = box.GetDiagonal() / 2 + QORMathVector(_tolerance, _tolerance, _tolerance);
  const QORMathVector corners[3] = {triangle[0] - center, triangle[1] - center, triangle[2] - center};
  // An axis need not have unit length, as both sides of the comparison scale with it. A zero axis,
  // from an edge parallel to a box axis, compares 0 with 0 and separates nothing.
  const auto separates = [&](const QORMathVector& axis) {
    const double reach = half.x * std::abs(axis.x) + half.y * std::abs(axis.y) + half.z * std::abs(axis.z);
    const double a = axis * corners[0], b = axis * corners[1], c = axis * corners[2];
    return std::min({a, b, c}) > reach || std::max({a, b, c}) < -reach;
  };
  const QORMathVector axes[3] = {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}};
  const QORMathVector edges[3] = {corners[1] - corners[0], corners[2] - corners[1], corners[0] - corners[2]};
  if (separates(edges[0] ^ edges[1])) return false;
  for (const QORMathVector& axis : axes) {
    if (separates(axis)) return false;
    for (const QORMathVector& edge : edges)
      if (separates(axis ^ edge)) return false;
  }
  return true;
}

/// Whether every point of the box is so near to the triangle that no way should go there. The distance to a
/// triangle is largest at a corner of the box.
bool QORBIHTree::IsCovered(const Triangle& triangle, const QORMathBox& box) const {
  const double near = 2 * _tolerance;
  const QORMathVector extent = box.GetDiagonal();
  // If all corners are within `near` of a flat triangle, the box lies in a layer 2 * near thick,
  // so its smallest extent can't exceed that: 4 for a tolerance of 1.
  if (std::min({extent.x, extent.y, extent.z}) > 2 * near) return false;
  const QORMathPoint ends[] = {box.GetLow(), box.GetHigh()};
  for (int i = 0; i < 8; ++i)
    if (QORPolyMathGeoDistanceUtil::SqDistanceMin_PointTriangle(
            {ends[i & 1].x, ends[i >> 1 & 1].y, ends[i >> 2].z}, {triangle[0], triangle[1], triangle[2]}) >
        near * near)
      return false;
  return true;
}

QORBIHTree::State QORBIHTree::Expand(int number) {
  Cell& cell = _cells[number];
  if (cell.state != Unknown) return cell.state;
  if (cell.triangles.empty()) return cell.state = Free;
  const QORMathVector extent = cell.box.GetDiagonal();
  const int longest = extent.x >= extent.y && extent.x >= extent.z ? 0 : extent.y >= extent.z ? 1 : 2;
  if (extent[longest] <= _tolerance || std::any_of(cell.triangles.begin(), cell.triangles.end(), [&](int t) {
        return IsCovered(_triangles[t], cell.box);
      })) {
    cell.triangles = {};
    return cell.state = Occupied;
  }
  // The thickest empty slab on any side comes off first; without one the box is halved.
  QORMathBox filled;
  for (const int t : cell.triangles)
    filled.AddInside(QORMathBox(_triangles[t][0], _triangles[t][1], _triangles[t][2]));
  filled.Inflate(_tolerance);
  // Starting at the tolerance leaves thinner slabs alone. With a tolerance of 0.5, a cell from 0
  // to 10 and `filled` from 3.5 to 6.5, both slabs are 3.5 thick; the lower one wins as it is
  // compared first, and the cut goes to 3.5.
  double thickest = _tolerance, at = cell.box.GetBoxCenter()[longest];
  int axis = longest, empty = -1;  // which part is the slab
  for (int i = 0; i < 3; ++i) {
    const double below = filled.GetLow()[i] - cell.box.GetLow()[i];
    const double above = cell.box.GetHigh()[i] - filled.GetHigh()[i];
    if (below > thickest) thickest = below, axis = i, at = filled.GetLow()[i], empty = 0;
    if (above > thickest) thickest = above, axis = i, at = filled.GetHigh()[i], empty = 1;
  }
  Divide(number, axis, at);
  if (empty >= 0) {
    // IsNear may have handed the slab triangles that just reach its border, so its list is emptied
    // here.
    Cell& slab = _cells[GetParts(number)[empty]];
    slab.state = Free;
    slab.triangles = {};
  }
  return Divided;
}

void QORBIHTree::Divide(int number, int axis, double at) {
  // Checked before anything changes, so a cell refused here stays Unknown and keeps its triangles.
  if (_cells.size() + 2 > MostCells) throw std::bad_alloc();
  const QORMathBox box = _cells[number].box;
  const std::vector<int> triangles = std::move(_cells[number].triangles);
  _cells[number].state = Divided;
  _cells[number].parts = static_cast<int>(_cells.size());
  // The lower part has to come first, since Expand picks the empty one by this order. A triangle
  // near the cut goes to both parts.
  for (const auto& [low, high] : {std::pair(box.GetLow()[axis], at), {at, box.GetHigh()[axis]}}) {
    Cell& part = _cells.emplace_back();
    part.box = Part(box, axis, low, high);
    for (const int t : triangles)
      if (IsNear(_triangles[t], part.box)) part.triangles.push_back(t);
  }
}

int QORBIHTree::Locate(const QORMathPoint& point) {
  std::vector<int> open{0};
  while (!open.empty()) {
    const int cell = open.back();
    open.pop_back();
    if (!_cells[cell].box.IsContaining(point)) continue;
    const State state = Expand(cell);
    if (state == Free) return cell;
    // Both parts are tried, so an occupied one doesn't end the search for a point on the cut.
    if (state == Divided)
      for (const int part : GetParts(cell)) open.push_back(part);
  }
  return -1;
}

/// Boxes without common inside share a piece of a side when they touch on one axis and overlap on the others.
bool QORBIHTree::ShareSide(int first, int second) const {
  const QORMathBox &a = _cells[first].box, &b = _cells[second].box;
  int touching = 0;
  for (int axis = 0; axis < 3; ++axis) {
    const double common =
        std::min(a.GetHigh()[axis], b.GetHigh()[axis]) - std::max(a.GetLow()[axis], b.GetLow()[axis]);
    // Comparing with exactly 0 works because both parts of a cell take over the same `at`.
    // Touching on a second axis leaves only an edge or a corner in common.
    if (common < 0 || (common == 0 && ++touching > 1)) return false;
  }
  return touching == 1;
}

std::vector<int> QORBIHTree::GetNeighbors(int cell) const {
  std::vector<int> neighbors, open{0};
  while (!open.empty()) {
    const int next = open.back();
    open.pop_back();
    const State state = _cells[next].state;
    if (state == Divided) {
      if (!_cells[next].box.IsIntersecting(_cells[cell].box)) continue;
      for (const int part : GetParts(next)) open.push_back(part);
    } else if (state != Occupied && ShareSide(cell, next)) {
      neighbors.push_back(next);
    }
  }
  return neighbors;
}
