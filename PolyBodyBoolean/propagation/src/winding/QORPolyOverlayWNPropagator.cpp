// The entry points, the sweep over the faces, and the one place where winding numbers are stored.
//
// A triangle is *resolved* when it has its numbers in this run, which its flood mark says (that of the face,
// when the face is untouched). Inside the propagator E_ABORT means that two numbers contradict each other.

#include "QORPolyOverlayWNPropagator.h"

#include <algorithm>

#include "PolyForEachRange.h"
#include "PolyOverlayCleanUps.h"
#include "PolyOverlayFaceTrees.h"
#include "PolyOverlayFloodScope.h"
#include "PolyOverlayIterators.h"
#include "PolyOverlayPropagationDebugObserver.h"
#include "PolyOverlaySearchTrees.h"
#include "PolyOverlayTriangleState.h"
#include "PolyOverlayTriangleStateTable.h"
#include "PolyOverlayWholeFaces.h"
#include "PolyOverlayWindingState.h"
#include "QORBVHTree.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayOptions.h"
#include "QORPolyOverlayDebug.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayOperand.h"
#include "QORPolyOverlayTriangleKDTree.h"

using namespace PolyOverlay;
using Poly::Overlay::Debug::ePropagate;
using Poly::Overlay::Debug::eWindingNumbers;

QORPolyOverlayWNPropagator::QORPolyOverlayWNPropagator(QORPolyBodyOverlay& overlay,
                                                       QORPolyOverlayDebug* debug)
    : _overlay(overlay), _debug(debug) {
  _finder.SetFilter([this](Face* face, int triangle) { return Accepts(face, triangle); });
  _finder.SetStopCondition([this](Face* face, int triangle) { return IsResolved(face, triangle); });
  const QORPolyBodyOverlayDebug* const callbacks = debug ? overlay.GetOptions().GetDebugOverlay() : nullptr;
  if (auto* const hook = callbacks ? callbacks->Get<QORPolyBodyOverlayDebug::WNPropagateObserver>() : nullptr)
    _debugObserver = std::make_unique<WNPropagationDebugObserver>(*hook);
}

QORPolyOverlayWNPropagator::QORPolyOverlayWNPropagator(QORPolyBodyOverlay& overlay, const int sides[2],
                                                       QORPolyOverlayDebug* debug)
    : QORPolyOverlayWNPropagator(overlay, debug) {
  _sides[0] = sides[0];
  _sides[1] = sides[1];
}

QORPolyOverlayWNPropagator::~QORPolyOverlayWNPropagator() = default;

// ---- Entry points

HRESULT QORPolyOverlayWNPropagator::Run() {
  if (const HRESULT code = PrepareOperands(); code != S_OK) return code;
  const HRESULT code = PropagateSelected();
  if (_debug) _debug->EndStage(ePropagate, eWindingNumbers, &_overlay, code);
  return code;
}

HRESULT QORPolyOverlayWNPropagator::RunWithSides() {
  HRESULT code = _overlay.GetNbOperands() == 2 ? PrepareOperands() : E_FAIL;
  if (code == S_OK) code = PropagateSelected();
  for (int operand = 1; operand >= 0 && code == S_OK; --operand) {
    const bool isWanted = _sides[operand] != 0 && (_operandFilter < 0 || _operandFilter == operand);
    if (isWanted && GetDimension(operand) == 2 && !_overlay.IsOperandDone(operand))
      code = SeedSurfaceWindingNumbers(operand);
  }
  if (_debug) _debug->EndStage(ePropagate, eWindingNumbers, &_overlay, code);
  return code;
}

HRESULT QORPolyOverlayWNPropagator::ComputeAllOperands() {
  if (!_overlay.AreAllPointsConformal()) return S_OK;
  _selected.clear();
  const bool wasAsked = std::exchange(FlagVolumes, true);
  const HRESULT code = PropagateWindingNumbers();
  FlagVolumes = wasAsked;
  return code;
}

HRESULT QORPolyOverlayWNPropagator::PrepareOperands() {
  bool allDone = true;
  for (int operand = 0; operand < _overlay.GetNbOperands(); ++operand)
    allDone &= _overlay.IsOperandDone(operand);
  if (allDone || !_overlay.AreAllPointsConformal()) return S_FALSE;
  if (_debug) _debug->BeginStage(ePropagate, eWindingNumbers);
  return S_OK;
}

