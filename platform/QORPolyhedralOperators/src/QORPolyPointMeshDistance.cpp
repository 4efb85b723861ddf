/*
 * Finds the point of a mesh nearest to a given point, over a prepared tree of boxes or over a
 * plain list of triangles. Both ways show triangles to a Nearest, which keeps the best so far and
 * tells which boxes can still matter. The Accelerator copies the corners when it is made, so a
 * search in it never goes back to the mesh, and later changes of the mesh do not reach it.
 */
#include "QORPolyPointMeshDistance.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>

#include "PolyFittedTree.h"
#include "QORAssert.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyMathGeoDistanceUtil.h"
#include "QORPolyPointMeshDistanceAccelerator.h"

namespace {

using Accelerator = QORPolyPointMeshDistanceAccelerator;
using Result = QORPolyPointMeshDistance::Result;

using Poly::Clashes::PolyFittedTree;

constexpr int LeafSize = 4;

/// Nearly all searches look at fewer triangles. One that has seen more is among long slanted ones, such as
/// the fan of a round end, which all share their boxes along the axes. From then on it asks for boxes that
/// fit.
constexpr int OrdinarySearch = 32;

/// The nearest of the triangles that it was shown.
class Nearest {
 public:
  explicit Nearest(const QORMathPoint& point) : _point(point) {}

  // No point in the box is nearer than this. For a box from 0 to 2 on each axis and the point (5,
  // 1, -1) the gaps are 3, 0 and 1, which gives 10; a point inside gets 0.
  double GetSquareDistance(const QORPolyBoxf& box) const {
    double square = 0;
    for (int axis = 0; axis < 3; ++axis) {
      const double gap = std::max({box.low[axis] - _point[axis], _point[axis] - box.high[axis], 0.0});
      square += gap * gap;
    }
    return square;
  }
  /// The same for a turned box. What rounding can add to it is taken off.
  double GetSquareDistance(const PolyFittedTree::Box& box) const {
    constexpr double Rounding = 1e-14;
    const QORMathVector way = _point - box.center;
    // The margin grows with the coordinates, as their rounding does. Without it a bound could
    // exceed the true distance and drop the nearest triangle.
    const double margin =
        Rounding * (_point.ToVector().Norm() + box.center.ToVector().Norm() + box.half.Norm());
    double square = 0;
    for (int axis = 0; axis < 3; ++axis) {
      const double gap = std::max(std::abs(box.axes[axis] * way) - box.half[axis] - margin, 0.0);
      square += gap * gap;
    }
    return square;
  }
  /// Whether something at that squared distance can still win, or tie.
  bool IsInReach(double square) const {
    // The slack lets ties through in spite of rounding, and Consider then settles them. Until a
    // triangle is accepted, _square is infinite and everything is in reach.
    constexpr double Rounding = 1 - 1e-12;
    return square * Rounding <= _square;
  }

  bool HasSeenMany() const { return _nbSeen > OrdinarySearch; }

  void Consider(int triangle, const QORMathPoint (&corners)[3]) {
    ++_nbSeen;
    const auto on =
        QORPolyMathGeoDistanceUtil::ClosestPoint(_point, QORPolyMathGeoDistanceUtil::TriangleData(corners));
    const double square = _point.SquareDistanceTo(on.point);
    // At equal distance the smaller number wins, so that the order of visits does not decide. A
    // NaN fails both comparisons and is passed over.
    if (!(square < _square || (square == _square && triangle < _best.triangle))) return;
    _square = square;
    _best = {triangle, 0, on.point, {on.weights[0], on.weights[1], on.weights[2]}};
  }

  HRESULT Deliver(Result& result) const {
    // Still 0 if no triangle was accepted, as for an empty list.
    if (_best.triangle == 0) return E_FAIL;
    result = _best;
    result.distance = std::sqrt(_square);
    return S_OK;
  }

 private:
  QORMathPoint _point;
  double _square = std::numeric_limits<double>::infinity();
  Result _best;
  int _nbSeen = 0;  ///< triangles
};

}  // namespace

std::unique_ptr<Accelerator> Accelerator::New(const QORIPolyMesh& mesh) {
  std::vector<int> triangles;
  for (const int triangle : QORIPolyMeshTriangleIterator(mesh)) triangles.push_back(triangle);
  return New(mesh, triangles);
}

