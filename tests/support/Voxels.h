#pragma once

#include <functional>
#include <map>

#include "Soup.h"

namespace test {

/// A body of unit cubes, drawn at random in a block of n x n x n: it touches itself along edges and at
/// corners, and everything about it can be counted.
struct Voxels {
  static constexpr int N = 4;
  bool filled[N][N][N];

  explicit Voxels(Random& random) {
    const double density = Uniform(random, 0.2, 0.9);
    for (int i = 0; i < N * N * N; ++i) (&filled[0][0][0])[i] = Uniform(random, 0, 1) < density;
    filled[0][0][0] = true;
  }
  bool IsFilled(int i, int j, int k) const {
    return i >= 0 && j >= 0 && k >= 0 && i < N && j < N && k < N && filled[i][j][k];
  }

  /// The squares between full and empty cubes, two triangles each.
  Soup Skin() const {
    Soup soup;
    std::map<std::array<int, 3>, int> numbers;
    const auto corner = [&](std::array<int, 3> at) {
      const auto [entry, isNew] = numbers.try_emplace(at, static_cast<int>(soup.points.size()));
      if (isNew) soup.points.emplace_back(at[0], at[1], at[2]);
      return entry->second;
    };
    for (int i = 0; i < N; ++i)
      for (int j = 0; j < N; ++j)
        for (int k = 0; k < N; ++k)
          for (int side = 0; side < 6 && filled[i][j][k]; ++side) {
            const int axis = side / 2, up = side % 2;
            int beyond[3] = {i, j, k};
            beyond[axis] += up ? 1 : -1;
            if (IsFilled(beyond[0], beyond[1], beyond[2])) continue;
            std::array<int, 3> a{i, j, k};
            a[axis] += up;
            std::array<int, 3> b = a, c, d = a;
            ++b[(axis + 1) % 3], ++d[(axis + 2) % 3];
            c = b, ++c[(axis + 2) % 3];
            if (!up) std::swap(b, d);
            soup.triangles.push_back({corner(a), corner(b), corner(c)});
            soup.triangles.push_back({corner(a), corner(c), corner(d)});
          }
    return soup;
  }
};

/// Squares of an N x N board, and how many parts those with the wanted colour have, joined along sides.
inline int CountParts(const std::function<bool(int, int)>& isWanted, int low, int high) {
  std::map<std::pair<int, int>, bool> seen;
  int parts = 0;
  for (int i = low; i < high; ++i)
    for (int j = low; j < high; ++j) {
      if (!isWanted(i, j) || seen[{i, j}]) continue;
      ++parts;
      std::vector<std::pair<int, int>> left{{i, j}};
      seen[{i, j}] = true;
      while (!left.empty()) {
        const auto [a, b] = left.back();
        left.pop_back();
        for (const auto& [c, d] : {std::pair(a + 1, b), {a - 1, b}, {a, b + 1}, {a, b - 1}})
          if (c >= low && d >= low && c < high && d < high && isWanted(c, d) && !seen[{c, d}])
            seen[{c, d}] = true, left.push_back({c, d});
      }
    }
  return parts;
}

}  // namespace test
