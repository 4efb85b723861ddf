#pragma once

#include "QORPolyOverlayExactPoint.h"

namespace PolyOverlay {

/// Finds out exactly whether two triangles with a common corner O meet anywhere else, and how. One object
/// serves all pairs of triangles at that corner; it allocates nothing.
class SharedVertexTriangleIntersector {  // spare
 public:
  /// What Intersect answers.
  enum Result {
    OnlyShared = 0,         ///< no common point besides O
    AlongSegment = 1,       ///< they have a segment in common, which starts at O
    CoplanarOverlap = 2,    ///< they lie in one plane and have an area in common
    FlatAcrossPlane = -2,   ///< the first is flat, and only O is in the plane of the second
    FlatBesideShared = -8,  ///< one is flat, and O is not between its other two corners
    FlatAroundShared = -9   ///< one is flat, with O between its other two corners
  };
  /// Where the common segment ends, as seen from one of the triangles.
  enum ContactKind { NoContact = 0, AtCorner = 1, ElsewhereOnTriangle = 2 };

  /// The point must outlive this object.
  explicit SharedVertexTriangleIntersector(const QORPolyOverlayExactPoint* shared) : _shared(*shared) {}

  /// Intersects the triangles (O, a1, a2) and (O, b1, b2).
  int Intersect(const QORPolyOverlayExactPoint& a1, const QORPolyOverlayExactPoint& a2,
                const QORPolyOverlayExactPoint& b1, const QORPolyOverlayExactPoint& b2);

  /// The `ContactKind` of the first (0) or second (1) triangle in the last intersection; -1 for any other
  /// number. Triangles of one plane that only have the direction of a side in common both answer `AtCorner`.
  int GetContactKind(unsigned triangle) const { return triangle < 2 ? _contacts[triangle].kind : -1; }
  /// With `AtCorner`: 0 for the triangle's first corner besides O, 1 for its second.
  int GetContactIndex(unsigned triangle) const { return triangle < 2 ? _contacts[triangle].index : -1; }

  /// Returns true if O lies on the segment from p to q, strictly between its ends.
  bool PassesThroughSharedVertex(const QORPolyOverlayExactPoint& p,
                                 const QORPolyOverlayExactPoint& q) const;  // spare
  /// For p and q on one line with O: returns true if O lies strictly between them.
  bool AreOnOppositeSides(const QORPolyOverlayExactPoint& p, const QORPolyOverlayExactPoint& q) const;

 private:
  /// The corners (O, first, second) of a triangle, and on which side of the other triangle's plane they lie.
  struct Triangle {
    const QORPolyOverlayExactPoint* corners[3];
    int sides[3];
  };
  struct Contact {
    int kind = NoContact;
    int index = 0;
  };

  int IntersectGeneral(const Triangle& a, const Triangle& b);
  int IntersectCoplanar(const QORPolyOverlayExactPoint& a1, const QORPolyOverlayExactPoint& a2,
                        const QORPolyOverlayExactPoint& b1, const QORPolyOverlayExactPoint& b2);
  int ClassifyFlat(const QORPolyOverlayExactPoint& p, const QORPolyOverlayExactPoint& q) const {
    return AreOnOppositeSides(p, q) ? FlatAroundShared : FlatBesideShared;
  }

  const QORPolyOverlayExactPoint& _shared;
  Contact _contacts[2];
};

}  // namespace PolyOverlay
