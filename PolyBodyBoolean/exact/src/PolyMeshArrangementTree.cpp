#include "PolyMeshArrangementTree.h"

#include <cmath>

#include "PolyForEachRange.h"

namespace Poly::MeshArrangement {

TriangleTree::TriangleTree(int size, const GetCorners& getCorners, ThreadMode mode) {
  if (size == 0) return;
  std::vector<QORMathBox> boxes(size);
  const auto forEach = [&](const auto& body) {
    ForEachRange(
        boxes.size(), 4096,
        [&](std::size_t begin, std::size_t end, unsigned) {
          for (std::size_t t = begin; t < end; ++t) body(static_cast<int>(t));
        },
        mode);
  };
  forEach([&](int t) {
    const auto [a, b, c] = getCorners(t);
    boxes[t] = {a, b, c};
  });
  QORMathBox around;
  for (const QORMathBox& box : boxes) around.AddInside(box);
  _middle = around.GetLow() * 0.5 + around.GetHigh() * 0.5;
  double radius = 0;
  for (int axis = 0; axis < 3; ++axis)
    radius = std::max(radius, 0.5 * around.GetHigh()[axis] - 0.5 * around.GetLow()[axis]);
  _scale = std::ldexp(1.0, -std::ilogb(radius));

  std::vector<QORBVHItem> items(size);
  forEach([&](int t) { items[t] = {ToFrame(boxes[t].GetLow(), boxes[t].GetHigh()), t + 1}; });
  _tree = zul::SharedPtr<QORBVHTree>::Attach(QORBVHTree::New(std::move(items), LeafSize, 0.0, mode));
}

QORPolyBoxf TriangleTree::ToFrame(const QORMathPoint& low, const QORMathPoint& high) const {
  QORPolyBoxf box;
  for (int axis = 0; axis < 3; ++axis) {
    // The subtraction rounds, the scaling at most where it underflows.
    box.low[axis] = QORPolyBoxf::RoundDown(std::nextafter((low[axis] - _middle[axis]) * _scale, -HUGE_VAL));
    box.high[axis] = QORPolyBoxf::RoundUp(std::nextafter((high[axis] - _middle[axis]) * _scale, HUGE_VAL));
  }
  return box;
}

}  // namespace Poly::MeshArrangement
