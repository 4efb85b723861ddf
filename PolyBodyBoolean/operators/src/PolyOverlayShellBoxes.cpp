/*
 * Looks for triangles that may lie close to another shell of the same operand, and tells from this
 * and from signed volumes whether the operands are plain solids. Surface gathers the triangles of
 * an operand's faces and welds their corners, so that triangles of different faces can be joined
 * into shells by common sides. Both exported functions build on its shell numbers, where a shell
 * is named by its first triangle and arrays of shell data are as long as the triangle list.
 * Closeness is judged by boxes alone.
 */
#include "PolyOverlayShellBoxes.h"

#include <algorithm>
#include <array>
#include <functional>
#include <vector>

#include "PolyDisjointSets.h"
#include "PolyIndexGraph.h"
#include "PolyWeldPoints.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORMathBox.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayOperand.h"

namespace PolyOverlay {

namespace {

/// The triangles of an operand, whose corners are one where they lie at one place.
struct Surface {
  // Runs parallel to `triangles`: both grow by one entry in the same step of the constructor.
  std::vector<Triangle> keys;
  std::vector<std::array<int, 3>> triangles;  ///< by position in `keys`
  std::vector<QORMathPoint> points;

  Surface(const QORPolyOverlayOperand& operand, Poly::ThreadMode mode) {
    for (const QORPolyOverlayFace* face : operand.faces) {
      // The offset must be taken before the points of this face are appended. With 8 points
      // gathered so far it is 7, so vertex 1 of the face becomes position 8.
      const auto first = static_cast<int>(points.size()) - 1;  // vertices count from 1
      for (const int triangle : QORIPolyMeshTriangleIterator(*face->mesh)) {
        auto& [a, b, c] = triangles.emplace_back();
        face->mesh->GetTriangle(triangle, a, b, c);
        for (int* corner : {&a, &b, &c}) *corner += first;
        keys.emplace_back(face, triangle);
      }
      for (int vertex = 1; vertex <= face->mesh->GetMaxVertexIndex(); ++vertex)
        face->mesh->GetVertexPosition(vertex, points.emplace_back());
    }
    // After this, corners at one place carry one number, even where they come from different
    // faces. FindShells compares corners by number and would otherwise split the surface at the
    // face borders.
    const std::vector<int> places = Poly::WeldPoints(points, mode);
    for (auto& corners : triangles)
      for (int& corner : corners) corner = places[corner];
  }

  QORMathBox GetBox(std::size_t triangle) const {
    const auto& [a, b, c] = triangles[triangle];
    return {points[a], points[b], points[c]};
  }

  /// What the triangle encloses together with the first point.
  double GetVolume(std::size_t triangle) const {
    const auto& [a, b, c] = triangles[triangle];
    // The sign follows the order of the corners. From the origin, (1,0,0), (0,1,0), (0,0,1) give
    // 1/6, and with two corners swapped -1/6. Over a closed shell the parts outside cancel, so the
    // sum does not depend on the first point.
    return (points[a] - points[0]) * ((points[b] - points[0]) ^ (points[c] - points[0])) / 6;
  }