/// An operand of points counts as a surface, and an empty one as a solid.
int QORPolyOverlayWNPropagator::GetDimension(int operand) const {
  const unsigned dimensions = _overlay.GetOperand(operand)->dimensions;
  if (dimensions == 0 || (dimensions & QORPolyOverlayOperand::Solids)) return 3;
  if (dimensions & QORPolyOverlayOperand::FreeFaces) return 2;
  return dimensions & QORPolyOverlayOperand::FreeEdges ? 1 : 2;
}

bool QORPolyOverlayWNPropagator::SelectOperands() {
  _selected.clear();
  for (int operand = 0; operand < _overlay.GetNbOperands(); ++operand) {
    if (_operandFilter >= 0 && _operandFilter != operand) continue;
    if (GetDimension(operand) == 3 && !_overlay.IsOperandDone(operand)) _selected.push_back(operand);
  }
  return !_selected.empty();
}

HRESULT QORPolyOverlayWNPropagator::PropagateSelected() {
  if (!SelectOperands()) return S_OK;
  const HRESULT code = PropagateWindingNumbers();
  return FAILED(code) && _shellTolerance > 0 ? PropagateBetweenShells() : code;
}

/// The further attempts on rounded points. They come later, because they refuse operands whose shells do
/// overlap, by little, in a way that the first one can follow. Either of them succeeds where the other fails.
HRESULT QORPolyOverlayWNPropagator::PropagateBetweenShells() {
  HRESULT code = E_FAIL;
  for (const auto parting : {WhereShellsOverlap, Everywhere}) {
    for (const int operand : _selected) ResetWindingNumbers(_overlay, operand);
    _pendingFaces.clear();
    _pendingTriangles.clear();
    _parting = parting;
    code = PropagateWindingNumbers();
    if (SUCCEEDED(code)) break;
  }
  _parting = Nowhere;
  return code;
}

/// The tree of triangles knows only rounded positions, so exact points need the tree of faces.
HRESULT QORPolyOverlayWNPropagator::PrepareSearch() {
  QORPolyOverlayTriangleKDTree* const tree =
      _overlay.IsExactArithmetic() ? nullptr : GetTriangleKDTree(_overlay);
  _triangleTree = tree;
  _nbRaysWithoutTree = 0;
  return tree ? tree->Build(ApplyChanges) : S_OK;
}

/// Each shell takes a ray or two, and mostly there are so few of them that a tree would not pay.
HRESULT QORPolyOverlayWNPropagator::PrepareRay() {
  constexpr int MostRaysWithoutTree = 4;
  if (_triangleTree || _faceTree || ++_nbRaysWithoutTree <= MostRaysWithoutTree) return S_OK;
  _faceTree = BuildOperandBVHTree(_overlay, 2, AllOperands);
  return _faceTree ? S_OK : E_FAIL;
}

// ---- The sweep

HRESULT QORPolyOverlayWNPropagator::PropagateWindingNumbers() {
  if (const HRESULT code = PrepareSearch(); FAILED(code)) return code;
  const FloodScope marks(_overlay);
  _numbersVolumes = FlagVolumes && !_overlay.HasState(QORPolyBodyOverlay::VolumesKnown);
  if (_numbersVolumes) ClearVolume(_overlay);  // a run that failed may have left some
  _volumeGroups = {0, 1};
  FindSheets();
  _isSelected.clear();
  // The tables can leave out the zeros of one run only.
  const auto isDone = [&](const QORPolyOverlayOperand* operand) {
    return _overlay.IsOperandDone(operand->index);
  };
  if (_selected.size() > 2 && std::ranges::none_of(_overlay.GetOperands(), isDone)) {
    _isSelected.resize(_overlay.GetNbOperands());
    for (const int operand : _selected) _isSelected[operand] = true;
    for (Face* face : CollectFaceCells(_overlay))
      if (!face->IsUntouched()) face->GetTriangleStateTable()->ChooseOthers(_isSelected);
  }

  const QORPolyBodyOverlayOptions& options = _overlay.GetOptions();
  // Exact points are free of folds, as every operand has been cut along itself.
  _avoidsDoubts = !_overlay.IsExactArithmetic();
  _shellTolerance = 0;
  if (_avoidsDoubts && (options.DoTolerant() || !RefuseOverlaps))
    _shellTolerance =
        std::max(options.DoTolerant() ? options.GetOverlayingTolerance() : 0, GetBoxScale(_overlay));
  _avoidsOverlaps = _shellTolerance > 0;
  // A triangle that finds no first value may still be reached from a later one.
  HRESULT code = S_OK;
  for (bool complete = false; !complete && SUCCEEDED(code);) {
    const std::size_t nbResolvedBefore = _nbResolved;
    code = SweepFaces(complete);
    const bool isStuck = SUCCEEDED(code) && !complete && _nbResolved == nbResolvedBefore;
    if (isStuck && !std::exchange(_avoidsOverlaps, false) && !std::exchange(_avoidsDoubts, false))
      code = E_FAIL;
  }
  const bool isTested =
      RefuseMisplaced && (_shellTolerance > 0 || options.DoGriddedArithmetic()) && _triangleTree;
  if (SUCCEEDED(code) && isTested && HasWrongWindingNumber()) code = E_FAIL;
  if (FAILED(code) && _debugObserver) _debugObserver->DumpOverlay(_overlay);
  if (SUCCEEDED(code) && _numbersVolumes) code = FlagVolumeIndices();
  _faceTree.Reset();
  _sheets.clear();
  if (FAILED(code)) return code == E_ABORT ? E_FAIL : code;

  if (_numbersVolumes) _overlay.SetState(QORPolyBodyOverlay::VolumesKnown, true);
  for (const int operand : _selected) _overlay.SetOperandDone(operand, true);
  return S_OK;
}

