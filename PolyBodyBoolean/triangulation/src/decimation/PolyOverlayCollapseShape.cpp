#include "PolyOverlayCollapseShape.h"

#include <algorithm>

#include "PolyOverlayCleanUps.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayOptions.h"
#include "QORPolyTriangleUtil.h"
#include "QORTolerance.h"

namespace PolyOverlay {

/// The default is made for millimetres. In a small body that is measured in metres all triangles would be
/// thinner, so that hardly a vertex could go, after many attempts.
double GetCollapseResolution(const QORPolyBodyOverlay& overlay) {
  if (const QORTolerance* given = overlay.GetOptions().GetGMTolerance()) return given->GetResolution();
  constexpr double MostOfMeanExtent = 1e-4;
  const QORTolerance& tolerance = QORGetDefaultTolerance();
  const double meanExtent = GetBoxScale(overlay) / tolerance.GetRelativeFactor();
  return std::min(tolerance.GetResolution(), MostOfMeanExtent * meanExtent);
}

bool TurnsTooFar(const QORMathPoint& from, const QORMathPoint& to, const QORMathPoint& b,
                 const QORMathPoint& c) {
  constexpr double LeastCosine = 0.5;
  return !(((b - from) ^ (c - from)).Normalized() * ((b - to) ^ (c - to)).Normalized() >= LeastCosine);
}

bool KeepsShape(const QORMathPoint& from, const QORMathPoint& to, const QORMathPoint& b,
                const QORMathPoint& c, double resolution) {
  int side = 0;
  const double after = QORPolyTriangleUtil::GetTriangleSqThickness(to, b, c, side);
  const double before = QORPolyTriangleUtil::GetTriangleSqThickness(from, b, c, side);
  return !((4 * after < resolution * resolution && after < before) || TurnsTooFar(from, to, b, c));
}

}  // namespace PolyOverlay
