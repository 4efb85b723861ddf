#include "MeshSides.h"

#include <algorithm>
#include <cstdint>
#include <iterator>
#include <map>
#include <numeric>
#include <utility>

#include "PolyComparePoints.h"
#include "PolyDisjointSets.h"
#include "Program.h"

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
  std::vector<int> order(mesh.points.size()), joined(order.size());
  std::iota(order.begin(), order.end(), 0);
  std::stable_sort(order.begin(), order.end(),
                   [&](int a, int b) { return Poly::CompareLeftRight(mesh.points[a], mesh.points[b]) < 0; });
  for (std::size_t i = 0; i < order.size(); ++i)
    joined[order[i]] =
        i > 0 && mesh.points[order[i]] == mesh.points[order[i - 1]] ? joined[order[i - 1]] : order[i];
  for (auto& corners : mesh.triangles)
    for (int& corner : corners) corner = joined[corner];
  std::erase_if(mesh.triangles, [](const std::array<int, 3>& corners) {
    const auto [a, b, c] = corners;
    return a == b || b == c || c == a;
  });
}

bool IsClosed(const Mesh& mesh) {
  // A side and its answer cancel each other. Mixed numbers of 64 bits make sure that others do not.
  std::uint64_t sum = 0;
  for (const auto& corners : mesh.triangles)
    for (int i = 0; i < 3; ++i) {
      const int from = corners[i], to = corners[(i + 1) % 3];
      std::uint64_t mixed = static_cast<std::uint64_t>(std::min(from, to)) << 32 | std::max(from, to);
      mixed *= 0x9e3779b97f4a7c15;
      mixed = (mixed ^ mixed >> 32) * 0xd6e8feb86659fd93;
      mixed ^= mixed >> 32;
      sum += from < to ? mixed : to < from ? -mixed : 0;
    }
  return sum == 0;
}

std::size_t CountFreeSides(const Mesh& mesh) { return IsClosed(mesh) ? 0 : GetFreeSides(mesh).size(); }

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

std::vector<Mesh> SplitIntoParts(Mesh mesh) {
  if (!IsClosed(mesh)) JoinEqualPoints(mesh);
  Poly::DisjointSets sets(static_cast<int>(mesh.points.size()));
  for (const auto& [a, b, c] : mesh.triangles) {
    sets.Unite(a, b);
    sets.Unite(a, c);
  }
  std::vector<Mesh> parts;
  std::vector<int> partOf(mesh.points.size(), -1), numbers(mesh.points.size(), -1);
  for (std::array<int, 3> corners : mesh.triangles) {
    int& part = partOf[sets.Find(corners[0])];
    if (part < 0) {
      part = static_cast<int>(parts.size());
      parts.emplace_back().fileName = mesh.fileName;
    }
    std::vector<QORMathPoint>& points = parts[part].points;
    for (int& corner : corners) {
      int& own = numbers[corner];
      if (own < 0) {
        own = static_cast<int>(points.size());
        points.push_back(mesh.points[corner]);
      }
      corner = own;
    }
    parts[part].triangles.push_back(corners);
  }
  return parts;
}
