/*
 * Tests the walk over pairs of near boxes, the descents through box trees, a stack shared by
 * threads and the distances of volumes. DrawBoxes and FindPairs serve both the iterator and the
 * trees: one supplies boxes, the other the expected pairs by trying all combinations. MakeTree
 * turns such boxes into a tree, and Collector gathers the leaves that a descent reaches. The
 * stack's waiting readers stop after SetFinish, which has to follow the last push.
 */
#include <gtest/gtest.h>

#include <array>
#include <memory>
#include <set>
#include <thread>

#include "QORBVHNodeDescent.h"
#include "QORBVHNodePairDescent.h"
#include "QORBVHTree.h"
#include "QORPolyBVBVOperator.h"
#include "QORPolyBoxBoxIterator.h"
#include "QORSharedPtr.h"
#include "QORThreadSafeStack.h"
#include "RandomCases.h"

namespace {

using Pairs = std::multiset<std::pair<int, int>>;

// Corners are drawn from 0 to 50 and sides from 0 to size, both ends included, so a box may be
// flat or a single point.
std::vector<QORMathBox> DrawBoxes(test::Random& random, int count, double size) {
  std::vector<QORMathBox> boxes;
  const auto draw = [&](double length) {
    // Whole numbers: many boxes just touch.
    return QORMathPoint(test::UniformInt(random, 0, length), test::UniformInt(random, 0, length),
                        test::UniformInt(random, 0, length));
  };
  for (int i = 0; i < count; ++i) {
    const QORMathPoint low = draw(50);
    boxes.emplace_back(low, low + draw(size).ToVector());
  }
  return boxes;
}

// A multiset keeps repeated pairs, so a pair that the tested code reports twice shows up as a
// difference.
Pairs FindPairs(const std::vector<QORMathBox>& a, const std::vector<QORMathBox>& b, double tolerance) {
  Pairs pairs;
  for (int i = 0; i < static_cast<int>(a.size()); ++i)
    for (int j = 0; j < static_cast<int>(b.size()); ++j)
      if (a[i].IsIntersecting(b[j], tolerance)) pairs.emplace(i, j);
  return pairs;
}

TEST(BoxPairs, AreThoseOfAllPairs) {
  test::Random random(5);
  QORPolyBoxBoxIterator pair;
  for (int i = 0; i < test::Cases(300); ++i) {
    const double tolerance = i % 3;
    // Round 0 has no boxes at all. The second list grows by 7 a round, up to 693 boxes, so both
    // sides of the 500 below can be reached.
    std::vector<QORMathBox> a = DrawBoxes(random, i % 40, 5), b = DrawBoxes(random, i * 7 % 700, 3);
    if (i % 7 == 0)  // so far out that no margin is felt
      for (std::vector<QORMathBox>* const boxes : {&a, &b})
        for (QORMathBox& box : *boxes)
          box =
              QORMathBox(box.GetLow() + QORMathVector(1e15, 0, 0), box.GetHigh() + QORMathVector(1e15, 0, 0));
    if (i % 5 == 0) b.emplace_back();  // an empty box has no partner
    Pairs found;
    std::vector<std::pair<int, int>> inOrder;
    const QORMathBox all({0, 0, 0}, {2e15, 60, 60});
    // Both forms of Init run on the same iterator, which must forget its former walk. The box all
    // holds the drawn boxes near zero as well as those shifted by 1e15.
    if (i % 2)
      pair.Init(a, b, tolerance);
    else
      pair.Init(all, a.data(), static_cast<int>(a.size()), all, b.data(), static_cast<int>(b.size()),
                tolerance);
    for (; !pair.IsDone(); pair.Next()) {
      int first, second;
      ASSERT_EQ(pair.GetCurrentPair(first, second), 0);
      found.emplace(first, second);
      inOrder.emplace_back(first, second);
    }
    EXPECT_EQ(found, FindPairs(a, b, tolerance));
    // Up to 500 boxes in total the pairs come ordered by index; larger inputs are walked by cells,
    // as the next test checks.
    if (a.size() + b.size() <= 500) {
      EXPECT_TRUE(std::ranges::is_sorted(inOrder));
    }
    int none;
    EXPECT_EQ(pair.GetCurrentPair(none, none), -1);
  }
}

/// The octant of a box in which the centre of a small one lies, and the octant of that one.
std::pair<int, int> GetCell(const QORMathBox& small, QORMathBox box) {
  box.Inflate(0.01);
  std::pair<int, int> cell;
  for (int* const octant : {&cell.first, &cell.second}) {
    const QORMathPoint middle = box.GetBoxCenter(), centre = small.GetBoxCenter();
    // Axis 0 adds 1, axis 1 adds 2 and axis 2 adds 4: a centre above the middle in x and z gives
    // octant 5. The corner moves along to the outer corner of that octant.
    QORMathPoint corner = box.GetLow();
    for (int axis = 0; axis < 3; ++axis)
      if (centre[axis] >= middle[axis]) {
        *octant += 1 << axis;
        corner[axis] = box.GetHigh()[axis];
      }
    box = QORMathBox(middle, corner);
  }
  return cell;
}

// Records the cells of both boxes beside their numbers, so that one check covers the whole order:
// coarse cells first, then fine cells, then indices.
TEST(BoxPairs, ComeCellByCellWhenThereAreMany) {
  test::Random random(6);
  std::vector<QORMathBox> boxes[2];
  QORMathBox around[2];
  for (int side = 0; side < 2; ++side)
    for (int i = 0; i < 400; ++i) {
      const auto draw = [&](double size) { return side + test::Uniform(random, 0, size); };
      const QORMathPoint low(draw(7), draw(8), draw(9));
      around[side].AddInside(boxes[side].emplace_back(low, low + QORMathVector(0.6, 0.6, 0.6)));
    }
  std::vector<std::array<int, 6>> order;
  QORPolyBoxBoxIterator pair(around[0], boxes[0].data(), 400, around[1], boxes[1].data(), 400, 0.1);
  for (int i, j; pair.GetCurrentPair(i, j) == 0; pair.Next()) {
    const auto [coarse, fine] = GetCell(boxes[0][i], around[0]);
    const auto [otherCoarse, otherFine] = GetCell(boxes[1][j], around[1]);
    order.push_back({coarse, otherCoarse, fine, otherFine, i, j});
  }
  EXPECT_EQ(order.size(), FindPairs(boxes[0], boxes[1], 0.1).size());
  EXPECT_TRUE(std::ranges::is_sorted(order));
}

TEST(BoxPairs, ACopyGoesOnWhereTheWalkWas) {
  test::Random random(7);
  // 40 boxes in all stay below the 500 of the first test and 800 exceed it, so a walk of either
  // kind is copied.
  for (const int count : {20, 400}) {
    const std::vector<QORMathBox> a = DrawBoxes(random, count, 9), b = DrawBoxes(random, count, 9);
    auto pair = std::make_unique<QORPolyBoxBoxIterator>(a, b);
    Pairs found;
    const auto take = [&found](QORPolyBoxBoxIterator& walk) {
      int i, j;
      if (walk.GetCurrentPair(i, j) == 0) found.emplace(i, j);
      walk.Next();
    };
    for (int i = 0; i < 5; ++i) take(*pair);
    QORPolyBoxBoxIterator rest = *pair;
    // The copy must go on without the original, so that one is destroyed first.
    pair.reset();
    while (!rest.IsDone()) take(rest);
    EXPECT_EQ(found, FindPairs(a, b, 0));
  }
}

// Collector reads item 0 of a leaf and no other, so leaves must hold one item. The number of an
// item is the index of its box, as in FindPairs.
zul::SharedPtr<QORBVHTree> MakeTree(const std::vector<QORMathBox>& boxes) {
  std::vector<QORBVHItem> items;
  for (const QORMathBox& box : boxes) items.push_back({QORPolyBoxf(box), static_cast<int>(items.size())});
  return zul::SharedPtr<QORBVHTree>::Attach(QORBVHTree::New(std::move(items), 1));
}

/// Collects pairs of leaves, up to a number of them.
struct Collector : QORBVHNodePairDescent::BVHNodePairProcessor, QORBVHNodeDescent::BVHNodeProcessor {
  const QORBVHTree &first, &second;
  std::size_t most;
  Pairs pairs;
  int nbLeaves = 0;

