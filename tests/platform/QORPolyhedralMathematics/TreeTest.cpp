/*
 * Checks the structure of bounding box trees and the search for pairs of touching boxes. Trees are
 * built from random items, plain or divided into groups, then walked from the root to see that
 * boxes, stretches of items and leaf sizes fit. Pair searches descend one or two trees, collect
 * into separate records and are compared with a loop over all pairs. The last part checks the
 * overlap of boxes when one of them is carried over by a transformation.
 */
#include <gtest/gtest.h>

#include <set>

#include "PolyDescendPairs.h"
#include "QORBVHTree.h"
#include "QORSharedPtr.h"
#include "RandomCases.h"

namespace {

using Tree = zul::SharedPtr<QORBVHTree>;
using Pairs = std::set<std::pair<int, int>>;

// Small boxes in a cube of 10, on a coarse grid so that many touch and many centres coincide.
std::vector<QORBVHItem> RandomItems(test::Random& random, int count) {
  std::vector<QORBVHItem> items;
  for (int i = 0; i < count; ++i) {
    const auto coordinate = [&] { return test::UniformInt(random, 0, 40) * 0.25; };
    const QORMathPoint low(coordinate(), coordinate(), coordinate());
    const QORMathVector size(test::UniformInt(random, 0, 2), test::UniformInt(random, 0, 2), 0.5);
    // Numbers start at 1 and are given before the shuffle, so an item's number says nothing about
    // its position in the input.
    items.push_back({QORPolyBoxf(QORMathBox(low, low + size)), i + 1});
  }
  std::shuffle(items.begin(), items.end(), random);
  return items;
}

/// Says which group a node, or a leaf below it, belongs to.
struct Group : QORBVHAttribute {
  explicit Group(int number_) : number(number_) {}
  // Makes the attribute of a leaf from that of its group: the number is passed on, and the leaf's
  // items are remembered as a view, not copied.
  std::unique_ptr<QORBVHAttribute> NewLeaf(std::span<const QORBVHItem> items_) const override {
    auto leaf = std::make_unique<Group>(number);
    leaf->items = items_;
    return leaf;
  }
  int number;
  std::span<const QORBVHItem> items;
};

bool Contains(const QORPolyBoxf& outer, const QORPolyBoxf& inner) {
  QORPolyBoxf both = outer;
  // If the inner box adds nothing to the outer one, it was inside already.
  both.AddInside(inner);
  return both == outer;
}

// Every box holds what is below, every item is in one leaf, no leaf is too large.
void CheckNode(const QORBVHTree& tree, const QORBVHNodeConst& node, int leafSize,
               std::multiset<int>& numbers) {
  const auto items = tree.GetItems(node);
  ASSERT_FALSE(items.empty());
  for (const QORBVHItem& item : items) ASSERT_TRUE(Contains(node.GetBox(), item.box));
  if (node.IsLeaf()) {
    ASSERT_LE(items.size(), leafSize);
    for (std::size_t i = 0; i < items.size(); ++i) {
      numbers.insert(items[i].number);
      // Items within a leaf are in rising order of their numbers, which fixes the layout where
      // centres coincide.
      ASSERT_TRUE(i == 0 || items[i - 1].number < items[i].number);
    }
    return;
  }
  // Children must follow each other without gap or overlap: each begins where the last ended, and
  // the final one ends with the parent's stretch.
  const QORBVHItem* next = items.data();
  for (const QORBVHNodeConst& child : node.GetChildren()) {
    ASSERT_EQ(tree.GetItems(child).data(), next) << "children hold stretches of their parent's items";
    next += tree.GetItems(child).size();
    CheckNode(tree, child, leafSize, numbers);
  }
  ASSERT_EQ(next, items.data() + items.size());
}

void CheckTree(const QORBVHTree& tree, int leafSize, int nbItems) {
  // Multisets, so that an item held by two leaves shows up as well as a missing one.
  std::multiset<int> numbers, expected;
  for (int i = 1; i <= nbItems; ++i) expected.insert(i);
  if (nbItems > 0) {
    CheckNode(tree, *tree.GetRoot(), leafSize, numbers);
  } else {
    EXPECT_EQ(tree.GetRoot(), nullptr);
  }
  EXPECT_EQ(numbers, expected);
}

// The order of the items in the tree, which fixes all else.
std::vector<int> Layout(const QORBVHTree& tree) {
  std::vector<int> layout;
  if (tree.GetRoot())
    for (const QORBVHItem& item : tree.GetItems(*tree.GetRoot())) layout.push_back(item.number);
  return layout;
}

TEST(Tree, HoldsEveryItemOnceInTheSameLayoutOnAnyNumberOfThreads) {
  test::Random random(1);
  for (int round = 0; round < test::Cases(300); ++round) {
    // Every fiftieth round is large, to give several threads enough to share; the others include
    // an empty tree.
    const int nbItems = round % 50 == 0 ? 30000 : test::UniformInt(random, 0, 200);
    const int leafSize = test::UniformInt(random, 1, 20);
    const std::vector<QORBVHItem> items = RandomItems(random, nbItems);
    const Tree tree = Tree::Attach(QORBVHTree::New(items, leafSize));
    CheckTree(*tree, leafSize, nbItems);
    const Tree alone = Tree::Attach(QORBVHTree::New(items, leafSize, 0.0, Poly::CallingThread));
    // The same items must give the same order however the work was divided.
    EXPECT_EQ(Layout(*tree), Layout(*alone));
  }
}

TEST(Tree, GroupsHaveNodesOfTheirOwnAboveLeavesThatKnowThem) {
  test::Random random(2);
  for (int round = 0; round < test::Cases(300); ++round) {
    const int nbItems = round % 50 == 0 ? 30000 : test::UniformInt(random, 0, 200);
    const int leafSize = test::UniformInt(random, 1, 20);
    std::vector<QORBVHGroup> groups;
    std::vector<int> sizes;
    for (int first = 0; first < nbItems;) {
      // A size of 0 is possible, so some groups are empty. Every third round allows groups of up
      // to 3000 items, far more than a leaf holds.
      const int size = std::min(nbItems - first, test::UniformInt(random, 0, round % 3 ? 30 : 3000));
      groups.push_back({std::make_unique<Group>(static_cast<int>(sizes.size())), first, size});
      sizes.push_back(size);
      first += size;
    }
    // The root's attribute has number -1, which sets it apart from the groups, numbered from 0.
    const Tree tree = Tree::Attach(QORBVHTree::New(std::make_unique<Group>(-1), RandomItems(random, nbItems),
                                                   std::move(groups), leafSize));
    CheckTree(*tree, leafSize, nbItems);
    if (!tree->GetRoot()) continue;

    const auto groupOf = [](const QORBVHNodeConst& node) { return static_cast<Group*>(node.GetAttribute()); };
    ASSERT_EQ(groupOf(*tree->GetRoot())->number, -1);
    std::vector<int> found(sizes.size());
    // Nodes still to visit, each with the number of the group above it, or -1 outside of groups.
    std::vector<std::pair<const QORBVHNodeConst*, int>> left{{tree->GetRoot(), -1}};
    while (!left.empty()) {
      // Copies the entry, so it stays valid after the pop and above can be changed for the
      // children.
      auto [node, above] = left.back();
      left.pop_back();
      const Group* group = groupOf(*node);
      if (node->IsLeaf()) {
        // A leaf needs a group node above it, so even a group with a single item has a node of its
        // own besides its leaf.
        ASSERT_TRUE(above >= 0 && group->number == above);
        ASSERT_EQ(group->items.data(), tree->GetItems(*node).data());
      } else if (group && group->number >= 0) {
        // Groups do not lie within each other.
        ASSERT_EQ(above, -1);
        above = group->number;
        found[above] = static_cast<int>(tree->GetItems(*node).size());
      }
      for (const QORBVHNodeConst& child : node->GetChildren()) left.push_back({&child, above});
    }
    // Empty groups get no node, and their entries stay at the initial 0.
    EXPECT_EQ(found, sizes);
  }
}

TEST(Tree, RefusesBoxesThatAreEmptyOrNotFinite) {
  // In turn: a box with nothing in it, one whose z overflows a float, and one that gets a NaN
  // below.
  QORPolyBoxf bad[3] = {
      {}, QORPolyBoxf(QORMathBox({0, 0, 0}, {1, 1, 1e300})), QORPolyBoxf(QORMathBox({}, {}))};
  bad[2].high[1] = std::nanf("");
  for (const QORPolyBoxf& box : bad) {
    EXPECT_EQ(QORBVHTree::New({{box, 1}}, 4), nullptr);
    EXPECT_EQ(QORBVHTree::New(nullptr, {{box, 1}}, {}, 4), nullptr);
  }
  std::vector<QORBVHGroup> beyond(1);
  // The group would take the item at index 1, but there is just the one at index 0.
  beyond[0].firstItem = beyond[0].nbItems = 1;
  EXPECT_EQ(QORBVHTree::New(nullptr, {{QORPolyBoxf(QORMathBox({}, {})), 1}}, std::move(beyond), 4), nullptr);
}

Pairs Join(const std::vector<Pairs>& records) {
  Pairs all;
  std::size_t count = 0;
  // The records are filled separately, so a pair met in two of them is noticed by comparing the
  // sum of their sizes with the size of the union.
  for (const Pairs& record : records) all.insert(record.begin(), record.end()), count += record.size();
  EXPECT_EQ(count, all.size()) << "a pair was met twice";
  return all;
}

// What a caller does with two leaves: all their items against each other.
struct CollectPairs {
  const QORBVHTree &a, &b;
  const Poly::BoxOverlap& overlap;