/// One value can stand for a whole face only if the face is of one piece. A face of several shells may have
/// one inside another operand and one outside, so from here on its triangles speak for themselves.
void QORPolyOverlayWNPropagator::FindSheets() {
  _plainBars.assign(_overlay.GetMaxCellId() + 1, {});
  _sheets.assign(_plainBars.size(), {});
  _isSheetFilled.assign(_plainBars.size(), {});
  const std::vector<Face*> faces = CollectFaceCells(_overlay);
  const auto find = [&](Face* face) {
    const bool isWhole = face->IsUntouched();
    if (isWhole && !Accepts(face, 0)) return;
    PlainBars bars;
    bars.Build(*face);
    PlainSheets sheets;
    sheets.Build(*face, bars, [&](int triangle) { return isWhole || Accepts(face, triangle); });
    // The walk over an untouched face sees only those of its borders that are edges.
    const bool needsBorders = RefuseBorders || _numbersVolumes;
    if (isWhole && sheets.GetNbSheets() <= 1 && !(needsBorders && bars.HasBorderWithoutEdge())) return;
    _isSheetFilled[face->id].resize(sheets.GetNbSheets());
    _plainBars[face->id] = std::move(bars);
    _sheets[face->id] = std::move(sheets);
  };
  const auto findInRange = [&](std::size_t first, std::size_t end, unsigned) {
    std::for_each(faces.begin() + first, faces.begin() + end, find);
  };
  // A caller's filter need not bear several threads.
  Poly::ForEachRange(faces.size(), 1, findInRange, _filter ? Poly::CallingThread : _overlay.GetThreadMode());
  for (Face* face : faces)
    if (_sheets[face->id].IsBuilt()) SpreadOverTriangles(face);
}

HRESULT QORPolyOverlayWNPropagator::SweepFaces(bool& complete) {
  complete = true;
  std::vector<Triangle> stack;
  for (Face* face : CollectFaceCells(_overlay)) {
    for (const int triangle : QORIPolyMeshTriangleIterator(*face->mesh)) {
      if (face->flags & Face::Visited) break;
      // The search may slide off to another shell and resolve that one first.
      while (!IsResolved(face, triangle) && Accepts(face, triangle)) {
        const std::size_t nbResolvedBefore = _nbResolved;
        stack.assign(1, Triangle(face, triangle));
        if (const HRESULT code = ProcessStack(stack); FAILED(code)) return code;
        if (_nbResolved != nbResolvedBefore) continue;
        complete = false;
        break;
      }
    }
  }
  return S_OK;
}

HRESULT QORPolyOverlayWNPropagator::ProcessPendingElements() {
  HRESULT code = S_OK;
  while (SUCCEEDED(code) && !(_pendingFaces.empty() && _pendingTriangles.empty()))
    code = _pendingFaces.empty() ? ProcessPendingTriangles() : ProcessPendingFaces();
  return code;
}

// ---- Reading and storing

bool QORPolyOverlayWNPropagator::Accepts(Face* face, int triangle) const {
  return !IsTriangleKept(face, triangle) && (!_filter || _filter(face, triangle));
}

bool QORPolyOverlayWNPropagator::IsResolved(const Face* face, int triangle) const {
  return (face->flags & Face::Visited) || face->IsTriangleVisited(triangle);
}

int QORPolyOverlayWNPropagator::Region::Get(int operand) const {
  for (const Winding& winding : windings)
    if (winding.operand == operand) return winding.value;
  return 0;
}

