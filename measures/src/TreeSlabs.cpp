/*
 * Fits a slab to each tree node, a normal with the lowest and highest height along it, to bound
 * flat content more tightly than a box. Leaves are fitted to their triangle corners in the body's
 * position, inner nodes to the boxes and slabs of their children. GetReach then combines box and
 * slab into one bound for a given direction.
 */
#include "TreeSlabs.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "PolyForEachRange.h"
#include "TreeContent.h"

namespace {

// Each axis takes the box side that lies farther along v: with low (-1, -1, 0), high (2, 3, 1) and
// v (1, -1, 0) the reach is 2 + 1 = 3.
double GetBoxReach(const QORPolyBoxf& box, const QORMathVector& v) {
  double reach = 0;
  for (int axis = 0; axis < 3; ++axis) reach += v[axis] * (v[axis] > 0 ? box.high[axis] : box.low[axis]);
  return reach;
}

class SlabMaker {
 public:
  explicit SlabMaker(const QORBVHTree& tree)
      : _tree(tree), _position(GetBodyPosition(tree)), _slabs(tree.GetNbNodes()), _areas(_slabs.size()) {}

  std::vector<QORBVHSlab> Make() {
    // Each leaf writes only its own slab and area, so the ranges do not depend on one another.
    Poly::ForEachRange(_slabs.size(), 256, [this](std::size_t begin, std::size_t end, unsigned) {
      for (std::size_t i = begin; i < end; ++i)
        if (_tree.GetNode(static_cast<int>(i)).IsLeaf()) FitLeaf(static_cast<int>(i));
    });
    // Going backwards relies on children having higher numbers than their parent, whose fit reads
    // their finished areas and slabs.
    for (int i = _tree.GetNbNodes() - 1; i >= 0; --i)
      if (!_tree.GetNode(i).IsLeaf()) FitToChildren(i);
    return std::move(_slabs);
  }

 private:
  void FitLeaf(int i) {
    const QORBVHNodeConst& node = _tree.GetNode(i);
    const QORIPolyMesh* const mesh = GetMesh(node);
    if (!mesh) return;
    std::vector<QORMathPoint> corners;
    corners.reserve(3 * _tree.GetItems(node).size());
    for (const QORBVHItem& item : _tree.GetItems(node)) {
      QORMathPoint triangle[3];
      if (FAILED(mesh->GetTrianglePoints(item.number, triangle[0], triangle[1], triangle[2]))) return;
      for (QORMathPoint& corner : triangle) corner = _position * corner;
      // The cross product is twice as long as the triangle's area.
      AddNormal((triangle[1] - triangle[0]) ^ (triangle[2] - triangle[0]), _areas[i]);
      corners.insert(corners.end(), triangle, triangle + 3);
    }
    QORBVHSlab& slab = Open(i);
    for (const QORMathPoint& corner : corners) {
      const double height = slab.normal * corner.ToVector();
      slab.low = std::min(slab.low, height), slab.high = std::max(slab.high, height);
    }
  }

  void FitToChildren(int i) {
    const auto children = _tree.GetNode(i).GetChildren();
    for (const QORBVHNodeConst& child : children) AddNormal(_areas[_tree.GetIndex(child)], _areas[i]);
    QORBVHSlab& slab = Open(i);
    for (const QORBVHNodeConst& child : children) {
      const QORBVHSlab& inner = _slabs[_tree.GetIndex(child)];
      // The lowest height is the negated reach along the opposite normal: for heights from 2 to 5
      // that reach is -2, which gives 2.
      slab.low = std::min(slab.low, -GetReach(child.GetBox(), inner, -slab.normal));
      slab.high = std::max(slab.high, GetReach(child.GetBox(), inner, slab.normal));
    }
  }

  QORBVHSlab& Open(int i) {
    constexpr double Infinite = std::numeric_limits<double>::infinity();
    // The range starts inverted, so the first height sets both ends. The area must be summed up
    // before, as it gives the normal.
    return _slabs[i] = {_areas[i].Normalized(), Infinite, -Infinite};
  }

  const QORBVHTree& _tree;
  const QORMathTransformation _position;
  std::vector<QORBVHSlab> _slabs;
  std::vector<QORMathVector> _areas;
};

}  // namespace

const std::vector<QORBVHSlab>& GetSlabs(const QORBVHTree& tree) {
  return tree.GetSlabs([&] { return SlabMaker(tree).Make(); });
}

double GetReach(const QORPolyBoxf& box, const QORBVHSlab& slab, const QORMathVector& v) {
  // Along the slab's normal it is the tighter one, across it the box.
  const double along = v * slab.normal;
  // Along a normal (0, 0, 1) with heights 2 to 3 in a box from 0 to 10, v equal to the normal
  // gives 3 here and 10 from the box alone; the smaller bound holds.
  const double limit = along * (along > 0 ? slab.high : slab.low);
  return std::min(GetBoxReach(box, v), limit + GetBoxReach(box, v - slab.normal * along));
}
