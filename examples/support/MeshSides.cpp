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

using Side = std::pair<int, int>;  // from its first point to its second

std::vector<Side> GetFreeSides(const Mesh& mesh) {
  std::vector<Side> forwards, backwards, free;
  for (const auto& [a, b, c] : mesh.triangles) {
    forwards.insert(forwards.end(), {{a, b}, {b, c}, {c, a}});
    backwards.insert(backwards.end(), {{b, a}, {c, b}, {a, c}});
  }
  std::ranges::sort(forwards);
  std::ranges::sort(backwards);
  std::ranges::set_difference(forwards, backwards, std::back_inserter(free));
  return free;
}

}  // namespace

void JoinEqualPoints(Mesh& mesh) {
  Poly::PointMap<int> firstAt;
  for (std::size_t i = 0; i < mesh.points.size(); ++i) firstAt.Insert(mesh.points[i], static_cast<int>(i));
  for (auto& corners : mesh.triangles)
    for (int& corner : corners) corner = *firstAt.Find(mesh.points[corner]);
  std::erase_if(mesh.triangles, [](const std::array<int, 3>& corners) {
    const auto [a, b, c] = corners;
    return a == b || b == c || c == a;
  });
}

bool IsClosed(const Mesh& mesh) {
  return mesh.triangles.empty() || QORPolyBodyIsGeometricallyClosed::IsBodyClosed(*MakeSheet(mesh)) == S_OK;
}

std::size_t CountFreeSides(const Mesh& mesh) { return GetFreeSides(mesh).size(); }

bool IsNearlyClosed(Mesh mesh) {
  if (IsClosed(mesh)) return true;
  JoinEqualPoints(mesh);
  const std::vector<Side> free = GetFreeSides(mesh);
  Poly::DisjointSets borders(static_cast<int>(mesh.points.size()));
  for (const auto& [a, b] : free) borders.Unite(a, b);
  // The sum of these products over a border is twice the area that it encloses, as a vector.
  std::map<int, QORMathVector> products;
  for (const auto& [a, b] : free)
    products.try_emplace(borders.Find(a), 0, 0, 0).first->second +=
        (mesh.points[a] - mesh.points[0]) ^ (mesh.points[b] - mesh.points[0]);
  double holes = 0;
  for (const auto& [border, product] : products) holes += product.Norm() / 2;
  constexpr double Most = 0.1;
  return holes <= Most * GetArea(mesh);
}
