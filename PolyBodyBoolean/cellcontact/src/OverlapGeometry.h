#pragma once

#include <span>

#include "FaceOverlapQuery.h"
#include "PolyOverlayKeySet.h"

/// What all queries together have found on one face about its contact with another cell.
struct QORPolyCellContactTriangleOverlap::OverlapMergeResult {
  /// A stretch between two points, the lower one first. With a count it bounds the covered part, which lies
  /// on its left (+1) or right (-1); without one the cells only touch along it.
  struct OverlapBar {
    int first, second;
    int count;
  };

  QORPolyOverlayFace* face = nullptr;
  std::vector<PolyOverlay::CellContact::ContactPoint> points;   ///< sorted, each once
  std::vector<OverlapBar> bars;                                 ///< sorted, each once
  PolyOverlay::KeySet<PolyOverlay::Triangle> coveredTriangles;  ///< wholly or in part
};

namespace PolyOverlay::CellContact {

using TriangleOverlap = QORPolyCellContactTriangleOverlap;

/// Adds up what the queries have found, so that borders between covered triangles vanish.
void MergeFaceOverlapSide(const std::vector<TriangleOverlap::FaceOverlapQuery>& queries, const CellPair& pair,
                          int side, TriangleOverlap::OverlapMergeResult& merged);

/// Makes the meshes of what is covered, with their borders, and the curves. In the frame of the overlay.
HRESULT BuildOverlapGeo(const TriangleOverlap& overlap, const TriangleOverlap::OverlapMergeResult& merged,
                        OverlapContactGeo& geometry);

/// Three points of a merge result, by their places there.
using PointTriple = std::array<int, 3>;

/// The next step of `BuildOverlapGeo`: triangles that are covered wholly, and pieces of the others.
HRESULT BuildOverlapMesh(const TriangleOverlap::OverlapMergeResult& merged,
                         std::span<const QORPolyOverlayTriangle* const> wholeTriangles,
                         std::span<const PointTriple> pieces, OverlapContactGeo& geometry);

}  // namespace PolyOverlay::CellContact
