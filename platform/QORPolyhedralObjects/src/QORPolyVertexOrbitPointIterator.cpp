/*
 * Walks the points at which faces meet the vertex and numbers them by orbit. Each point starts as
 * a set of its own; sets join when they lie on the same face, or when neighbouring uses of an edge
 * on their faces have the same orbit.
 */
#include "QORPolyVertexOrbitPointIterator.h"

#include <algorithm>

#include "PolyDisjointSets.h"
#include "PolyMap.h"
#include "QORPolyEdge.h"
#include "QORPolyVertexEdgeIterator.h"
#include "QORPolyVertexFacetNeighborhoodIterator.h"

QORPolyVertexOrbitPointIterator::QORPolyVertexOrbitPointIterator(const QORPolyVertex* vertex) {
  Poly::DisjointSets orbits;
  QORMapOfPtrToInt stepOfFace;
  for (QORPolyVertexFacetNeighborhoodIterator point(vertex); !point.End(); ++point) {
    _steps.push_back({point.GetFace(), point.GetSurfaceVertex(), 0});
    const int step = orbits.Add();
    if (stepOfFace.Insert(point.GetFace(), step) == S_FALSE)
      orbits.Unite(*stepOfFace.Find(point.GetFace()), step);
  }
  for (QORPolyVertexEdgeIterator edge(vertex); !edge.End(); ++edge) {
    const auto uses = edge.GetEdge()->GetUses();
    for (std::size_t i = 1; i < uses.size(); ++i) {
      const int *one = stepOfFace.Find(uses[i - 1].face), *other = stepOfFace.Find(uses[i].face);
      if (one && other && uses[i - 1].orbit == uses[i].orbit) orbits.Unite(*one, *other);
    }
  }
  int count = 0;
  // This reads the number of a set's root, so the root must be the earliest step of its set.
  for (int i = 0; i < orbits.Size(); ++i)
    _steps[i].orbit = orbits.Find(i) == i ? ++count : _steps[orbits.Find(i)].orbit;
  std::ranges::stable_sort(_steps, {}, &Step::orbit);
}
