#pragma once

#include <vector>

#include "PolyOverlayContactCondition.h"
#include "PolyOverlayElementsConditions.h"
#include "PolyOverlayElementsList.h"
#include "PolyOverlayStages.h"
#include "QORPolyOverlayDebug.h"

class QORPolyOverlayContactDetector;

/// The steps of which the first pass and the later passes of the iterative builder are all made.
namespace PolyOverlay {

/// The resolution of the pass, or the overlay's default where it has none.
double GetResolutionOrDefault(const ContactCondition& pass);

/// Joins the tips to process to the tips near them, and merges what has been joined. In the first pass near
/// means within the overlaying tolerance; later passes look at the tips that have changed, within the
/// resolution. The condition may be empty.
HRESULT MergeTooClosePoints(const ContactCondition& pass, Poly::Overlay::ElementsList& elements,
                            const Poly::Overlay::ElementsConditions::TipPairCondition& condition);

/// Lets each tip that has changed pull those within the radius onto itself, unless it has been pulled. The
/// cost is linear however many tips lie in one knot, and none moves farther than the radius.
HRESULT MergeKnots(const ContactCondition& pass, Poly::Overlay::ElementsList& elements,
                   const Poly::Overlay::ElementsConditions::TipPairCondition& condition, double radius);

/// Sets up a detector for the search of a first pass.
HRESULT SetUpFirstPassDetector(const ContactCondition& pass, QORPolyOverlayContactDetector& detector);

QORPolyOverlayTriangulatorN::Options GetTriangulatorOptions(const ContactCondition& pass);
/// Returns the `flatness` of the triangulator for the first pass: 0 without a tolerance. Only the next search
/// finds out whether triangles cross after that, so that the surface may hardly move.
double GetFlatnessOfCut(const ContactCondition& pass);

/// How many new tips a cut along the contacts may take, and how many points all later searches may find.
/// Cuts that make more breed cuts, for minutes and into gigabytes, as where sheets lie close to each other
/// over a large area, or turned solids stand on one floor but for rounding.
unsigned GetNewTipLimit(const QORPolyBodyOverlay& overlay);
/// Runs both stages of a triangulator. The positions may be null.
HRESULT CutAlongContacts(const ContactCondition& pass, const QORPolyOverlayTriangulatorN::Options& options,
                         const QORPolyOverlayTriangulatorN::TipPosition* tipPosition);

/// Brings the tips of each cluster to one position, and merges those of one operand.
HRESULT PostProcessContacts(const ContactCondition& pass, Poly::Overlay::ElementsList& elements);

/// Spares the next post-process the points to which `PostProcessContacts` has just seen.
void ForgetSettledPoints(const ContactCondition& pass, const Poly::Overlay::ElementsList& elements,
                         Poly::Overlay::ElementsList& allElements);

/// Makes all points take their positions from their sides again, which may have moved.
void ResetPointPositions(QORPolyBodyOverlay& overlay);

/// Removes the new vertices that the shape does not need, from the level on that brought this. S_FALSE below.
HRESULT RemoveNeedlessVertices(QORPolyBodyOverlay& overlay, double resolution);

/// The indices of the operands, by ascending number of triangles and then by index.
std::vector<int> SortOperandsBySize(const QORPolyBodyOverlay& overlay);

/// Runs a step between the announcements of its stage.
template <class Step>
HRESULT RunStage(const ContactCondition& pass, Poly::Overlay::Debug::IterativeStage stage, Step&& step) {
  if (pass.debug) pass.debug->BeginStage(Poly::Overlay::Debug::eIterative, stage);
  const HRESULT code = step();
  if (pass.debug) pass.debug->EndStage(Poly::Overlay::Debug::eIterative, stage, pass.overlay, code);
  return code;
}

}  // namespace PolyOverlay
