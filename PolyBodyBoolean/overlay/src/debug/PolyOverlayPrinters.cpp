/*
 * Turns overlay elements, contacts and cells into short text for debug output. The GetLabel
 * functions build the compact names, and the Print functions combine them with positions, weights
 * and warnings, choosing the format by the dimension of the contact. Null elements, contacts and
 * cells yield empty text, so callers can print a missing support without testing it first.
 * Doubtful data is marked in the text rather than reported through a return value.
 */
#include "PolyOverlayPrinters.h"

#include <cmath>
#include <ostream>
#include <sstream>

#include "PolyOverlayCoordinates.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayOptions.h"
#include "QORPolyOverlayCell.h"
#include "QORPolyOverlayOperand.h"
#include "QORTolerance.h"

namespace PolyOverlay {
namespace {

constexpr const char* ElementPrefix[3] = {"OI", "OB", "OT"};
constexpr const char* ContactPrefix[3] = {"OP", "OS", "OA"};

/// Three numbers in parentheses, in the stream's own format.
struct Triple {
  Triple(double x, double y, double z) : values{x, y, z} {}
  explicit Triple(const QORMathPoint& point) : Triple(point.x, point.y, point.z) {}
  double values[3];
};

std::ostream& operator<<(std::ostream& out, const Triple& triple) {
  return out << '(' << triple.values[0] << ", " << triple.values[1] << ", " << triple.values[2] << ')';
}

bool HasOwnPosition(const QORPolyOverlayPoint* point) {
  return point && (point->flags & QORPolyOverlayPoint::OwnPosition);
}

// Prints the label of the support and checks the link back: the support must list this very
// copoint, compared by address, or the label is followed by the BAD mark. A side that is not
// expected in the list passes false for belongsInList, as PrintPoint does for side 1 of a
// single-sided point.
void PrintSupport(std::ostream& out, const QORPolyCopoint& side, bool belongsInList) {
  out << GetLabel(side.support);
  if (!side.support || !belongsInList) return;
  for (const QORPolyCopoint* listed : side.support->Points())
    if (listed == &side) return;
  out << "** BAD **";
}

void PrintWeights(std::ostream& out, const QORPolyOverlayPoint* point, double tolerance) {
  out << "   BARY: ";
  for (int i = 0; i < 2; ++i) {
    out << (i == 0 ? "CP0 " : "CP1 ");
    double c0 = 0, c1 = 0, c2 = 0;
    if (point->side[i].GetBarycentricCoordinates(c0, c1, c2) != S_OK) {
      out << (i == 0 ? "(NO COORDINATES); " : "(NO COORDINATES) ");
      continue;
    }
    out << Triple(c0, c1, c2);
    const double sum = c0 + c1 + c2;
    // The sum is left out only when it is 1 within a positive tolerance. With 0.001, weights 0.2,
    // 0.3 and 0.5 are printed alone, while 0.2, 0.3 and 0.6 are followed by 1.1. A tolerance of 0
    // means that none is available, and then even a sum of 1 is printed.
    if (!(tolerance > 0 && std::abs(sum - 1) <= tolerance)) out << ' ' << sum;
    if (i == 0) out << "; ";
  }
  out << '\n';
}

void PrintSidePositions(std::ostream& out, const QORPolyOverlayPoint* point, double tolerance) {
  for (int i = 0; i < 2; ++i) {
    const QORPolyCopoint& side = point->side[i];
    out << (i == 0 ? "   CP0 " : "CP1 ");
    if (!(side.known & QORPolyCopoint::PositionKnown)) {
      out << "(NO POSITION); ";
      continue;
    }
    out << Triple(side.position);
    QORMathPoint computed;
    // The stored position is compared with the one recomputed from the side, and the recomputed
    // one is added after /PB only when they differ by more than the tolerance. Without a positive
    // tolerance there is no comparison.
    if (tolerance > 0 && side.ComputePosition(computed) == S_OK &&
        computed.DistanceTo(side.position) > tolerance)
      out << "/PB" << Triple(computed);
    out << "; ";
  }
  if (point->GetCopointSquareDistance() == 0)
    out << "Identical\n";
  else
    out << "d = " << GetCopointDistance(point) << '\n';
}

void PrintPoint(std::ostream& out, const QORPolyOverlayPoint* point) {
  out << GetLabel(point) << '(';
  PrintSupport(out, point->side[0], true);
  out << "; ";
  PrintSupport(out, point->side[1], !point->IsSingleSided());
  out << ") ";
  if (HasOwnPosition(point))
    out << "POS " << Triple(point->position);
  else
    out << "POS (NO POSITION)";
  out << " VAL " << point->GetValence();
  if (const int sum = GetMultiplicitySum(point)) out << " ** SM " << sum << " **";
  out << (point->flags & QORPolyOverlayPoint::Pinch ? " PINCH\n" : "\n");

  // Either support will do to reach the options of the overlay; side 0 is preferred. GetOverlay is
  // called only on a support that has a cell, and otherwise the tolerance falls back to 0.
  const QORPolyOverlayElement* const support = point->GetSupport(point->GetSupport(0) ? 0 : 1);
  const double tolerance = support && support->cell ? GetReportTolerance(*support->GetOverlay()) : 0;
  // One side with known data is enough to print the line; the helpers mark the other side as
  // missing.
  const unsigned known = point->side[0].known | point->side[1].known;
  if (known & QORPolyCopoint::WeightsKnown) PrintWeights(out, point, tolerance);
  if (known & QORPolyCopoint::PositionKnown) PrintSidePositions(out, point, tolerance);
}

void PrintSegment(std::ostream& out, const QORPolyOverlaySegment* segment) {
  const QORPolyOverlayPoint* const begin = segment->begin;
  const QORPolyOverlayPoint* const end = segment->end;
  // The labels bring their own trailing spaces, so a segment 4 from point 1 to point 2 with
  // multiplicity 1 starts as "OS4 OP1 - OP2 1 (". An "x" stands where the multiplicity is not set,
  // which keeps it apart from a multiplicity of 0.
  out << GetLabel(segment) << GetLabel(begin) << "- " << GetLabel(end)
      << (segment->HasMultiplicity() ? std::to_string(segment->multiplicity) : "x") << " ("
      << GetLabel(segment->side[0].support) << "; " << GetLabel(segment->side[1].support) << ") \n";
  if (HasOwnPosition(begin))
    out << "   Beg " << Triple(begin->position) << " - ";
  else
    out << "   Beg (NO POSITION) - ";
  if (HasOwnPosition(end))
    out << "End " << Triple(end->position) << "; ";
  else
    out << "End (NO POSITION); ";
  if (HasOwnPosition(begin) && HasOwnPosition(end)) {
    if (begin->position == end->position)
      out << "Degenerate";
    else
      out << "L = " << begin->position.DistanceTo(end->position);
  }
  out << '\n';
}

void PrintPatch(std::ostream& out, const QORPolyOverlayPatch* patch) {
  // A support that is not a triangle is printed like a missing one, as an empty label.
  const auto labelOfSide = [&](int i) {
    const QORPolyOverlayElement* const support = patch->side[i].support;
    return GetLabel(support && support->IsTriangle() ? support : nullptr);
  };
  out << GetLabel(patch) << '(' << labelOfSide(0) << "; " << labelOfSide(1) << ") \n";
}

std::string GetShortLabel(const QORPolyOverlayElement* element) {
  return element ? ElementPrefix[element->GetDimension()] + std::to_string(element->id) : "--";
}

}  // namespace

// Gives the prefix and id, a star if the element is implicit, then in brackets the cell, the
// operand index, the element index and any vertices. Element 7 of dimension 2, with index 3 in
// face cell 12 of operand 0 and vertices 1, 2 and 4, reads "OT7 [F12:0  3 (1, 2, 4)]". An element
// without a cell shows X0:0 instead.
std::string GetLabel(const QORPolyOverlayElement* element) {
  if (!element) return {};
  std::ostringstream label;
  label << GetShortLabel(element) << (element->IsImplicit() ? "* " : " ");
  const QORPolyOverlayCell* const cell = element->cell;
  constexpr const char* cellPrefix[4] = {"[V", "[E", "[F", "[X"};
  label << cellPrefix[cell ? cell->GetDimension() : 3] << (cell ? cell->id : 0) << ':'
        << (cell ? cell->operand->index : 0) << (element->IsTip() ? " " : "  ") << element->index;
  if (const QORPolyOverlayBar* const bar = element->AsBar())
    label << " (" << bar->vertex[0] << ", " << bar->vertex[1] << ')';
  if (const QORPolyOverlayTriangle* const triangle = element->AsTriangle())
    label << " (" << triangle->vertex[0] << ", " << triangle->vertex[1] << ", " << triangle->vertex[2] << ')';
  label << ']';
  return label.str();
}

// The suffixes add up in a fixed order: a single-sided point 5 between tips becomes "OP5cs ". The
// trailing space is part of the label, and the callers rely on it as separator.
std::string GetLabel(const QORPolyOverlayContact* contact) {
  if (!contact) return {};
  std::string label = ContactPrefix[contact->GetDimension()] + std::to_string(contact->id);
  if (contact->IsBetweenTips()) label += 'c';
  if (contact->IsExplicitLink()) label += 'p';
  if (contact->IsSingleSided()) label += 's';
  return label + ' ';
}

void Print(std::ostream& out, const QORPolyOverlayElement* element) {
  if (!element) return;
  out << GetLabel(element);
  if (const QORPolyOverlayTip* const tip = element->AsTip()) out << " POS " << Triple(tip->position);
  if (const QORPolyOverlayBar* const bar = element->AsBar())
    out << " POS " << Triple(bar->end[0]) << " - " << Triple(bar->end[1]);
  out << '\n';
}

void Print(std::ostream& out, const QORPolyOverlayContact* contact) {
  if (!contact) return;
  if (contact->IsPoint()) PrintPoint(out, contact->AsPoint());
  if (contact->IsSegment()) PrintSegment(out, contact->AsSegment());
  if (contact->IsPatch()) PrintPatch(out, contact->AsPatch());
}

void Print(std::ostream& out, const QORPolyOverlayCell* cell) {
  constexpr const char* names[3] = {"Overlay Vertex ", "Overlay Edge ", "Overlay Face "};
  if (cell && cell->GetDimension() < 3) out << names[cell->GetDimension()] << cell->id << '\n';
}

// Call this before the support is changed, since the old one is read from the copoint itself.
// Moving side 1 of point 12 from bar 3 to nothing prints "OP12 CP1: OB3 to --".
void PrintCopointMove(std::ostream& out, const QORPolyCopoint* side,
                      const QORPolyOverlayElement* newSupport) {
  out << "OP" << side->owner->id << (side->IsSecondSide() ? " CP1:" : " CP0:") << ' '
      << GetShortLabel(side->support) << " to " << GetShortLabel(newSupport) << '\n';
}

// Segments that end at the point add their multiplicity and those that start there subtract it, so
// a balanced point gives 0 and PrintPoint stays silent. With 2 coming in and 1 going out the sum
// is 1. Segments without a multiplicity are skipped.
int GetMultiplicitySum(const QORPolyOverlayPoint* point) {
  int sum = 0;
  for (const QORPolyOverlaySegment* segment : SegmentsAround(point))
    if (segment->HasMultiplicity())
      sum += segment->end == point ? segment->multiplicity : -segment->multiplicity;
  return sum;
}

double GetReportTolerance(const QORPolyBodyOverlay& overlay) {
  const QORTolerance* const tolerance = overlay.GetOptions().GetGMTolerance();
  return tolerance ? tolerance->GetLengthEpsilon() : 0;
}

}  // namespace PolyOverlay
