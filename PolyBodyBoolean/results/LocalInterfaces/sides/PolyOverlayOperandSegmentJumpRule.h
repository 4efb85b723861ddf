#pragma once

#include "PolyOverlayOverlayRule.h"
#include "PolyOverlayRecords.h"

namespace PolyOverlay {

/// Keeps the curves along which one operand passes through the other, the tool. A segment gets +1 when the
/// part on its left lies behind the tool. A part that lies on the tool counts as behind it if their normals
/// agree.
///
/// On the way, faces beside a solid tool are marked as lying inside or outside of it.
class OperandSegmentJumpRule final : public OverlayRule {
 public:
  /// With `keepChains`, curves that end in the middle of both operands stay.
  OperandSegmentJumpRule(const QORPolyOverlayOperand& tool, bool keepChains)
      : _tool(tool), _keepsChains(keepChains) {}

  bool OrientSegment(QORPolyOverlaySegment* segment, int& jump) override;
  bool KeepPoint(QORPolyOverlayPoint* point) override { return point->ring != nullptr; }
  bool CanDropDanglingChain(QORPolyOverlayPoint* point) override;

 private:
  const QORPolyOverlayOperand& _tool;
  bool _keepsChains;
};

}  // namespace PolyOverlay
