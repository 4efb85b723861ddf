#pragma once

#include "QORPolyCopoint.h"

/// Two elements meet in one place. The overlay holds at most one point for a pair of supports.
/// A copy has the sides, flags and position of its source, but no id, no segments and no place in any list.
class QORPolyOverlayPoint : public QORPolyOverlayContact {
 public:
  enum PointFlag : unsigned {
    Pinch = 0x80,             ///< UpdatePosition leaves it where it is
    FollowsSupports = 0x100,  ///< an "implicit point": it lies where its supports intersect
    OwnPosition = 0x1000,     ///< `position` is valid
  };

  QORPolyCopoint side[2];
  QORMathPoint position;
  /// The first of the segments that end here; QORPolyOverlaySegment::GetNextAround leads on, and so does
  /// `for (QORPolyOverlaySegment* segment : PolyOverlay::SegmentsAround(point))`.
  QORPolyOverlaySegment* ring = nullptr;

  QORPolyOverlayPoint() : QORPolyOverlayContact(PointKind) { side[0].owner = side[1].owner = this; }
  QORPolyOverlayPoint(const QORPolyOverlayPoint& other) : QORPolyOverlayPoint() { *this = other; }
  QORPolyOverlayPoint& operator=(const QORPolyOverlayPoint& other);

  /// Its own position when it has one, else that of side 0.
  const QORMathPoint& GetPosition() const { return flags & OwnPosition ? position : side[0].GetPosition(); }
  void SetPosition(const QORMathPoint& newPosition) {
    position = newPosition;
    flags |= OwnPosition;
  }
  double GetCopointSquareDistance() const {
    return side[0].GetPosition().SquareDistanceTo(side[1].GetPosition());
  }

  /// Both return S_FALSE when the segment does not end here. A new segment goes to the end of the ring.
  HRESULT AttachSegment(QORPolyOverlaySegment* segment);
  HRESULT DetachSegment(QORPolyOverlaySegment* segment);
  /// The number of segments that end here.
  int GetValence() const;

  /// Computes position and weights from the supports again: their intersection for a point that follows them,
  /// else their nearest points. Returns S_FALSE for a pinch point. A failure changes nothing.
  HRESULT UpdatePosition();
  /// The intersection of the supports, which does not depend on their order or direction. Fails unless the
  /// point follows its supports, and for two triangles.
  HRESULT ComputeImplicitPosition(QORMathPoint& result) const;
  /// The nearest points of the supports. Fails for a point that follows its supports, and for two triangles.
  HRESULT ComputeSupportPositions(QORMathPoint& onFirst, QORMathPoint& onSecond) const;

  /// A hash of the two supports, in either order.
  unsigned HashBySupports() const;
};

inline QORPolyOverlayPoint* QORPolyOverlayContact::AsPoint() {
  return IsPoint() ? static_cast<QORPolyOverlayPoint*>(this) : nullptr;
}
inline const QORPolyOverlayPoint* QORPolyOverlayContact::AsPoint() const {
  return IsPoint() ? static_cast<const QORPolyOverlayPoint*>(this) : nullptr;
}
inline QORPolyOverlayPoint* QORPolyCopoint::GetPoint() const {
  return static_cast<QORPolyOverlayPoint*>(owner);
}
inline QORPolyCopoint* QORPolyCopoint::GetMate() const { return &GetPoint()->side[this == GetPoint()->side]; }
