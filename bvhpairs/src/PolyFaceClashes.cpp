#include "PolyFaceClashes.h"

#include <atomic>
#include <cmath>

#include "PolyDescendPairs.h"
#include "QORPolyBVHAttribute.h"

namespace {

/// Triangles of a leaf. One leaf meets several others in a row, and is placed only once for them.
struct PlacedLeaf : PolyPlacedTriangles {
  const QORBVHNodeConst* leaf = nullptr;

  void Fill(const QORBVHTree& tree, const QORBVHNodeConst& node, const QORMathTransformation& placement) {
    if (leaf == &node) return;
    leaf = &node;
    Clear();
    const QORIPolyMesh& mesh = *node.GetAttribute()->CastAsPolyAttribute()->GetSurface(true)->CastToTriMesh();
    for (const QORBVHItem& item : tree.GetItems(node)) Add(mesh, item.number, placement);
  }
};

/// What one stretch of the descent finds, and the memory that it works in.
struct Part : PolyFaceClashes {
  PlacedLeaf first, second;
  PolyTriangleClashes triangles;
};

}  // namespace

double PolyPlacedBody::GetReach() const {
  const QORPolyBoxf& box = GetRoot().GetBox();
  double reach = placement.GetVector().Norm();
  for (int axis = 0; axis < 3; ++axis)
    reach += placement.GetMatrix().GetColumn(axis + 1).Norm() *
             std::max(std::abs(box.low[axis]), std::abs(box.high[axis]));
  return reach;
}

QORMathTransformation PolyPlacedBody::GetCellPlacement() const {
  const QORMathTransformation* position = GetRoot().GetAttribute()->CastAsPolyAttribute()->GetPosition();
  return position ? placement * *position : placement;
}

HRESULT PolyFaceClashes::Find(const PolyPlacedBody& first, const PolyPlacedBody& second, Detail detail,
                              Poly::ThreadMode mode, std::vector<PolyFaceClashes>& parts) {
  QORMathTransformation worldToFirst;
  if (FAILED(first.placement.ComputeInverse(worldToFirst))) return E_INVALIDARG;
  // Boxes are compared in the frame of the first tree, triangles in the world. Both are rounded on the way:
  // the margin makes sure that no two triangles that touch in the world are lost.
  const QORMath3x3Matrix& back = worldToFirst.GetMatrix();
  const double stretch = back.GetColumn(1).Norm() + back.GetColumn(2).Norm() + back.GetColumn(3).Norm();
  const double margin = PolyPlacedBody::Rounding * stretch * (first.GetReach() + second.GetReach());
  if (!std::isfinite(margin)) return E_INVALIDARG;
  const QORMathTransformation secondToFirst =
      first.placement == second.placement ? QORMathTransformation() : worldToFirst * second.placement;
  const Poly::BoxOverlap overlap(margin, &secondToFirst);

  const QORMathTransformation placeFirst = first.GetCellPlacement(), placeSecond = second.GetCellPlacement();
  std::atomic<bool> stop = false;
  const auto mayMeet = [&](const QORBVHNodeConst& a, const QORBVHNodeConst& b) {
    return !stop.load(std::memory_order_relaxed) && overlap(a, b);
  };
  const auto testLeaves = [&](const QORBVHNodeConst& a, const QORBVHNodeConst& b, Part& part) {
    if (stop.load(std::memory_order_relaxed)) return;
    ++part.nbCouples;
    const std::size_t nbSegments = part.segments.size();
    bool clash = detail == BoxesOnly;
    if (!clash) {
      part.first.Fill(first.tree, a, placeFirst);
      part.second.Fill(second.tree, b, placeSecond);
      clash = part.triangles.Find(part.first, part.second, detail == AllSegments ? &part.segments : nullptr);
      part.nbTrianglePairs = part.triangles.GetNbTrianglePairs();
    }
    if (!clash) return;
    part.couples.push_back({&a, &b, part.segments.size() - nbSegments});
    if (detail == AnyClash) stop = true;
  };
  for (Part& part : Poly::DescendPairs<Part>(first.GetRoot(), second.GetRoot(), mayMeet, testLeaves, mode))
    parts.push_back(std::move(part));
  return S_OK;
}
