/*
 * Finds pairs of triangles whose boxes meet without testing all against all. The grid lists
 * triangles by voxel; Add and Remove maintain the lists, FillVoxelGrid fills them from the faces
 * and VoxelGridUpdater follows changes of the meshes. IntersectTriangles gathers candidates from
 * the voxels of a given set and hands pairs with intersecting boxes to an operator. The lists are
 * only a first choice, so the box of a candidate is computed anew from the overlay.
 */
#include "PolyOverlayTriangleVoxelGrid.h"

#include "PolyOverlayElementPass.h"
#include "PolyOverlayTrianglePairOperators.h"
#include "PolyOverlayVoxels.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayFace.h"

namespace PolyOverlay {

namespace {

struct BoxedTriangle {
  Triangle key;
  QORMathBox box;
};

HRESULT Process(const QORPolyBodyOverlay& overlay, const Triangle& first, const Triangle& second,
                TrianglePairOperator& operation) {
  QORPolyOverlayFace* const faces[2] = {overlay.GetFace(first.cellId), overlay.GetFace(second.cellId)};
  const int triangles[2] = {first.triangle, second.triangle};
  return IntersectFaceTriangles(operation, faces, triangles);
}

/// The first failure stays; codes of success are or-ed.
HRESULT Combine(HRESULT result, HRESULT code) {
  // S_OK and S_FALSE give 0 | 1, which is S_FALSE, so a single S_FALSE still shows at the end.
  if (FAILED(result)) return result;
  return FAILED(code) ? code : result | code;
}

}  // namespace

std::vector<std::int64_t> TriangleVoxelGrid::GetVoxelsOfBox(const QORMathBox& box) const {
  std::vector<std::int64_t> voxels;
  int iLow, iHigh, jLow, jHigh, kLow, kHigh;
  GetBoxVoxelRange(_partition, box, iLow, iHigh, jLow, jHigh, kLow, kHigh);
  // The bounds are inclusive: 2 to 3, 5 to 5 and 0 to 2 give 2 * 1 * 3 = 6 voxels.
  for (int k = kLow; k <= kHigh; ++k)
    for (int j = jLow; j <= jHigh; ++j)
      for (int i = iLow; i <= iHigh; ++i) voxels.push_back(_partition.GetVoxelNumber(i, j, k));
  return voxels;
}

std::vector<std::int64_t> TriangleVoxelGrid::GetVoxels(const QORMathBox& box,
                                                       const QORMathPoint corners[3]) const {
  if (_mode == ByBox) return GetVoxelsOfBox(box);
  std::vector<std::int64_t> voxels;
  _intersector.Run(corners[0], corners[1], corners[2], 0, voxels);
  return voxels;
}

void TriangleVoxelGrid::Add(const Triangle& triangle) {
  QORMathBox box;
  QORMathPoint corners[3];
  if (FAILED(AddTriangleToBox(_overlay, triangle, box, nullptr, corners))) return;
  for (const std::int64_t voxel : GetVoxels(box, corners)) _voxels[voxel].push_back(triangle);
}

// Has to run while the triangle still has the position with which it was added, since the voxels
// come from its present box. The whole box is searched in either mode, and voxels that do not list
// the triangle stay as they are.
void TriangleVoxelGrid::Remove(const Triangle& triangle) {
  QORMathBox box;
  if (FAILED(AddTriangleToBox(_overlay, triangle, box))) return;
  for (const std::int64_t voxel : GetVoxelsOfBox(box))
    if (const auto found = _voxels.find(voxel); found != _voxels.end()) {
      // Repeated entries go as well, and an empty list is dropped with its voxel.
      std::erase(found->second, triangle);
      if (found->second.empty()) _voxels.erase(found);
    }
}

// The set need not be in the grid. Two of its triangles that are in the grid come up there in both
// orders, and `pairwise` adds one more call for them.
HRESULT TriangleVoxelGrid::IntersectTriangles(const KeySet<Triangle>& triangles,
                                              TrianglePairOperator& operation, bool pairwise) const {
  std::vector<BoxedTriangle> set;
  std::vector<std::int64_t> voxels;
  QORMathBox whole;
  for (const Triangle& key : triangles) {
    QORMathBox box;
    QORMathPoint corners[3];
    if (const HRESULT code = AddTriangleToBox(_overlay, key, box, nullptr, corners); FAILED(code))
      return code;
    const std::vector<std::int64_t> own = GetVoxels(box, corners);
    voxels.insert(voxels.end(), own.begin(), own.end());
    whole.AddInside(box);
    set.push_back({key, box});
  }

  HRESULT result = S_OK;
  if (pairwise)
    for (std::size_t i = 0; i < set.size(); ++i)
      for (std::size_t j = i + 1; j < set.size(); ++j)
        if (set[i].box.IsIntersecting(set[j].box))
          result = Combine(result, Process(_overlay, set[i].key, set[j].key, operation));

  // The candidates are copied out, so the loop does not depend on the lists while the operator
  // runs. A triangle found in many voxels comes up once.
  std::vector<Triangle> candidates;
  SortUnique(voxels);
  for (const std::int64_t voxel : voxels)
    if (const auto found = _voxels.find(voxel); found != _voxels.end())
      candidates.insert(candidates.end(), found->second.begin(), found->second.end());
  SortUnique(candidates);
  for (const Triangle& candidate : candidates) {
    QORMathBox box;
    // Unlike a triangle of the set, a candidate whose box cannot be computed is skipped without a
    // failure. The box around the whole set spares distant candidates the inner loop.
    if (FAILED(AddTriangleToBox(_overlay, candidate, box)) || !box.IsIntersecting(whole)) continue;
    for (const BoxedTriangle& own : set) {
      if (own.key == candidate || !own.box.IsIntersecting(box)) continue;
      const HRESULT code = Process(_overlay, candidate, own.key, operation);
      result = Combine(result, code);
      if (FAILED(code)) return result;
    }
  }
  return result;
}

void FillVoxelGrid(const QORPolyBodyOverlay& overlay, TriangleVoxelGrid& grid, FaceFilter filter) {
  ForEachFace(overlay, filter, [&](QORPolyOverlayFace* face) {
    for (const int triangle : QORIPolyMeshTriangleIterator(*face->mesh)) grid.Add(Triangle(face, triangle));
    return S_OK;
  });
}

void VoxelGridUpdater::ReactToAddTriangle(QORPolyOverlayFace* face, int triangle) {
  _grid.Add(Triangle(face, triangle));
}

void VoxelGridUpdater::PrepareToRemoveTriangle(QORPolyOverlayFace* face, int triangle) {
  _grid.Remove(Triangle(face, triangle));
}

// This only adds. Entries in voxels that the triangle has left are sorted out by the box test in
// IntersectTriangles, and repeated ones when the candidates are made unique.
void VoxelGridUpdater::ReactToUpdateTriangle(QORPolyOverlayFace* face, int, int triangle, int, int) {
  _grid.Add(Triangle(face, triangle));
}

void VoxelGridUpdater::ReactToTriangleChange(QORPolyOverlayFace* face, int triangle) {
  _grid.Add(Triangle(face, triangle));
}

}  // namespace PolyOverlay
