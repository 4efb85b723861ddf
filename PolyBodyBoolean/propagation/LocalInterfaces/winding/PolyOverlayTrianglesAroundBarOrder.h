#pragma once

#include <span>

#include "PolyOverlayOrientedTriangle.h"
#include "PolySmallVector.h"

namespace PolyOverlay {

/// The order in which a half-plane that turns around a bar meets the triangles on it, by exact signs.
///
/// The bar runs from p0 to p1, and each triangle of the list begins with these two corners. The turn starts
/// at the half-plane through a reference point r, towards the side to which (p1 - p0) x (r - p0) points. So
/// it meets a triangle that is reversed at its back (the side of its normal), and any other at its front.
class TrianglesAroundBarOrder {
 public:
  using Point = QORPolyOverlayExactPoint;

  /// The reference point must not lie on the bar's line. The list must outlive the order.
  TrianglesAroundBarOrder(std::span<const OrientedTriangle> triangles, const Point& p0, const Point& p1,
                          const Point& reference);
  /// Takes the bar and the reference point from the first triangle.
  explicit TrianglesAroundBarOrder(std::span<const OrientedTriangle> triangles);

  int GetCount() const { return static_cast<int>(_entries.size()); }
  /// The place in the list of the triangle that is met as the i-th, both from 0.
  int GetIndex(int i) const { return _entries[i].index; }
  const OrientedTriangle& operator[](int i) const { return _triangles[GetIndex(i)]; }
  /// Returns true if the i-th triangle and the next one lie in the same half-plane.
  bool IsInHalfPlaneOfNext(int i) const { return _entries[i].sameAsNext; }

 private:
  /// The parts of a whole turn. Within one of them, two half-planes are less than half a turn apart.
  enum Sector { AtStart, FirstHalf, AtHalfTurn, SecondHalf };
  struct Entry {
    int index;
    Sector sector;
    bool sameAsNext;
  };

  static Sector FindSector(const Point& p0, const Point& p1, const Point& reference, const Point& apex);
  void Sort(const Point& p0, const Point& p1, const Point& reference);

  std::span<const OrientedTriangle> _triangles;
  Poly::SmallVector<Entry, 8> _entries;
};

}  // namespace PolyOverlay
