/*
 * Compares the tree of configurations with slow but plain computations: nearest nodes with a scan
 * of the positions, costs with a walk from the root, random picks with their computed weights, the
 * JSON text with a parser. Spaces supplies the configuration spaces, which the tests pick by
 * index. Most tests start from MakeTree, because a tree takes no configurations before Initialize
 * has given it a root. Parents, removed nodes and results are then followed in vectors beside the
 * tree.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <deque>
#include <nlohmann/json.hpp>
#include <set>
#include <thread>

#include "PlanningWorld.h"
#include "QORDynamicKDTree.h"
#include "QORPolyPPRRT.h"
#include "RandomCases.h"

namespace {

/// Manhattan distance: sums of squares bound nothing here.
class OtherDistance : public QORPolyPPConfigurationDistance {
 public:
  HRESULT SquareDistance(const QORPolyPPPosition& a, const QORPolyPPPosition& b, double& square) override {
    double sum = 0;
    for (unsigned i = 0; i < a.Dimension(); ++i) sum += std::abs(a[i] - b[i]);
    // The square of a tenth of the sum: differences of 3 and 4 give 0.01 * 49 = 0.49, a distance
    // of 0.7.
    square = 0.01 * sum * sum;
    return S_OK;
  }
};

// The order of the spaces matters, since tests ask for them by number: 0 to 2 are the worlds
// Point, Turning and Free, 3 and 4 are rotations alone as EulerZXZ and Quaternion, and 5 is a
// plane measured by OtherDistance. The generator is declared first so that it is destroyed last
// and outlives the spaces made with it.
struct Spaces {
  QORPolyUniformRandomGenerator generator{11, 0};
  std::vector<QORPolyPPSpacePtr> all;

  Spaces() {
    for (const auto motion :
         {test::PlanningWorld::Point, test::PlanningWorld::Turning, test::PlanningWorld::Free}) {
      test::PlanningWorld world;
      world.motion = motion;
      world.size = motion == test::PlanningWorld::Point ? 100 : 3;
      all.push_back(world.MakeSpace(generator));
    }
    for (const auto type :
         {QORPolyPPTopologicalSpaceSO3::EulerZXZ, QORPolyPPTopologicalSpaceSO3::Quaternion}) {
      QORPolyPPCartesianProduct::Factors factors;
      factors.push_back(std::make_unique<QORPolyPPTopologicalSpaceSO3>(generator, type));
      all.push_back(zul::MakeShared<QORPolyPPCartesianProduct>(std::move(factors)));
    }
    QORPolyPPCartesianProduct::Factors factors;
    factors.push_back(std::make_unique<QORPolyPPTopologicalSpaceR2>(generator));
    // Limits count their axes from 1, while the factors count from 0.
    factors[0]->SetLimits(1, 0, 100), factors[0]->SetLimits(2, 0, 100);
    all.push_back(
        zul::MakeShared<QORPolyPPCartesianProduct>(std::move(factors), zul::MakeShared<OtherDistance>()));
  }
};

// Uses EXPECT because ASSERT cannot be used in a function that returns a value. After a failure
// the returned pointer is therefore not to be relied on.
QORPolyPPRRTNode* GetNearest(const QORPolyPPRRT& tree, const QORPolyPPPosition& configuration) {
  QORPolyPPRRTNode* node;
  EXPECT_EQ(tree.GetNearestNeighbor(&configuration, node), S_OK);
  return node;
}

// A second Initialize has to fail, or a root that nodes already hang from could be replaced. The
// tests that call GetRandomNode pass true for picker.
zul::SharedPtr<QORPolyPPRRT> MakeTree(const QORPolyPPPositionPtr& root, bool picker = false) {
  auto tree = zul::MakeShared<QORPolyPPRRT>(picker);
  EXPECT_EQ(tree->Initialize(root), S_OK);
  EXPECT_EQ(tree->Initialize(root), E_FAIL);
  return tree;
}

// After each insertion three kinds of query are compared with the sorted distances to the
// positions still in the tree. The vector positions mirrors those, while nodes also keeps removed
// nodes and so runs ahead of it.
TEST(Tree, NearestNodesEqualBruteForce) {
  const Spaces spaces;
  for (size_t s = 0; s < spaces.all.size(); ++s) {
    const QORPolyPPCartesianProduct& space = *spaces.all[s];
    std::vector<QORPolyPPPositionPtr> positions{space.GetRandomPosition()};
    const auto tree = MakeTree(positions[0]);
    std::vector<QORPolyPPRRTNode*> nodes{tree->GetRoot()};
    for (int i = 0; i < test::Cases(1200); ++i) {
      QORPolyPPRRTNode* node;
      positions.push_back(space.GetRandomPosition());
      // At step i there are i + 1 nodes, so i / 2 is in range and the tree branches in twos.
      // Removed nodes serve as parents, too: node 4 is taken out at i = 3 and gets children at i =
      // 8 and 9.
      ASSERT_EQ(tree->AddConfiguration(positions.back(), nodes[i / 2], &node), S_OK);
      nodes.push_back(node);
      if (i % 5 == 3) {  // a removed node is found no more
        ASSERT_EQ(tree->RemoveNode(*node), S_OK);
        ASSERT_EQ(tree->RemoveNode(*node), S_FALSE);
        positions.pop_back();
      }
      const auto query = space.GetRandomPosition();
      std::vector<double> distances;
      for (const auto& position : positions) distances.push_back(space.Distance(*query, *position, true));
      std::sort(distances.begin(), distances.end());
      // The sixth smallest distance, or the largest while there are fewer: with three positions
      // the index is min(5, 2) = 2. The factor widens it a little so that rounding cannot drop the
      // node that lies right on the radius.
      const double radius = distances[std::min<size_t>(5, distances.size() - 1)] * 1.0001;
      QORPolyPPRRTNode* near[8];  // the nearest one last, behind nulls while the tree is small
      std::vector<QORPolyPPRRTNode*> within;
      ASSERT_EQ(tree->GetNearestNeighbors(query.get(), near, 8), S_OK);
      ASSERT_EQ(tree->GetNearestNeighbors(query.get(), radius, within), S_OK);
      ASSERT_EQ(within.size(),
                std::upper_bound(distances.begin(), distances.end(), radius) - distances.begin());
      for (size_t k = 0; k < 8; ++k) {
        const QORPolyPPRRTNode* const node = near[7 - k];
        // With three positions near[7], near[6] and near[5] are set and near[4] is null, which
        // ends the comparison.
        ASSERT_EQ(node != nullptr, k < distances.size());
        if (!node) break;
        ASSERT_EQ(space.Distance(*query, *node->GetConfiguration(), true), distances[k]) << "space " << s;
      }
      // The search by radius puts the nearest node first, the search by number puts it last.
      ASSERT_EQ(within[0], near[7]);
      ASSERT_EQ(GetNearest(*tree, *query), near[7]);
    }
  }
}

// Searching the parts of an index one after the other gives what the tree finds at once.
TEST(Tree, PartsOfAnIndexAreSearchedOneByOne) {
  // Files the tree's nodes in a second index and searches the two halves below its root in turn.
  // The results have to equal those of the tree's own query over everything.
  const Spaces spaces;
  for (const auto& space : spaces.all) {
    const auto tree = MakeTree(space->GetRandomPosition());
    const unsigned dimension = space->GetImageDimension();
    QORPolyPPRRTNode* nearest = nullptr;
    double distance = HUGE_VAL;
    const auto query = space->GetRandomPosition();
    // A space without an image cannot be filed by coordinates, so there is no part to search and
    // Search has to refuse null.
    if (dimension == 0) {
      EXPECT_EQ(tree->Search(nullptr, query.get(), nearest, 0, distance), E_FAIL);
      continue;
    }
    QORDynamicKDTree index(dimension);
    std::vector<double> image(dimension);
    const auto file = [&](QORPolyPPRRTNode& node) {
      space->GetImage(*node.GetConfiguration(), image.data());
      index.Insert(node, image.data());
    };
    file(*tree->GetRoot());
    for (int i = 0; i < 300; ++i) {
      QORPolyPPRRTNode* node;
      ASSERT_EQ(tree->AddConfiguration(space->GetRandomPosition(), tree->GetRoot(), &node), S_OK);
      file(*node);
    }
    QORPolyPPRRTNode *expected[8], *found[8] = {};
    ASSERT_EQ(tree->GetNearestNeighbors(query.get(), expected, 8), S_OK);
    double distances[8], worst = HUGE_VAL, best = HUGE_VAL;
    // expected[0] is the farthest of the eight nearest, so this radius, widened against rounding,
    // should hold just these eight.
    const double radius = space->Distance(*query, *expected[0]->GetConfiguration(), true) * 1.0001;
    std::deque<QORPolyPPRRT::PPNodeAndDist_st> within;
    // Both rounds share nearest, distance, within, found, distances, worst and best. The second
    // half may therefore only improve on what the first has left, and resetting one of them in
    // between would lose the nodes of the first half.
    for (const int half : {0, 1}) {
      const QORDynamicKDTreeNode* const part = index.GetChild(*index.GetRoot(), half);
      ASSERT_EQ(tree->Search(part, query.get(), nearest, 0, distance), S_OK);
      ASSERT_EQ(tree->Search(part, query.get(), within, radius, 0, best), S_OK);
      ASSERT_EQ(tree->Search(part, query.get(), found, distances, 8, 0, worst), S_OK);
    }
    EXPECT_EQ(nearest, expected[7]);
    EXPECT_EQ(distance, space->Distance(*query, *nearest->GetConfiguration(), true));
    ASSERT_EQ(within.size(), 8u);
    for (int k = 0; k < 8; ++k) {
      EXPECT_EQ(found[k], expected[k]);
      // Here, too, the list by radius runs from near to far and the fixed array from far to near,
      // hence 7 - k.
      EXPECT_EQ(within[7 - k].node, expected[k]);
      EXPECT_EQ(within[7 - k].distance, distances[k]);
    }
    EXPECT_EQ(worst, distances[0]);
    EXPECT_EQ(best, distances[7]);

    // With a bound that no node falls short of, nothing is looked at.
    nearest = nullptr;
    EXPECT_EQ(tree->Search(index.GetRoot(), query.get(), nearest, distance, distance), S_OK);
    EXPECT_EQ(nearest, nullptr);
    EXPECT_EQ(tree->Search(index.GetRoot(), nullptr, nearest, 0, distance), E_INVALIDARG);
  }
}

TEST(Tree, NearestNodesOfUnusualAnglesEqualBruteForce) {
  // A middle angle beyond its usual range means the same as one inside, far from it by its number.
  const Spaces spaces;
  test::Random random(5);
  // Space 2 is the Free world and space 3 has EulerZXZ angles. Either the nodes or the queries get
  // unusual angles, not both, so that the two ranges really meet; the root stays usual in both
  // cases.
  for (const int s : {2, 3})
    for (const bool unusualNodes : {false, true}) {
      const QORPolyPPCartesianProduct& space = *spaces.all[s];
      const auto sample = [&](bool unusual) {
        const auto position = space.GetRandomPosition();
        // The angles are the last three coordinates, so the middle one is second from the end:
        // index 1 where there are three in all.
        if (unusual) (*position)[space.Dimension() - 2] = test::Uniform(random, -QORPI, QORPI);
        return position;
      };
      std::vector positions{sample(false)};
      const auto tree = MakeTree(positions[0]);
      for (int i = 0; i < test::Cases(400); ++i) {
        tree->AddConfiguration(positions.emplace_back(sample(unusualNodes)), tree->GetRoot());
        const auto query = sample(!unusualNodes);
        // Compares pointers, not coordinates: the tree has to return the very position that the
        // scan finds nearest.
        ASSERT_EQ(
            GetNearest(*tree, *query)->GetConfiguration(),
            std::ranges::min(positions, {}, [&](const auto& p) { return space.L2Distance(*query, *p); }));
      }
    }
}

TEST(Tree, RefusesWhatWouldBreakIt) {
  const Spaces spaces;
  const QORPolyPPCartesianProduct& space = *spaces.all[0];
  // The first tree is left without a root on purpose, so that the calls before Initialize can be
  // seen to fail. The other one supplies a node that does not belong to the first.
  const auto tree = QORPolyPPRRT::Create(), other = MakeTree(space.GetRandomPosition());
  QORPolyPPRRTNode *child, *grandchild, *node;
  EXPECT_EQ(tree->AddConfiguration(space.GetRandomPosition(), nullptr, &node), E_FAIL);
  EXPECT_EQ(tree->GetNbAddedConfig(), 0u);
  EXPECT_EQ(tree->GetNearestNeighbor(space.GetRandomPosition().get(), node), E_FAIL);
  // A failed query clears the node, so a caller is not left with an old pointer.
  EXPECT_EQ(node, nullptr);
  EXPECT_EQ(tree->GetNearestNeighbor(nullptr, node), E_FAIL);
  ASSERT_EQ(tree->Initialize(space.CreatePosition({1, 7}, false)), S_OK);
  QORPolyPPRRTNode* const root = tree->GetRoot();
  EXPECT_EQ(tree->AddConfiguration(nullptr, root, &node), E_INVALIDARG);
  // A coordinate that is not a number compares false with everything, so no search could ever
  // order it.
  EXPECT_EQ(tree->AddConfiguration(space.CreatePosition({std::nan("")}, false), root, &node), E_INVALIDARG);
  EXPECT_EQ(tree->AddConfiguration(space.GetRandomPosition(), other->GetRoot(), &node), E_FAIL);
  EXPECT_EQ(tree->AddConfiguration(spaces.all[2]->GetRandomPosition(), root, &node), E_FAIL);
  EXPECT_EQ(tree->GetNearestNeighbor(spaces.all[2]->GetRandomPosition().get(), node), E_FAIL);

  ASSERT_EQ(tree->AddConfiguration(space.CreatePosition({3, 2}, false), root, &child), S_OK);
  // The configuration is already in the tree, which is reported as S_FALSE and not as an error.
  EXPECT_EQ(tree->AddConfiguration(child->GetConfiguration(), root, &node), S_FALSE);
  EXPECT_EQ(tree->RemoveNode(*root), E_FAIL);
  EXPECT_EQ(tree->RemoveNode(*child), S_OK);
  EXPECT_EQ(tree->GetLeafs(), std::vector{root});
  // A grower may still hold the removed node and go on from it.
  ASSERT_EQ(tree->AddConfiguration(space.CreatePosition({2, 9}, false), child, &grandchild), S_OK);
  // Adding below the removed child puts it back under the root: if it had stayed out, the root
  // would still be a leaf, as it was just before.
  EXPECT_EQ(tree->GetLeafs(), std::vector{grandchild});
  EXPECT_EQ(tree->GetLastInsertedNode(), grandchild);
  // A node may not hang from itself, from its own descendant or from a node of another tree. The
  // first two would close a ring that the root no longer reaches.
  for (QORPolyPPRRTNode* parent : {child, grandchild, other->GetRoot()})
    EXPECT_FALSE(child->ChangeParent(parent));
  EXPECT_FALSE(root->ChangeParent(child));
  EXPECT_TRUE(grandchild->ChangeParent(root));
  // Children count from 1. The child that came back is the first and grandchild the second, and
  // index 0 gives null.
  EXPECT_EQ(root->GetChild(2), grandchild);
  EXPECT_EQ(root->GetChild(0), nullptr);
  EXPECT_EQ(child->GetNbChildren(), 0);

  std::vector<double> low(2), high(2);
  double* const box[] = {low.data(), high.data()};
  // The three configurations are (1, 7), (3, 2) and (2, 9), so the box runs from (1, 2) to (3, 9).
  // Its corners are written through the two pointers, which need room for one number per
  // dimension.
  tree->GetMinimalBox(box);
  EXPECT_EQ(low, (std::vector{1.0, 2.0}));
  EXPECT_EQ(high, (std::vector{3.0, 9.0}));
}

TEST(Tree, RewiringKeepsCostsAndStaysATree) {
  Spaces spaces;
  const QORPolyPPCartesianProduct& space = *spaces.all[0];
  test::Random random(3);
  const auto tree = MakeTree(space.GetRandomPosition());
  std::vector<QORPolyPPRRTNode*> nodes{tree->GetRoot()};
  const auto any = [&] { return nodes[test::UniformInt(random, 0, static_cast<int>(nodes.size()) - 1)]; };
  for (int i = 0; i < 2000; ++i) {
    QORPolyPPRRTNode *node, *oldParent;
    ASSERT_EQ(tree->AddConfiguration(space.GetRandomPosition(), any(), &node, test::Uniform(random, 0, 9)),
              S_OK);
    nodes.push_back(node);
    // The pairs are drawn blindly and may name the root, one node twice or a node and its
    // descendant. Whether a change is accepted is not checked here, since the walk below has to
    // hold either way.
    for (int k = 0; k < 5; ++k) tree->Rewire(*any(), *any(), test::Uniform(random, 0, 9), oldParent);
  }
  std::set<const QORPolyPPRRTNode*> reached;  // from the root, so every node has one way to it
  std::vector<const QORPolyPPRRTNode*> open{tree->GetRoot()};
  while (!open.empty()) {
    const QORPolyPPRRTNode* node = open.back();
    open.pop_back();
    // A node met twice would have two parents or lie on a ring; insert reports that, and the walk
    // cannot run forever.
    ASSERT_TRUE(reached.insert(node).second);
    for (const QORPolyPPRRTNode* child : node->GetChildren()) {
      ASSERT_EQ(child->GetParent(), node);
      ASSERT_NEAR(child->GetCostToRoot(), node->GetCostToRoot() + child->GetCostToParent(), 1e-9);
      open.push_back(child);
    }
  }
  // Equal numbers mean that no node was cut off from the root.
  EXPECT_EQ(reached.size(), nodes.size());

  struct NearRoot : QORPolyPPRRT::Visitor {
    std::set<const QORPolyPPRRTNode*> visited;
    // Returning false keeps the visit from going below a node. A node is therefore seen just when
    // its parent costs less than 5, and the root, which has no parent, is seen in any case.
    bool DoVisit(QORPolyPPRRTNode& node) override {
      visited.insert(&node);
      return node.GetCostToRoot() < 5;
    }
  } visitor;
  visitor.Start(*tree);
  for (const QORPolyPPRRTNode* node : nodes)  // costs grow along every way
    ASSERT_EQ(visitor.visited.count(node), !node->GetParent() || node->GetParent()->GetCostToRoot() < 5);
}

TEST(Tree, RandomNodesArePickedByWeight) {
  // With three nodes the weights after each pick are known, and so is how often a node comes next.
  Spaces spaces;
  const QORPolyPPCartesianProduct& space = *spaces.all[0];
  const auto tree = MakeTree(space.GetRandomPosition(), true);
  // The root alone is not offered, so there is nothing to pick yet.
  EXPECT_EQ(tree->GetRandomNode(), nullptr);
  std::map<const QORPolyPPRRTNode*, int> picks;
  for (int i = 0; i < 3; ++i) {
    QORPolyPPRRTNode* node;
    tree->AddConfiguration(space.GetRandomPosition(), tree->GetRoot(), &node);
    picks[node] = 0;
    // Picks 0, 5 and 10 times after the three insertions, so the nodes enter the long run with
    // uneven counts.
    for (int k = 0; k < 5 * i; ++k) ++picks[tree->GetRandomNode()];
  }
  double expected = 0;
  const QORPolyPPRRTNode* watched = picks.begin()->first;
  const int before = picks[watched], draws = 20000;
  for (int i = 0; i < draws; ++i) {
    double total = 0;
    // A node's weight is 1 / (picks + 1). Counts of 0, 1 and 3 give 1, 0.5 and 0.25, in total
    // 1.75, so the node not yet picked comes next with a chance of 1 / 1.75, about 0.57. The
    // chances of the watched node add up to its expected picks.
    for (const auto& [node, count] : picks) total += 1.0 / (count + 1);
    expected += 1.0 / (picks[watched] + 1) / total;
    ++picks[tree->GetRandomNode()];
  }
  // A single draw varies by at most a quarter, so the standard deviation is at most half the root
  // of 20000, about 71. The tolerance of about 566 is eight times that.
  EXPECT_NEAR(picks[watched] - before, expected, 4 * std::sqrt(draws));
}

TEST(Tree, IsWrittenAsJson) {
  Spaces spaces;
  const QORPolyPPCartesianProduct& space = *spaces.all[0];
  test::Random random(8);
  const auto tree = MakeTree(space.CreatePosition({0, 1.5}, false));
  QORPolyPPRRTNode* node;
  tree->AddConfiguration(space.CreatePosition({0.25, 1.75}, false), tree->GetRoot(), &node);
  node->AddFailed(2);
  node->IsOnCSpace(0.4);
  // The larger radius must not replace the 0.4 given before, which is what the text below shows.
  node->IsOnCSpace(0.7);
  EXPECT_EQ(tree->toJson(), R"({
  "Config":[0.000000,1.500000],
  "NbFailed":0,
  "OnContactSpace":false,
  "Radius":0.000000,
  "Children":[
  {
    "Config":[0.250000,1.750000],
    "NbFailed":2,
    "OnContactSpace":true,
    "Radius":0.400000,
    "Children":[]
  }
  ]
}
)");
  // Without its children the root still writes the key, with an empty list.
  EXPECT_NE(tree->GetRoot()->toJSON(false).find("  \"Children\":[]\n}"), std::string::npos);
  std::vector<QORPolyPPRRTNode*> nodes{tree->GetRoot(), node};
  for (int i = 0; i < 300; ++i) {
    tree->AddConfiguration(space.GetRandomPosition(), nodes[test::UniformInt(random, 0, i)], &node);
    nodes.push_back(node);
  }
  const auto document = nlohmann::json::parse(tree->toJson());
  // Pairs each node with its place in the parsed document and walks both together. The pointers
  // into the document stay valid because it is const.
  std::vector<std::pair<const QORPolyPPRRTNode*, const nlohmann::json*>> open{{tree->GetRoot(), &document}};
  size_t count = 0;
  for (; !open.empty(); ++count) {
    // Copies the pair, because pop_back destroys the entry it came from.
    const auto [n, json] = open.back();
    open.pop_back();
    // The text holds six decimals, so the numbers agree just to that accuracy.
    ASSERT_NEAR((*json)["Config"][1].get<double>(), (*n->GetConfiguration())[1], 1e-6);
    ASSERT_EQ((*json)["Children"].size(), n->GetChildren().size());
    for (size_t i = 0; i < n->GetChildren().size(); ++i)
      open.push_back({n->GetChildren()[i], &(*json)["Children"][i]});
  }
  EXPECT_EQ(count, nodes.size());
}

TEST(Tree, ManyThreadsAskAndInsert) {
  Spaces spaces;
  const QORPolyPPCartesianProduct& space = *spaces.all[1];
  const auto tree = MakeTree(space.GetRandomPosition(), true);
  const int each = test::Cases(4000);
  std::vector<std::thread> threads;
  for (unsigned t = 0; t < 4; ++t)
    threads.emplace_back([&, t] {
      // Each thread draws from a generator and a clone of the space of its own, so the random
      // numbers are not shared between threads.
      QORPolyUniformRandomGenerator generator(t, 0);
      const auto own = space.Clone(generator);
      for (int i = 0; i < each; ++i) {
        // Rebuilds the position on the shared space, the one the tree was started with, instead of
        // the thread's clone.
        auto position = zul::MakeShared<QORPolyPPPosition>(space, *own->GetRandomPosition());
        QORPolyPPRRTNode *near = GetNearest(*tree, *position), *node, *oldParent;
        ASSERT_EQ(tree->AddConfiguration(position, near, &node, 1), S_OK);
        // The thread has just added a node, so there is one to pick. The pick may also be a node
        // of another thread, or the new node itself.
        tree->Rewire(*tree->GetRandomNode(), *node, 0.1, oldParent);
      }
    });
  for (std::thread& thread : threads) thread.join();
  // The root is not counted among the added configurations, and no insertion may be lost between
  // threads.
  EXPECT_EQ(tree->GetNbAddedConfig(), 4u * each);
}

}  // namespace