void QORPolyOverlayWNPropagator::Region::Set(int operand, int value) {
  for (Winding& winding : windings) {
    if (winding.operand != operand) continue;
    winding = windings.back();
    windings.pop_back();
    break;
  }
  if (value != 0) windings.push_back({operand, value});
}

/// Returns true if two regions differ in a number that has to be consistent.
bool QORPolyOverlayWNPropagator::Contradict(const Region& a, const Region& b) const {
  const auto differs = [&](const Region::Winding& winding) {
    return a.Get(winding.operand) != b.Get(winding.operand) && !IsTolerated(winding.operand);
  };
  return std::ranges::any_of(a.windings, differs) || std::ranges::any_of(b.windings, differs);
}

/// Returns the selected operands, but perhaps not those whose numbers are 0 in the region and at the
/// triangle.
Poly::SmallVector<int, 8> QORPolyOverlayWNPropagator::GetOperandsAt(Face* face, int triangle,
                                                                    const Region& region) const {
  Poly::SmallVector<int, 8> operands;
  if (_isSelected.empty() || face->IsUntouched()) {
    for (const int operand : _selected) operands.push_back(operand);
    return operands;
  }
  face->states->ForEachStoredOperand(triangle, [&](int operand) {
    if (_isSelected[operand]) operands.push_back(operand);
  });
  for (const Region::Winding& winding : region.windings) operands.AppendIfNew(winding.operand);
  return operands;
}

QORPolyOverlayWNPropagator::Region QORPolyOverlayWNPropagator::GetUnboundedRegion() const {
  Region region;
  region.volume = _numbersVolumes ? 1 : 0;
  return region;
}

void QORPolyOverlayWNPropagator::ReadWindings(Face* face, int triangle, Side side, Region& region) const {
  const TriangleStateTable* const table = face->IsUntouched() ? nullptr : face->GetTriangleStateTable();
  region.windings.clear();
  for (const int operand : GetOperandsAt(face, triangle, region)) {
    if (table)
      region.Set(operand,
                 side == Back ? table->GetSecondWN(triangle, operand) : table->GetTotalWN(triangle, operand));
    else
      region.Set(operand, face->side[operand].back + (side == Back ? 0 : face->jump[operand]));
  }
}

void QORPolyOverlayWNPropagator::ReadRegion(Face* face, int triangle, Side side, Region& region) {
  ReadWindings(face, triangle, side, region);
  region.volume = _numbersVolumes ? GetOrCreateVolumeIndex(face, triangle, side) : 0;
}

/// Stores the winding numbers of `region` on one side of the triangle, and replaces them by those on the
/// other side.
HRESULT QORPolyOverlayWNPropagator::StoreRegion(Face* face, int triangle, Side side, Region& region) {
  TriangleStateTable* const table = face->IsUntouched() ? nullptr : face->GetTriangleStateTable();
  for (const int operand : GetOperandsAt(face, triangle, region)) {
    int value = region.Get(operand);
    HRESULT code = S_OK;
    if (table)
      code = side == Back ? table->AccumulateSecondWN(triangle, operand, value)
                          : table->DeduceSecondWN(triangle, operand, value);
    else
      code = side == Back ? face->SetBackWNGetFrontWN(value, operand) : face->SetFrontWN(value, operand);
    if (FAILED(code) && !IsTolerated(operand)) return E_ABORT;
    if (RefuseOverlaps && value != 0 && value != 1) return E_ABORT;
    region.Set(operand, value);
  }
  if (table && !_isSelected.empty()) table->SetOthersKnown(triangle);
  return S_OK;
}

/// The same; a triangle that was not resolved joins the pending ones.
HRESULT QORPolyOverlayWNPropagator::SetTriangleWindingNumbers(Face* face, int triangle, Side side,
                                                              Region& region) {
  const TriangleStateTable* const table = face->IsUntouched() ? nullptr : face->GetTriangleStateTable();
  face->flags |= Face::Reached;
  if (const HRESULT code = StoreRegion(face, triangle, side, region); FAILED(code)) return code;

  if (table ? table->HasTriangleFlag(triangle) : (face->flags & Face::Visited) != 0) return S_OK;
  ++_nbResolved;
  if (_flips) FlipOtherOperand(face, table ? triangle : 0);
  if (table) {
    face->MarkTriangleVisited(triangle);
    _pendingTriangles.emplace_back(face, triangle);
  } else {
    face->flags |= Face::Visited;
    _pendingFaces.push_back(face);
  }
  return S_OK;
}
