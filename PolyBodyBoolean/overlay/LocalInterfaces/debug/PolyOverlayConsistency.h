#pragma once

#include <iosfwd>

#include "PolyOverlayForward.h"
#include "QORResult.h"

// Checks and reports on a whole overlay. They only read it, go on after a fault, and write what they find to
// `out`. Where an operand is given, the checks of elements look at that one alone.

namespace PolyOverlay {

/// Runs all checks. Returns E_FAIL when it finds a fault, else S_OK for a conformal overlay and S_FALSE for
/// another. Doubtful points are reported, but are no fault.
HRESULT CheckOverlay(const QORPolyBodyOverlay& overlay, const QORPolyOverlayOperand* operand, bool& conformal,
                     std::ostream& out);

/// Returns E_FAIL unless all explicit elements are where their cells have the vertices.
HRESULT CheckElementPositions(const QORPolyBodyOverlay& overlay, std::ostream& out);
/// Returns true if every side in an element's lists lies on that element.
bool CheckCocontactElementConsistency(const QORPolyBodyOverlay& overlay,
                                      const QORPolyOverlayOperand* operand);
/// Returns true if the points of every bar ascend from its first end to its second.
bool CheckOrderOfBarCopoints(const QORPolyBodyOverlay& overlay, const QORPolyOverlayOperand* operand,
                             std::ostream& out);
/// Returns true if the books agree: the counters with the tables, every contact with the lists of its
/// supports, points and segments, every point with its place in the table, and every explicit element with
/// its cell.
bool CheckBookkeeping(const QORPolyBodyOverlay& overlay, std::ostream& out);

/// For each operand: how many triangles the cuts have made, and their areas and shapes.
void ReportTriangleStatistics(std::ostream& out, const QORPolyBodyOverlay& overlay);
/// How many chains the segments form.
void ReportContactCurves(std::ostream& out, const QORPolyBodyOverlay& overlay);

}  // namespace PolyOverlay
