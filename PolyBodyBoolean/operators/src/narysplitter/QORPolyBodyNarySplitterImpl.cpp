/*
 * Divides a solid by several splitters in one overlay and builds a body from the pieces. Run first
 * puts all operands into the overlay, with the solid as operand 0, and works out which cells of
 * the solid each splitter may divide. The choice of the triangles and tips to intersect rests on
 * that table, so it has to be complete before the first cut. The stages change the same overlay
 * one after the other, and a failed stage ends the run. The overlay and the debug context are
 * dropped at the end; inputs and result stay.
 */
#include "QORPolyBodyNarySplitterImpl.h"

#include <algorithm>
#include <map>

#include "NarySplitterDesactivation.h"
#include "PolyOverlayCreation.h"
#include "PolyOverlayDebugContext.h"
#include "PolyOverlayElementLookups.h"
#include "PolyOverlayElementQueries.h"
#include "PolyOverlayElementTests.h"
#include "PolyOverlayEnclosedVolumes.h"
#include "PolyOverlayRecords.h"
#include "PolyOverlaySelfContacts.h"
#include "PolyOverlayTriangleState.h"
#include "PolyOverlayVolumeConsistencyRepairOperator.h"
#include "PolyOverlayVolumesFilterOperator.h"
#include "PolyStoppableStep.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayOnePassProcessor.h"
#include "QORPolyBodyOverlayOptions.h"
#include "QORPolyOverlayNaryOperatorBodyBuilder.h"
#include "QORPolyOverlayOperand.h"
#include "QORPolyOverlayVolume.h"
#include "QORPolyOverlayWNPropagator.h"

using namespace PolyOverlay;
namespace Debug = Poly::Overlay::Debug;

namespace {

using Passes = QORPolyBodyOverlayIterativeBuilder;

/// Captures know the operator by this number, and not by a name.
constexpr QORPolyOverlayDebug::OperatorKind CaptureKind{8};

// The overloads give tips and triangles one name, so that the templates below work with either
// kind of key.
const QORPolyOverlayElement* FindRecord(const QORPolyBodyOverlay& overlay, const Tip& key) {
  return FindTip(overlay, key);
}
const QORPolyOverlayElement* FindRecord(const QORPolyBodyOverlay& overlay, const Triangle& key) {
  return FindTriangle(overlay, key);
}

// A tip counts as forced only when all triangles around it are; one triangle still in play keeps
// it in play.
bool IsForced(const QORPolyBodyOverlay& overlay, const Tip& key) {
  return AreAllTrianglesAroundTipForced(overlay, key);
}
bool IsForced(const QORPolyBodyOverlay& overlay, const Triangle& key) {
  return IsTriangleForced(overlay, key);
}

/// Calls `visit` with the id of the cell of a tip or a triangle, and with those of all that coincide with it.
template <class Key, class Visitor>
void ForEachCellAt(const QORPolyBodyOverlay& overlay, const Key& key, const Visitor& visit) {
  // The key's own cell comes first and is reported even if the overlay has no record for the key,
  // as for an element that nothing has touched yet. The same id may be reported more than once.
  visit(key.cellId);
  const QORPolyOverlayElement* const element = FindRecord(overlay, key);
  for (const QORPolyOverlayCoelement* side = element ? GetContactList(element) : nullptr; side;
       side = side->next)
    visit(side->GetMate()->support->cell->id);
}

bool HaveCommonMember(const KeySet<int>& a, const KeySet<int>& b) {
  return std::any_of(a.begin(), a.end(), [&](int member) { return b.Contains(member); });
}

/// The first pass takes the pairs of operands and the pairs of tips or triangles that the first two
/// conditions accept, and the later passes those that the third accepts.
template <class FirstCondition, class LaterCondition>
void SetConditions(Passes& passes, const Passes::OnePassProcessor::OperandCondition& operands,
                   const FirstCondition& first, const LaterCondition& later) {
  const auto processor = std::make_shared<Passes::OnePassProcessor>();
  processor->SetOperandCondition(operands);
  // The wrapper types choose between the overloads for triangles and for tips; the condition
  // itself is the same for both.
  processor->SetContactCondition(Passes::OnePassProcessor::TriangleCondition(first));
  processor->SetContactCondition(Passes::OnePassProcessor::TipCondition(first));
  passes.SetPassProcessor(processor);
  passes.conditions.tipPair = later;
  passes.conditions.trianglePair = later;
}

}  // namespace