  Collector(const QORBVHTree& a, const QORBVHTree& b, std::size_t most_) : first(a), second(b), most(most_) {}
  bool MustDescend(const QORBVHNodeConst& a, const QORBVHNodeConst& b) override {
    return !a.IsLeaf() || !b.IsLeaf();
  }
  HRESULT ProcessNodePair(const QORBVHNodeConst& a, const QORMathTransformation*, const QORBVHNodeConst& b,
                          const QORMathTransformation*) override {
    pairs.emplace(first.GetItems(a)[0].number, second.GetItems(b)[0].number);
    // The pair is stored before the answer is given: with most at 3, the third pair is kept and
    // then stops the descent.
    return pairs.size() < most ? S_OK : E_FAIL;
  }
  bool MustDescend(const QORBVHNodeConst& node) override { return !node.IsLeaf(); }
  HRESULT ProcessNode(const QORBVHNodeConst&) override {
    return ++nbLeaves < static_cast<int>(most) ? S_OK : E_FAIL;
  }
};

TEST(Descents, ReachEveryLeafUntilTheyAreStopped) {
  test::Random random(6);
  const std::vector<QORMathBox> a = DrawBoxes(random, 200, 4), b = DrawBoxes(random, 100, 6);
  const auto first = MakeTree(a), second = MakeTree(b);
  // Both are moved by whole numbers, so that everything stays exact.
  const QORMathTransformation left(QORMathVector(3, 0, -8)), right(QORMathVector(5, 1, -9));
  // Right less left is (5 - 3, 1 - 0, -9 + 8) = (2, 1, -1). Shifting b by that brings it into the
  // frame of a, where FindPairs can compare the two.
  std::vector<QORMathBox> moved;
  for (const QORMathBox& box : b)
    moved.emplace_back(box.GetLow() + QORMathVector(2, 1, -1), box.GetHigh() + QORMathVector(2, 1, -1));
  const QORBVHNodePairDescent descent(&left, &right, 1.0);
  const QORBVHNodeConst &rootA = *first->GetRoot(), &rootB = *second->GetRoot();

  Collector all(*first, *second, 1u << 20);
  EXPECT_EQ(descent.Descend(rootA, rootB, all), S_OK);
  EXPECT_EQ(all.pairs, FindPairs(a, moved, 1.0));
  // With the last argument true the boxes do not sort out any pair, so all 200 * 100 = 20000 pairs
  // of leaves arrive.
  Collector untested(*first, *second, 1u << 20);
  EXPECT_EQ(descent.Descend(rootA, rootB, untested, true), S_OK);
  EXPECT_EQ(untested.pairs.size(), a.size() * b.size());
  Collector some(*first, *second, 3);
  EXPECT_EQ(descent.Descend(rootA, rootB, some), S_FALSE);
  EXPECT_EQ(some.pairs.size(), 3u);

  EXPECT_EQ(QORBVHNodeDescent().Descend(rootA, all), S_OK);
  EXPECT_EQ(all.nbLeaves, static_cast<int>(a.size()));
}

TEST(ThreadSafeStack, HandsEveryItemToOneReader) {
  QORThreadSafeStack<int> stack;
  constexpr int Each = 5000;
  std::vector<std::vector<int>> read(3);
  std::vector<std::thread> threads;
  for (std::vector<int>& mine : read)
    threads.emplace_back([&] {
      for (int item = 0; stack.Pop(item) == S_OK;) mine.push_back(item);
    });
  std::vector<std::thread> writers;
  for (int writer = 0; writer < 2; ++writer)
    writers.emplace_back([&, writer] {
      for (int i = 0; i < Each; ++i) stack.Push(writer * Each + i);
    });
  for (std::thread& writer : writers) writer.join();
  // Readers that wait on an empty stack leave their loop after this call, so it must follow the
  // last push and come before their join.
  stack.SetFinish();
  for (std::thread& thread : threads) thread.join();
  std::set<int> all;
  for (const std::vector<int>& mine : read) all.insert(mine.begin(), mine.end());
  EXPECT_EQ(all.size(), 2u * Each);
  EXPECT_EQ(stack.QueueSize(), 0);

  // Without waiting, the answer tells whether more may come.
  QORThreadSafeStack<int> open(false);
  int item = 0;
  open.Push(7);
  EXPECT_EQ(open.Pop(item), S_OK);
  EXPECT_EQ(open.Pop(item), S_FALSE);
  // The copy still holds the 7 that open has handed out, but as already read. It answers E_FAIL
  // where open answers S_FALSE, until Reset makes the item available again.
  QORThreadSafeStack<int> copy(open);
  EXPECT_EQ(copy.Pop(item), E_FAIL);
  copy.Reset();
  EXPECT_EQ(copy.Pop(item), S_OK);
  EXPECT_EQ(item, 7);
}

TEST(ThreadSafeStack, WorksInBatchesAndKeepsItsBlocks) {
  QORThreadSafeStack<int> stack(true, 4);
  stack.SetAddEventFrequency(10);
  for (int i = 1; i <= 10; ++i) {
    stack.Push(i);
    // Wait(0) asks without blocking: the event must be set at the tenth push and not before.
    EXPECT_EQ(stack.GetAddEvent()->Wait(0), i == 10);
  }
  int *first = nullptr, item = 0;
  ASSERT_EQ(stack.PopAndEdit(first), S_OK);
  stack.BeginPush();
  for (int i = 11; i <= 5000; ++i) stack.FastPush(i);
  stack.EndPush();
  EXPECT_EQ(*first, 1) << "items never move";
  stack.BeginPop();
  for (int i = 2; i <= 5000; ++i) ASSERT_TRUE(stack.FastPop(item) == S_OK && item == i);
  EXPECT_EQ(stack.FastPop(item), S_FALSE);
  stack.EndPop();
  EXPECT_FALSE(stack.GetAddEvent()->Wait(0));

  // The storage is kept and filled again from its start, so the pointer first now sees the new
  // item 7.
  stack.EmptyWithoutRelease();
  for (int i = 7; i < 5007; ++i) stack.Push(i);
  EXPECT_EQ(*first, 7);
  stack.SetFinish();
  std::atomic<int> sum = 0;
  const auto read = [&] {
    for (int next = 0; stack.FastPop(next) == S_OK;) sum += next;
  };
  std::thread other(read);
  read();
  other.join();
  // Items 7 to 5006 add up to 5000 * 5013 / 2 = 12532500; one item lost or read twice would change
  // the sum.
  EXPECT_EQ(sum, 5000 * (7 + 5006) / 2);
}

TEST(VolumePairs, TellOverlapAndDistances) {
  const QORPolyAABB cube{QORPolyBoxf(QORMathBox({0, 0, 0}, {1, 1, 1}))};
  // Moved by 4, the second cube starts 3 beyond the end of the first: 2.9 does not reach it, 3.0
  // just does. The farthest corners are 5, 1 and 1 apart on the axes, which gives 25 + 1 + 1 = 27.
  const QORMathVector way(4, 0, 0);
  const QORMathTransformation aside(way);
  const QORPolyBVBVOperator oper;
  EXPECT_TRUE(oper.BVOverlapNoPos(&cube, &cube, 0));
  EXPECT_FALSE(oper.BVOverLapOnePos(&cube, &cube, way, 2.9));
  EXPECT_TRUE(oper.BVOverLapOnePos(&cube, &cube, 3.0, &aside));
  double minimum, maximum;
  oper.GetSquareMinMaxDistance(&cube, &cube, minimum, maximum, 0, nullptr, &aside);
  EXPECT_NEAR(minimum, 9, 1e-9);
  EXPECT_NEAR(maximum, 27, 1e-9);
  EXPECT_TRUE(oper.GetSquareMinDirDistance(&cube, &cube, {1, 0, 0}, minimum, 0, nullptr, &aside, 0));
  EXPECT_NEAR(minimum, 9, 1e-9);
}

}  // namespace
