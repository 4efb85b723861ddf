/*
 * Checks that the records of an overlay agree with each other and prints what does not. Elements
 * are compared with their cells, the lists of sides with the contacts that own them, and the
 * counters with the tables. CheckOverlay runs these checks in turn, then gathers what it learns
 * about points and segments in one Findings record, from which both the printed counts and the
 * returned code come. Separate reports give statistics on new triangles and contact curves. The
 * overlay is passed as const throughout, and most checks carry on after a fault so that one run
 * shows as much as possible.
 */
#include "PolyOverlayConsistency.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <map>
#include <ostream>

#include "PolyOverlayCurves.h"
#include "PolyOverlayElementQueries.h"
#include "PolyOverlayElementWalks.h"
#include "PolyOverlayPrinters.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyComputeTriangleArea.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayOperand.h"

namespace PolyOverlay {
namespace {

using Element = QORPolyOverlayElement;
using Side = QORPolyOverlayCoelement;

/// Calls `visit` for the tips, then the bars, then the triangles of the operand, or of all when it is null.
template <class Visit>
void ForEachElement(const QORPolyBodyOverlay& overlay, const QORPolyOverlayOperand* operand, Visit visit) {
  // The walks over an operand expect a code from their callback, so S_OK is supplied here and
  // `visit` need not return anything.
  const auto visitOne = [&](const Element* element) {
    visit(element);
    return S_OK;
  };
  if (operand) {
    ForEachTipOfOperand(operand, {}, visitOne);
    ForEachBarOfOperand(operand, {}, visitOne);
    ForEachTriangleOfOperand(operand, {}, visitOne);
    return;
  }
  for (const Element* element : overlay.Tips()) visit(element);
  for (const Element* element : overlay.Bars()) visit(element);
  for (const Element* element : overlay.Triangles()) visit(element);
}

// The dimension is that of the contacts, not of the element: 0 gives points, 1 segments and 2
// patches. An element of any kind has all three lists.
const Side* HeadOfList(const Element* element, int dimension) {
  if (dimension == 0) return element->points;
  if (dimension == 1) return element->segments;
  return element->patches;
}

// ---- Elements

int VertexOf(const Element* element, int i) {
  // A tip has a single vertex, so `i` plays no part.
  if (element->IsTip()) return element->index;
  return element->IsBar() ? element->AsBar()->vertex[i] : element->AsTriangle()->vertex[i];
}

bool IsInPlace(const Element* element) {
  // The dimension is one less than the number of vertices, so a tip is compared once, a bar twice
  // and a triangle three times.
  for (int i = 0; i <= element->GetDimension(); ++i) {
    QORMathPoint position;
    if (FAILED(element->cell->GetVertexPosition(VertexOf(element, i), position))) return false;
    // The comparison is exact, without a tolerance: the element must give the very position that
    // its cell has for the vertex.
    if (position != GetVertexPosition(element, i)) return false;
  }
  return true;
}

template <class Records>
bool CheckPositions(const Records& records, const char* misplaced, const char* failed, std::ostream& out) {
  // Once this is false, no further element is tested for its place, so at most one misplaced
  // element is printed per table. The tests on id, liveness and cell still run for the rest, and
  // the summary line is written once. Implicit elements are exempt from the comparison with the
  // cell.
  bool good = true;
  for (const Element* element : records) {
    if (element->id < 1 || !element->IsLive() || !element->cell) {
      good = false;
    } else if (good && !element->IsImplicit() && !IsInPlace(element)) {
      Print(out, element);
      out << misplaced << '\n';
      good = false;
    }
  }
  if (!good) out << failed << '\n';
  return good;
}

bool IsKnownToItsCell(const Element* element) {
  if (element->IsTip()) return element->cell->GetTip(element->index) == element;
  if (element->IsBar()) return element->cell->GetBar(element->index) == element;
  // Triangles are looked up through their face, whereas tips and bars are looked up in the cell.
  return element->AsTriangle()->GetFace()->GetTriangle(element->index) == element;
}

/// Returns the length of one list of the element, or -1 when its links are broken or it holds a removed
/// contact.
int MeasureList(const Element* element, int dimension) {
  int length = 0;
  const Side* last = nullptr;
  for (const Side* side = HeadOfList(element, dimension); side; side = side->next, ++length) {
    // Each side must point back to the one just visited, and its owner must still be stored and
    // have the dimension of this list.
    if (side->previous != last || !side->owner->IsStored() || side->owner->GetDimension() != dimension)
      return -1;
    last = side;
  }
  // The stored tail must be the side reached last. For an empty list both have to be null, and the
  // length is 0.
  return last == element->lastSide[dimension] ? length : -1;
}

// ---- Contacts

/// The number of sides that the contact has in lists, or -1 when a support has been removed.
int CountListedSides(const QORPolyOverlayContact* contact) {
  int count = 0;
  // A single-sided contact is looked at on side 0 only. A null support is in no list and is simply
  // not counted, so a two-sided contact lacking one support gives 1.
  for (int i = 0; i < (contact->IsSingleSided() ? 1 : 2); ++i) {
    if (const Element* const support = contact->GetSupport(i)) {
      if (!support->IsLive()) return -1;
      ++count;
    }
  }
  return count;
}

// A point is linked when each segment around it has it as an end and when looking up its pair of
// supports leads back to this same point. A second point on the same pair would therefore be found
// out.
bool IsLinked(const QORPolyBodyOverlay& overlay, const QORPolyOverlayPoint* point) {
  for (const QORPolyOverlaySegment* segment : SegmentsAround(point))
    if (!segment->IsStored() || (segment->begin != point && segment->end != point)) return false;
  return overlay.FindPoint(point->side[0].support, point->side[1].support) == point;
}

// Tests both directions: the patches chained from the segment must have it in their border, and
// the rings around its two end points must contain it.
bool IsLinked(const QORPolyBodyOverlay&, const QORPolyOverlaySegment* segment) {
  for (const QORPolyOverlayPatch* patch = segment->firstPatch; patch; patch = patch->GetNextPatch(segment))
    if (!patch->IsStored() || !patch->HasSegment(segment)) return false;
  const auto isInRing = [&](const QORPolyOverlayPoint* point) {
    const QORPolyOverlaySegment* other = point->ring;
    while (other && other != segment) other = other->GetNextAround(point);
    return other != nullptr;
  };
  // Attachment is tested first, so the rings of the ends are only followed for an attached
  // segment.
  return segment->IsAttached() && isInRing(segment->begin) && isInRing(segment->end);
}

// The counterpart of the patch test for segments: here each border segment must have this patch in
// its chain.
bool IsLinked(const QORPolyBodyOverlay&, const QORPolyOverlayPatch* patch) {
  return std::all_of(patch->border.begin(), patch->border.end(), [&](const QORPolyOverlaySegment* segment) {
    const QORPolyOverlayPatch* other = segment->firstPatch;
    while (other && other != patch) other = other->GetNextPatch(segment);
    return other != nullptr;
  });
}

/// What the checks of points and segments have found.
struct Findings {
  int nbSingularPoints = 0;
  int nbMismatchedPoints = 0;
  int nbUnbalancedPoints = 0;
  int nbTipCosegments = 0;
  int nbBadPoints = 0;
  int nbBadSegments = 0;
  // Set by faults that make the whole check fail. The counts above are only printed, so a
  // misplaced or unbalanced point by itself does not set it.
  bool failed = false;
  // Starts true and is cleared by the first point or segment that is not between two tips.
  bool conformal = true;
};

// The point must have its own position, each side with a support must be able to compute one, and
// side 0 must hold exactly the position of the point. The computed places are compared with the
// stored ones only when the tolerance is above zero.
bool HasGoodPosition(const QORPolyOverlayPoint* point, double tolerance) {
  if (!(point->flags & QORPolyOverlayPoint::OwnPosition)) return false;
  for (const QORPolyCopoint& side : point->side) {
    if (!side.support) continue;
    QORMathPoint computed;
    if (side.ComputePosition(computed) != S_OK) return false;
    if (tolerance > 0 && computed.DistanceTo(side.GetPosition()) > tolerance) return false;
  }
  return point->side[0].GetPosition() == point->position;
}

bool IsUsable(const QORPolyOverlayPoint* point) { return point && point->id >= 1 && point->IsAttached(); }

bool HasBothSupports(const QORPolyOverlayContact* contact) {
  return contact->GetSupport(0) && contact->GetSupport(1);
}

void CheckPoint(const QORPolyOverlayPoint* point, bool claimsConformity, double tolerance,
                Findings& findings) {
  // The tests further down read supports and positions, so an unusable point is counted and left
  // at once.
  if (!IsUsable(point)) {
    findings.failed = true;
    ++findings.nbBadPoints;
    return;
  }
  // A point lacking a support must have both flags, hence the comparison with the full mask
  // instead of a test for any bit.
  constexpr unsigned placedPinch = QORPolyOverlayPoint::Pinch | QORPolyOverlayPoint::OwnPosition;
  const bool singular = !HasBothSupports(point);
  const bool misplaced =
      (singular && (point->flags & placedPinch) != placedPinch) || !HasGoodPosition(point, tolerance);
  const bool unbalanced = GetMultiplicitySum(point) != 0;
  findings.nbSingularPoints += singular;
  // Positions of the two sides may differ in general. They must be equal, to the last bit, only if
  // the overlay claims that its points are conformal.
  findings.nbMismatchedPoints +=
      claimsConformity && point->side[0].GetPosition() != point->side[1].GetPosition();
  findings.nbUnbalancedPoints += unbalanced;
  // A point that is both misplaced and unbalanced adds 1 here, not 2.
  findings.nbBadPoints += misplaced || unbalanced;
  if (!point->IsBetweenTips()) findings.conformal = false;
}

void CheckSegment(const QORPolyOverlaySegment* segment, Findings& findings) {
  const bool usable = segment->id >= 1 && IsUsable(segment->begin) && IsUsable(segment->end);
  // A segment may lack a support only if both of its end points lack one as well. The ends are
  // read in this condition only after `usable` has shown that they exist.
  if (!usable ||
      (!HasBothSupports(segment) && (HasBothSupports(segment->begin) || HasBothSupports(segment->end)))) {
    ++findings.nbBadSegments;
    findings.failed = true;
  }
  if (!segment->IsBetweenTips()) findings.conformal = false;
  // A segment with tips on both sides adds 2.
  for (const QORPolyCosegment& side : segment->side)
    findings.nbTipCosegments += side.support && side.support->IsTip();
}

void ReportFindings(const Findings& findings, std::ostream& out) {
  const auto report = [&](const char* text, int count) {
    // Counts of zero print nothing, so an overlay without findings leaves no lines here.
    if (count != 0) out << text << count << " **\n";
  };
  report("** Number of singular points: ", findings.nbSingularPoints);
  report("** Number of conformal points with non-matching positions: ", findings.nbMismatchedPoints);
  report("** Number of conformal tip-cosegments: ", findings.nbTipCosegments);
  report("** Number of points where sum of segment multiplicities is not null: ",
         findings.nbUnbalancedPoints);
  report("OVERLAY DEBUG: ** Number of bad overlay points: ", findings.nbBadPoints);
  report("OVERLAY DEBUG: ** Number of bad overlay segments: ", findings.nbBadSegments);
}

void ReportValences(const QORPolyBodyOverlay& overlay, std::ostream& out) {
  // The map keeps the valences in ascending order for the printout.
  std::map<int, int> nbPointsByValence;
  for (const QORPolyOverlayPoint* point : overlay.Points()) ++nbPointsByValence[point->GetValence()];
  if (nbPointsByValence.empty()) return;
  out << "Histogram (Valence, Number of Points):\n";
  for (const auto& [valence, count] : nbPointsByValence) out << "  " << valence << ' ' << count << '\n';
}

// ---- Statistics

/// The smallest, the largest and the sum of some values that are not negative.
struct Spread {
  // Starting from the largest double lets the first value replace it. The maximum starts from 0,
  // which is why values must not be negative.
  double minimum = std::numeric_limits<double>::max();
  double maximum = 0;
  double sum = 0;