class QORPolyBodyNarySplitter::Impl::ResultBuilder final : public QORPolyOverlayNaryOperatorBodyBuilder {
 public:
  explicit ResultBuilder(QORPolyOverlayDebug* debug)
      : QORPolyOverlayNaryOperatorBodyBuilder(debug, /*keepOuterShells=*/false) {}

 private:
  /// Without volumes nobody could tell the pieces apart.
  bool IsSolidResult(const QORPolyBodyOverlay&) const override { return true; }

  /// A splitter divides the faces that it may divide also where it divides no volume.
  bool CanMergeAcrossBar(bool barHasSegment, const OrientedTriangle&, OrientedTriangles,
                         OrientedTriangles others) const override {
    // At a bar with a segment, one triangle of the other operands is enough to prevent the merge
    // if it is forced and IsTriangleKeptNotForced is false for it. With no other triangles there,
    // or without a segment, the faces may be merged.
    return !barHasSegment || std::none_of(others.begin(), others.end(), [](const OrientedTriangle& other) {
      return IsTriangleForced(other.face, other.triangle) &&
             !IsTriangleKeptNotForced(other.face, other.triangle);
    });
  }
};

HRESULT QORPolyBodyNarySplitter::Impl::Run() {
  // A run without splitters is not refused here; only the solid and the options are required.
  if (operandToSplit.empty() || !options) return E_FAIL;
  const HRESULT code = Poly::RunStoppably(progress.get(), [this](QORProgressCallback* relay) {
    const QORMathTransformation* frame = nullptr;
    const HRESULT prepared = PrepareOverlay(frame);
    return FAILED(prepared) ? prepared : RunStages(frame, relay);
  });
  // The debug context still needs the overlay for its closing entry, so this has to come before
  // the resets. It is written for failed runs too.
  if (_debug && _overlay) _debug->EndOverlay(*_overlay, code);
  _overlay.reset();
  _debug.reset();
  return code;
}

HRESULT QORPolyBodyNarySplitter::Impl::RunStages(const QORMathTransformation* frame,
                                                 QORProgressCallback* stagesProgress) {
  // Brackets a stage with debug entries. The end is recorded with the code of the stage, also when
  // that is a failure.
  const auto runStage = [&](Debug::NarySplitterStage stage, const auto& run) {
    if (_debug) _debug->BeginStage(Debug::eNarySplitter, stage);
    const HRESULT code = run();
    if (_debug) _debug->EndStage(Debug::eNarySplitter, stage, _overlay.get(), code);
    return code;
  };
  // Measured before anything is cut, as the reference for the check after the last cut. Cutting
  // may divide the solid but must not change how much it encloses.
  const double volume = GetEnclosedVolumes(*_overlay)[SplitNumber];
  // The first cut reports in the range 0 to 40 and the second in 55 to 85. The work between and
  // after them reports nothing here.
  const auto first = zul::MakeShared<QORProgressCallback>(stagesProgress, 0, 40);
  const auto second = zul::MakeShared<QORProgressCallback>(stagesProgress, 55, 85);
  HRESULT code = runStage(Debug::eSplitterSplitContacts, [&] { return ComputeSplitterVsSplit(*first); });
  if (SUCCEEDED(code))
    code = runStage(Debug::eDesactivation, [&] {
      EnsureVolumeImageConsistency();  // what it cannot mend makes the next step fail
      return DesactivationOperator(*this).Run();
    });
  if (SUCCEEDED(code))
    code = runStage(Debug::eKeptConformity, [&] { return ComputeNonIgnoredConformity(*second); });
  // Where the walls of the solid are as thin as the tolerance, their sides may have met.
  if (SUCCEEDED(code) && HasSolidChanged(volume, GetEnclosedVolumes(*_overlay)[SplitNumber])) code = E_FAIL;
  return FAILED(code) ? code : ComputeWNAndRemoveSmallElement(frame);
}

// ---- the overlay and its tables ----

