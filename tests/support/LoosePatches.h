#pragma once

#include <algorithm>
#include <map>
#include <set>

#include "BodyRules.h"
#include "Soup.h"

/// Surfaces that have been taken apart, for those who sew them together again.
namespace test {

/// Splits each border bar with the given chance, somewhere in its middle half.
inline void DivideBorder(Soup& patch, double chance, Random& random) {
  std::set<std::pair<int, int>> bars;
  for (const auto& corners : patch.triangles)
    for (int i = 0; i < 3; ++i) bars.emplace(corners[i], corners[(i + 1) % 3]);
  for (std::size_t t = 0; t < patch.triangles.size(); ++t)
    for (int i = 0; i < 3; ++i) {
      const int a = patch.triangles[t][i], b = patch.triangles[t][(i + 1) % 3],
                c = patch.triangles[t][(i + 2) % 3];
      if (bars.contains({b, a}) || !bars.erase({a, b}) || Uniform(random, 0, 1) >= chance) continue;
      const int middle = static_cast<int>(patch.points.size());
      patch.points.push_back(patch.points[a] +
                             (patch.points[b] - patch.points[a]) * Uniform(random, 0.25, 0.75));
      patch.triangles[t][(i + 1) % 3] = middle;
      patch.triangles.push_back({middle, b, c});
    }
}

/// One soup for each number in `faces`, in a random order. Any two are shifted against each other by less
/// than `gap`, their borders are divided with that chance, and about half of them are turned over.
inline std::vector<Soup> LoosePatches(const Soup& soup, const std::vector<int>& faces, double gap,
                                      double division, Random& random) {
  std::vector<Soup> patches(*std::max_element(faces.begin(), faces.end()) + 1);
  std::map<std::pair<int, int>, int> numbers;
  for (std::size_t t = 0; t < faces.size(); ++t) {
    Soup& patch = patches[faces[t]];
    patch.triangles.push_back(soup.triangles[t]);
    for (int& corner : patch.triangles.back()) {
      const auto [entry, isNew] =
          numbers.try_emplace({faces[t], corner}, static_cast<int>(patch.points.size()));
      if (isNew) patch.points.push_back(soup.points[corner]);
      corner = entry->second;
    }
  }
  const double reach = gap / 2 / std::sqrt(3.0);
  for (Soup& patch : patches) {
    DivideBorder(patch, division, random);
    const QORMathVector shift{Uniform(random, -reach, reach), Uniform(random, -reach, reach),
                              Uniform(random, -reach, reach)};
    for (QORMathPoint& point : patch.points) point = point + shift;
    if (random() % 2) patch = Reversed(patch);
  }
  std::shuffle(patches.begin(), patches.end(), random);
  return patches;
}

}  // namespace test
