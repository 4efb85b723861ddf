#pragma once

#include "PolyOverlayContactRecord.h"

namespace Poly::Overlay {

/// Two triangles with only the places of their common points. Three or more points are the corners of an
/// overlap in one plane, in their order.
struct NonTolerantContactInfo {
  PolyOverlay::ContactSide sides[2];
  std::uint64_t packed = 0;  ///< the number of points in three bits, then six bits for each point

  int GetNbPoints() const { return static_cast<int>(packed & CountMask); }
  void SetNbPoints(int count) { packed = (packed & ~CountMask) | (count & CountMask); }
  QORPolyIntersectionPoint GetPoint(int i) const {
    return {static_cast<std::uint8_t>(packed >> ShiftOf(i) & CodeMask)};
  }
  void SetPoint(int i, QORPolyIntersectionPoint point) {
    packed = (packed & ~(CodeMask << ShiftOf(i))) | (point.code & CodeMask) << ShiftOf(i);
  }

 private:
  static constexpr std::uint64_t CountMask = 0x7, CodeMask = 0x3F;
  static constexpr int ShiftOf(int i) { return 3 + 6 * i; }
};

}  // namespace Poly::Overlay