HRESULT QORPolyBodyNarySplitter::Impl::PrepareOverlay(const QORMathTransformation*& frame) {
  const auto overlayOptions = std::make_shared<QORPolyBodyOverlayOptions>();
  overlayOptions->SetSoftwareConfiguration(options->GetSoftwareConfiguration().get());
  overlayOptions->SetDebugOverlay(options->GetDebugOverlay().get());
  overlayOptions->SetGMTolerance(&options->GetTolerance());
  overlayOptions->SetKeepDividing(2, true);
  _overlay.reset();
  _debug = NewDebugContext(*overlayOptions);
  if (_debug) {
    std::ostringstream description;
    DumpInputs(description);
    _debug->OpenCaptureSeries(CaptureKind, description);
  }

  // The solid has to come first, because SplitNumber, which is 0, serves as its index throughout.
  // The splitters follow in the order in which they were added, so the first one is operand 1.
  std::vector<QORPolyBodyOperandInfo> operands = {operandToSplit.front()};
  operands.insert(operands.end(), splitters.begin(), splitters.end());
  const HRESULT code = ComputeOverlayRange(overlayOptions, operands, _overlay, frame, _debug.get());
  if (FAILED(code)) return code;
  // The solid must have volumes: an operand made of faces alone is refused here, before any
  // cutting.
  if (!(_overlay->GetOperand(SplitNumber)->dimensions & QORPolyOverlayOperand::Solids)) return E_FAIL;
  InitializeMultiplicities(*_overlay, /*volumesOnly=*/true);
  // Comes last because it looks up operands and cells in the finished overlay.
  return InitCellsToDivide();
}

void QORPolyBodyNarySplitter::Impl::DumpInputs(std::ostream& text) const {
  DescribeLevel(text, options->GetSoftwareConfiguration().get());
  text << "TAG to split: " << operandToSplit.front().tag << '\n';
  for (const QORPolyBodyOperandInfo& splitter : splitters) text << "TAG splitter: " << splitter.tag << '\n';
  text << "CellsToDivide: \n";
  std::map<unsigned, std::vector<int>> tagsOfCell;  // in an order that does not change from run to run
  // Null cells are only skipped in this text; InitCellsToDivide makes the run fail on them
  // afterwards.
  for (const auto& [cell, tags] : splitterInfo)
    if (cell) tagsOfCell[cell->GetTag()] = tags;
  for (const auto& [cellTag, tags] : tagsOfCell) {
    text << "CellTag: " << cellTag << " with splitter tag: [";
    for (const int tag : tags) text << tag << ", ";
    text << "]\n";
  }
}

HRESULT QORPolyBodyNarySplitter::Impl::InitCellsToDivide() {
  if (_recorder)
    _recorder->RecordInputs(std::make_shared<QORPolyBodyOperandInfo>(operandToSplit.front()),
                            {splitters.begin(), splitters.end()}, options, splitterInfo);
  // Each operand starts without a set, which means that it may divide everything. A set appears
  // with the first cell that names the operand's tag. Say operands 1 and 2 have the tags 7 and 9,
  // and the only entry is a face with tag 7: operand 1 is then limited to that face and its
  // border, while operand 2 may still divide all cells.
  _cellsToDivide.assign(_overlay->GetNbOperands(), std::nullopt);
  QORMapOfIntToInt operandOfTag;
  for (const QORPolyOverlayOperand* operand : _overlay->GetOperands())
    operandOfTag.Insert(operand->tag, operand->index);
  for (const auto& [cell, tags] : splitterInfo) {
    if (!cell) return E_FAIL;
    for (const int tag : tags) {
      const int* const operand = operandOfTag.Find(tag);
      // A tag that belongs to no operand of this run is passed over without failing.
      if (!operand) continue;
      if (!_cellsToDivide[*operand]) _cellsToDivide[*operand].emplace();
      if (const HRESULT code = AddCellsToDivide(cell, *_cellsToDivide[*operand]); FAILED(code)) return code;
    }
  }
  return S_OK;
}

