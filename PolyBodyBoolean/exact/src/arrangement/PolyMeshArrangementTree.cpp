#include "PolyMeshArrangementTree.h"

#include <algorithm>
#include <cfloat>
#include <cmath>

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
  _middle = box.GetLow() * 0.5 + box.GetHigh() * 0.5;
  double size = DBL_MIN;  // the scale has to stay finite
  for (int axis = 0; axis < 3; ++axis)
    size = std::max(size, 0.5 * box.GetHigh()[axis] - 0.5 * box.GetLow()[axis]);
  _scale = std::ldexp(1.0, -std::ilogb(size));

  auto items = LargeArray<QORBVHItem>(triangles.Size(), mode);
  ForEachIndex(items.size(), mode, [&](int t) {
    const QORMathBox around(triangles.Corner(t, 0), triangles.Corner(t, 1), triangles.Corner(t, 2));
    items[t] = {ToFrame(around.GetLow(), around.GetHigh()), t + 1};
  });
  if (!LeaveOutApart(triangles, items, mode)) _tree = Plant(std::move(items), mode);
}

bool TriangleTree::LeaveOutApart(const MeshAccess& triangles, const std::vector<QORBVHItem>& items,
                                 ThreadMode mode) {
  if (triangles.origins.empty() || triangles.dropsHidden) return false;
  const auto count = [&](char origin) { return std::ranges::count(triangles.origins, origin); };
  const auto ofFirst = count(MeshAccess::FirstMesh), ofSecond = count(MeshAccess::SecondMesh);
  const std::size_t most = std::max(ofFirst, ofSecond);
  if (2 * most < items.size()) return false;
  const char origin = ofFirst >= ofSecond ? MeshAccess::FirstMesh : MeshAccess::SecondMesh;

  ReserveLarge(_apart, most, mode);
  std::vector<QORBVHItem> others;
  ReserveLarge(others, items.size() - most, mode);
  for (const QORBVHItem& item : items)
    (triangles.origins[item.number - 1] == origin ? _apart : others).push_back(item);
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
  return nbMet > Many * NbSamples;
}

void TriangleTree::PlantApart(ThreadMode mode) const {
  if (!_apart.empty()) _treeOfApart.Get([&] { return Plant(_apart, mode); });
}

const QORBVHTree* TriangleTree::GetTreeOfApart() const {
  const auto* const tree = _treeOfApart.Peek();
  return tree ? tree->get() : nullptr;
}

QORPolyBoxf TriangleTree::ToFrame(const QORMathPoint& low, const QORMathPoint& high) const {
  // All triangles lie between -2 and 2. The margin covers the roundings, of which that to a float is the
  // largest.
  const auto bound = [this](double coordinate, int axis, double outwards) {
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
