/*
 * Cuts the operands of an overlay along each other, one operand's turn at a time. Run builds the
 * search trees and hands the faces of each remaining operand to RunOnePass, which looks for
 * triangles in range, merges close tips, detects contacts and cuts along them. The stages of a
 * turn pass their findings on through one ElementsList, and the first failing code ends the run.
 * The Accepts filters read _isProcessed, so a pair of operands dealt with in one turn is not taken
 * up again in a later one.
 */
#include "QORPolyBodyOverlayFirstPassProcessor.h"

#include <algorithm>
#include <vector>

#include "PolyOverlayCellQueries.h"
#include "PolyOverlayCleanUps.h"
#include "PolyOverlayContactOperator.h"
#include "PolyOverlayDegenerateElements.h"
#include "PolyOverlayElementsInRangeOperator.h"
#include "PolyOverlayElementsList.h"
#include "PolyOverlayFlatPlaces.h"
#include "PolyOverlayIterators.h"
#include "PolyOverlayLevels.h"
#include "PolyOverlayPassSteps.h"
#include "PolyOverlayPermanentClusters.h"
#include "PolyOverlaySearchTrees.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayIterativeBuilder.h"
#include "QORPolyBodyOverlayOptions.h"
#include "QORPolyExactArithmetic.h"
#include "QORPolyOverlayCell.h"
#include "QORPolyOverlayContactDetector.h"
#include "QORPolyOverlayOperand.h"

using namespace PolyOverlay;
using namespace Poly::Overlay;
using FirstPassProcessor = QORPolyBodyOverlayIterativeBuilder::FirstPassProcessor;

namespace {

/// How much of one operand's turn is done after these steps.
constexpr double ShareAfterRangeSearch = 0.2, ShareAfterDetection = 0.4;
/// Where triangles touch so many others on the average, they are far smaller than the tolerance. No cut along
/// such contacts has ever come to an end, and their number grows with the square of that of the triangles.
/// Without this limit, two balls with edges of a fifth of the tolerance are refused only after a gigabyte.
constexpr std::size_t ContactsPerTriangle = 32;

}  // namespace

HRESULT FirstPassProcessor::Run(PassCondition pass, ElementsList& allElements) {
  QORPolyBodyOverlay& overlay = *pass.overlay;
  // Kept for the whole run, because Accepts and the contact search in DetectContacts must agree on
  // it.
  _migratesPermanentContacts =
      overlay.GetOptions().IsOverlayChangeActive(OverlayLevel::IterativePermanentMigration);
  // With three operands taken in the order 2, 0, 1 and no self contacts, the turn of 2 meets 0 and
  // 1, the turn of 0 meets only 1, and 1 needs no turn.
  _isProcessed.assign(overlay.GetNbOperands(), false);
  if (const HRESULT code = BuildKDTrees(overlay, GetResolutionOrDefault(pass)); FAILED(code)) return code;

  std::vector<int> operands = SortOperandsBySize(overlay);
  if (usesOperandSubset)
    std::erase_if(operands, [&](int operand) { return !operandSubset.Contains(operand); });
  // All others have been cut along the last operand when its turn would come.
  if (!_findsSelfContacts && !operands.empty()) operands.pop_back();
  // Within rounding, nothing is known to be flat.
  constexpr double ShareOfTolerance = 0.1;
  const double distance = ShareOfTolerance * pass.overlayingTolerance;
  // With a tolerance of 0.01 the distance is 0.001, and flat places are refined only if the box
  // scale is smaller than that. A tolerance of zero never gets here.
  if (distance > GetBoxScale(overlay) && overlay.GetNbOperands() == 2 && !operands.empty()) {
    const HRESULT code =
        RefineFlatPlaces(overlay, operands.front(), pass.overlayingTolerance, distance,
                         [&](const Triangle& a, const Triangle& b) { return Accepts(pass, a, b); });
    if (FAILED(code)) return code;
  }
  // Must be zero before the first turn, since DetectContacts also uses it to recognise that turn.
  _stepsDone = 0;
  // The extra triangles count as one more turn: two operands and some extra triangles make three
  // steps.
  _stepCount = static_cast<int>(operands.size()) + !extraTriangles.IsEmpty();

  if (!extraTriangles.IsEmpty()) {
    // Runs while no operand is marked as processed, so these triangles can still meet every
    // operand. The set is emptied even after a failure, and a later run does not take them up
    // again.
    const HRESULT code = RunOnePass(pass, extraTriangles, allElements);
    extraTriangles.RemoveAll();
    if (FAILED(code)) return code;
  }
  for (const int operand : operands) {
    if (const HRESULT code =
            RunOnePass(pass, OperandFaceCellIterator(overlay.GetOperand(operand)), allElements);
        FAILED(code))
      return code;
    // Set only after the turn, because AcceptsCells turns down every pair with a processed
    // operand. Set earlier, it would make the turn reject all of its own pairs.
    _isProcessed[operand] = true;
  }
  return S_OK;
}

