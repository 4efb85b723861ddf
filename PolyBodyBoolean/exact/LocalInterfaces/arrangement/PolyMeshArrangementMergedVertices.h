#pragma once

#include <vector>

#include "PolyMeshArrangementVertexKey.h"
#include "PolyThreadMode.h"
#include "QORMathPoint.h"

namespace Poly::MeshArrangement {

struct MeshAccess;

/// The vertices that the triangles have met, each exact point once, in an order that no thread changes.
///
/// Where many elements meet, two triangles may know one point under different keys, which would leave a
/// crack. So keys only save work: what counts is that points with the same nearest doubles are compared
/// exactly.
struct MergedVertices {
  MergedVertices(const MeshAccess& mesh, std::vector<VertexKey> met, ThreadMode mode);

  std::vector<VertexKey> keys;          ///< the smallest one of each point
  std::vector<QORMathPoint> positions;  ///< the nearest doubles
  std::vector<int> numbers;             ///< for each key that was met, its place in the two above
};

/// Returns the nearest doubles for the points that the keys name.
std::vector<QORMathPoint> RoundPoints(const MeshAccess& mesh, const std::vector<VertexKey>& keys,
                                      ThreadMode mode);

}  // namespace Poly::MeshArrangement
