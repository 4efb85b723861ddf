#pragma once

#include "PolyOverlaySmallSortedMap.h"
#include "QORPolyCopatch.h"

/// Two triangles cover each other over the area that the segments of `border` enclose. A copy has the
/// supports, flags and border of its source, but no id and no place in any list.
class QORPolyOverlayPatch : public QORPolyOverlayContact {
 public:
  enum PatchFlag : unsigned {
    Opposite = 0x1000,  ///< the normals of the two triangles point in opposite directions
  };

  QORPolyCopatch side[2];
  PolyOverlay::SmallSortedMap border;

  QORPolyOverlayPatch() : QORPolyOverlayContact(PatchKind) { side[0].owner = side[1].owner = this; }
  QORPolyOverlayPatch(const QORPolyOverlayPatch& other) : QORPolyOverlayPatch() { *this = other; }
  QORPolyOverlayPatch& operator=(const QORPolyOverlayPatch& other);

  /// True if both tie the same two elements, in either order, and have the same border.
  bool IsSame(const QORPolyOverlayPatch* other) const;
  /// A hash of the two supports, in either order.
  unsigned Hash() const;

  // These change the border alone. In a stored patch the segment has to be told as well: LinkPatch after
  // InsertSegment, UnlinkPatch before EraseSegment.
  void InsertSegment(QORPolyOverlaySegment* segment) { border.Insert(segment); }
  void EraseSegment(const QORPolyOverlaySegment* segment) { border.Erase(segment); }
  void ClearSegments() { border.Clear(); }

  bool HasSegment(const QORPolyOverlaySegment* segment) const { return border.Find(segment) != nullptr; }
  /// The next of the patches that `segment` bounds, or null.
  QORPolyOverlayPatch* GetNextPatch(const QORPolyOverlaySegment* segment) const;

  /// Enters the patch into the lists of all segments of its border, or takes it out.
  void LinkSegments();
  void UnlinkSegments();
};

inline QORPolyOverlayPatch* QORPolyOverlayContact::AsPatch() {
  return IsPatch() ? static_cast<QORPolyOverlayPatch*>(this) : nullptr;
}
inline const QORPolyOverlayPatch* QORPolyOverlayContact::AsPatch() const {
  return IsPatch() ? static_cast<const QORPolyOverlayPatch*>(this) : nullptr;
}
inline QORPolyOverlayPatch* QORPolyCopatch::GetPatch() const {
  return static_cast<QORPolyOverlayPatch*>(owner);
}
inline QORPolyCopatch* QORPolyCopatch::GetMate() const { return &GetPatch()->side[this == GetPatch()->side]; }
