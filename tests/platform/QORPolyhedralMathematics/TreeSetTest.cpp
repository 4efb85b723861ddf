/*
 * Applies random changes to a set of placed trees and compares it with a set built anew from a
 * simple model. The model keeps the objects in the order of adding, and a map their active state.
 * Sets are compared by the boxes of their leaves, keyed by object number, and not by the shape of
 * the tree above. Further cases check that refused input leaves the set as it was, and which
 * changes reach an observer.
 */
#include <gtest/gtest.h>

#include <map>

#include "QORBVHTreeSet.h"
#include "QORBVHTreeSetObserver.h"
#include "RandomCases.h"

namespace {

using Tree = zul::SharedPtr<QORBVHTree>;

QORMathTransformation RandomPosition(test::Random& random) {
  const auto vector = [&] {
    return QORMathVector{test::Uniform(random, -50, 50), test::Uniform(random, -50, 50),
                         test::Uniform(random, -50, 50)};
  };
  // The rotation, about a line through the origin, is applied first and the shift after it.
  return QORMathTransformation(vector()) *
         QORMathTransformation(test::Uniform(random, -3, 3), QORMathLine({}, vector()));
}

/// The object numbers of the leaves, while checking that each box encloses those below.
void Collect(const QORBVHTreeSet& set, const QORBVHNodeConst& node, std::map<int, QORPolyBoxf>& leaves) {
  if (node.IsLeaf()) leaves[set.GetObjectId(node)] = node.GetBox();
  QORPolyBoxf children;
  for (const QORBVHNodeConst& child : node.GetChildren()) {
    children.AddInside(child.GetBox());
    Collect(set, child, leaves);
  }
  // The box must equal the union of its children's boxes, not just hold it, so a box left too
  // large after a move or removal is noticed.
  EXPECT_TRUE(node.IsLeaf() || children == node.GetBox());
}
std::map<int, QORPolyBoxf> Leaves(const QORBVHTreeSet& set) {
  std::map<int, QORPolyBoxf> leaves;
  // Attach takes over the reference that GetTree hands out. An empty set gives null and hence an
  // empty map.
  const Tree tree = Tree::Attach(set.GetTree());
  if (tree) Collect(set, *tree->GetRoot(), leaves);
  return leaves;
}

TEST(TreeSet, StaysWhatASetBuiltAfreshWouldBe) {
  test::Random random(8);
  const QORPolyBoxf cube(QORMathBox({0, 0, 0}, {1, 2, 3}));
  const Tree box = Tree::Attach(QORBVHTree::New({{cube, 1}}, 1));
  // A tree without items, which has no root.
  const Tree nothing = Tree::Attach(QORBVHTree::New({}, 1));

  for (int round = 0; round < test::Cases(100); ++round) {
    QORBVHTreeSet set;
    std::vector<std::pair<int, QORMathTransformation>> model;  // in the order of adding
    // Entries outlive a removal, which does no harm because adding sets them to true again.
    std::map<int, bool> active;
    for (int step = 0; step < 60; ++step) {
      // With 21 numbers, changes hit objects already there as often as absent ones are tried.
      const int id = test::UniformInt(random, -10, 10);
      const auto known =
          std::find_if(model.begin(), model.end(), [&](auto& object) { return object.first == id; });
      // Serves as the result expected from calls on this object and as a condition: S_FALSE is 1,
      // thus true when the object is absent, and S_OK is 0.
      const HRESULT absent = known == model.end() ? S_FALSE : S_OK;
      const QORMathTransformation position = RandomPosition(random);
      switch (test::UniformInt(random, 0, 5)) {
        case 0:
        case 1:
          // A number in use is refused, and the old object keeps its position.
          EXPECT_EQ(set.AddTree(id, box.get(), &position), absent ? S_OK : E_INVALIDARG);
          if (absent) model.push_back({id, position}), active[id] = true;
          break;
        case 2:
          EXPECT_EQ(set.RemoveTree(id), absent);
          if (!absent) model.erase(known);
          break;
        case 3:
          EXPECT_EQ(set.DesactivateTree(id), absent);
          active[id] = false;
          break;
        default:
          EXPECT_EQ(set.ModifyTreePosition(id, position), absent);
          if (!absent) known->second = position;
      }
      // Comparing after every seventh step lets several changes pile up in between.
      if (step % 7) continue;

      QORBVHTreeSet fresh;
      std::vector<int> ids;
      for (const auto& [object, where] : model) {
        fresh.AddTree(object, box.get(), &where);
        ids.push_back(object);
        const QORBVHNodeConst* leaf = set.GetObjectNode(object);
        ASSERT_TRUE(leaf);
        EXPECT_EQ(set.GetTree(*leaf), box.get());
        EXPECT_EQ(set.GetPosition(*leaf), where);
        EXPECT_EQ(set.IsActivated(*leaf), active[object]);
      }
      // The numbers come in the order of adding, which moves must not alter and which an object
      // added again joins at the end.
      EXPECT_EQ(set.GetObjectIds(), ids);
      EXPECT_EQ(Leaves(set), Leaves(fresh));
    }
    // An empty tree is accepted, but without a box it gets no node. The number 100 is outside the
    // range drawn above.
    EXPECT_EQ(set.AddTree(100, nothing.get()), S_OK);
    EXPECT_EQ(set.GetObjectNode(100), nullptr);

    // A copy goes its own way.
    const std::unique_ptr<QORBVHTreeSet> copy = set.Copy();
    const auto before = Leaves(set);
    EXPECT_EQ(Leaves(*copy), before);
    // Moves the objects in the copy, which must leave the boxes of the first set alone.
    for (const auto& [object, where] : model) copy->ModifyTreePosition(object, where * where);
    EXPECT_EQ(Leaves(set), before);
  }
}

TEST(TreeSet, BadInputChangesNothing) {
  const Tree box = Tree::Attach(QORBVHTree::New({{QORPolyBoxf(QORMathBox({0, 0, 0}, {1, 2, 3})), 1}}, 1));
  QORBVHTreeSet set;
  EXPECT_EQ(set.GetTree(), nullptr);
  // The second shift is finite as a double but overflows the floats of the boxes.
  const QORMathTransformation bad(QORMathVector(std::nan(""), 0, 0)), tooFar(QORMathVector(1e300, 0, 0));
  EXPECT_TRUE(FAILED(set.AddTree(1, nullptr)));
  // A refused object must not occupy its number: adding number 1 below still gives S_OK.
  EXPECT_TRUE(FAILED(set.AddTree(1, box.get(), &bad)));
  // Its boxes have a size that fits a float, but together they have not.
  const QORMathBox low({-3e38, 0, 0}, {-2e38, 1, 1}), high({2e38, 0, 0}, {3e38, 1, 1});
  // Each box is 1e38 wide, but together they span 6e38, above the largest float of about 3.4e38.
  const Tree wide = Tree::Attach(QORBVHTree::New({{QORPolyBoxf(low), 1}, {QORPolyBoxf(high), 2}}, 1));
  EXPECT_TRUE(FAILED(set.AddTree(1, wide.get())));
  EXPECT_EQ(set.AddTree(1, box.get()), S_OK);
  EXPECT_TRUE(FAILED(set.ModifyTreePosition(1, bad)));
  EXPECT_TRUE(FAILED(set.ModifyTreePosition(1, tooFar)));
  // Both refused moves left the box where the tree itself has it.
  EXPECT_EQ(Leaves(set)[1], box->GetRoot()->GetBox());
  // An object added without a position has no transformation, rather than an identity.
  EXPECT_EQ(set.GetTransformation(*set.GetObjectNode(1)), nullptr);
}

TEST(TreeSet, TellsItsObserversOfChanges) {
  struct Log : QORBVHTreeSetObserver {
    std::string text;
    void OnObjectChanged(int id) override { text += "changed " + std::to_string(id) + "; "; }
    void OnObjectActivated(int id) override { text += "on " + std::to_string(id) + "; "; }
    void OnObjectDeactivated(int id) override { text += "off " + std::to_string(id) + "; "; }
    void OnAllObjectsActivated() override { text += "all on; "; }
  } log;
  const Tree box = Tree::Attach(QORBVHTree::New({{QORPolyBoxf(QORMathBox({0, 0, 0}, {1, 2, 3})), 1}}, 1));
  QORBVHTreeSet set;
  set.AddTree(1, box.get());
  set.AddTree(2, box.get());
  // Registered after the two additions, which therefore leave no trace in the text.
  set.RegisterObserver(&log);
  set.ModifyTreePosition(2, {});
  set.DesactivateTree(1);
  set.ActivateTree(1);
  // There is no object 3, so nothing is told.
  set.ModifyTreePosition(3, {});
  // Gives a single message for the whole set, even though both objects are active already.
  set.ActivateAll();
  set.UnregisterObserver(&log);
  set.RemoveTree(2);
  EXPECT_EQ(log.text, "changed 2; off 1; on 1; all on; ");
}

}  // namespace
