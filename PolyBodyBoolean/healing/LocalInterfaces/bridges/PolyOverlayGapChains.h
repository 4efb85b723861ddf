#pragma once

#include <array>
#include <vector>

#include "PolyOverlayForward.h"
#include "PolyOverlayKeys.h"
#include "QORMathPoint.h"

// Curves along which two sheets of an overlay face each other, before they are cut into the sheets.
namespace PolyOverlay {

/// Weights of the corners of a triangle. On a side of it one is exactly 0, in a corner two are.
using Place = std::array<double, 3>;

/// A straight piece of a curve: on each sheet a line within one triangle.
struct GapSegment {
  std::array<Triangle, 2> triangles;
  Place ends[2][2];  ///< by end and sheet
};
/// The end of a segment is the start of the next one, and that of the last one the start of the first.
using GapChain = std::vector<GapSegment>;

QORMathPoint GetPosition(const QORPolyBodyOverlay& overlay, const Triangle& triangle, const Place& place);

/// Makes the chains meet in common ends: places of a sheet that lie within the distance of each other become
/// one, and segments are split where they cross or pass a place. A chain that shrinks to nothing is dropped.
void RoundGapChains(const QORPolyBodyOverlay& overlay, double distance, std::vector<GapChain>& chains);

}  // namespace PolyOverlay
