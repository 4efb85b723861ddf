#include "PolyFaceClashes.h"

#include <atomic>
#include <cmath>

#include "PolyDescendPairs.h"
#include "QORIPolyMesh.h"
#include "QORPolyBVHAttribute.h"
#include "QORPolyBoxBoxIterator.h"
#include "QORPolyTriangleClashSegment.h"
#include "QORPolyTriangleIntersector.h"

namespace {

/// Triangles of a leaf, as they are placed.
struct PlacedTriangles {
  std::vector<QORMathPoint> corners;  ///< three a triangle
  std::vector<QORMathBox> boxes;

  template <class IsWanted>
  void Fill(const QORBVHTree& tree, const QORBVHNodeConst& leaf, const QORMathTransformation& placement,
            const IsWanted& isWanted) {
    corners.clear();
    boxes.clear();
    const QORIPolyMesh& mesh = *leaf.GetAttribute()->CastAsPolyAttribute()->GetSurface(true)->CastToTriMesh();
    for (const QORBVHItem& item : tree.GetItems(leaf)) {
      if (!isWanted(item.box)) continue;
      QORMathPoint a, b, c;
      mesh.GetTrianglePoints(item.number, a, b, c);
      corners.insert(corners.end(), {placement * a, placement * b, placement * c});
      boxes.emplace_back(corners.end()[-3], corners.end()[-2], corners.end()[-1]);
    }
  }
};

/// What one stretch of the descent finds, and the memory that it works in.
struct Part : PolyFaceClashes {
  PlacedTriangles first, second;
  QORPolyBoxBoxIterator pairs;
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
    return overlap(a, b) && !stop.load(std::memory_order_relaxed);
  };
  const auto testLeaves = [&](const QORBVHNodeConst& a, const QORBVHNodeConst& b, Part& part) {
    if (stop.load(std::memory_order_relaxed)) return;
    ++part.nbCouples;
    const std::size_t nbSegments = part.segments.size();
    bool clash = detail == BoxesOnly;
    if (!clash) {
      part.first.Fill(first.tree, a, placeFirst,
                      [&](const QORPolyBoxf& box) { return overlap(box, b.GetBox()); });
      part.second.Fill(second.tree, b, placeSecond,
                       [&](const QORPolyBoxf& box) { return overlap(a.GetBox(), box); });
      QORPolyTriangleIntersector intersector{QORPolyExactArithmetic(QORPolyExactArithmetic::Floating)};
      for (part.pairs.Init(part.first.boxes, part.second.boxes); !part.pairs.IsDone(); part.pairs.Next()) {
        int i, j;
        part.pairs.GetCurrentPair(i, j);
        ++part.nbTrianglePairs;
        const QORPolyTriangleClashSegment found(&part.first.corners[3 * i], &part.second.corners[3 * j],
                                                intersector);
        clash |= found.IsIntersecting();
        if (clash && detail != AllSegments) break;
        if (const QORMathPoint* ends = found.GetSegment()) part.segments.push_back({ends[0], ends[1]});
      }
    }
    if (!clash) return;
    part.couples.push_back({&a, &b, part.segments.size() - nbSegments});
    if (detail == AnyClash) stop = true;
  };
  for (Part& part : Poly::DescendPairs<Part>(first.GetRoot(), second.GetRoot(), mayMeet, testLeaves, mode))
    parts.push_back(std::move(part));
  return S_OK;
}
