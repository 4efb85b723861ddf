#include "PolyOverlayTrianglesAroundBarOrder.h"

#include <algorithm>

#include "PolyOverlayPredicates.h"

namespace PolyOverlay {

TrianglesAroundBarOrder::TrianglesAroundBarOrder(std::span<const OrientedTriangle> triangles, const Point& p0,
                                                 const Point& p1, const Point& reference)
    : _triangles(triangles) {
  Sort(p0, p1, reference);
}

TrianglesAroundBarOrder::TrianglesAroundBarOrder(std::span<const OrientedTriangle> triangles)
    : _triangles(triangles) {
  if (triangles.empty()) return;
  Sort(triangles[0].GetExactPosition(0), triangles[0].GetExactPosition(1), triangles[0].GetExactPosition(2));
}

TrianglesAroundBarOrder::Sector TrianglesAroundBarOrder::FindSector(const Point& p0, const Point& p1,
                                                                    const Point& reference,
                                                                    const Point& apex) {
  // Mostly the reference is the apex of a triangle, and only exact numbers would find that out again.
  if (apex.tag == reference.tag && (apex.tag || apex.point.GetPosition() == reference.point.GetPosition()))
    return AtStart;
  if (const int side = ImplicitOrientation3D(p0, p1, reference, apex))
    return side > 0 ? FirstHalf : SecondHalf;
  int sideOfReference = 0;
  const unsigned plane = ImplicitFindProjectionOrientation(p0, p1, reference, &sideOfReference);
  return ImplicitProjectedOrientation(p0, p1, apex, plane) == sideOfReference ? AtStart : AtHalfTurn;
}

// An insertion sort, since few triangles meet at a bar. Of those in one half-plane the later ones of the list
// come first, except in the second half of the turn.
void TrianglesAroundBarOrder::Sort(const Point& p0, const Point& p1, const Point& reference) {
  if (_triangles.size() == 1) return _entries.push_back({0, AtStart, false});
  for (int index = 0; index < static_cast<int>(_triangles.size()); ++index) {
    const Point apex = _triangles[index].GetExactPosition(2);
    Entry entry = {index, FindSector(p0, p1, reference, apex), false};

    // Positive if the new triangle is met after the other one, 0 if they are met together.
    const auto compareWith = [&](const Entry& other) {
      if (entry.sector != other.sector) return entry.sector > other.sector ? 1 : -1;
      if (entry.sector == AtStart || entry.sector == AtHalfTurn) return 0;
      return ImplicitOrientation3D(p0, p1, _triangles[other.index].GetExactPosition(2), apex);
    };
    Entry* place = _entries.begin();
    for (; place != _entries.end(); ++place) {
      const int order = compareWith(*place);
      entry.sameAsNext = order == 0 && entry.sector != SecondHalf;
      if (order < 0 || entry.sameAsNext) break;
      if (order == 0) place->sameAsNext = true;
    }
    const auto position = place - _entries.begin();
    _entries.push_back(entry);
    std::rotate(_entries.begin() + position, _entries.end() - 1, _entries.end());
  }
}

}  // namespace PolyOverlay
