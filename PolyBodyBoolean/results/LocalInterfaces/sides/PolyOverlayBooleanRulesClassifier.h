#pragma once

#include "PolyOverlayOrientedTriangle.h"
#include "PolyOverlayOverlayRule.h"

namespace PolyOverlay {

/// Keeps the contacts of two solids through which the surface of their boolean runs, and marks the faces
/// around every contact as lying inside or outside the other operand. A segment gets +1 when the first
/// operand's part on its left lies inside the second.
///
/// Where faces lie on each other, that of the second operand counts as lying just inside the first operand
/// for a union, and just outside it otherwise.
class BooleanRulesClassifier final : public OverlayRule {
 public:
  /// The type is a `QORPolyBoolean::BooleanOperation`.
  BooleanRulesClassifier(const QORPolyBodyOverlay& overlay, int type);

  bool ClassifySegment(QORPolyOverlaySegment* segment, int& orientation) const;
  bool ClassifyPoint(QORPolyOverlayPoint* point) const;
  /// Only marks the two faces.
  void ClassifyPatch(const QORPolyOverlayPatch* patch) const;

  bool OrientSegment(QORPolyOverlaySegment* segment, int& sign) override {
    return ClassifySegment(segment, sign);
  }
  bool KeepPoint(QORPolyOverlayPoint* point) override { return ClassifyPoint(point); }
  bool CanDropDanglingChain(QORPolyOverlayPoint*) override { return true; }

 private:
  /// Takes the marks that the faces of each operand have got at a contact.
  bool IsKept(const unsigned marks[2]) const;
  unsigned MarkFacesAround(const QORPolyCopoint& side) const;

  int _type;
  double _tolerance;
};

}  // namespace PolyOverlay
