/*
 * Puts a keyed map, a heap and a container of buckets through long runs of operations and compares
 * them with plain vectors kept beside them. The map must hold the same pairs at the same indices
 * as its vector, the heap must report where its records stand, and the buckets must keep the
 * addresses of their items. A model has to change in the same step as its container, or the
 * comparison that follows fails.
 */
#include <gtest/gtest.h>

#include <memory>
#include <vector>

#include "PolyMap.h"
#include "QORHeap.h"
#include "QORPolyBuckets.h"
#include "RandomCases.h"

namespace {

/// Equal when they agree in the last digit: many keys of one hash, and which one is held can be told.
struct LastDigit {
  static bool Equal(int a, int b) { return a % 10 == b % 10; }
  // Equal keys need equal hashes: 14 and 54 agree and both give 1, while 13 gives 1 too without
  // being equal to them.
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
      // Odd rounds remove in two of four draws and insert in one, which keeps the map small; even
      // ones insert in three of six and fill it.
      switch (test::UniformInt(random, 0, round % 2 ? 3 : 5)) {
        case 0:
          ASSERT_EQ(map.Update(key, step), S_OK);
          // An update replaces the value only: if 17 is held, updating 27 under LastDigit leaves
          // 17 as the key.
          present ? void(found->second = step) : list.push_back({key, step});
          break;
        case 1:
        case 2:
          ASSERT_EQ(map.Remove(key), present ? S_OK : S_FALSE);
          // The last entry fills the gap, so removing b from a, b, c, d leaves a, d, c.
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

/// Records are numbers of keys. Like callers' comparisons this one has an opinion about equal keys, too.
struct Keys : QORPolyHeapEvaluator<int> {
  std::vector<int> keys, positions;

  // Equal keys give 1 in both directions, so the heap cannot count on 0 or on opposite signs.
  int Compare(const int& a, const int& b) override { return keys[a] < keys[b] ? -1 : 1; }
  void SetPosition(const int& record, int position) override { positions[record] = position; }
};

TEST(Collections, HeapsGiveTheSmallestWhateverChanges) {
  test::Random random(12);
  Keys all;
  QORPolyHeap<int> heap(all);
  std::vector<int> living;
  for (int step = 0; step < test::Cases(20000); ++step) {
    const int key = test::UniformInt(random, 0, 50);
    const int choice = test::UniformInt(random, 0, step / 1000 % 2 ? 3 : 5);
    if (living.empty() || choice > 2) {
      living.push_back(static_cast<int>(all.keys.size()));
      all.keys.push_back(key);
      all.positions.push_back(-1);
      ASSERT_EQ(heap.Add(living.back()), S_OK);
    } else {
      int& record = living[test::UniformInt(random, 0, static_cast<int>(living.size()) - 1)];
      if (choice == 0) {
        // The key changes first, so the heap may be out of order until Replace has dealt with the
        // record at its old position.
        all.keys[record] = key;
        ASSERT_EQ(heap.Replace(all.positions[record], record), S_OK);
      } else {
        ASSERT_EQ(heap.Remove(all.positions[record]), S_OK);
        record = living.back();
        living.pop_back();
      }
    }
    ASSERT_EQ(heap.Size(), static_cast<int>(living.size()));
    int smallest = 50;
    for (const int record : living) {
      ASSERT_EQ(heap[all.positions[record]], record);
      smallest = std::min(smallest, all.keys[record]);
    }
    ASSERT_TRUE(living.empty() || all.keys[heap[0]] == smallest);
  }
  EXPECT_EQ(heap.Remove(heap.Size()), E_INVALIDARG);

  // Compares addresses, not keys; they ascend within a vector, so the pops must follow its order.
  QORHeap sorting(0, [](const void* a, const void* b) { return a < b ? -1 : 1; });
  for (int& key : all.keys) sorting.Add(&key);
  for (int& key : all.keys) ASSERT_EQ(sorting.Pop(), &key);
  EXPECT_EQ(sorting.Pop(), nullptr);
}

TEST(Collections, ItemsOfBucketsStayWhereTheyAre) {
  for (const int itemsOfBlock : {0, 1, 5, 128}) {
    QORPolyBuckets<std::shared_ptr<int>> buckets(itemsOfBlock);
    std::vector<const std::shared_ptr<int>*> places;
    const auto last = std::make_shared<int>(299);
    for (int round = 0; round < 2; ++round) {
      EXPECT_TRUE(buckets.IsEmpty());
      // A count of 1 in the second round shows that RemoveAll let go of its copy.
      EXPECT_EQ(last.use_count(), 1);
      for (int i = 0; i < 300; ++i) {
        buckets.Append(i < 299 ? std::make_shared<int>(i) : last);
        // These addresses must hold for the second filling and after the move as well.
        if (round == 0) places.push_back(&buckets[i]);
      }
      if (round == 0) buckets.RemoveAll();
    }
    const QORPolyBuckets<std::shared_ptr<int>> moved = std::move(buckets);
    EXPECT_TRUE(buckets.IsEmpty());
    ASSERT_EQ(moved.Size(), 300);
    for (int i = 0; i < 300; ++i) {
      ASSERT_EQ(*moved[i], i);
      ASSERT_EQ(&moved[i], places[i]);
    }
  }
}

}  // namespace
