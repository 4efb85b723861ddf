/*
 * Finds the objects of one scene, or of two, that may meet. PolyFittedScenes puts a box around
 * each object, turned with the body where it has a fitted tree, and builds fitted trees of the
 * scenes over these boxes. PolyVisitMeetingObjects instead takes each object of the first scene
 * down the tree of the other and hands the close pairs to a visitor.
 */
#include "PolyMeetingObjects.h"

#include <algorithm>

#include "PolyFitBodies.h"
#include "QORPolyBVHAttribute.h"

using Poly::Clashes::PolyFittedTree;

namespace {

/// How far the boxes of a body's triangles reach beyond these: by its sag, mostly.
double GetInflation(const QORBVHTree& tree) {
  // Judges by a single sample, the first triangle of the first leaf, whose corners AppendCorners
  // puts in front. A triangle that ends at 5 in a box that ends at 5.25 gives 0.25; the result is
  // not below 0.
  const QORBVHNodeConst* leaf = tree.GetRoot();
  while (!leaf->IsLeaf()) leaf = leaf->GetChild(1);
  const QORBVHItem& item = tree.GetItems(*leaf)[0];
  std::vector<QORMathPoint> corners;
  Poly::Clashes::AppendCorners(*leaf, corners);
  const QORMathBox triangle(corners[0], corners[1], corners[2]);
  double inflation = 0.0;
  for (int axis = 0; axis < 3; ++axis)
    inflation = std::max({inflation, triangle.GetLow()[axis] - item.box.low[axis],
                          item.box.high[axis] - triangle.GetHigh()[axis]});
  return inflation;
}

/// The corners of a box around an object, in the frame of its tree: that of the body where it has a fitted
/// one.
std::array<QORMathPoint, 8> GetBoxCorners(const QORBVHTree& tree) {
  const QORBVHNodeConst& root = *tree.GetRoot();
  const QORPolyBVHAttribute* const attribute = QORPolyBVHAttribute::Get(root);
  const PolyFittedTree* const fitted =
      attribute && attribute->GetPolyBody() ? Poly::Clashes::GetFittedTree(tree) : nullptr;
  const QORMathBox straight(root.GetBox());
  QORMathPoint center = straight.GetBoxCenter();
  QORMathVector sides[3] = {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}};
  QORMathVector half = straight.GetDiagonal() / 2;
  if (fitted) {
    const PolyFittedTree::Box& box = fitted->GetBox(root);
    const double inflation = GetInflation(tree);
    center = box.center;
    // The fitted box encloses the bare triangles only, so it is widened by what their own boxes
    // add.
    half = box.half + QORMathVector(inflation, inflation, inflation);
    std::copy(box.axes, box.axes + 3, sides);
  }
  std::array<QORMathPoint, 8> corners;
  // Each bit of i picks a side along one axis: i = 5, binary 101, is high on axes 0 and 2 and low
  // on axis 1.
  for (int i = 0; i < 8; ++i) {
    corners[i] = center;
    for (int axis = 0; axis < 3; ++axis)
      corners[i] += sides[axis] * (i >> axis & 1 ? half[axis] : -half[axis]);
  }
  return corners;
}

}  // namespace

// The callback given to boxes reads corners, which are right only once the body below has filled
// them. It also captures this, so a Scene has to stay where it was constructed.
PolyFittedScenes::Scene::Scene(const QORBVHTreeSet& set)
    : corners(set.GetNbObjects()),
      boxes(*set.BorrowTree(), [this](const QORBVHNodeConst& leaf, std::vector<QORMathPoint>& triangles) {
        // Fitted boxes are made of triangles.
        const std::array<QORMathPoint, 8>& box = corners[leaf.GetTree().GetItems(leaf)[0].number];
        triangles.insert(triangles.end(), box.begin(), box.end());
        // Points are taken in threes: the eight corners and the first once more make nine, or
        // three triangles.
        triangles.push_back(box[0]);
      }) {
  constexpr double Rounding = 1e-14;
  const QORBVHTree& tree = *set.BorrowTree();
  const QORMathBox around(tree.GetRoot()->GetBox());
  // A scene centred 900 from the origin with a diagonal of 100 gets 1e-11.
  rounding = Rounding * (around.GetBoxCenter().ToVector().Norm() + around.GetDiagonal().Norm());
  const std::vector<int> ids = set.GetObjectIds();
  const auto place = [&](std::size_t i, std::size_t, unsigned) {
    const QORBVHNodeConst* const object = set.GetObjectNode(ids[i]);
    if (!object) return;
    // Filed under the number of the object's item, by which the callback looks it up, and not
    // under i. Each call writes only the slot of its own object.
    std::array<QORMathPoint, 8>& placed = corners[tree.GetItems(*object)[0].number];
    placed = GetBoxCorners(*set.GetTree(*object));
    for (QORMathPoint& corner : placed) corner = set.GetPosition(*object) * corner;
  };
  // Ranges of one, since place handles just its first index and ignores the second argument.
  Poly::ForEachRange(ids.size(), 1, place);
}

// Without a second scene the first is paired with itself and its rounding counts twice. The pair
// is built from both scenes, so they must be declared before it.
PolyFittedScenes::PolyFittedScenes(const QORBVHTreeSet& first, const QORBVHTreeSet* second)
    : _first(first),
      _second(second ? std::optional<Scene>(std::in_place, *second) : std::nullopt),
      _pair(_first.boxes, _second ? _second->boxes : _first.boxes, {},
            _first.rounding + (_second ? _second->rounding : _first.rounding)) {}

HRESULT PolyVisitMeetingObjects(
    const QORBVHTreeSet& first, const QORBVHTreeSet* second,
    const std::function<bool(const QORBVHNodeConst&, const QORBVHNodeConst&)>& areClose,
    const std::function<HRESULT(const QORBVHNodeConst&, const QORBVHNodeConst&)>& visit) {
  const QORBVHTree &tree = *first.BorrowTree(), &other = second ? *second->BorrowTree() : tree;
  std::vector<const QORBVHNodeConst*> left;
  std::vector<std::pair<int, const QORBVHNodeConst*>> found;  // by the place of the object in its scene
  for (const int id : first.GetObjectIds()) {
    const QORBVHNodeConst* const object = first.GetObjectNode(id);
    if (!object) continue;
    const int place = tree.GetItems(*object)[0].number;
    found.clear();
    left.assign(1, other.GetRoot());
    while (!left.empty()) {
      const QORBVHNodeConst& node = *left.back();
      left.pop_back();
      const int number = node.IsLeaf() ? other.GetItems(node)[0].number : 0;
      // Within one scene only mates with a higher number pass, so objects 3 and 5 are paired once,
      // from 3, and none with itself. areClose is asked about inner nodes too: a false there drops
      // all objects below.
      if ((node.IsLeaf() && !second && number <= place) || !areClose(*object, node)) continue;
      if (node.IsLeaf()) found.emplace_back(number, &node);
      for (const QORBVHNodeConst& child : node.GetChildren()) left.push_back(&child);
    }
    // Makes the order of the visits independent of the walk through the tree.
    std::ranges::sort(found);
    // Any code but S_OK, even another success, ends the search and is returned.
    for (const auto& [unused, mate] : found)
      if (const HRESULT code = visit(*object, *mate); code != S_OK) return code;
  }
  return S_OK;
}