bool FirstPassProcessor::AcceptsCells(const PassCondition& pass, unsigned a, unsigned b) const {
  const int first = pass.overlay->GetCell(a)->operand->index,
            second = pass.overlay->GetCell(b)->operand->index;
  return !_isProcessed[first] && !_isProcessed[second] && (_findsSelfContacts || first != second);
}

bool FirstPassProcessor::Accepts(const PassCondition& pass, const Triangle& a, const Triangle& b) const {
  if ((_triangleCondition && !_triangleCondition(a, b)) || !AcceptsCells(pass, a.cellId, b.cellId))
    return false;
  // When permanent contacts are migrated, both triangles must be permanent references. The test
  // for tips has no such condition.
  return !_migratesPermanentContacts ||
         (IsPermanentRef(*pass.overlay, a) && IsPermanentRef(*pass.overlay, b));
}

bool FirstPassProcessor::Accepts(const PassCondition& pass, const Tip& a, const Tip& b) const {
  return (!_tipCondition || _tipCondition(a, b)) && AcceptsCells(pass, a.cellId, b.cellId);
}

// Each stage runs only if those before it succeeded, but the step count and the reset of the point
// positions at the end are reached after a failure, too.
HRESULT FirstPassProcessor::RunOnePass(const PassCondition& pass, std::span<const Triangle> triangles,
                                       ElementsList& allElements) {
  QORPolyBodyOverlay& overlay = *pass.overlay;
  ElementsList elements(overlay);
  elements.recordsPoints = overlay.GetOptions().IsOverlayChangeActive(OverlayLevel::IteratifImplicitGeo);

  HRESULT code = RunStage(pass, Debug::eFirstPassElementInRange,
                          [&] { return GetElementsInRange(pass, triangles, elements); });
  if (SUCCEEDED(code)) code = ReportStepProgress(ShareAfterRangeSearch);
  if (SUCCEEDED(code))
    code = RunStage(pass, Debug::eFirstPassMergeTips, [&] {
      return MergeTooClosePoints(pass, elements,
                                 [&](const Tip& a, const Tip& b) { return Accepts(pass, a, b); });
    });
  // The merge may have changed triangles, and the detection below searches these trees.
  if (SUCCEEDED(code)) code = overlay.UpdateKDTrees(ApplyChangesAndRebuild);
  PassCondition cut = pass;
  // Only detection and cutting use the box scale instead of the tolerance. Range search, merging
  // and ForgetSettledPoints keep the tolerance of the pass, hence the copy.
  if (joinsOnlyCorners) cut.overlayingTolerance = GetBoxScale(overlay);
  if (SUCCEEDED(code))
    code = RunStage(cut, Debug::eFirstPassContactDetection, [&] { return DetectContacts(cut, elements); });
  if (SUCCEEDED(code)) code = ReportStepProgress(ShareAfterDetection);
  if (SUCCEEDED(code)) code = ReactToContactDetection(overlay);
  if (SUCCEEDED(code) && !overlay.AreAllPointsConformal()) {
    code = RunStage(cut, Debug::eFirstPassContactProcess, [&] { return ProcessContacts(cut, elements); });
    if (SUCCEEDED(code)) ForgetSettledPoints(pass, elements, allElements);
  }
  if (SUCCEEDED(code)) code = ReportStepProgress(1);
  // Moves on only after the progress report, whose share refers to the turn that is ending.
  ++_stepsDone;
  ResetPointPositions(overlay);
  return code;
}