  /// Tells for each triangle the first one of its shell, which hangs together by common sides.
  std::vector<int> FindShells() const {
    const auto nbTriangles = static_cast<int>(triangles.size()), nbPoints = static_cast<int>(points.size());
    const auto trianglesAt =
        Poly::IndexGraph::Build(nbTriangles, nbPoints, [this](int triangle, const auto& name) {
          for (const int corner : triangles[triangle]) name(corner);
        });
    Poly::DisjointSets shells(nbTriangles);
    struct Side {
      // No point has the number -1, so an entry not yet written matches no lower end.
      int low = -1, triangle;
    };
    std::vector<Side> sides(points.size());  // by their higher end, the last one that was seen
    for (int low = 0; low < nbPoints; ++low)
      for (const int triangle : trianglesAt[low])
        for (const int high : triangles[triangle]) {
          if (high <= low) continue;
          // The stored lower end works as a stamp, so `sides` needs no clearing between the
          // rounds. With triangles (0,1,2) and (1,2,3), round 1 stores {1, first} at point 2, and
          // the second triangle finds it there and joins the first.
          if (sides[high].low == low) shells.Unite(sides[high].triangle, triangle);
          sides[high] = {low, triangle};
        }
    return shells.FindAll();
  }
};

// Makes sense only for boxes that intersect, which the caller checks first. On one axis [0,5] and
// [3,9] give [3,5]; separate boxes would give a low end above the high one.
QORMathBox GetCommonBox(const QORMathBox& a, const QORMathBox& b) {
  QORMathPoint low, high;
  for (const int axis : {0, 1, 2}) {
    low[axis] = std::max(a.GetLow()[axis], b.GetLow()[axis]);
    high[axis] = std::min(a.GetHigh()[axis], b.GetHigh()[axis]);
  }
  return {low, high};
}

void FindTrianglesNearOtherShells(const QORPolyOverlayOperand& operand, Poly::ThreadMode mode,
                                  KeySet<Triangle>& near) {
  const Surface surface(operand, mode);
  const std::vector<int> shellOf = surface.FindShells();
  // Only the entry at a shell's first triangle is filled.
  std::vector<QORMathBox> boxes(shellOf.size());
  QORMathBox all;
  for (std::size_t triangle = 0; triangle < shellOf.size(); ++triangle)
    boxes[shellOf[triangle]].AddInside(surface.GetBox(triangle));
  std::vector<int> shells;
  for (int shell = 0; shell < std::ssize(boxes); ++shell)
    if (shellOf[shell] == shell) {
      shells.push_back(shell);
      all.AddInside(boxes[shell]);
    }

  // Sorting along the longest extent keeps the number of shell pairs to be compared small.
  int axis = 0;
  for (const int other : {1, 2})
    if (all.GetDiagonal()[other] > all.GetDiagonal()[axis]) axis = other;
  // This order lets the inner loop below stop at the first shell that begins beyond the end of the
  // current one, since those after it begin no earlier.
  std::ranges::sort(shells, {}, [&](int shell) { return boxes[shell].GetLow()[axis]; });
  std::vector<QORMathBox> shared(boxes.size());  // around what a shell's box has in common with others
  for (auto shell = shells.begin(); shell != shells.end(); ++shell)
    for (auto next = shell + 1;
         next != shells.end() && boxes[*next].GetLow()[axis] <= boxes[*shell].GetHigh()[axis]; ++next)
      if (boxes[*shell].IsIntersecting(boxes[*next]))
        for (const int either : {*shell, *next})
          shared[either].AddInside(GetCommonBox(boxes[*shell], boxes[*next]));

  // A triangle is compared with one box around everything its shell shares with others, so it can
  // be reported without touching another shell.
  for (std::size_t triangle = 0; triangle < shellOf.size(); ++triangle)
    if (shared[shellOf[triangle]].IsIntersecting(surface.GetBox(triangle)))
      near.Insert(surface.keys[triangle]);
}

}  // namespace

KeySet<Triangle> FindTrianglesNearOtherShells(const QORPolyBodyOverlay& overlay) {
  KeySet<Triangle> near;
  for (const QORPolyOverlayOperand* operand : overlay.GetOperands())
    FindTrianglesNearOtherShells(*operand, overlay.GetThreadMode(), near);
  return near;
}

// Stops at the first operand that fails. An operand passes if no shell has a negative volume and
// it is either one shell or has no triangle near another of its shells.
bool AreShellsPlainSolids(const QORPolyBodyOverlay& overlay) {
  return std::ranges::all_of(overlay.GetOperands(), [&](const QORPolyOverlayOperand* operand) {
    const Surface surface(*operand, overlay.GetThreadMode());
    const std::vector<int> shellOf = surface.FindShells();
    // Entries that are not the first triangle of a shell stay 0 and cannot trip the test for
    // negative volumes.
    std::vector<double> volumes(shellOf.size());
    for (std::size_t triangle = 0; triangle < shellOf.size(); ++triangle)
      volumes[shellOf[triangle]] += surface.GetVolume(triangle);
    if (std::ranges::any_of(volumes, [](double volume) { return volume < 0; })) return false;
    // Equal neighbours throughout mean a single shell, or no triangles at all: {0,0,0} ends here,
    // {0,0,2} goes on to the costlier search.
    if (std::ranges::adjacent_find(shellOf, std::not_equal_to()) == shellOf.end()) return true;
    KeySet<Triangle> near;
    FindTrianglesNearOtherShells(*operand, overlay.GetThreadMode(), near);
    return near.IsEmpty();
  });
}

}  // namespace PolyOverlay
