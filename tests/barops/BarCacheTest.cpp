/*
 * Checks what a bar knows about its edge and curve, and how the cache of bar records keeps order,
 * uniqueness and ownership. A record comes from New, is filled in by the caller and goes to Add,
 * which queues it, refuses it or hands back the equal one already there. The cache is compared
 * step by step with a std::map, while an observer counts what enters, leaves and is freed.
 */
#include <gtest/gtest.h>

#include <map>

#include "BarOpsSupport.h"
#include "QORPolyBodyBarBucketsQueueCache.h"

namespace {

using Bar_Data = QORIPolyBodyBarCache::Bar_Data;

/// Keeps bars with the first vertex 13 out.
struct Doorman final : QORIPolyBodyBarCache::Observer {
  bool AcceptBar(const Bar_Data& bar) override { return bar.first != 13; }
  // The counter doubles as the result code: zero or more reads as success, so these calls never
  // report a failure as long as removals don't outnumber additions.
  HRESULT ReactToAddBar(const Bar_Data&) override { return ++nbQueued; }
  HRESULT ReactToRemoveBar(const Bar_Data&) override { return --nbQueued; }
  HRESULT ReactToFreeBar(const Bar_Data&) override { return ++nbFreed; }
  int nbQueued = 0, nbFreed = 0;
};

TEST(BarLight, ABarOnAnEdgeNamesItsCurve) {
  const auto body = test::MakeBlock({1, 2, 3});
  QORPolyEdge* const edge = body->GetEdge(1);
  const QORPolyBodyBarLight onEdge(1, 2, edge), inFace(1, 2, body->GetFace(1));
  QORPolyEdge* found = nullptr;
  QORIPolyCurve* curve = nullptr;
  int first = 0, second = 0;
  // A bar known only by a face answers S_FALSE and leaves the pointers as they were, which is why
  // they are still null below.
  EXPECT_EQ(inFace.GetEdgeInformation(found, first, second), S_FALSE);
  EXPECT_EQ(inFace.GetFirstCurveInformation(curve), S_FALSE);
  EXPECT_TRUE(!found && !curve);
  ASSERT_EQ(onEdge.GetEdgeInformation(found, first, second), S_OK);
  ASSERT_EQ(onEdge.GetFirstCurveInformation(curve), S_OK);
  EXPECT_EQ(found, edge);
  QORMathPoint from, to;
  curve->GetVertexPosition(first, from);
  curve->GetVertexPosition(second, to);
  EXPECT_EQ(from.SquareDistanceTo(to), BarSquareLength(onEdge));
}

TEST(BarCache, BehavesLikeASortedMap) {
  test::Random random(3);
  const auto body = test::MakeBlock({1, 1, 1});
  const auto cache = test::Own(CreateBarBucketsQueueCache());
  const auto doorman = zul::MakeShared<Doorman>();
  ASSERT_EQ(cache->RegisterObserver(doorman.get()), S_OK);
  EXPECT_EQ(cache->RegisterObserver(doorman.get()), E_INVALIDARG);

  std::map<std::array<int, 3>, Bar_Data*> model;
  const int nbSteps = 20000;
  int nbMade = 0;
  for (int step = 0; step < nbSteps; ++step) {
    // At most 20 * 30 * 6 = 3600 different bars exist, so 20000 steps are bound to bring up equal
    // ones. The first vertex is always the smaller.
    const std::array key{test::UniformInt(random, 1, 20), test::UniformInt(random, 21, 50),
                         test::UniformInt(random, 1, 6)};
    const QORPolyBodyBarLight bar(key[0], key[1], body->GetFace(key[2]));
    if (test::UniformInt(random, 0, nbSteps) < step) {  // the cache fills, then empties
      ASSERT_EQ(cache->Remove(bar), model.erase(key) ? S_OK : S_FALSE);
    } else {
      Bar_Data* const record = cache->New();
      ++nbMade;
      static_cast<QORPolyBodyBarLight&>(*record) = bar;
      // Three outcomes are possible: null for a bar the observer refuses, the older record if an
      // equal bar is queued, or the new record itself. Since emplace never overwrites, the model
      // keeps the older record too.
      Bar_Data* const expected = key[0] == 13 ? nullptr : model.emplace(key, record).first->second;
      ASSERT_EQ(cache->Add(record), expected);
      // A duplicate was not queued, so removing it by its own record finds nothing, even though an
      // equal bar is there. The caller still has to free it.
      if (expected && expected != record) {
        ASSERT_EQ(cache->Remove(record, true, true), S_FALSE);
        cache->Free(record);
      }
    }
    ASSERT_EQ(cache->Size(), static_cast<int>(model.size()));
    ASSERT_EQ(doorman->nbQueued, cache->Size());
    if (step % 500) continue;
    const auto walk = test::Own(cache->GetIterator());
    // The walk must give the very same records in the order of the map: by first vertex, then
    // second vertex, then face number.
    for (const auto& [unused, record] : model) {
      ASSERT_EQ(walk->Get(), record);
      walk->Next();
    }
    ASSERT_TRUE(walk->End());
  }
  cache->Clear();
  EXPECT_EQ(doorman->nbQueued, 0);
  // Refused, duplicate, removed and still queued records must each have been freed exactly once by
  // now.
  EXPECT_EQ(doorman->nbFreed, nbMade);
}

TEST(BarCache, FollowsTheQueueOfACaller) {
  struct Backwards final : QORPolyBodyBarQueue::Comparer {
    // Puts larger first vertices in front: for 3 and 2 the result is -1, so 3 comes first.
    int Compare(const Bar_Data* a, const Bar_Data* b) const override { return b->first - a->first; }
  } order;
  QORPolyBodyBarQueue queue(order);
  QORPolyBodyBarBucketsQueueCache cache;
  const auto add = [&](int first) {
    Bar_Data* const record = cache.New();
    record->first = first;
    return cache.Add(record);
  };
  // This bar goes in before the caller's queue is set, and the walk below must not show it.
  ASSERT_TRUE(add(4));
  cache.SetQueue(&queue, false);
  for (const int first : {2, 3, 1}) ASSERT_TRUE(add(first));
  const auto walk = test::Own(cache.GetIterator());
  for (const int first : {3, 2, 1}) {
    ASSERT_TRUE(walk->Get());
    EXPECT_EQ(walk->Get()->first, first);
    walk->Next();
  }
  EXPECT_TRUE(walk->End());
  // Taking the queue away empties it, and without a queue the cache accepts no more bars.
  cache.SetQueue(nullptr, false);
  EXPECT_EQ(queue.Size(), 0);
  EXPECT_FALSE(add(1));
}

}  // namespace
