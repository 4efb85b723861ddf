#pragma once

#include <functional>

#include "PolyOverlayForward.h"
#include "PolyOverlayKeySet.h"
#include "PolyOverlayKeys.h"
#include "QORMathPoint.h"

class QORPolyOverlayReclassifier;

/// All functions here throw `Poly::ExceptionHR` when they fail.
namespace PolyOverlay {

using BarKeyFilter = std::function<bool(const Bar&)>;
using BarPairFilter = std::function<bool(const Bar&, const Bar&)>;

/// Adds the points at which two bars come within the tolerance of each other, and the segments between these.
/// From the level NewJoin_ContactSnap on these are all such points, before it the two closest. Does nothing
/// if the filter refuses the pair.
void StitchBarPair(QORPolyBodyOverlay& overlay, double tolerance,
                   const QORPolyOverlayReclassifier& reclassifier, const BarPairFilter& filter, const Bar& a,
                   const Bar& b);

/// Returns the reclassified prototype of a point whose side i lies at the parameter `t[i]` of `bars[i]`, on a
/// tip for 0 and 1.
QORPolyOverlayPoint MakeBarContactPoint(QORPolyBodyOverlay& overlay,
                                        const QORPolyOverlayReclassifier& reclassifier, const Bar (&bars)[2],
                                        const double (&t)[2]);
/// Writes the parameter of the point's foot on the line. Returns true if that lies strictly between the ends,
/// and within the tolerance of the point.
bool ProjectPointOnBar(double tolerance, const QORMathPoint& point, const QORMathPoint& start,
                       const QORMathPoint& end, double& t);
/// The same for the nearest points of the lines of two bars. False for parallel ones.
bool GetBarBarClosestParameters(double tolerance, const QORMathPoint a[2], const QORMathPoint b[2],
                                double& onA, double& onB);

/// Returns true if a face has both cells on its border, or is them. `faces`, when given, gets all such faces.
bool FindCommonFaces(QORPolyOverlayCell* a, QORPolyOverlayCell* b,
                     KeySet<QORPolyOverlayFace*>* faces = nullptr);
/// Returns false if an edge under the one bar, or under a permanent mate of it, shares a face with such an
/// edge of the other. Stitching them would fold that face.
bool AreBarClustersFaceDisjoint(const QORPolyBodyOverlay& overlay, const Bar& a, const Bar& b);

/// Stitching splits bars at tips that lose their contact later. This takes out the points between implicit
/// tips that only carry a line of segments on, and then the implicit tips that touch nothing; what they
/// parted is one segment or one bar again.
void ReconcilePointChains(QORPolyBodyOverlay& overlay);

}  // namespace PolyOverlay