std::unique_ptr<Accelerator> Accelerator::New(const QORIPolyMesh& mesh, std::span<const int> triangles) {
  std::unique_ptr<Accelerator> accelerator(new Accelerator);
  accelerator->_triangles.reserve(triangles.size());
  std::vector<QORBVHItem> items;
  items.reserve(triangles.size());
  for (const int number : triangles) {
    Triangle triangle{{}, number};
    auto& [a, b, c] = triangle.corners;
    if (FAILED(mesh.GetTrianglePoints(number, a, b, c))) return nullptr;
    QORMathBox box(a, a);
    box.AddInside(b);
    box.AddInside(c);
    // The item carries the index into _triangles, not the number in the mesh: triangles 12 and 40
    // become items 0 and 1. Both lists must therefore grow together.
    items.push_back({QORPolyBoxf(box), static_cast<int>(items.size())});
    accelerator->_triangles.push_back(triangle);
  }
  accelerator->_tree = zul::SharedPtr<QORBVHTree>::Attach(QORBVHTree::New(std::move(items), LeafSize));
  if (!accelerator->_tree) return nullptr;
  return accelerator;
}

const PolyFittedTree& Accelerator::GetFittedTree() const {
  return *_tree->GetFittedTree([this] {
    return std::make_shared<const PolyFittedTree>(
        *_tree, [this](const QORBVHNodeConst& leaf, std::vector<QORMathPoint>& corners) {
          // A box is convex, so one that holds the three corners holds the whole triangle.
          for (const QORBVHItem& item : _tree->GetItems(leaf)) {
            const auto& triangle = _triangles[item.number].corners;
            corners.insert(corners.end(), std::begin(triangle), std::end(triangle));
          }
        });
  });
}

HRESULT QORPolyPointMeshDistance::Run(const QORMathPoint& point, const Accelerator& accelerator,
                                      Result& result) const {
  result = {};
  if (!point.IsFinite()) return E_INVALIDARG;
  const QORBVHTree& tree = *accelerator._tree;
  if (!tree.GetRoot()) return E_FAIL;

  // Depth first, the nearer child before the farther one. The tree is balanced, so few nodes wait.
  struct Waiting {
    const QORBVHNodeConst* node;
    double square;
  };
  std::array<Waiting, 256> stack;
  Waiting* top = stack.data();
  *top++ = {tree.GetRoot(), 0.0};
  Nearest nearest(point);
  // Both values are lower bounds, so the larger one is as well, and it prunes more. Leaves do
  // without the fitted box, since their triangles are tested one by one.
  const auto getSquareDistance = [&](const QORBVHNodeConst& node) {
    const double square = nearest.GetSquareDistance(node.GetBox());
    if (node.IsLeaf() || !nearest.HasSeenMany() || !nearest.IsInReach(square)) return square;
    return std::max(square, nearest.GetSquareDistance(accelerator.GetFittedTree().GetBox(node)));
  };
  while (top != stack.data()) {
    const Waiting next = *--top;
    // The best may have improved since this node was put on the stack.
    if (!nearest.IsInReach(next.square)) continue;
    if (next.node->IsLeaf()) {
      for (const QORBVHItem& item : tree.GetItems(*next.node)) {
        const Accelerator::Triangle& triangle = accelerator._triangles[item.number];
        if (nearest.IsInReach(nearest.GetSquareDistance(item.box)))
          nearest.Consider(triangle.number, triangle.corners);
      }
      continue;
    }
    Waiting* const first = top;
    for (const QORBVHNodeConst& child : next.node->GetChildren()) {
      QOR_ASSERT(top != stack.data() + stack.size());
      *top++ = {&child, getSquareDistance(child)};
    }
    // Only the nearest child is moved to the top, to be taken next: squares 1, 9, 4 become 4, 9,
    // 1.
    std::iter_swap(top - 1, std::min_element(first, top, [](const Waiting& a, const Waiting& b) {
                     return a.square < b.square;
                   }));
  }
  return nearest.Deliver(result);
}

HRESULT QORPolyPointMeshDistance::Run(const QORMathPoint& point, const QORIPolyMesh& mesh,
                                      std::span<const int> triangles, Result& result) const {
  result = {};
  if (!point.IsFinite()) return E_INVALIDARG;
  Nearest nearest(point);
  // A triangle given twice changes nothing; one that cannot be read ends the search, with the
  // result left empty.
  for (const int triangle : triangles) {
    QORMathPoint corners[3];
    if (FAILED(mesh.GetTrianglePoints(triangle, corners[0], corners[1], corners[2]))) return E_INVALIDARG;
    nearest.Consider(triangle, corners);
  }
  return nearest.Deliver(result);
}
