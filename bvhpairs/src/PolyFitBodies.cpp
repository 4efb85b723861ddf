/*
 * Prepares two placed bodies for a search by fitted boxes, which lie along axes of their own. Each
 * tree gets a fitted one made from the corners of its triangles, and FitBodies joins the two with
 * the motion between them and a margin for errors. It returns nothing where a placement is not
 * rigid enough or a leaf is unfit, so callers need another way to prune.
 */
#include "PolyFitBodies.h"

#include <algorithm>
#include <cmath>

#include "QORIPolyMesh.h"
#include "QORPolyBVHAttribute.h"

using namespace Poly::Clashes;

namespace {

/// How far the matrix is from keeping lengths and angles.
double GetDistortion(const QORMathTransformation& placement) {
  // For a rigid motion the products of the columns are 1 on the diagonal and 0 elsewhere. A
  // scaling by 2 gives 4 on the diagonal, thus a distortion of 3.
  const QORMath3x3Matrix& matrix = placement.GetMatrix();
  double largest = 0.0;
  for (int i = 1; i <= 3; ++i)
    for (int j = i; j <= 3; ++j)
      largest = std::max(largest, std::abs(matrix.GetColumn(i) * matrix.GetColumn(j) - (i == j ? 1.0 : 0.0)));
  return largest;
}

const QORIPolyMesh* GetMesh(const QORBVHNodeConst& leaf) {
  const QORPolyBVHAttribute* const attribute = QORPolyBVHAttribute::Get(leaf);
  const QORPolyFace* const face = attribute ? attribute->GetOwnerFace() : nullptr;
  return face && attribute->GetParentPolyBodyAttribute() ? face->GetMesh() : nullptr;
}

}  // namespace

// Appends three corners for each item, in the order of the items and in the frame of the body. The
// leaf must be one for which GetMesh finds a mesh.
void Poly::Clashes::AppendCorners(const QORBVHNodeConst& leaf, std::vector<QORMathPoint>& corners) {
  const QORIPolyMesh& mesh = *GetMesh(leaf);
  const QORMathTransformation* const own =
      QORPolyBVHAttribute::Get(leaf)->GetParentPolyBodyAttribute()->GetPosition();
  for (const QORBVHItem& item : leaf.GetTree().GetItems(leaf)) {
    QORMathPoint triangle[3];
    mesh.GetTrianglePoints(item.number, triangle[0], triangle[1], triangle[2]);
    for (const QORMathPoint& corner : triangle) corners.push_back(own ? *own * corner : corner);
  }
}

const PolyFittedTree* Poly::Clashes::GetFittedTree(const QORBVHTree& tree) {
  return tree.GetFittedTree([&]() -> std::shared_ptr<const PolyFittedTree> {
    for (int i = 0; i < tree.GetNbNodes(); ++i) {
      const QORBVHNodeConst& node = tree.GetNode(i);
      if (node.IsLeaf() && (!GetMesh(node) || tree.GetItems(node).size() > PolyFittedTree::LeafSize))
        return nullptr;
    }
    return std::make_shared<PolyFittedTree>(tree, AppendCorners);
  });
}

std::optional<PolyFittedPair> Poly::Clashes::FitBodies(const PolyPlacedBody& first,
                                                       const PolyPlacedBody& second) {
  constexpr double LargestDistortion = 1e-9;
  const double distortion = GetDistortion(first.placement) + GetDistortion(second.placement);
  QORMathTransformation fromWorld;
  if (!(distortion <= LargestDistortion) || FAILED(first.placement.ComputeInverse(fromWorld))) return {};
  const PolyFittedTree *const a = GetFittedTree(first.root.GetTree()), *const b = GetFittedTree(
                                                                           second.root.GetTree());
  if (!a || !b) return {};
  QORMathTransformation toFirst;
  // Equal placements cancel out, so the product and its rounding are spared.
  if (first.placement != second.placement) toFirst = fromWorld * second.placement;

  // The bounds take the motion for rigid, and are found in other frames than the one that triangles are
  // placed in.
  constexpr double Rounding = 1e-14, ErrorByDistortion = 4;
  QORMathBox around(first.root.GetBox());
  around.AddInside(toFirst * QORMathBox(second.root.GetBox()).GetBoxCenter());
  // Spans both boxes and the way between them, to bound an error that grows with distance: a
  // distortion of 1e-9 at size 100 adds 4e-7 to the margin.
  const double size = around.GetDiagonal().Norm() + QORMathBox(second.root.GetBox()).GetDiagonal().Norm();
  double margin = ErrorByDistortion * distortion * size;
  for (const PolyPlacedBody* const body : {&first, &second})
    margin += body->GetRounding() + Rounding * body->GetCellPlacement().GetVector().Norm();
  if (!std::isfinite(margin)) return {};
  return PolyFittedPair(*a, *b, toFirst, margin);
}