  void Add(double value) {
    minimum = std::min(minimum, value);
    maximum = std::max(maximum, value);
    sum += value;
  }
};

/// Returns 1 for an equilateral triangle and 0 for a flat one.
double ShapeFactor(const QORMathPoint& a, const QORMathPoint& b, const QORMathPoint& c) {
  // For an equilateral triangle of side 1 the area is sqrt(3)/4 and the squares add up to 3, which
  // gives 1. A right triangle with two legs of 1 has area 0.5 and squares adding up to 4, which
  // gives about 0.87. Three coinciding points would divide by zero and get 0 instead.
  const double squares = a.SquareDistanceTo(b) + b.SquareDistanceTo(c) + c.SquareDistanceTo(a);
  return squares > 0 ? 4 * std::sqrt(3.0) * QORPolyComputeTriangleArea(a, b, c) / squares : 0;
}

void ReportOperand(std::ostream& out, const QORPolyOverlayOperand& operand) {
  int nbTriangles = 0, nbNew = 0;
  Spread areas, shapes;
  for (const QORPolyOverlayFace* face : operand.faces) {
    // The total covers all faces, modified or not, while new triangles are sought in modified
    // faces only.
    nbTriangles += face->mesh->GetNbTriangles();
    if (!face->IsModified()) continue;
    for (const int triangle : QORIPolyMeshTriangleIterator(*face->mesh)) {
      // Triangles added to a mesh have indices beyond its initial number: with 100 at the start,
      // triangle 100 is skipped and 101 is counted as new.
      if (triangle <= face->mesh->GetNbInitialTriangles()) continue;
      QORMathPoint a, b, c;
      face->mesh->GetTrianglePoints(triangle, a, b, c);
      ++nbNew;
      areas.Add(QORPolyComputeTriangleArea(a, b, c));
      shapes.Add(ShapeFactor(a, b, c));
    }
  }
  if (nbTriangles == 0) return;
  out << "Statistics Operand " << operand.index << ": " << nbNew << " new triangles out of " << nbTriangles
      << " triangles" << '\n';
  // Leaving here keeps the averages from dividing by zero and the untouched starting values of the
  // minima from being printed.
  if (nbNew == 0) return;
  out << "  Minimum area (new triangles): " << areas.minimum << '\n'
      << "  Average area (new triangles): " << areas.sum / nbNew << '\n'
      << "  Minimum shape factor (new triangles): " << shapes.minimum << '\n'
      << "  Average shape factor (new triangles): " << shapes.sum / nbNew << '\n'
      << "  Maximum shape factor (new triangles): " << shapes.maximum << '\n';
}

}  // namespace

HRESULT CheckElementPositions(const QORPolyBodyOverlay& overlay, std::ostream& out) {
  constexpr const char* misplaced = "OVERLAY DEBUG: ** Position KO ** ";
  // The three results are stored before they are combined, so a fault among the tips does not keep
  // bars and triangles from being checked.
  const bool tips = CheckPositions(overlay.Tips(), misplaced, "OVERLAY DEBUG: ** Overlay tips KO. ** ", out);
  const bool bars = CheckPositions(overlay.Bars(), misplaced, "OVERLAY DEBUG: ** Overlay bars KO. ** ", out);
  const bool triangles =
      CheckPositions(overlay.Triangles(), "** Position KO ** ", "** Overlay triangles KO. ** ", out);
  return tips && bars && triangles ? S_OK : E_FAIL;
}

// Each side in a list of an element must name that element as its support. A null operand means
// the elements of the whole overlay.
bool CheckCocontactElementConsistency(const QORPolyBodyOverlay& overlay,
                                      const QORPolyOverlayOperand* operand) {
  bool consistent = true;
  ForEachElement(overlay, operand, [&](const Element* element) {
    for (int dimension = 0; dimension < 3; ++dimension)
      for (const Side* side = HeadOfList(element, dimension); side; side = side->next)
        if (side->support != element) consistent = false;
  });
  return consistent;
}

bool CheckOrderOfBarCopoints(const QORPolyBodyOverlay& overlay, const QORPolyOverlayOperand* operand,
                             std::ostream& out) {
  bool sorted = true;
  for (const QORPolyOverlayBar* bar : overlay.Bars()) {
    if (!bar->points || (operand && bar->GetOperand() != operand)) continue;
    const QORPolyCopoint* side = bar->points;
    // Stops at the first copoint that lies beyond its successor. Parameters 0.2, 0.5, 0.5, 0.9
    // pass, since equal ones are allowed; 0.2, 0.6, 0.5 stops at 0.6, and because a successor is
    // left the bar is reported.
    while (side->next && bar->GetParameter(side) <= bar->GetParameter(side->GetNext()))
      side = side->GetNext();
    if (!side->next) continue;
    out << "Bad order of copoints on bar:" << '\n';
    Print(out, bar);
    sorted = false;
  }
  return sorted;
}

// Counts everything twice by independent ways, once from the elements and their lists and once
// from the contacts, then compares the totals with each other and with the counters of the
// overlay.
bool CheckBookkeeping(const QORPolyBodyOverlay& overlay, std::ostream& out) {
  bool good = true;
  const auto require = [&](bool condition, const char* fault, const auto* record) {
    if (condition) return;
    out << "OVERLAY DEBUG: ** " << fault << " ** " << GetLabel(record) << '\n';
    good = false;
  };

  unsigned nbElements[3] = {}, nbImplicit[3] = {};
  long nbSidesInLists = 0;
  ForEachElement(overlay, nullptr, [&](const Element* element) {
    ++nbElements[element->GetDimension()];
    nbImplicit[element->GetDimension()] += element->IsImplicit();
    // Implicit elements are not looked up in their cell.
    require(element->IsImplicit() || IsKnownToItsCell(element), "Element unknown to its cell", element);
    for (int dimension = 0; dimension < 3; ++dimension) {
      const int length = MeasureList(element, dimension);
      require(length >= 0, "Broken list of sides", element);
      // A broken list adds -1, so the comparison of totals below can fail as a consequence; the
      // message about the list names the cause.
      nbSidesInLists += length;
    }
  });

  long nbSidesOfContacts = 0;
  const auto checkContacts = [&](const auto& records) {
    unsigned count = 0;
    for (const auto* contact : records) {
      const int nbSides = CountListedSides(contact);
      // A negative count skips IsLinked, so the links of a contact with a removed support are not
      // followed.
      require(nbSides >= 0 && IsLinked(overlay, contact), "Contact with broken links", contact);
      nbSidesOfContacts += nbSides;
      ++count;
    }
    return count;
  };
  const unsigned nbPoints = checkContacts(overlay.Points());
  const unsigned nbSegments = checkContacts(overlay.Segments());
  const unsigned nbPatches = checkContacts(overlay.Patches());

  // Faults of the overlay as a whole belong to no record; the typed null pointer still gives
  // GetLabel an argument of the right type.
  const Element* const none = nullptr;
  // Each contact should stand once in the list of each of its supports. A side dropped from a list
  // makes the first total smaller even if the links of that list are intact.
  require(nbSidesInLists == nbSidesOfContacts, "Sides missing from the lists", none);
  require(nbElements[0] == overlay.GetNbTips() && nbElements[1] == overlay.GetNbBars() &&
              nbElements[2] == overlay.GetNbTriangles() && nbImplicit[0] == overlay.GetNbImplicitTips() &&
              nbImplicit[1] == overlay.GetNbImplicitBars() && nbPoints == overlay.GetNbPoints() &&
              nbSegments == overlay.GetNbSegments() && nbPatches == overlay.GetNbPatches(),
          "Counters differ from the tables", none);
  return good;
}

// The operand narrows only the checks of cocontacts and of copoints along bars; the others cover
// the whole overlay. Returns E_FAIL on a fault, otherwise S_OK for a conformal overlay and S_FALSE
// for one that is not. `conformal` is set in each of these cases.
HRESULT CheckOverlay(const QORPolyBodyOverlay& overlay, const QORPolyOverlayOperand* operand, bool& conformal,
                     std::ostream& out) {
  Findings findings;
  if (FAILED(CheckElementPositions(overlay, out))) findings.failed = true;
  ReportValences(overlay, out);
  if (!CheckCocontactElementConsistency(overlay, operand)) {
    out << "OVERLAY DEBUG: ** Inconsistencies between cocontacts and elements **" << '\n';
    findings.failed = true;
  }
  if (!CheckOrderOfBarCopoints(overlay, operand, out)) {
    out << "OVERLAY DEBUG: ** Copoints are not sorted correctly along bars **" << '\n';
    findings.failed = true;
  }
  if (!CheckBookkeeping(overlay, out)) findings.failed = true;

  const std::vector<QORPolyOverlayPoint*> points = overlay.Points().ToVector();
  // Conformity is claimed either by the state of the overlay or by the fact that all its points
  // lie between tips, which also holds when there are none.
  const bool claimsConformity =
      overlay.HasState(QORPolyBodyOverlay::AllPointsConformal) ||
      std::all_of(points.begin(), points.end(), std::mem_fn(&QORPolyOverlayPoint::IsBetweenTips));
  for (const QORPolyOverlayPoint* point : points)
    CheckPoint(point, claimsConformity, GetReportTolerance(overlay), findings);
  for (const QORPolyOverlaySegment* segment : overlay.Segments()) CheckSegment(segment, findings);
  ReportFindings(findings, out);

  conformal = findings.conformal;
  if (findings.failed) return E_FAIL;
  return conformal ? S_OK : S_FALSE;
}

void ReportTriangleStatistics(std::ostream& out, const QORPolyBodyOverlay& overlay) {
  for (const QORPolyOverlayOperand* operand : overlay.GetOperands()) ReportOperand(out, *operand);
}

void ReportContactCurves(std::ostream& out, const QORPolyBodyOverlay& overlay) {
  std::vector<QORPolyIndexLinkedList> curves;
  BuildContactCurves(overlay, AnySegment, curves);
  int nbSegments = 0, nbClosed = 0;
  for (const QORPolyIndexLinkedList& curve : curves) {
    // A closed curve has as many segments as entries, an open one has one less: 5 entries make 5
    // segments or 4.
    nbSegments += curve.isClosed ? curve.GetCount() : curve.GetCount() - 1;
    nbClosed += curve.isClosed;
  }
  out << "Number of contact curves built from overlay: " << curves.size();
  if (!curves.empty())
    out << " (total of " << nbSegments << " curve-segments and " << nbClosed << " closed curve(s))";
  out << '\n';
}

}  // namespace PolyOverlay