HRESULT FirstPassProcessor::GetElementsInRange(const PassCondition& pass, std::span<const Triangle> triangles,
                                               ElementsList& elements) {
  ElementsInRangeOperator<Triangle, Triangle> search(*pass.overlay);
  search.SetFilter([&](const Triangle& a, const Triangle& b) { return Accepts(pass, a, b); });
  // AcceptsCells turns down the same pairs, so both have to follow _findsSelfContacts.
  search.SkipOwnOperand(!_findsSelfContacts);
  // The larger value counts, so that with a tolerance of zero the search still reaches as far as
  // the resolution.
  return search.GetElementsInRange(*GetTriangleKDTree(*pass.overlay), nullptr, triangles,
                                   std::max(pass.resolution, pass.overlayingTolerance),
                                   elements.trianglesToProcess, elements.tipsToProcess);
}

HRESULT FirstPassProcessor::DetectContacts(const PassCondition& pass, ElementsList& elements) {
  // The detection starts from trianglesToProcess alone, so triangles changed since the range
  // search have to join it first.
  for (const Triangle& triangle : elements.changedTriangles) elements.trianglesToProcess.Insert(triangle);
  // A flat triangle finds nothing and is found by nothing, but the stages that follow must know of each.
  if (_stepsDone == 0)
    if (const HRESULT code = FindDegeneratedTriangles(*pass.overlay, elements.trianglesToProcess);
        FAILED(code))
      return code;
  TriangleContactOperator search(*pass.overlay);
  search.SetFilter([&](const Triangle& a, const Triangle& b) { return Accepts(pass, a, b); });
  search.SkipOwnOperand(!_findsSelfContacts);
  search.PermanentMode = _migratesPermanentContacts;
  // With 1000 face triangles the limit is 32000 contacts. At zero tolerance the search keeps its
  // own setting.
  if (pass.overlayingTolerance != 0)
    search.MaxNbContacts = ContactsPerTriangle * CountFaceTriangles(*pass.overlay);
  const auto setUp = [&](QORPolyOverlayContactDetector& detector) {
    return SetUpFirstPassDetector(pass, detector);
  };
  const HRESULT code = search.GetContacts(elements.trianglesToProcess, *GetTriangleKDTree(*pass.overlay),
                                          setUp, pass.overlayingTolerance, true);
  elements.ClearSecondAndFourthSets();
  return code;
}

HRESULT FirstPassProcessor::ProcessContacts(const PassCondition& pass, ElementsList& elements) {
  QORPolyBodyOverlay& overlay = *pass.overlay;
  const bool staysInChart = overlay.GetOptions().IsOverlayChangeActive(OverlayLevel::RegulTriPerfo) &&
                            overlay.GetArithmetic()->GetMode() != QORPolyExactArithmetic::IntegerGrid;
  using Triangulator = QORPolyOverlayTriangulatorN;
  Triangulator::Options options = GetTriangulatorOptions(pass);
  // The cuts of two operands cross in the triangles of a third. If one of them were left to the next pass,
  // that would find it all along a bar that lies in the triangle but for rounding.
  if ((_findsSelfContacts || overlay.GetNbOperands() > 2) &&
      !(options.triangleContactMode & Triangulator::IntersectionsWithCompletion)) {
    options.triangleContactMode |= Triangulator::FirstIntersections;
    // Only ever raises the mode: a higher one that the options already ask for stays.
    options.transferMode = std::max<int>(options.transferMode, Triangulator::TransferWithTipClusters);
  }
  HRESULT code = CutAlongContacts(pass, options, staysInChart ? nullptr : &pass.tipPosition);
  if (SUCCEEDED(code)) code = PostProcessContacts(pass, elements);
  // The next operand's turn searches these trees and has to find the triangles as the cuts have
  // left them.
  return FAILED(code) ? code : overlay.UpdateKDTrees(ApplyChangesAndRebuild);
}
