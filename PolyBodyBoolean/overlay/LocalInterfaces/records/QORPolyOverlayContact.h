#pragma once

#include "PolyOverlayForward.h"

/// What points, segments and patches have in common: flags, an id, and two sides.
class QORPolyOverlayContact {
 public:
  enum Flag : unsigned {
    PointKind = 0x2,
    SegmentKind = 0x4,
    PatchKind = 0x8,
    KindMask = 0xE,
    ExplicitLink = 0x200,  ///< ties an implicit element to the mesh element on which it lies
    Permanent = 0x400,     ///< the two supports are one and the same for good; set only by SetPermanent
  };

  unsigned flags = 0;
  unsigned id = 0;      ///< from 1 within each kind; 0 in a prototype; a reused record keeps it
  unsigned serial = 0;  ///< differs for every record that the overlay ever stored; 0 when not stored
  // The table's own: under which hash the contact is filed, and the next one in its bucket.
  unsigned filedHash = 0;
  QORPolyOverlayContact* nextInBucket = nullptr;

  unsigned GetKind() const { return flags & KindMask; }
  /// 0 for a point, 1 for a segment, 2 for a patch.
  int GetDimension() const { return static_cast<int>(GetKind() >> 2); }
  bool IsPoint() const { return flags & PointKind; }
  bool IsSegment() const { return flags & SegmentKind; }
  bool IsPatch() const { return flags & PatchKind; }
  bool IsExplicitLink() const { return flags & ExplicitLink; }
  bool IsPermanent() const { return flags & Permanent; }
  /// False for a prototype and for a record that has been removed.
  bool IsStored() const { return serial != 0; }

  // Each returns null when the contact is of another kind. They are defined with the class that they return.
  inline QORPolyOverlayPoint* AsPoint();
  inline const QORPolyOverlayPoint* AsPoint() const;
  inline QORPolyOverlaySegment* AsSegment();
  inline const QORPolyOverlaySegment* AsSegment() const;
  inline QORPolyOverlayPatch* AsPatch();
  inline const QORPolyOverlayPatch* AsPatch() const;

  /// Side 0 or 1.
  QORPolyOverlayCoelement* GetSide(int i);
  const QORPolyOverlayCoelement* GetSide(int i) const;
  /// The support of side 0 or 1.
  QORPolyOverlayElement* GetSupport(int i) const;
  /// Returns side 0, or side 1 when `side` is side 0.
  QORPolyOverlayCoelement* GetOtherSide(const QORPolyOverlayCoelement* side);

  /// Both sides lie on one element. Only side 0 is then in that element's list.
  bool IsSingleSided() const;
  /// True for a point whose sides both lie on tips, and for a segment with both supports whose two ends are
  /// such points. Such contacts are called conformal.
  bool IsBetweenTips() const;
  /// True for a point with a support, a segment with both ends and a patch with both supports.
  bool IsAttached() const;

  /// Makes the contact permanent, and moves its sides to their new places in the lists of their supports. A
  /// point loses its own position.
  void SetPermanent();
  /// Takes over the classification of `other`, and its permanence if this contact is exact.
  void UpdateFlags(const QORPolyOverlayContact* other);

 protected:
  explicit QORPolyOverlayContact(unsigned kind) : flags(kind) {}
  QORPolyOverlayContact(const QORPolyOverlayContact&) = delete;
  QORPolyOverlayContact& operator=(const QORPolyOverlayContact&) = delete;
  ~QORPolyOverlayContact() = default;
};
