#include <gtest/gtest.h>

#include <array>
#include <set>
#include <thread>

#include "QORBVHNodeDescent.h"
#include "QORBVHNodePairDescent.h"
#include "QORBVHTree.h"
#include "QORIPolyBodyRayFaceIntersectionIterator.h"
#include "QORPolyBoxBoxIterator.h"
#include "QORSharedPtr.h"
#include "QORThreadSafeStack.h"
#include "RandomCases.h"

namespace {

using Pairs = std::multiset<std::pair<int, int>>;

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
    std::vector<QORMathBox> a = DrawBoxes(random, i % 40, 5), b = DrawBoxes(random, i * 7 % 700, 3);
    if (i % 5 == 0) b.emplace_back();  // an empty box has no partner
    Pairs found;
    for (pair.Init(a, b, tolerance); !pair.IsDone(); pair.Next()) {
      int first, second;
      ASSERT_EQ(pair.GetCurrentPair(first, second), 0);
      found.emplace(first, second);
    }
    EXPECT_EQ(found, FindPairs(a, b, tolerance));
    int none;
    EXPECT_EQ(pair.GetCurrentPair(none, none), -1);
  }
}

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
  std::vector<QORMathBox> moved;
  for (const QORMathBox& box : b)
    moved.emplace_back(box.GetLow() + QORMathVector(2, 1, -1), box.GetHigh() + QORMathVector(2, 1, -1));
  const QORBVHNodePairDescent descent(&left, &right, 1.0);
  const QORBVHNodeConst &rootA = *first->GetRoot(), &rootB = *second->GetRoot();

  Collector all(*first, *second, 1u << 20);
  EXPECT_EQ(descent.Descend(rootA, rootB, all), S_OK);
  EXPECT_EQ(all.pairs, FindPairs(a, moved, 1.0));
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
      for (int item; stack.Pop(item) == S_OK;) mine.push_back(item);
    });
  std::vector<std::thread> writers;
  for (int writer = 0; writer < 2; ++writer)
    writers.emplace_back([&, writer] {
      for (int i = 0; i < Each; ++i) stack.Push(writer * Each + i);
    });
  for (std::thread& writer : writers) writer.join();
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
  QORThreadSafeStack<int> copy(open);
  EXPECT_EQ(copy.Pop(item), E_FAIL);
  copy.Reset();
  EXPECT_EQ(copy.Pop(item), S_OK);
  EXPECT_EQ(item, 7);
}

struct NoFaces : QORIPolyBodyRayFaceIntersectionIterator {
  void Begin(const QORMathPoint&, const QORMathDirection&, const QORPolyBody*) override {}
  QORIPolyBodyRayFaceIntersectionIterator& operator++() override { return *this; }
  bool End() const override { return true; }
  const QORIPolyMesh* GetCandidate() const override { return nullptr; }
};

TEST(RayDirections, AreFixedObliqueAndDifferent) {
  std::set<std::array<double, 3>> all;
  QORMathDirection direction;
  for (int ray = 0; ray < 40; ++ray) {
    ASSERT_EQ(NoFaces().GetRayDirection({}, nullptr, ray, direction), S_OK);
    EXPECT_NEAR(direction.Norm(), 1.0, 1e-15);
    EXPECT_TRUE(direction.x != 0 && direction.y != 0 && direction.z != 0);
    all.insert({direction.x, direction.y, direction.z});
  }
  EXPECT_EQ(all.size(), 40u);
  EXPECT_NEAR(direction.x, 0.205547, 1e-6);
  EXPECT_NEAR(direction.y, 0.417547, 1e-6);
  EXPECT_EQ(NoFaces().GetRayDirection({}, nullptr, 40, direction), S_FALSE);
}

}  // namespace
