#pragma once

#include <vector>

#include "PolyOverlayForward.h"

namespace PolyOverlay {

/// What each operand encloses as its triangles lie and count now; 0 for those that are no solids.
std::vector<double> GetEnclosedVolumes(const QORPolyBodyOverlay& overlay);

/// Returns true if a solid has lost most of its volume between two calls of `GetEnclosedVolumes`.
bool IsSolidCrushed(const std::vector<double>& before, const std::vector<double>& after);

/// Returns true if a solid encloses clearly less or more than before. A tolerance moves faces a little, and
/// not all the same way. Where walls are nearly as thin as the tolerance, it can also join corners on their
/// two sides, and so tilt whole faces.
bool HasSolidChanged(double volumeBefore, double volumeAfter);

/// The solids of an overlay before a tolerance moves their faces.
struct SolidSizes {
  explicit SolidSizes(const QORPolyBodyOverlay& overlay);

  /// Returns true if one of them has changed since then that is thicker than the tolerance; a thinner one may
  /// come and go.
  bool HaveChanged(const std::vector<double>& volumesNow, double tolerance) const;

  /// Returns the thickness of a plate with the same volume and surface.
  double GetThickness(int operand) const { return 2 * volumes[operand] / areas[operand]; }

  std::vector<double> volumes;  ///< by operand, as `GetEnclosedVolumes` gives them
  std::vector<double> areas;    ///< by operand
};

}  // namespace PolyOverlay
