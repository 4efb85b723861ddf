/*
 * Finds the corners of the convex hull, counter-clockwise from the leftmost vertex, the lowest of
 * these if several. The vertices are sorted by x, then y, reduced to one per place, and passed
 * over twice, once for each side.
 */
#include "QORPolyConvexHullOper2D.h"

#include <algorithm>
#include <cmath>

#include "QORPolyVertexIter2D.h"

HRESULT QORPolyConvexHullOper2D::Run(const QORPolyPolygon2D& polygon,
                                     std::vector<QORPolyVertex2D*>& corners) const {
  corners.clear();
  std::vector<QORPolyVertex2D*> vertices;
  for (QORPolyVertexIter2D vertex(polygon); !vertex.End(); ++vertex) {
    // A NaN would break the strict order that sorting needs.
    if (!std::isfinite((*vertex)->position.x) || !std::isfinite((*vertex)->position.y)) return E_INVALIDARG;
    vertices.push_back(*vertex);
  }
  const auto place = [](const QORPolyVertex2D* vertex) {
    return std::pair(vertex->position.x, vertex->position.y);
  };
  // Stable, so of several vertices at one place the one that the iterator gave first stays.
  std::stable_sort(vertices.begin(), vertices.end(),
                   [&](const auto* a, const auto* b) { return place(a) < place(b); });
  vertices.erase(std::unique(vertices.begin(), vertices.end(),
                             [&](const auto* a, const auto* b) { return place(a) == place(b); }),
                 vertices.end());
  if (vertices.size() < 2) {
    corners = vertices;
    return S_OK;
  }

  // The lower side from left to right, then the upper one back. The last corner of each begins the other.
  for (int side = 0; side < 2; ++side) {
    const std::size_t first = corners.size();
    for (QORPolyVertex2D* vertex : vertices) {
      // Drops corners without a left turn, so a vertex in the middle of a straight side goes too.
      // `first` protects the corners of the side already finished.
      while (corners.size() >= first + 2 &&
             _arithmetic.Orientation2D(corners[corners.size() - 2]->position, corners.back()->position,
                                       vertex->position) <= 0)
        corners.pop_back();
      corners.push_back(vertex);
    }
    corners.pop_back();
    std::reverse(vertices.begin(), vertices.end());
  }
  return S_OK;
}
