/*
 * Builds two lookup tables over a finished arrangement: the pieces that lie on each input
 * triangle, and the input elements on which each point lies. Both start as sorted pairs and end as
 * one flat list with an array of start offsets.
 */
#include "PolyMeshArrangementFiliation.h"

#include <algorithm>
#include <array>
#include <numeric>
#include <tuple>

#include "QORPolyMeshArrangement.h"

namespace Poly::MeshArrangement {

void Filiation::Build(const QORPolyMeshArrangement& arrangement, std::vector<PointOnTriangle> points,
                      const std::vector<std::pair<int, int>>& overlaps) {
  // Pieces that a triangle shares are those with all their corners on it.
  const auto byTriangle = [](const PointOnTriangle& a, const PointOnTriangle& b) {
    return std::tie(a.triangle, a.point) < std::tie(b.triangle, b.point);
  };
  std::sort(points.begin(), points.end(), byTriangle);
  // Corners are looked up directly, and other points by binary search, which needs the list sorted
  // by this same order.
  const auto isOn = [&](int triangle, int point) {
    const auto& corners = arrangement.GetTriangles().corners[triangle];
    return std::find(corners.begin(), corners.end(), point) != corners.end() ||
           std::binary_search(points.begin(), points.end(), PointOnTriangle{triangle, point, {}}, byTriangle);
  };
  std::vector<std::pair<int, int>> pieces;  // triangle, piece
  for (int piece = 0; piece < arrangement.GetNbPieces(); ++piece)
    pieces.push_back({arrangement.GetPiece(piece).origin, piece});
  // A piece belongs to its owner alone, so a triangle that overlaps the owner gets a second entry
  // for each piece it fully contains.
  for (const auto& [owner, other] : overlaps)
    for (int piece = arrangement.GetFirstPiece(owner); piece < arrangement.GetFirstPiece(owner + 1);
         ++piece) {
      const auto& corners = arrangement.GetPiece(piece).corners;
      if (std::all_of(corners.begin(), corners.end(),
                      [&, triangle = other](int corner) { return isOn(triangle, corner); }))
        pieces.push_back({other, piece});
    }
  std::sort(pieces.begin(), pieces.end());
  // Counts are stored one place to the right, so the running sum turns them into start offsets.
  // Triangles with 2, 0 and 3 pieces give 0, 2, 2, 5, and triangle t owns the range from entry t
  // up to entry t + 1.
  _firstPieces.assign(arrangement.GetTriangles().Size() + 1, 0);
  for (const auto& [triangle, piece] : pieces) ++_firstPieces[triangle + 1], _pieces.push_back(piece);
  std::partial_sum(_firstPieces.begin(), _firstPieces.end(), _firstPieces.begin());

  std::vector<std::pair<int, Element>> elements;  // point, element
  for (int point = 0; arrangement.IsInputPoint(point) && point < arrangement.GetNbPoints(); ++point)
    elements.push_back({point, {Element::Corner, point}});
  for (const PointOnTriangle& place : points) elements.push_back({place.point, place.element});
  // Several triangles can report the same place for a point on their common edge; sorting brings
  // the copies together for removal.
  std::sort(elements.begin(), elements.end());
  elements.erase(std::unique(elements.begin(), elements.end()), elements.end());
  _firstElements.assign(arrangement.GetNbPoints() + 1, 0);
  for (const auto& [point, element] : elements) ++_firstElements[point + 1], _elements.push_back(element);
  std::partial_sum(_firstElements.begin(), _firstElements.end(), _firstElements.begin());
}

}  // namespace Poly::MeshArrangement
