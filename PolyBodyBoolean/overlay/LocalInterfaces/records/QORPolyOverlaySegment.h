#pragma once

#include "QORPolyCosegment.h"

/// Two elements meet along the line between two points. The overlay holds at most one segment for a pair of
/// supports and a pair of points. A copy has the supports, ends, flags and multiplicity of its source, but no
/// id, no patches and no place in any list.
class QORPolyOverlaySegment : public QORPolyOverlayContact {
 public:
  enum SegmentFlag : unsigned {
    Detected = 0x100,  ///< the "orientation flag": set by contact detection, kept when points merge
    PositiveMultiplicity = 0x1000,
    NegativeMultiplicity = 0x2000,
    MultiplicityMask = 0x3000,  ///< both set: the multiplicity is 0; neither: the segment has none
  };

  QORPolyCosegment side[2];
  QORPolyOverlayPoint* begin = nullptr;
  QORPolyOverlayPoint* end = nullptr;
  QORPolyOverlaySegment* next[2] = {};  ///< the next segment around `begin` and around `end`, or null
  /// The first of the patches that the segment bounds; QORPolyOverlayPatch::GetNextPatch leads on.
  QORPolyOverlayPatch* firstPatch = nullptr;
  int multiplicity = 0;  ///< counted from `begin` to `end`

  QORPolyOverlaySegment() : QORPolyOverlayContact(SegmentKind) { side[0].owner = side[1].owner = this; }
  QORPolyOverlaySegment(const QORPolyOverlaySegment& other) : QORPolyOverlaySegment() { *this = other; }
  QORPolyOverlaySegment& operator=(const QORPolyOverlaySegment& other);

  /// `begin` for 0, `end` for 1.
  QORPolyOverlayPoint* GetPoint(int i) const { return i == 0 ? begin : end; }
  QORPolyOverlayPoint* GetOtherPoint(const QORPolyOverlayPoint* point) const {
    return point == begin ? end : begin;
  }
  /// The next segment around one of its two points, or null.
  QORPolyOverlaySegment* GetNextAround(const QORPolyOverlayPoint* point) const {
    return next[point != begin];
  }

  bool HasMultiplicity() const { return flags & MultiplicityMask; }
  /// Sets the number together with the flags that give its sign.
  void SetMultiplicity(int value);

  // The context calls these when it adds and removes segments and patches.
  void LinkToPoints();
  void UnlinkFromPoints();
  void LinkPatch(QORPolyOverlayPatch* patch);
  void UnlinkPatch(QORPolyOverlayPatch* patch);
};

namespace PolyOverlay {

/// Walks the segments that end at a point. The current one must stay until the walk has moved on.
class SegmentsAround {
 public:
  explicit SegmentsAround(const QORPolyOverlayPoint* point);

  QORPolyOverlaySegment* operator*() const { return _segment; }
  SegmentsAround& operator++() {
    _segment = _segment->GetNextAround(_point);
    return *this;
  }
  bool operator==(const SegmentsAround& other) const { return _segment == other._segment; }

  SegmentsAround begin() const { return *this; }
  SegmentsAround end() const { return SegmentsAround(); }

 private:
  SegmentsAround() = default;

  const QORPolyOverlayPoint* _point = nullptr;
  QORPolyOverlaySegment* _segment = nullptr;
};

}  // namespace PolyOverlay

inline QORPolyOverlaySegment* QORPolyOverlayContact::AsSegment() {
  return IsSegment() ? static_cast<QORPolyOverlaySegment*>(this) : nullptr;
}
inline const QORPolyOverlaySegment* QORPolyOverlayContact::AsSegment() const {
  return IsSegment() ? static_cast<const QORPolyOverlaySegment*>(this) : nullptr;
}
inline QORPolyOverlaySegment* QORPolyCosegment::GetSegment() const {
  return static_cast<QORPolyOverlaySegment*>(owner);
}
inline QORPolyCosegment* QORPolyCosegment::GetMate() const {
  return &GetSegment()->side[this == GetSegment()->side];
}
