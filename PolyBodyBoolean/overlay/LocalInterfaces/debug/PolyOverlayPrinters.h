#pragma once

#include <iosfwd>
#include <string>

#include "PolyOverlayForward.h"

// The text forms of cells and records, for debug output.

namespace PolyOverlay {

/// "OI" for a tip, "OB" for a bar or "OT" for a triangle, then the id, "*" when it is implicit, and in
/// brackets the cell, the operand and the numbers there. Empty for null.
std::string GetLabel(const QORPolyOverlayElement* element);
/// "OP" for a point, "OS" for a segment or "OA" for a patch, then the id and the letters "c" (conformal),
/// "p" (explicit link) and "s" (single-sided).
std::string GetLabel(const QORPolyOverlayContact* contact);

// Each prints one or more whole lines.
void Print(std::ostream& out, const QORPolyOverlayElement* element);
void Print(std::ostream& out, const QORPolyOverlayContact* contact);
void Print(std::ostream& out, const QORPolyOverlayCell* cell);
void PrintCopointMove(std::ostream& out, const QORPolyCopoint* side, const QORPolyOverlayElement* newSupport);

/// The multiplicities of the segments that arrive at the point, less those of the segments that leave it.
int GetMultiplicitySum(const QORPolyOverlayPoint* point);
/// The length below which the reports take two positions for the same; 0 when the options have no tolerance.
double GetReportTolerance(const QORPolyBodyOverlay& overlay);

}  // namespace PolyOverlay