  void operator()(const QORBVHNodeConst& nodeA, const QORBVHNodeConst& nodeB, Pairs& pairs) const {
    // A leaf paired with itself would give each pair in both orders and each item with itself;
    // asking for rising numbers leaves one of each.
    const bool same = &nodeA == &nodeB;
    for (const QORBVHItem& itemA : a.GetItems(nodeA))
      for (const QORBVHItem& itemB : b.GetItems(nodeB))
        if ((!same || itemA.number < itemB.number) && overlap(itemA.box, itemB.box)) {
          EXPECT_TRUE(pairs.insert({itemA.number, itemB.number}).second);
        }
  }
};

TEST(DescendPairs, MeetsEveryPairOfTouchingBoxesOnce) {
  test::Random random(3);
  for (int round = 0; round < test::Cases(200); ++round) {
    const int nbA = test::UniformInt(random, 1, 400), nbB = test::UniformInt(random, 1, 400);
    const std::vector<QORBVHItem> a = RandomItems(random, nbA), b = RandomItems(random, nbB);
    // Different leaf sizes give trees of different depth, so the descent also meets a leaf against
    // an inner node.
    const Tree treeA = Tree::Attach(QORBVHTree::New(a, 4)), treeB = Tree::Attach(QORBVHTree::New(b, 7));
    // The tolerances 0, 0.25 and 0.5 are multiples of the grid step, so gaps of exactly the
    // tolerance are common and must count as touching.
    const double tolerance = round % 3 * 0.25;
    const Poly::BoxOverlap overlap(tolerance);

    Pairs between, inside;
    for (const QORBVHItem& x : a) {
      // Widening one box by the whole tolerance is enough: with 0.25, a box that ends at 1 reaches
      // one that begins at 1.25.
      QORMathBox wide(x.box);
      wide.Inflate(tolerance);
      for (const QORBVHItem& y : b)
        if (wide.IsIntersecting(QORMathBox(y.box))) between.insert({x.number, y.number});
      for (const QORBVHItem& y : a)
        if (x.number < y.number && wide.IsIntersecting(QORMathBox(y.box)))
          inside.insert({x.number, y.number});
    }
    for (const auto mode : {Poly::CallingThread, Poly::AllThreads}) {
      EXPECT_EQ(Join(Poly::DescendPairs<Pairs>(*treeA->GetRoot(), *treeB->GetRoot(), overlap,
                                               CollectPairs{*treeA, *treeB, overlap}, mode)),
                between);
      Pairs found;
      for (auto [x, y] : Join(Poly::DescendPairs<Pairs>(*treeA->GetRoot(), overlap,
                                                        CollectPairs{*treeA, *treeA, overlap}, mode)))
        found.insert(std::minmax(x, y));
      EXPECT_EQ(found, inside);
    }
  }
}

// A corner of one box is carried over and the other box begins there, or within the tolerance of it.
TEST(BoxOverlap, PlacedBoxesThatShareAPointAreNeverMissed) {
  test::Random random(4);
  const auto uniform = [&](double size) { return test::Uniform(random, -size, size); };
  const auto point = [&](double size) { return QORMathPoint(uniform(size), uniform(size), uniform(size)); };
  int apart = 0;
  const int count = test::Cases(100000);
  for (int i = 0; i < count; ++i) {
    // Every fifth case scales as well; the others only turn and shift.
    const double scale = i % 5 ? 1.0 : test::Uniform(random, 0.1, 3.0);
    const QORMathLine axis(point(1000), point(1000));
    // Scaling comes first, then the turn, then a shift of up to 1e5 along each axis. So large a
    // shift makes rounding errors matter for boxes of about a hundred.
    const QORMathTransformation toFirst = QORMathTransformation(point(1e5).ToVector()) *
                                          QORMathTransformation(uniform(4), axis) *
                                          QORMathTransformation::Scaling(scale);
    const QORPolyBoxf second{QORMathBox(point(100), point(100))};
    const double tolerance = i % 2 ? 0.0 : 3.0;
    const Poly::BoxOverlap overlap(tolerance, &toFirst);

    // A corner of the second box, and the first box begins where it ends up.
    const QORMathPoint corner = toFirst * QORMathPoint(second.low[0], second.high[1], second.low[2]);
    // With a tolerance of 3 the gap is 2.97, which leaves room for rounding; with 0 the boxes
    // share the corner.
    const QORMathPoint close = corner + QORMathVector(0.99 * tolerance, 0, 0);
    EXPECT_TRUE(overlap(QORPolyBoxf(QORMathBox(close, close + point(100).ToVector())), second));

    // The second box has a diagonal of at most about 346 * scale, so a point 1000 * scale from its
    // corner is clear of it, even at scale 0.1 with a tolerance of 3.
    const QORMathVector away(1000 * scale, 0, 0);
    apart += !overlap(QORPolyBoxf(QORMathBox(corner + away, corner + away)), second);
  }
  // A check that answered yes to everything would pass the part above, but not this one.
  EXPECT_EQ(apart, count);
}

}  // namespace