/// Inserts the id of the cell, and those of the cells on its border.
HRESULT QORPolyBodyNarySplitter::Impl::AddCellsToDivide(const QORPolyCell* cell,
                                                        std::set<unsigned>& cellIds) const {
  // The cell must belong to the solid; a cell that it does not have makes the whole run fail.
  const QORPolyOverlayCell* const image = _overlay->GetOperand(SplitNumber)->FindCell(cell);
  if (!image) return E_FAIL;
  // A cell that is already in the set has had its border walked, so edges and vertices shared by
  // several faces are visited once. For a plain cube this ends with 27 ids: 1 volume, 6 faces, 12
  // edges and 8 vertices.
  if (!cellIds.insert(image->id).second) return S_OK;
  HRESULT code = S_OK;
  const auto add = [&](const QORPolyCell* border) {
    // A failure does not stop the walk over the other border cells, but the first one is what gets
    // returned. Missing border cells, such as the vertices of an edge without ends, are skipped.
    if (border) code = FirstFailure(code, AddCellsToDivide(border, cellIds));
  };
  if (const QORPolyVolume* const volume = image->cell->CastToVolume()) {
    for (const QORPolyVolume::FaceUse& use : volume->GetFaceUses()) add(use.face);
  } else if (const QORPolyFace* const face = image->cell->CastToFace()) {
    std::ranges::for_each(face->GetEdges(), add);
    std::ranges::for_each(face->GetVertices(), add);
  } else if (const QORPolyEdge* const edge = image->cell->CastToEdge()) {
    add(edge->GetStartVertex());
    add(edge->GetEndVertex());
  }
  return code;
}

// The loop starts with the solid's own entry. While no cell names the solid's tag, that entry has
// no set, and each volume of the solid passes.
bool QORPolyBodyNarySplitter::Impl::IsToDivide(const QORPolyOverlayVolume& volume) const {
  if (volume.operand->index != SplitNumber) return false;
  for (int operand = 0; operand < std::ssize(_cellsToDivide); ++operand)
    if (Allows(operand, volume.id)) return true;
  return false;
}

int QORPolyBodyNarySplitter::Impl::GetOperandOfCell(unsigned cellId) const {
  return _overlay->GetCell(cellId)->operand->index;
}

template <class Key>
QORPolyBodyNarySplitter::Impl::Operands QORPolyBodyNarySplitter::Impl::GetElementOperands(
    const Key& key) const {
  // Collects the operand of the element itself and those of the elements that coincide with it. A
  // tip of splitter 2 that has been joined to the solid gives 2 and 0.
  Operands operands;
  ForEachCellAt(*_overlay, key, [&](unsigned cellId) { operands.Insert(GetOperandOfCell(cellId)); });
  return operands;
}

template <class Key>
bool QORPolyBodyNarySplitter::Impl::CanBeDividedBy(const Key& key, const Operands& operands) const {
  // Only cells of the solid found at the key are looked up. An element that does not touch the
  // solid therefore gives false, whatever the operands are.
  bool isAllowed = false;
  ForEachCellAt(*_overlay, key, [&](unsigned cellId) {
    if (GetOperandOfCell(cellId) != SplitNumber) return;
    for (const int operand : operands) isAllowed |= Allows(operand, cellId);
  });
  return isAllowed;
}

// ---- the stages ----

HRESULT QORPolyBodyNarySplitter::Impl::ComputeSplitterVsSplit(QORProgressCallback& stageProgress) {
  // Just one of the two may be the solid: the operands 0 and 3 are taken, while 2 and 3, or 0 and
  // 0, are not. Splitters meet each other only in ComputeNonIgnoredConformity.
  const auto facesSolid = [](int a, int b) { return (a == SplitNumber) != (b == SplitNumber); };
  const auto mayDivide = [this](const auto& a, const auto& b) {
    const int first = GetOperandOfCell(a.cellId), second = GetOperandOfCell(b.cellId);
    return first == SplitNumber ? Allows(second, a.cellId) : second == SplitNumber && Allows(first, b.cellId);
  };
  // After the first pass elements coincide, so the test looks at all operands found at each of
  // them. Pairs with a common operand are accepted as well: a splitter triangle that lies on the
  // solid stands for 1 and 0, and can then be cut with triangles of either.
  const auto mayDivideLater = [this](const auto& a, const auto& b) {
    const Operands first = GetElementOperands(a), second = GetElementOperands(b);
    return HaveCommonMember(first, second) || CanBeDividedBy(a, second) || CanBeDividedBy(b, first);
  };
  Passes passes(*_overlay);
  // Contacts of operands with themselves have to be looked for before the passes start. Operands
  // are tied only if there are some.
  passes.doubtfulTriangles = FindSelfContacts(*_overlay);
  passes.doTieOperands = !passes.doubtfulTriangles.IsEmpty();
  passes.removesThinTriangles = true;
  passes.SetProgressCallback(&stageProgress);
  SetConditions(passes, facesSolid, mayDivide, mayDivideLater);
  // Both are switched off for this first round only; ComputeNonIgnoredConformity leaves them as
  // they are by default.
  passes.doFinalDecimation = passes.doFreezePatches = false;
  return passes.Run(nullptr);
}

