/*
 * Runs one pass over an overlay: collects the triangles and tips that may meet, merges tips that
 * are too close, looks for contacts between triangles and cuts along them. Run chains the steps
 * through one HRESULT, so a failure or an abort from ReportProgress skips the steps that follow.
 * The searches share an order of triangles, by rank of operand and then by key, which lets a pair
 * be taken from one side only. Run fills _overlay and _ranks first, as the filters read both.
 */
#include "QORPolyBodyOverlayOnePassProcessor.h"

#include <algorithm>
#include <vector>
#include "QORPolyOverlayCell.h"

#include "PolyOverlayContactCondition.h"
#include "PolyOverlayContactOperator.h"
#include "PolyOverlayContactQueries.h"
#include "PolyOverlayElementLookups.h"
#include "PolyOverlayElementsInRangeOperator.h"
#include "PolyOverlayElementsList.h"
#include "PolyOverlayIterators.h"
#include "PolyOverlayLevels.h"
#include "PolyOverlayPassSteps.h"
#include "PolyOverlaySearchTrees.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayIterativeBuilder.h"
#include "QORPolyBodyOverlayOptions.h"
#include "QORPolyOverlayContactDetector.h"
#include "QORPolyOverlayOperand.h"
#include "QORPolyOverlayTriangleKDTree.h"
#include "QORPolyOverlayTriangulatorN.h"

using namespace PolyOverlay;
using namespace Poly::Overlay;
using OnePassProcessor = QORPolyBodyOverlayIterativeBuilder::OnePassProcessor;

namespace {

// The progress after each step, in percent.
constexpr double AfterRangeSearch = 30;
// Running totals, not shares: merging takes 40 - 30 = 10 percent and cutting 85 - 60 = 25. Where
// nothing has to be cut, the report goes from 60 straight to 100.
constexpr double AfterMerging = 40;
constexpr double AfterDetection = 60;
constexpr double AfterCutting = 85;
constexpr double AfterPostProcess = 90;
constexpr double AfterAll = 100;

QORPolyOverlayTriangulatorN::Options GetOnePassOptions(const ContactCondition& pass) {
  using Triangulator = QORPolyOverlayTriangulatorN;
  const QORPolyBodyOverlayOptions& given = pass.overlay->GetOptions();
  Triangulator::Options options;
  options.SetFlagA(true);
  options.SetFlagB(true);
  // With convergence disabled the builder runs no further passes, so this cut cannot leave
  // intersections to a later one. Otherwise the first intersections are enough here.
  if (given.DoDisableIterativeConvergence()) {
    options.triangleContactMode = Triangulator::IntersectionsWithCompletion;
  } else {
    options.triangleContactMode = Triangulator::FirstIntersections;
    options.transferMode = Triangulator::TransferWithTipClusters;
    options.flatness = GetFlatnessOfCut(pass);
    if (given.DoTolerant()) options.SetTolerance(pass.clusterPosition, 2 * pass.overlayingTolerance, false);
  }
  return options;
}

}  // namespace

