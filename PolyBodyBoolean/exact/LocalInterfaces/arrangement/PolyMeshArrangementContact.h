#pragma once

#include <cstdint>

#include "PolyMeshArrangementVertexKey.h"
#include "QORPolyIntersectionPoint.h"

namespace Poly::MeshArrangement {

struct MeshAccess;

/// How two triangles meet, beyond what they share as neighbours: in one point, along a segment, or, lying in
/// one plane, in an area with three to six corners. It holds no coordinate.
struct Contact {
  int first, second;  ///< the triangles of side 0 and side 1
  std::uint8_t count;
  QORPolyIntersectionPoint points[6];

  bool IsOverlap() const { return count > 2; }
  int GetSide(int triangle) const { return triangle == first ? 0 : 1; }
  int GetOther(int triangle) const { return triangle == first ? second : first; }
  /// The edge of one side's triangle that holds two of the points, or -1.
  int GetCommonEdge(int side, int i, int j) const {
    const int edges = points[i].GetEdges(side) & points[j].GetEdges(side);
    return edges ? edges >> 1 : -1;  // 1, 2, 4: edge 0, 1, 2
  }
  /// The key of one of the points, the same from both sides.
  VertexKey MakePointKey(const MeshAccess& mesh, int i) const;
};

}  // namespace Poly::MeshArrangement
