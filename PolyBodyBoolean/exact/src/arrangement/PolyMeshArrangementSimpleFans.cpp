/*
 * Finds the points of a mesh whose triangles go around them exactly once. All threads first hang
 * the corners into one linked list per point, and only when that is done are the lists walked and
 * each fan examined. An empty isAsked means all points; those not asked for or without triangles
 * yield false.
 */
#include "PolyMeshArrangementSimpleFans.h"

#include <atomic>

#include "PolyIndexLoops.h"
#include "PolyMeshArrangementMeshAccess.h"
#include "PolyTriangleFan.h"
#include "PolyUnsetArray.h"

namespace Poly::MeshArrangement {

std::vector<char> FindSimpleFans(const MeshAccess& mesh, ThreadMode mode, const std::vector<char>& isAsked) {
  // The corners at each point as a list; corner k of triangle t is 3 t + k.
  std::vector<int> first = LargeArray(mesh.points.size(), mode, -1);
  UnsetArray<int> next = LargeUnsetArray<int>(3 * mesh.corners.size(), mode);
  ForEachIndex(mesh.Size(), mode, [&](int t) {
    for (int k = 0; k < 3; ++k)
      if (const int point = mesh.corners[t][k]; isAsked.empty() || isAsked[point])
        next[3 * t + k] = std::atomic_ref(first[point]).exchange(3 * t + k, std::memory_order_relaxed);
  });

  std::vector<char> isSimple(mesh.points.size());
  const auto examine = [&](std::size_t begin, std::size_t end, unsigned) {
    TriangleFan fan;
    for (std::size_t point = begin; point < end; ++point) {
      if (first[point] < 0) continue;
      fan.Clear();
      for (int corner = first[point]; corner >= 0; corner = next[corner])
        fan.Add(mesh.corners[corner / 3][(corner + 1) % 3], mesh.corners[corner / 3][(corner + 2) % 3]);
      isSimple[point] = fan.GoesAroundOnce(mesh.points, mesh.points[point]);
    }
  };
  ForEachRange(isSimple.size(), GeometryGrain, examine, mode);
  return isSimple;
}

}  // namespace Poly::MeshArrangement