HRESULT OnePassProcessor::Run(PassCondition pass, ElementsList& allElements) {
  QORPolyBodyOverlay& overlay = *pass.overlay;
  _overlay = &overlay;
  _migratesPermanentContacts =
      overlay.GetOptions().IsOverlayChangeActive(OverlayLevel::IterativePermanentMigration);
  const std::vector<int> operands = SortOperandsBySize(overlay);
  _ranks.resize(operands.size());
  // Inverts the sorted list: operands {2, 0, 1} give _ranks[2] = 0, _ranks[0] = 1 and _ranks[1] =
  // 2. The indices must therefore be a permutation of 0 to size - 1.
  for (std::size_t rank = 0; rank < operands.size(); ++rank) _ranks[operands[rank]] = static_cast<int>(rank);

  HRESULT code = BuildKDTrees(overlay, GetResolutionOrDefault(pass));
  // Has to exist before the merge, since it records the triangles that edits change and
  // AddContacts treats those apart.
  ElementsList elements(overlay);
  elements.recordsPoints = overlay.GetOptions().IsOverlayChangeActive(OverlayLevel::IteratifImplicitGeo);
  if (SUCCEEDED(code))
    code = RunStage(pass, Debug::eFirstPassElementInRange,
                    [&] { return GetElementsInRange(pass, operands, elements); });
  if (SUCCEEDED(code)) code = ReportProgress(AfterRangeSearch);
  if (SUCCEEDED(code))
    code = RunStage(pass, Debug::eFirstPassMergeTips, [&] { return MergeTooClosedPoint(pass, elements); });
  if (SUCCEEDED(code)) code = ReportProgress(AfterMerging);
  if (SUCCEEDED(code)) code = overlay.UpdateKDTrees(ApplyChangesAndRebuild);
  if (SUCCEEDED(code))
    code = RunStage(pass, Debug::eFirstPassContactDetection, [&] { return AddContacts(pass, elements); });
  if (SUCCEEDED(code)) code = ReportProgress(AfterDetection);
  if (SUCCEEDED(code)) code = ReactToContactDetection(overlay);
  // If every point is conformal already there is nothing to cut, and allElements takes nothing
  // over from this pass.
  if (SUCCEEDED(code) && !overlay.AreAllPointsConformal()) {
    code = RunStage(pass, Debug::eFirstPassContactProcess, [&] { return ProcessContacts(pass, elements); });
    if (SUCCEEDED(code)) ForgetSettledPoints(pass, elements, allElements);
  }
  // Runs after a failure too, unlike the steps above.
  ResetPointPositions(overlay);
  return FAILED(code) ? code : ReportProgress(AfterAll);
}

int OnePassProcessor::GetOperandIndex(unsigned cellId) const {
  return _overlay->GetCell(cellId)->operand->index;
}

bool OnePassProcessor::Accepts(const Triangle& a, const Triangle& b) const {
  // Only b is tested as representative; the filter in GetElementsInRange adds the test of a. An
  // unset _triangleCondition accepts every pair, whereas _operandCondition is called untested.
  return _operandCondition(GetOperandIndex(a.cellId), GetOperandIndex(b.cellId)) &&
         (!_triangleCondition || _triangleCondition(a, b)) &&
         (!_migratesPermanentContacts || IsRepresentative(b));
}

/// Within one operand the whole key decides: triangles of two faces may have the same number.
bool OnePassProcessor::ComesFirst(const Triangle& a, const Triangle& b) const {
  // Of (a, b) and (b, a) just one passes, so a pair is not found twice.
  return GetRank(a) != GetRank(b) ? GetRank(a) < GetRank(b) : a < b;
}

/// Of triangles that cover each other only the first one is searched.
bool OnePassProcessor::IsRepresentative(const Triangle& key) const {
  const QORPolyOverlayTriangle* triangle = FindTriangle(*_overlay, key);
  if (!triangle) return true;
  // If triangles of ranks 0 and 1 lie on each other, the one of rank 1 meets a mate that comes
  // first and is dropped, while the one of rank 0 stays. A side without a triangle counts for
  // nothing.
  for (const QORPolyCopatch* side : triangle->Patches())
    if (const QORPolyOverlayTriangle* mate = GetTriangleOfSide(side->GetMate());
        mate && ComesFirst(Triangle(mate), key))
      return false;
  return true;
}

