/*
 * Builds a bounding volume tree over the triangles, with float boxes in a frame that is centred
 * and scaled to the mesh. If one of two input meshes has at least half of the triangles, its items
 * are kept apart in a plain array and only the others are planted, unless samples show that this
 * prunes badly. The tree of those kept apart is built on request.
 */
#include "PolyMeshArrangementTree.h"

#include <algorithm>
#include <cfloat>
#include <cmath>
#include <iterator>

#include "PolyIndexLoops.h"
#include "PolyMeshArrangementMeshAccess.h"

namespace Poly::MeshArrangement {

namespace {

zul::SharedPtr<QORBVHTree> Plant(std::vector<QORBVHItem> items, ThreadMode mode) {
  return zul::SharedPtr<QORBVHTree>::Attach(
      QORBVHTree::New(std::move(items), TriangleTree::LeafSize, 0.0, mode));
}

}  // namespace

TriangleTree::TriangleTree(const MeshAccess& triangles, ThreadMode mode) {
  if (triangles.Size() == 0) return;
  QORMathBox box(triangles.points[0], triangles.points[0]);
  for (const QORMathPoint& point : triangles.points) box.AddInside(point);
  // Halving before adding keeps the sum from overflowing with huge coordinates.
  _middle = box.GetLow() * 0.5 + box.GetHigh() * 0.5;
  double size = DBL_MIN;  // the scale has to stay finite
  for (int axis = 0; axis < 3; ++axis)
    size = std::max(size, 0.5 * box.GetHigh()[axis] - 0.5 * box.GetLow()[axis]);
  // A power of two changes only the exponent, and brings the larger half extent to between 1 and
  // 2: a size of 5 has the exponent 2, so the scale is 0.25 and the result 1.25.
  _scale = std::ldexp(1.0, -std::ilogb(size));

  if (LeaveOutApart(triangles, mode)) return;
  auto items = LargeArray<QORBVHItem>(triangles.Size(), mode);
  ForEachIndex(items.size(), mode, [&](int t) { items[t] = MakeItem(triangles, t); });
  _tree = Plant(std::move(items), mode);
}

QORBVHItem TriangleTree::MakeItem(const MeshAccess& triangles, int t) const {
  const QORMathBox around(triangles.Corner(t, 0), triangles.Corner(t, 1), triangles.Corner(t, 2));
  // Numbers in the tree start at 1, so whoever reads an item has to subtract 1 to get the
  // triangle.
  return {ToFrame(around.GetLow(), around.GetHigh()), t + 1};
}

// Returns false if the constructor still has to plant all triangles. After true, the tree holds
// only the smaller part, or is null if there is none.
bool TriangleTree::LeaveOutApart(const MeshAccess& triangles, ThreadMode mode) {
  if (triangles.origins.empty() || triangles.dropsHidden) return false;
  const auto count = [&](char origin) { return std::ranges::count(triangles.origins, origin); };
  const auto ofFirst = count(MeshAccess::FirstMesh), ofSecond = count(MeshAccess::SecondMesh);
  if (2 * std::max(ofFirst, ofSecond) < triangles.Size()) return false;
  const char origin = ofFirst >= ofSecond ? MeshAccess::FirstMesh : MeshAccess::SecondMesh;

  _apart = LargeUnsetArray<QORBVHItem>(triangles.Size(), mode);
  auto others =
      Gather<QORBVHItem>(triangles.Size(), GeometryGrain, mode, [&](int t, std::vector<QORBVHItem>& found) {
        _apart[t] = MakeItem(triangles, t);
        if (triangles.origins[t] == origin) return;
        found.push_back(_apart[t]);
        // The item was copied for the tree before this empties its box. The entry stays, so that
        // the index in _apart is still the triangle, and PlantApart skips it.
        for (int axis = 0; axis < 3; ++axis) _apart[t].box.low[axis] = HUGE_VALF;
      });
  if (others.empty()) return true;
  _tree = Plant(std::move(others), mode);
  if (!DoBoxesPruneBadly()) return true;
  _apart.clear();
  return false;
}

bool TriangleTree::DoBoxesPruneBadly() const {
  constexpr std::size_t NbSamples = 128, Many = 8;  // a small triangle meets one leaf or two
  std::size_t nbMet = 0;
  for (std::size_t i = 0; i < NbSamples; ++i) {
    const QORPolyBoxf& box = _apart[i * _apart.size() / NbSamples].box;
    VisitLeaves(*_tree, box, [&](const QORBVHNodeConst&) {
      ++nbMet;
      return false;
    });
  }
  // This is an average over the samples: more than 8 * 128 = 1024 leaves met in all is too many.
  return nbMet > Many * NbSamples;
}

void TriangleTree::PlantApart(ThreadMode mode) const {
  const auto plant = [&] {
    std::vector<QORBVHItem> items;
    std::ranges::copy_if(_apart, std::back_inserter(items),
                         [](const QORBVHItem& item) { return !item.box.IsEmpty(); });
    return Plant(std::move(items), mode);
  };
  if (!_apart.empty()) _treeOfApart.Get(plant);
}

// Stays null until PlantApart has built the tree, and also if nothing was kept apart.
const QORBVHTree* TriangleTree::GetTreeOfApart() const {
  const auto* const tree = _treeOfApart.Peek();
  return tree ? tree->get() : nullptr;
}

QORPolyBoxf TriangleTree::ToFrame(const QORMathPoint& low, const QORMathPoint& high) const {
  // All triangles lie between -2 and 2. The margin covers the roundings, of which that to a float is the
  // largest.
  const auto bound = [this](double coordinate, int axis, double outwards) {
    // Clamping to 4 lets callers pass bounds as large as DBL_MAX: they still lie beyond all
    // triangles and fit into a float.
    const double x = std::clamp((coordinate - _middle[axis]) * _scale, -4.0, 4.0);
    return static_cast<float>(x + outwards * (std::fabs(x) * (2 * FLT_EPSILON) + FLT_MIN));
  };
  QORPolyBoxf box;
  for (int axis = 0; axis < 3; ++axis) {
    box.low[axis] = bound(low[axis], axis, -1);
    box.high[axis] = bound(high[axis], axis, 1);
  }
  return box;
}

}  // namespace Poly::MeshArrangement
