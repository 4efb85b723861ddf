/*
 * Joins triangles into patches across bars where exactly two compatible triangles meet, and lists
 * the other bars as singular. Run does both in one pass over the vertices, then hands the set
 * roots to CollectPatches, which builds the patches, sorts them by height and maps triangles to
 * patch numbers.
 */
#include "FPOffsetPatchQuery.h"

#include <algorithm>
#include <tuple>

#include "PolyDisjointSets.h"
#include "PolyExceptionHR.h"
#include "PolyIndexLoops.h"
#include "PolySmallVector.h"
#include "QORIPolyMeshTriangleIterator.h"

namespace Poly::FPOffset {

void PatchQuery::Run(ThreadMode mode) {
  DisjointSets sets(_mesh.GetMaxTriangleIndex() + 1);
  // A bar is looked at from its smaller vertex.
  _singularBars =
      Gather<Bar>(_mesh.GetMaxVertexIndex() + 1, mode, [&](int vertex, std::vector<Bar>& singular) {
        struct Link {
          int other, triangle, direction;
          auto operator<=>(const Link&) const = default;
        };
        QORRawCollint triangles;
        if (FAILED(_mesh.GetTriangleNeighborsOfVertex(vertex, triangles))) return;
        SmallVector<Link, 16> links;
        for (const int triangle : triangles) {
          int corners[3];
          ThrowIfFailed(_mesh.GetTriangle(triangle, corners));
          const auto k = std::find(corners, corners + 3, vertex) - corners;
          for (const int direction : {1, -1})
            if (const int other = corners[(k + 3 + direction) % 3]; other > vertex)
              links.push_back({other, triangle, direction});
        }
        std::sort(links.begin(), links.end());
        for (const Link *first = links.begin(), *end = first; first != links.end(); first = end) {
          while (end != links.end() && end->other == first->other) ++end;
          // A single link or three and more make the bar singular. Neighbours that run along it in
          // opposite ways, as in an evenly oriented surface, pass -(1 * -1) = 1 to AreCompatible,
          // those that run the same way -1.
          if (end - first == 2 &&
              AreCompatible(first[0].triangle, first[1].triangle, -first[0].direction * first[1].direction))
            sets.Unite(first[0].triangle, first[1].triangle);
          else
            singular.emplace_back(vertex, first->other);
        }
      });
  CollectPatches(sets.FindAll());
}

void PatchQuery::AddTriangleToPatch(Patch& patch, int triangle) const {
  int corners[3];
  QORMathPoint p[3];
  ThrowIfFailed(_mesh.GetTriangle(triangle, corners));
  ThrowIfFailed(_mesh.GetTrianglePoints(triangle, p[0], p[1], p[2]));
  // Twice the area. It is added first because the assignment below replaces the whole patch and
  // carries only this sum over.
  patch.areaSum += ((p[1] - p[0]) ^ (p[2] - p[0])).Norm();
  for (int k = 0; k < 3; ++k)
    if (!patch.refTriangle ||
        std::tie(p[k].z, p[k].y, p[k].x, corners[k]) <
            std::tie(patch.lowest.z, patch.lowest.y, patch.lowest.x, patch.lowestVertex))
      patch = {triangle, corners[k], p[k], patch.areaSum};
}

void PatchQuery::CollectPatches(const std::vector<int>& roots) {
  _patches.clear();
  _patchOf.assign(roots.size(), NoPatch);
  for (const int triangle : QORIPolyMeshTriangleIterator(_mesh)) {
    // A root must be visited before the rest of its set, which looks up the patch number here.
    if (roots[triangle] == triangle) {
      _patchOf[triangle] = static_cast<int>(_patches.size());
      _patches.emplace_back();
    }
    AddTriangleToPatch(_patches[_patchOf[roots[triangle]]], triangle);
  }
  std::sort(_patches.begin(), _patches.end(), [](const Patch& a, const Patch& b) {
    return std::tie(a.lowest.z, a.refTriangle) < std::tie(b.lowest.z, b.refTriangle);
  });
  // Sorting has made the numbers stale. The roots are renumbered first, then pass their number on
  // to their sets.
  for (int patch = 0; patch < std::ssize(_patches); ++patch)
    _patchOf[roots[_patches[patch].refTriangle]] = patch;
  for (const int triangle : QORIPolyMeshTriangleIterator(_mesh))
    _patchOf[triangle] = _patchOf[roots[triangle]];
}

}  // namespace Poly::FPOffset