HRESULT OnePassProcessor::GetElementsInRange(const PassCondition& pass, const std::vector<int>& operands,
                                             ElementsList& elements) {
  ElementsInRangeOperator<Triangle, Triangle> search(*pass.overlay);
  search.SetFilter([&](const Triangle& a, const Triangle& b) {
    return ComesFirst(a, b) && Accepts(a, b) && (!_migratesPermanentContacts || IsRepresentative(a));
  });
  search.SkipOwnOperand(true);
  // An operand that may touch itself goes in whole. Any other is searched against those of higher
  // rank only: with three operands, rank 0 against 1 and 2, then rank 1 against 2. The last has
  // none left to meet and needs no search.
  for (const int index : operands) {
    const QORPolyOverlayOperand* operand = pass.overlay->GetOperand(index);
    if (_operandCondition(index, index)) {
      for (const Triangle& triangle : OperandFaceCellIterator(operand))
        elements.trianglesToProcess.Insert(triangle);
      for (const Tip& tip : OperandTipIterator(operand)) elements.tipsToProcess.Insert(tip);
    } else if (index != operands.back()) {
      const HRESULT code = search.GetElementsInRange(*GetTriangleKDTree(*pass.overlay), nullptr,
                                                     OperandFaceCellIterator(operand),
                                                     std::max(pass.resolution, pass.overlayingTolerance),
                                                     elements.trianglesToProcess, elements.tipsToProcess);
      if (FAILED(code)) return code;
    }
  }
  return S_OK;
}

HRESULT OnePassProcessor::MergeTooClosedPoint(const PassCondition& pass, ElementsList& elements) {
  return MergeTooClosePoints(pass, elements, [&](const Tip& a, const Tip& b) {
    return _operandCondition(GetOperandIndex(a.cellId), GetOperandIndex(b.cellId)) &&
           (!_tipCondition || _tipCondition(a, b));
  });
}

/// Triangles that the merging has changed may now touch any other, also one that comes before them.
HRESULT OnePassProcessor::AddContacts(const PassCondition& pass, ElementsList& elements) {
  KeySet<Triangle> unchanged, changed;
  for (const Triangle& triangle : elements.trianglesToProcess)
    if (!elements.changedTriangles.Contains(triangle)) unchanged.Insert(triangle);
  for (const Triangle& triangle : elements.changedTriangles)
    if (IsRepresentative(triangle)) changed.Insert(triangle);

  TriangleContactOperator search(*pass.overlay);
  search.PermanentMode = _migratesPermanentContacts;
  const auto setUp = [&](QORPolyOverlayContactDetector& detector) {
    return SetUpFirstPassDetector(pass, detector);
  };
  const QORPolyOverlayTriangleKDTree& tree = *GetTriangleKDTree(*pass.overlay);
  search.SetFilter([&](const Triangle& a, const Triangle& b) { return ComesFirst(a, b) && Accepts(a, b); });
  // Both sets must stay filled until the second search has ended, as its filter looks b up in
  // them.
  HRESULT code = search.GetContacts(unchanged, tree, setUp, pass.overlayingTolerance, false);
  // Here a has changed. If b comes first but is in one of the sets, b's own search finds the pair.
  // If b is in neither, nobody searches from it, so the pair is taken from a against the order.
  search.SetFilter([&](const Triangle& a, const Triangle& b) {
    return Accepts(a, b) && (ComesFirst(a, b) || !(changed.Contains(b) || unchanged.Contains(b)));
  });
  if (SUCCEEDED(code)) code = search.GetContacts(changed, tree, setUp, pass.overlayingTolerance, false);
  elements.ClearSecondAndFourthSets();
  return code;
}

HRESULT OnePassProcessor::ProcessContacts(const PassCondition& pass, ElementsList& elements) {
  HRESULT code = CutAlongContacts(pass, GetOnePassOptions(pass), &pass.tipPosition);
  if (SUCCEEDED(code)) code = ReportProgress(AfterCutting);
  if (SUCCEEDED(code)) code = PostProcessContacts(pass, elements);
  if (SUCCEEDED(code)) code = ReportProgress(AfterPostProcess);
  // The cut has replaced triangles, so the trees must catch up before they are searched again.
  return FAILED(code) ? code : pass.overlay->UpdateKDTrees(ApplyChangesAndRebuild);
}