// Cuts the splitters along each other, but only where they are still in play. It has to follow the
// desactivation: without the forced states, parts of splitters that divide nothing would be cut
// too.
HRESULT QORPolyBodyNarySplitter::Impl::ComputeNonIgnoredConformity(QORProgressCallback& stageProgress) {
  const auto areSplitters = [](int a, int b) { return a != b && a != SplitNumber && b != SplitNumber; };
  const auto areInPlay = [this](const auto& a, const auto& b) {
    return !IsForced(*_overlay, a) && !IsForced(*_overlay, b);
  };
  // The first pass leaves out pairs that share an operand. Two splitter triangles that both lie on
  // the solid, standing for 1 and 0 and for 2 and 0, have 0 in common and are skipped. The later
  // passes ask only whether both are in play.
  const auto areNew = [&](const auto& a, const auto& b) {
    return areInPlay(a, b) && !HaveCommonMember(GetElementOperands(a), GetElementOperands(b));
  };
  Passes passes(*_overlay);
  passes.removesThinTriangles = true;
  passes.SetProgressCallback(&stageProgress);
  SetConditions(passes, areSplitters, areNew, areInPlay);
  return passes.Run(nullptr);
}

// Repairs in two rounds. The first covers the volumes that may be divided and decides the returned
// code. The second covers all volumes of the solid, and its outcome is not reported.
HRESULT QORPolyBodyNarySplitter::Impl::EnsureVolumeImageConsistency() {
  VolumeConsistencyRepairOperator repair(*_overlay);
  repair.SetVolumeFilter([this](const QORPolyOverlayVolume& volume) { return IsToDivide(volume); });
  const HRESULT code = repair.DetectAndRepair();
  if (FAILED(code)) return code;
  repair.SetVolumeFilter(
      [](const QORPolyOverlayVolume& volume) { return volume.operand->index == SplitNumber; });
  repair.Run();  // when it fails, the jumps stay as they were
  return code;
}

HRESULT QORPolyBodyNarySplitter::Impl::ComputeWNAndRemoveSmallElement(const QORMathTransformation* frame) {
  // Numbering needs an overlay whose points all conform, so the run ends here if one does not.
  if (!_overlay->AreAllPointsConformal()) return E_FAIL;
  // From here on each step runs only if the code is still a success. The objects in between are
  // set up in any case, which changes nothing by itself.
  HRESULT code = EnsureVolumeImageConsistency();
  QORPolyOverlayWNPropagator propagator(*_overlay, nullptr);
  propagator.SetOperandFilter(SplitNumber);
  propagator.FlagVolumes = propagator.RefuseBorders = true;
  if (SUCCEEDED(code)) code = propagator.Run();

  // The filter is given this map by reference, so it must live as long as the filter.
  QORMapOfIntToInt merged;
  VolumesFilterOperator filter(*_overlay, merged);
  const double tolerance = _overlay->GetOptions().GetOverlayingTolerance();
  // The limits follow from the tolerance: with 0.01, the least volume is 0.000001 and the least
  // thickness 0.02.
  filter.SetMinVolume(tolerance * tolerance * tolerance);
  filter.SetMinAcceptedThickness(2 * tolerance);
  filter.SetNoAcceptedRemoval(true);
  filter.SetDeactivateAllPatches(true);
  // Only volumes inside the solid pass. The winding numbers 1, 0, 1 pass, since the entry of the
  // solid is positive; 0, 1, 1 belong to space that only splitters enclose.
  filter.SetFilter([](const std::vector<int>& windingNumbers) { return windingNumbers[SplitNumber] > 0; });
  if (SUCCEEDED(code)) code = filter.Run();

  QORPolyBody* body = nullptr;
  if (SUCCEEDED(code)) code = ResultBuilder(_debug.get()).Run(*_overlay, frame, observer, body);
  if (FAILED(code)) return code;
  if (!body) return E_FAIL;  // At least one piece is left of a solid.
  // Attach takes over the reference that the builder handed out, without adding another.
  result = zul::SharedPtr<QORPolyBody>::Attach(body);
  if (_recorder) _recorder->RecordResult(result.get());
  return code;
}
