/*
 * Tells whether replacing the corners of some triangles would make the surface cross itself. It
 * holds its own list of the triangles and a tree of their boxes. `WouldCross` only asks, testing
 * the new triangles against each other and against those that stay. `Apply` carries the moves out
 * in both the list and the tree, and has to be called for each accepted change, or later answers
 * refer to an old surface.
 */
#include "PolyBoolean3DCrossingGuard.h"

#include <algorithm>
#include <utility>

#include "QORMathBox.h"
#include "QORPolyBoxf.h"

namespace Poly::Boolean3D {

namespace {

// Two equal corners leave no area, so such a triangle is kept out of the tree and the tests.
bool HasVanished(const CrossingGuard::Corners& c) { return c[0] == c[1] || c[1] == c[2] || c[2] == c[0]; }

std::vector<CrossingGuard::Corners> ListCorners(const Boundary& boundary) {
  std::vector<CrossingGuard::Corners> corners;
  corners.reserve(boundary.triangles.size());
  for (const Boundary::Triangle& triangle : boundary.triangles) corners.push_back(triangle.corners);
  return corners;
}

}  // namespace

// `MakeItems` reads `_points` and `_triangles`, so both have to be declared before `_tree`.
CrossingGuard::CrossingGuard(const Boundary& boundary)
    : _points(boundary.points),
      _triangles(ListCorners(boundary)),
      _tree(MakeItems()),
      _intersector(QORPolyExactArithmetic(QORPolyExactArithmetic::Floating)) {}

QORPolyBoxf CrossingGuard::BoxOf(const Corners& c) const {
  return QORPolyBoxf(QORMathBox(_points[c[0]], _points[c[1]], _points[c[2]]));
}

std::vector<EditableBoxTree::Item> CrossingGuard::MakeItems() const {
  std::vector<EditableBoxTree::Item> items;
  items.reserve(_triangles.size());
  for (std::size_t t = 0; t < _triangles.size(); ++t)
    if (!HasVanished(_triangles[t])) items.push_back({BoxOf(_triangles[t]), t});
  return items;
}

bool CrossingGuard::DoCross(Corners a, Corners b) {
  int nbShared = 0;
  for (int i = 0; i < 3; ++i) {
    // Brings shared corners to the front of both triangles, in the same order. {4, 7, 9} and {9,
    // 4, 5} become {4, 9, 7} and {4, 9, 5} with two shared. Both are copies, so the caller's order
    // is kept.
    const auto same = std::find(b.begin() + nbShared, b.end(), a[i]);
    if (same == b.end()) continue;
    std::swap(a[nbShared], a[i]);
    std::swap(b[nbShared], *same);
    ++nbShared;
  }
  const auto at = [&](int point) -> const QORMathPoint& { return _points[point]; };
  switch (nbShared) {
    case 0:
      return _intersector.Intersect(at(a[0]), at(a[1]), at(a[2]), at(b[0]), at(b[1]), at(b[2])) !=
             QORPolyTriangleIntersector::Nothing;
    // Neighbours are bound to meet in what they share. Only a contact other than that one corner,
    // or that one edge below, is a crossing.
    case 1:
      return _intersector.Intersect(at(a[0]), at(a[1]), at(a[2]), at(b[1]), at(b[2])) !=
             QORPolyTriangleIntersector::OnePoint;
    case 2:
      return _intersector.Intersect(at(a[0]), at(a[1]), at(a[2]), at(b[2])) !=
             QORPolyTriangleIntersector::OneSegment;
    default:
      // Two triangles on the same three corners cover each other.
      return true;
  }
}

bool CrossingGuard::WouldCross(std::span<const Move> moves) {
  for (const Move& move : moves) {
    if (HasVanished(move.corners)) continue;
    // Comparing only with earlier moves tests each pair once and no move with itself.
    for (const Move& other : moves)
      if (&other < &move && !HasVanished(other.corners) && DoCross(move.corners, other.corners)) return true;
    const QORPolyBoxf box = BoxOf(move.corners);
    bool crosses = false;
    const auto isFree = [&](const EditableBoxTree::Item& item) {
      const int triangle = static_cast<int>(item.key);
      // The cheap box test comes first. Triangles that move as well are skipped, because their old
      // shape will be gone and their new one was compared above.
      return !item.box.IsIntersecting(box) ||
             std::ranges::find(moves, triangle, &Move::triangle) != moves.end() ||
             !DoCross(move.corners, _triangles[triangle]);
    };
    _tree.Descend([&](const QORPolyBoxf& other) { return other.IsIntersecting(box); },
                  [&](std::span<const EditableBoxTree::Item> items) {
                    // Each call overwrites `crosses`, so the walk has to stop as soon as this
                    // returns false.
                    crosses = !std::ranges::all_of(items, isFree);
                    return !crosses;
                  });
    if (crosses) return true;
  }
  return false;
}

void CrossingGuard::Apply(std::span<const Move> moves) {
  for (const auto& [triangle, corners] : moves) {
    const std::uint64_t key = triangle;
    // The box is computed anew from the old corners to find the item, so this has to come before
    // they are replaced, and the points must not have moved since the insertion.
    _tree.Remove({BoxOf(_triangles[triangle]), key});
    _triangles[triangle] = corners;
    // A vanished triangle leaves the tree but keeps its place in the list, so the numbers of the
    // others do not shift.
    if (!HasVanished(corners)) _tree.Insert({BoxOf(corners), key});
  }
}

}  // namespace Poly::Boolean3D
