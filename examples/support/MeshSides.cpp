/*
 * Finds where a surface of triangles is open and measures those places. A side is free when no
 * triangle runs back along it, and the borders are groups of such sides that share points. Sides
 * are matched by point numbers, not positions, so equal points must be joined first.
 */
#include "MeshSides.h"

#include <algorithm>
#include <iterator>
#include <map>
#include <utility>

#include "MeshBody.h"
#include "PolyDisjointSets.h"
#include "PolyPointMap.h"
#include "Program.h"
#include "QORPolyBodyIsGeometricallyClosed.h"

namespace {

/// Gives the triangles with free sides, once for each and turned so that the free side runs from the first
/// corner to the second.
std::vector<std::array<int, 3>> GetFreeSides(const Mesh& mesh) {
  std::vector<std::array<int, 3>> forwards, backwards, free;
  for (const auto& [a, b, c] : mesh.triangles) {
    forwards.insert(forwards.end(), {{a, b, c}, {b, c, a}, {c, a, b}});
    backwards.insert(backwards.end(), {{b, a, c}, {c, b, a}, {a, c, b}});
  }
  std::ranges::sort(forwards);
  std::ranges::sort(backwards);
  const auto side = [](const std::array<int, 3>& corners) { return std::pair(corners[0], corners[1]); };
  // Sorting whole triples also orders them by their first two corners, as this needs. Equal sides
  // cancel one for one: triangles 0 1 2 and 1 0 3 lose 0-1 and 1-0 and keep four free sides.
  std::ranges::set_difference(forwards, backwards, std::back_inserter(free), {}, side, side);
  return free;
}

/// The triangles are turned as `GetFreeSides` gives them.
Border MeasureBorder(const Mesh& mesh, const std::vector<std::array<int, 3>>& triangles) {
  Border border{triangles[0][0], static_cast<int>(triangles.size())};
  const QORMathPoint& origin = mesh.points[border.point];
  QORMathVector middle;
  for (const auto& [a, b, c] : triangles) {
    const double length = mesh.points[a].DistanceTo(mesh.points[b]);
    border.length += length;
    // Each side counts by its length at its midpoint, so cutting a side in two does not move the
    // middle.
    middle += length / 2 * ((mesh.points[a] - origin) + (mesh.points[b] - origin));
  }
  middle /= border.length;

  QORMathVector twiceArea;
  double flow = 0;
  for (const auto& [a, b, c] : triangles) {
    const QORMathVector side = mesh.points[b] - mesh.points[a],
                        normal = side ^ (mesh.points[c] - mesh.points[a]),
                        arm = mesh.points[a] - origin + side / 2 - middle;
    twiceArea += arm ^ side;
    // The cross product points away from the triangle, across the border. Around a square hole of
    // side 1 each term is -0.5, so -2 over a doubled area of 2 gives -1.
    flow += (side ^ normal.Normalized()) * arm;
  }
  border.area = twiceArea.Norm() / 2;
  border.spread = flow / twiceArea.Norm();
  return border;
}

}  // namespace

void JoinEqualPoints(Mesh& mesh) {
  Poly::PointMap<int> firstAt;
  for (std::size_t i = 0; i < mesh.points.size(); ++i) firstAt.Insert(mesh.points[i], static_cast<int>(i));
  for (auto& corners : mesh.triangles)
    for (int& corner : corners) corner = *firstAt.Find(mesh.points[corner]);
  // The points all stay, so the numbers in the remaining triangles still hold.
  std::erase_if(mesh.triangles, [](const std::array<int, 3>& corners) {
    const auto [a, b, c] = corners;
    return a == b || b == c || c == a;
  });
}

bool IsClosed(const Mesh& mesh) {
  return mesh.triangles.empty() || QORPolyBodyIsGeometricallyClosed::IsBodyClosed(*MakeSheet(mesh)) == S_OK;
}

std::size_t CountFreeSides(const Mesh& mesh) { return GetFreeSides(mesh).size(); }

std::vector<Border> GetBorders(const Mesh& mesh) {
  const std::vector<std::array<int, 3>> free = GetFreeSides(mesh);
  Poly::DisjointSets joined(static_cast<int>(mesh.points.size()));
  for (const auto& [a, b, c] : free) joined.Unite(a, b);
  std::map<int, std::vector<std::array<int, 3>>> groups;
  for (const auto& triangle : free) groups[joined.Find(triangle[0])].push_back(triangle);
  std::vector<Border> borders;
  for (const auto& [point, triangles] : groups) borders.push_back(MeasureBorder(mesh, triangles));
  return borders;
}

bool IsNearlyClosed(Mesh mesh) {
  if (IsClosed(mesh)) return true;
  JoinEqualPoints(mesh);
  double holes = 0;
  for (const Border& border : GetBorders(mesh)) holes += border.area;
  constexpr double Most = 0.1;
  // A unit cube that lacks one of 12 triangles has a hole of 0.5 and passes, as 5.5 is left and
  // allows 0.55. Without a whole face, 1 exceeds 0.5.
  return holes <= Most * GetArea(mesh);
}
