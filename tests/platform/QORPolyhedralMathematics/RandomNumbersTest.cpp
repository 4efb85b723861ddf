/*
 * Counts how many uniform and normal numbers fall below nine thresholds and compares this with the
 * distribution functions.
 */
#include <gtest/gtest.h>

#include "QORPolyNormalRandomGenerator.h"

namespace {

TEST(RandomNumbers, FollowTheirDistributionAndTheirSeed) {
  QORPolyUniformRandomGenerator source(3, 0), same(3, 1);
  QORPolyNormalRandomGenerator normal(5, 2, source);
  const int count = 100000;
  int uniformBelow[9] = {}, normalBelow[9] = {};
  for (int i = 0; i < count; ++i) {
    const double uniform = source.DoubleRand(), value = normal.DoubleRand();
    EXPECT_EQ(same.DoubleRand(), uniform);
    // Each normal number takes two from source, so the twin skips two to stay level.
    same.DoubleRand(), same.DoubleRand();
    for (int k = 0; k < 9; ++k) {
      uniformBelow[k] += uniform < (k + 1) / 10.0;
      normalBelow[k] += value < 5 + 2 * (k - 4) / 2.0;
    }
  }
  for (int k = 0; k < 9; ++k) {  // four standard deviations
    // A count has a standard deviation of at most sqrt(count) / 2, so four make 2 * sqrt(count),
    // about 632.
    EXPECT_NEAR(uniformBelow[k], count * (k + 1) / 10.0, 2 * std::sqrt(count));
    EXPECT_NEAR(normalBelow[k], count * 0.5 * std::erfc(-(k - 4) / 2.0 / std::sqrt(2)), 2 * std::sqrt(count));
  }
}

}  // namespace
