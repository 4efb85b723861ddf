/*
 * Thins the boundary of a planar polygon by dropping corners that lie close enough to the bar
 * replacing them. The loops are first copied out as vertex numbers with positions, because the
 * edits change the polygon that the iterators walk. Loops are then thinned in turn on the same
 * polygon, so a corner dropped through one loop may be gone when another reaches it. The copied
 * positions outlive the vertices and keep the distance test possible.
 */
#include "DecimateOutline.h"

#include <algorithm>
#include <vector>

#include "QORPolyFaceIter2D.h"
#include "QORPolyFaceLoopIter2D.h"
#include "QORPolyLoopBarIter2D.h"
#include "QORPolyMathGeoDistanceUtil.h"
#include "QORPolyPolygon2D.h"
#include "QORPolyPolygonTools2D.h"

namespace {

struct Corner {
  int number;
  QORMathPoint position;
};

HRESULT DecimateLoop(QORPolyPolygon2D& polygon, const std::vector<Corner>& loop, double tolerance) {
  const std::size_t size = loop.size();
  // Null once it is dropped, from this loop or from another one that runs through it.
  const auto vertexAt = [&](std::size_t i) { return polygon.GetVertex(loop[i].number); };
  const auto after = [&](std::size_t i) {
    // Callers start from a living anchor or its successor, so the search ends at the anchor at the
    // latest.
    do i = (i + 1) % size;
    while (!vertexAt(i));
    return i;
  };
  // The bar has to pass all that it replaces, also what was dropped from an earlier anchor.
  const auto passes = [&](std::size_t from, std::size_t to) {
    for (std::size_t i = (from + 1) % size; i != to; i = (i + 1) % size)
      if (!(QORPolyMathGeoDistanceUtil::SqDistanceMin_PointSegment(
                loop[i].position, {loop[from].position, loop[to].position}) <= tolerance * tolerance))
        return false;
    return true;
  };
  std::size_t nbLeft = 0;
  for (std::size_t i = 0; i < size; ++i) nbLeft += vertexAt(i) != nullptr;
  for (std::size_t anchor = 0; anchor < size; ++anchor)
    while (vertexAt(anchor) && nbLeft > 3) {
      // With a tolerance of 0.1 and corners (0,0), (1,0.05), (2,0), the middle one goes, as 0.0025
      // <= 0.01. The anchor then tries its next successor, with both passed corners tested.
      const std::size_t b = after(anchor), c = after(b);
      QORPolyBar2D* const bar = QORPolyPolygonTools2D::GetBar(vertexAt(b), vertexAt(c));
      HRESULT result = bar && passes(anchor, c) ? polygon.CollapseBar(bar, vertexAt(c)) : S_FALSE;
      if (result == S_OK) result = polygon.RemoveVertex(vertexAt(b));
      if (FAILED(result)) return result;
      // S_FALSE is a refusal, not an error: the corner stays and the next anchor takes over.
      if (result != S_OK) break;
      --nbLeft;
    }
  return S_OK;
}

}  // namespace

HRESULT DecimateOutline(QORPolyPolygon2D& polygon, double tolerance) {
  std::vector<std::vector<Corner>> loops;
  for (QORPolyFaceIter2D face(polygon, true); !face.End(); ++face)
    for (QORPolyFaceLoopIter2D loop(*face); !loop.End(); ++loop) {
      loops.emplace_back();
      for (QORPolyLoopBarIter2D bar(*loop); !bar.End(); ++bar) {
        const QORPolyVertex2D& vertex = *bar.GetVertex();
        loops.back().push_back({vertex.index, {vertex.position.x, vertex.position.y, 0}});
      }
    }
  for (const std::vector<Corner>& loop : loops)
    if (const HRESULT result = DecimateLoop(polygon, loop, tolerance); FAILED(result)) return result;
  return S_OK;
}
