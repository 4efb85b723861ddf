#pragma once

#include <cstdint>
#include <tuple>
#include <vector>

#include "PolyOverlayKeys.h"
#include "QORMathPoint.h"
#include "QORPolyIntersectionPoint.h"
#include "QORResult.h"

// What the detector has found for one pair of elements, on its way from a worker thread into the overlay.
//
// The place of a point on an element is the set of its edges that hold the point, one bit each; edge k runs
// from vertex k to the next. So 0 is the inside, 1, 2 and 4 are the edges, and 5, 3 and 6 the vertices 0, 1
// and 2.

namespace PolyOverlay {

/// One element of the pair.
struct ContactSide {
  unsigned cellId = 0;
  int nbVertices = 0;    ///< 1 for a tip, 2 for a bar, 3 for a triangle
  int number = 0;        ///< of the vertex, bar or triangle in the cell
  int vertices[3] = {};  ///< in the cell, in the element's own order

  auto GetKey() const { return std::tuple(cellId, nbVertices, number); }
  Triangle GetTriangle() const { return {cellId, number}; }
};

/// One point that the two elements have in common.
struct ContactPointRecord {
  QORPolyIntersectionPoint place;  ///< on both sides
  bool isSharedVertex = false;     ///< a vertex of both elements; it has neither position nor coordinates
  /// Set once the point is in the overlay; position and coordinates then count no more.
  QORPolyOverlayPoint* registered = nullptr;
  QORMathPoint position;
  /// For each side: on an edge the weights of its two vertices, inside those of all three.
  double coordinates[2][3] = {};

  ContactPointRecord() = default;
  /// The coordinates are clamped, so that the point lies strictly inside its edge or triangle.
  ContactPointRecord(QORPolyIntersectionPoint place, const double coordinates[2][3],
                     const QORMathPoint& position);
  ContactPointRecord(QORPolyIntersectionPoint place_, QORPolyOverlayPoint* point)
      : place(place_), registered(point) {}

  QORPolyOverlayPoint* GetOverlayPoint() const { return registered; }
  /// These two fail for a registered point, and for another kind of place.
  HRESULT GetEdgeCoordinates(int side, double& first, double& second) const;
  HRESULT GetTriangleCoordinates(int side, double weights[3]) const;
};

/// A tip, bar or triangle (side 0) and a triangle (side 1) with their common points: one, the two ends of a
/// segment, or the corners of an overlap in their order.
struct ContactRecord {
  enum Flag : unsigned {
    SameOrientation = 0x1,
    OppositeOrientation = 0x2,
    AmbiguousPolygon = 0x4,  ///< the order of the corners is not reliable
  };

  ContactSide sides[2];
  unsigned flags = 0;
  std::vector<ContactPointRecord> points;

  const ContactSide& GetSide(int side) const { return sides[side]; }
  /// By its sign; 0 is none.
  void SetOrientation(int orientation);
  bool IsOrderReliable() const { return !(flags & AmbiguousPolygon); }

  bool operator<(const ContactRecord& other) const {
    return std::pair(sides[0].GetKey(), sides[1].GetKey()) <
           std::pair(other.sides[0].GetKey(), other.sides[1].GetKey());
  }
};

/// Returns the smallest element of a side that holds all places whose common edges are `edges`. It is created
/// when it has no record; null when that fails.
QORPolyOverlayElement* GetOrAddSupport(const QORPolyBodyOverlay& overlay, const ContactSide& side, int edges);

}  // namespace PolyOverlay
