#pragma once

#include "PolyOverlayForward.h"
#include "QORResult.h"

namespace PolyOverlay {

/// Says which contacts an operation needs that works from the curves along which its operands meet.
class OverlayRule {
 public:
  virtual ~OverlayRule() = default;
  /// Writes the orientation (-1, 0 or +1) that the rule wants for the segment, or returns false to abstain.
  virtual bool OrientSegment(QORPolyOverlaySegment* segment, int& sign) = 0;
  /// A point that is not kept is removed with its segments.
  virtual bool KeepPoint(QORPolyOverlayPoint* point) = 0;
  /// Whether a chain may be dropped because it ends at this point, where nothing goes on.
  virtual bool CanDropDanglingChain(QORPolyOverlayPoint* point) = 0;
};

/// Gives each chain of segments the orientation for which most of its segments vote, and drops the chains
/// without a majority and those that dangle. Then it removes all patches, and the points that the rule does
/// not keep or that have lost their last segment.
HRESULT ApplyRules(QORPolyBodyOverlay& overlay, OverlayRule& rule);

/// Writes the sign of the determinant of the two triangles' normals and the segment's direction, and returns
/// true unless that is 0. With `marksFaces`, a face that meets material in this way is marked as lying both
/// inside and outside.
bool SignOfBarDihedral(const QORPolyOverlaySegment* segment, const QORPolyOverlayTriangle* a,
                       const QORPolyOverlayTriangle* b, bool marksFaces, int& sign);

}  // namespace PolyOverlay
