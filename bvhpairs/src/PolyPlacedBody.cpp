/*
 * Answers questions about a tree placed in the world: what cells it holds, where their meshes lie,
 * how large rounding errors get, and how to compare its boxes with those of another. The first
 * leaf speaks for the whole tree, so its leaves should share one body position and kind of cell.
 */
#include "PolyPlacedBody.h"

#include <cmath>

#include "QORPolyBVHAttribute.h"

using namespace Poly::Clashes;

namespace {

const QORPolyBVHAttribute* GetFirstLeaf(const QORBVHNodeConst& root) {
  const QORBVHNodeConst* node = &root;
  while (!node->IsLeaf()) node = node->GetChild(1);
  return QORPolyBVHAttribute::Get(*node);
}

}  // namespace

int PolyPlacedBody::GetCellDimension() const {
  const QORPolyBVHAttribute* const leaf = GetFirstLeaf(root);
  const QORPolyCell* const cell = leaf ? leaf->GetOwnerCell() : nullptr;
  return cell ? cell->GetDimension() : -1;
}

QORMathTransformation PolyPlacedBody::GetCellPlacement() const {
  const QORMathTransformation* const position =
      GetFirstLeaf(root)->GetParentPolyBodyAttribute()->GetPosition();
  return position ? placement * *position : placement;
}

double PolyPlacedBody::GetRounding() const {
  const QORPolyBoxf& box = root.GetBox();
  // With no motion and a box from -3 to 2 on each axis, reach is 9 and the result 9e-14.
  double reach = placement.GetVector().Norm();  // no coordinate of the placed body is larger
  for (int axis = 0; axis < 3; ++axis)
    reach += placement.GetMatrix().GetColumn(axis + 1).Norm() *
             std::max(std::abs(box.low[axis]), std::abs(box.high[axis]));
  return 1e-14 * reach;
}

std::optional<Poly::BoxOverlap> PolyPlacedBody::GetOverlap(const PolyPlacedBody& other,
                                                           double tolerance) const {
  QORMathTransformation fromWorld;
  if (FAILED(placement.ComputeInverse(fromWorld))) return {};
  // Boxes are compared in the frame of this tree, elements in the world. Both are rounded on the way.
  const QORMath3x3Matrix& back = fromWorld.GetMatrix();
  // Rounding errors arise in the world but the margin applies in this tree's frame, so they are
  // scaled by a bound on what the inverse does to lengths.
  const double stretch = back.GetColumn(1).Norm() + back.GetColumn(2).Norm() + back.GetColumn(3).Norm();
  double margin = stretch * (GetRounding() + other.GetRounding());
  if (tolerance > 0) margin += tolerance * fromWorld.GetLargestStretch();
  if (!std::isfinite(margin)) return {};
  const QORMathTransformation fromOther =
      placement == other.placement ? QORMathTransformation() : fromWorld * other.placement;
  return Poly::BoxOverlap(margin, &fromOther);
}
