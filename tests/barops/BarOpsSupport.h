/*
 * Builds a block body, measures the triangles of a Soup and records progress for the tests of bar
 * operations. A body has to be turned into a Soup first, and a measure taken before and after a
 * run shows what the run did to the triangles.
 */
#pragma once

#include <algorithm>
#include <cmath>

#include "BodyRules.h"
#include "Measures.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBodyQueries.h"
#include "QORProgressCallback.h"

namespace test {

template <class T>
zul::SharedPtr<T> Own(T* made) {
  return zul::SharedPtr<T>::Attach(made);
}

/// Of six faces, from the origin to `size`.
inline zul::SharedPtr<QORPolyBody> MakeBlock(const QORMathPoint& size, bool volume = false) {
  const Soup box = Box({0, 0, 0}, size);
  return MakeBody(box, SidesOfBox(box), volume);
}

inline double LongestBar(const Soup& soup) {
  double longest = 0;
  for (std::size_t t = 0; t < soup.triangles.size(); ++t)
    for (int i = 0; i < 3; ++i)
      longest = std::max(longest, soup.Corner(t, i).DistanceTo(soup.Corner(t, (i + 1) % 3)));
  return longest;
}

/// The mean over the triangles, in radians.
inline double MeanSmallestAngle(const Soup& soup) {
  double sum = 0;
  for (std::size_t t = 0; t < soup.triangles.size(); ++t) {
    const auto angle = [&](int i) {
      return (soup.Corner(t, (i + 1) % 3) - soup.Corner(t, i))
          .GetAngleTo(soup.Corner(t, (i + 2) % 3) - soup.Corner(t, i));
    };
    sum += std::min({angle(0), angle(1), angle(2)});
  }
  // An empty soup divides 0 by 0 and gives NaN, with which a greater-than check fails.
  return sum / soup.triangles.size();
}

/// Keeps what it hears, and refuses from the given call on.
struct ProgressLog final : QORProgressCallback {
  bool SetProgress(double done, double total) override {
    percents.push_back(100 * done / total);
    return percents.size() < refusesAt;
  }
  std::vector<double> percents;
  // Wraps round to the greatest size_t, so nothing is refused by default. With 2 the first call
  // returns true, as 1 < 2, and the second false.
  std::size_t refusesAt = -1;
};

}  // namespace test
