#include <gtest/gtest.h>

#include "PolyMap.h"
#include "RandomCases.h"

namespace {

/// Equal when they agree in the last digit: many keys of one hash, and which one is held can be told.
struct LastDigit {
  static bool Equal(int a, int b) { return a % 10 == b % 10; }
  static std::size_t Hash(int key) { return key % 10 / 3; }
};

// The map, and the set in it, against a plain list: what is in it, and in which order, after every step.
template <class Comparator>
void CheckAgainstList(int nbKeys) {
  test::Random random(11);
  for (int round = 0; round < test::Cases(60); ++round) {
    Poly::Map<int, int, Comparator> map;
    std::vector<std::pair<int, int>> list;
    for (int step = 0; step < 1000; ++step) {
      const int key = test::UniformInt(random, 0, nbKeys);
      const auto found = std::find_if(list.begin(), list.end(),
                                      [&](auto& entry) { return Comparator::Equal(entry.first, key); });
      const bool present = found != list.end();
      switch (test::UniformInt(random, 0, round % 2 ? 3 : 5)) {
        case 0:
          ASSERT_EQ(map.Update(key, step), S_OK);
          present ? void(found->second = step) : list.push_back({key, step});
          break;
        case 1:
        case 2:
          ASSERT_EQ(map.Remove(key), present ? S_OK : S_FALSE);
          if (present) *found = list.back(), list.pop_back();
          break;
        default:
          ASSERT_EQ(map.Insert(key, step), present ? S_FALSE : S_OK);
          if (!present) list.push_back({key, step});
      }
      if (step == 700 && round % 3 == 0) map.RemoveAll(), list.clear();
      ASSERT_EQ(map.Size(), list.size());
      for (unsigned i = 0; i < list.size(); ++i) {
        ASSERT_EQ(std::pair(map.GetKey(i), map.GetValue(i)), list[i]);
        ASSERT_EQ(*map.Find(list[i].first), list[i].second);
      }
    }
  }
}

TEST(Collections, KeepTheOrderOfInsertion) {
  CheckAgainstList<QORComparator<int>>(60);
  CheckAgainstList<LastDigit>(60);
}

}  // namespace
