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
  QORPolyVertex2D* vertex;  ///< null once it is dropped
  QORMathPoint position;
  bool isShared;  ///< it is passed more than once, and stays
};

HRESULT DecimateLoop(QORPolyPolygon2D& polygon, std::vector<Corner>& loop, double tolerance) {
  const std::size_t size = loop.size();
  const auto after = [&](std::size_t i) {
    do i = (i + 1) % size;
    while (!loop[i].vertex);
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
  std::size_t nbLeft = size;
  for (std::size_t anchor = 0; anchor < size; ++anchor)
    while (loop[anchor].vertex && nbLeft > 3) {
      const std::size_t b = after(anchor), c = after(b);
      QORPolyBar2D* const bar = QORPolyPolygonTools2D::GetBar(loop[b].vertex, loop[c].vertex);
      HRESULT result =
          bar && !loop[b].isShared && passes(anchor, c) ? polygon.CollapseBar(bar, loop[c].vertex) : S_FALSE;
      if (result == S_OK) result = polygon.RemoveVertex(loop[b].vertex);
      if (FAILED(result)) return result;
      if (result != S_OK) break;
      loop[b].vertex = nullptr;
      --nbLeft;
    }
  return S_OK;
}

}  // namespace

HRESULT DecimateOutline(QORPolyPolygon2D& polygon, double tolerance) {
  std::vector<std::vector<int>> loops;  // by the numbers of their vertices
  for (QORPolyFaceIter2D face(polygon, true); !face.End(); ++face)
    for (QORPolyFaceLoopIter2D loop(*face); !loop.End(); ++loop) {
      loops.emplace_back();
      for (QORPolyLoopBarIter2D bar(*loop); !bar.End(); ++bar) loops.back().push_back(bar.GetVertex()->index);
    }
  std::vector<int> nbVisits(polygon.GetMaxVertexIndex() + 1);
  for (const std::vector<int>& numbers : loops)
    for (const int number : numbers) ++nbVisits[number];

  for (const std::vector<int>& numbers : loops) {
    std::vector<Corner> loop;
    for (const int number : numbers) {
      QORPolyVertex2D* const vertex = polygon.GetVertex(number);
      loop.push_back({vertex, {vertex->position.x, vertex->position.y, 0}, nbVisits[number] > 1});
    }
    if (const HRESULT result = DecimateLoop(polygon, loop, tolerance); FAILED(result)) return result;
  }
  return S_OK;
}
