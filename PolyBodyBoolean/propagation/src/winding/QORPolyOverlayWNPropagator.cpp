/*
 * Finds the winding numbers of solids, and if asked the volumes, on both sides of the triangles of
 * an overlay. Accepted triangles are grouped into sheets, whose sides a graph connects: AddTurns
 * adds the ways around bars, AddLines adds vertical lines that relate separate pieces. From the
 * solved graph, Store writes regions and numbers back to the triangles. PropagateWindingNumbers
 * runs these steps in a fixed order, as they share _doubt, _sheets, _selected and _isSelected.
 * Surfaces come last, in RunWithSides.
 */
#include "QORPolyOverlayWNPropagator.h"

#include <algorithm>
#include <atomic>
#include <cmath>
#include <limits>
#include <optional>

#include "PolyIndexLoops.h"
#include "PolyOverlayCleanUps.h"
#include "PolyOverlayIterators.h"
#include "PolyOverlayPredicates.h"
#include "PolyOverlayPropagationDebugObserver.h"
#include "PolyOverlaySurfaceNumbers.h"
#include "PolyOverlayTriangleState.h"
#include "PolyOverlayTriangleStateTable.h"
#include "PolyOverlayTrianglesAroundBarOrder.h"
#include "PolyOverlayVerticalLines.h"
#include "PolyOverlayWholeFaces.h"
#include "PolyOverlayWindingState.h"
#include "QORAssert.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayOptions.h"
#include "QORPolyOverlayDebug.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayOperand.h"

using namespace PolyOverlay;
using Poly::Overlay::Debug::ePropagate;
using Poly::Overlay::Debug::eWindingNumbers;

QORPolyOverlayWNPropagator::QORPolyOverlayWNPropagator(QORPolyBodyOverlay& overlay,
                                                       QORPolyOverlayDebug* debug)
    : _overlay(overlay), _debug(debug) {
  // The observer exists only if both a debug object and a hook in the options are there. Its
  // presence changes the course of a failing run: wrong numbers are then stored and dumped before
  // the failure is returned.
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
  // S_FALSE also ends the run here. No debug stage has been opened in that case, so none is
  // closed.
  if (const HRESULT code = PrepareOperands(); code != S_OK) return code;
  const HRESULT code = PropagateSelected();
  if (_debug) _debug->EndStage(ePropagate, eWindingNumbers, &_overlay, code);
  return code;
}

// Needs exactly two operands. The solids go first, then the surfaces with a wanted side, operand 1
// before operand 0, up to the first result other than S_OK.
HRESULT QORPolyOverlayWNPropagator::RunWithSides() {
  HRESULT code = _overlay.GetNbOperands() == 2 ? PrepareOperands() : E_FAIL;
  if (code == S_OK) code = PropagateSelected();
  for (int operand = 1; operand >= 0 && code == S_OK; --operand) {
    const bool isWanted = _sides[operand] != 0 && (_operandFilter < 0 || _operandFilter == operand);
    if (isWanted && GetDimension(operand) == 2 && !_overlay.IsOperandDone(operand))
      code = FindSurfaceSides(operand);
  }
  if (_debug) _debug->EndStage(ePropagate, eWindingNumbers, &_overlay, code);
  return code;
}

// Selects no operand, so the regions are found and numbered as volumes without any winding number.
// The flag of the caller is put back afterwards, also on failure.
HRESULT QORPolyOverlayWNPropagator::ComputeAllOperands() {
  if (!_overlay.AreAllPointsConformal()) return S_OK;
  _selected.clear();
  const bool wasAsked = std::exchange(FlagVolumes, true);
  const HRESULT code = PropagateWindingNumbers();
  FlagVolumes = wasAsked;
  return code;
}

// Returns S_FALSE if there is nothing to do: all operands are done, or some points are not
// conformal.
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
  // The highest kind present decides. Solids together with free faces give 3, and free faces
  // together with free edges give 2.
  const unsigned dimensions = _overlay.GetOperand(operand)->dimensions;
  if (dimensions == 0 || (dimensions & QORPolyOverlayOperand::Solids)) return 3;
  if (dimensions & QORPolyOverlayOperand::FreeFaces) return 2;
  return dimensions & QORPolyOverlayOperand::FreeEdges ? 1 : 2;
}

// Picks the solids that are not done yet and pass the operand filter. Operands of lower dimension
// are left to FindSurfaceSides.
HRESULT QORPolyOverlayWNPropagator::PropagateSelected() {
  _selected.clear();
  for (int operand = 0; operand < _overlay.GetNbOperands(); ++operand) {
    if (_operandFilter >= 0 && _operandFilter != operand) continue;
    if (GetDimension(operand) == 3 && !_overlay.IsOperandDone(operand)) _selected.push_back(operand);
  }
  return _selected.empty() ? S_OK : PropagateWindingNumbers();
}

HRESULT QORPolyOverlayWNPropagator::FindSurfaceSides(int surface) {
  const auto accepts = [this](Face* face, int triangle) { return Accepts(face, triangle); };
  SurfaceNumbers numbers(_overlay, surface, _sides, GetDimension(1 - surface) == 3, accepts);
  const HRESULT code = numbers.Run(_volumeIdMap);
  if (SUCCEEDED(code)) _overlay.SetOperandDone(surface, true);
  return code;
}

bool QORPolyOverlayWNPropagator::Accepts(Face* face, int triangle) const {
  // The caller's filter is not asked about triangles that are out of play.
  return IsInPlay(face, triangle) && (!_filter || _filter(face, triangle));
}

// ---- The regions of space

HRESULT QORPolyOverlayWNPropagator::PropagateWindingNumbers() {
  const QORPolyBodyOverlayOptions& options = _overlay.GetOptions();
  // Exact points are free of folds, as every operand has been cut along itself.
  _doubt = 0;
  // The distance up to which the order of two triangles counts as doubtful. It stays 0 for exact
  // points, and also when overlaps are refused without a tolerance.
  if (!_overlay.IsExactArithmetic() && (options.DoTolerant() || RefuseOverlaps == 0))
    _doubt = std::max(options.DoTolerant() ? options.GetOverlayingTolerance() : 0, GetBoxScale(_overlay));

  const bool numbersVolumes = FlagVolumes && !_overlay.HasState(QORPolyBodyOverlay::VolumesKnown);
  // A caller's filter need not bear several threads.
  _sheets.Build(
      _overlay, [this](Face* face, int triangle) { return Accepts(face, triangle); },
      RefuseBorders || numbersVolumes, _filter ? Poly::CallingThread : _overlay.GetThreadMode());
  // Only exact operands are all cut along themselves, and a caller may have handed in a surface twice.
  QOR_ASSERT(!_overlay.IsExactArithmetic() || !HasDoubledTriangle());
  // Has to come before FindRegions, which reads the jumps through ForEachOperandAt and so depends
  // on this choice.
  ChooseStoredOperands();
  SpaceGraph graph = FindRegions(false);
  // The first attempt takes the computed order at its word. Only if that leads to a contradiction,
  // and some triangles were too close to be ordered reliably, is a second graph built that allows
  // for the doubt. It replaces the first only if it is free of contradictions.
  if (graph.HasContradiction() && _isOrderDoubtful)
    if (SpaceGraph other = FindRegions(true); !other.HasContradiction()) graph = std::move(other);

  const bool isTested =
      RefuseMisplaced && !_overlay.IsExactArithmetic() && (_doubt > 0 || options.DoGriddedArithmetic());
  const bool isWrong =
      graph.HasContradiction() || (RefuseBorders && graph.HasBorder()) ||
      (RefuseOverlaps != 0 && graph.HasOverlap(RefuseOverlaps)) ||
      (isTested && HasWrongWindingNumber(graph)) ||
      (RefuseMisplaced && _doubt == 0 && !_overlay.IsExactArithmetic() && graph.HasMisplacedOperand()) ||
      (RefuseMisplaced && graph.HasOperandInsideOut());
  // Without an observer, a wrong graph ends here, before any number or volume is stored.
  if (isWrong && !_debugObserver) return E_FAIL;
  if (numbersVolumes) ClearVolume(_overlay);
  HRESULT code = Store(graph, numbersVolumes);
  if (isWrong) code = E_FAIL;
  if (FAILED(code) && _debugObserver) _debugObserver->DumpOverlay(_overlay);
  if (FAILED(code)) return code;
  // The marks are set only after everything was stored. After a failed Store, triangles may hold
  // new numbers, but a later run still finds the operands undone.
  if (numbersVolumes) _overlay.SetState(QORPolyBodyOverlay::VolumesKnown, true);
  for (const int operand : _selected) _overlay.SetOperandDone(operand, true);
  QOR_ASSERT(DoNeighboursAgree());
  return S_OK;
}

// Looks for two triangles of one operand on the same bar with the same third corner and jumps of
// the same sense. Coinciding triangles with opposite jumps cancel out and are not reported.
bool QORPolyOverlayWNPropagator::HasDoubledTriangle() const {
  const auto getJump = [](const OrientedTriangle& triangle) {
    return triangle.GetOrientation() *
           GetTriangleFirstWN(triangle.face, triangle.triangle, triangle.face->operand->index);
  };
  bool isDoubled = false;
  _sheets.ForEachBar([&](std::span<const OrientedTriangle> onBar) {
    for (std::size_t i = 0; i < onBar.size(); ++i)
      for (std::size_t j = 0; j < i; ++j)
        isDoubled |= onBar[i].face->operand == onBar[j].face->operand &&
                     getJump(onBar[i]) * getJump(onBar[j]) > 0 &&
                     ImplicitArePointsEqual3D(onBar[i].GetExactPosition(2), onBar[j].GetExactPosition(2));
  });
  return isDoubled;
}

// Checks bars with exactly two triangles. Nothing lies between these, so the side left at one must
// have the same numbers as the side entered at the other, both ways round. Operands with BothSides
// are exempt.
bool QORPolyOverlayWNPropagator::DoNeighboursAgree() const {
  const auto getNumbers = [](const OrientedTriangle& triangle, bool inFront) {
    std::vector<int> numbers;
    if (inFront)
      GetTriangleTotalWNs(triangle.face, triangle.triangle, numbers);
    else
      GetTriangleSecondWNs(triangle.face, triangle.triangle, numbers);
    return numbers;
  };
  bool agree = true;
  _sheets.ForEachBar([&](std::span<const OrientedTriangle> onBar) {
    if (onBar.size() != 2) return;
    for (const int k : {0, 1}) {
      const OrientedTriangle &from = onBar[k], &to = onBar[1 - k];
      const std::vector<int> left = getNumbers(from, from.IsReversed());
      const std::vector<int> entered = getNumbers(to, !to.IsReversed());
      for (const int operand : _selected)
        agree &= left[operand] == entered[operand] || (operand < 2 && _sides[operand] == BothSides);
    }
  });
  return agree;
}

/// Of many operands a triangle stores just the few that matter to it. The tables can leave out the zeros of
/// one run only.
void QORPolyOverlayWNPropagator::ChooseStoredOperands() {
  _isSelected.clear();
  const auto isDone = [&](const QORPolyOverlayOperand* operand) {
    return _overlay.IsOperandDone(operand->index);
  };
  // An empty _isSelected means that every selected operand is stored everywhere. That remains so
  // for one or two operands, and when an operand is done from an earlier run.
  if (_selected.size() <= 2 || std::ranges::any_of(_overlay.GetOperands(), isDone)) return;
  _isSelected.resize(_overlay.GetNbOperands());
  for (const int operand : _selected) _isSelected[operand] = true;
  for (Face* face : CollectFaceCells(_overlay))
    if (!face->IsUntouched()) face->GetTriangleStateTable()->ChooseOthers(_isSelected);
}

/// Visits the selected operands, but perhaps not those without a number at the triangle.
template <class Visitor>
void QORPolyOverlayWNPropagator::ForEachOperandAt(const Face* face, int triangle,
                                                  const Visitor& visit) const {
  if (_isSelected.empty() || face->IsUntouched())
    std::ranges::for_each(_selected, visit);
  else
    face->states->ForEachStoredOperand(triangle, [&](int operand) {
      if (_isSelected[operand]) visit(operand);
    });
}

SpaceGraph QORPolyOverlayWNPropagator::FindRegions(bool doubtsOrder) {
  std::vector<Windings> jumps(_sheets.GetCount());
  // One triangle can speak for its sheet here, and its jumps become those of the sheet.
  for (int sheet = 0; sheet < _sheets.GetCount(); ++sheet) {
    Face* const face = _sheets.GetFirst(sheet).first;
    const int triangle = _sheets.GetFirst(sheet).second;
    ForEachOperandAt(face, triangle, [&](int operand) {
      jumps[sheet].Add(operand, GetTriangleFirstWN(face, triangle, operand));
    });
  }
  // A mask of the operands with BothSides: bit 0 for operand 0, bit 1 for operand 1, so 3 for
  // both.
  SpaceGraph graph(std::move(jumps), (_sides[0] == BothSides ? 1 : 0) | (_sides[1] == BothSides ? 2 : 0));
  // The turns come first, because AddLines asks the graph which sheets already hang together in a
  // piece.
  AddTurns(graph, doubtsOrder);
  AddLines(graph);
  graph.Solve();
  return graph;
}

namespace {

/// Twice as long as the triangle is large.
QORMathVector GetNormal(const QORPolyOverlayFace* face, int triangle) {
  QORMathPoint a, b, c;
  face->mesh->GetTrianglePoints(triangle, a, b, c);
  return (b - a) ^ (c - a);
}

/// Returns how far two triangles around the bar from a to b are apart, with their third corners p and q: the
/// distance of the smaller one from the half-plane of the other.
double GetParting(const QORMathPoint& a, const QORMathPoint& b, const QORMathPoint& p,
                  const QORMathPoint& q) {
  // Each normal is as long as the bar times the height of its triangle.
  const QORMathVector bar = b - a, normalP = bar ^ (p - a), normalQ = bar ^ (q - a);
  const auto [smaller, larger] = std::minmax({normalP.Norm(), normalQ.Norm()});
  // Below a right angle the distance is the smaller height times the sine: heights 1 and 3 at 30
  // degrees give 0.5. From a right angle on, the bar itself is the nearest place, and the smaller
  // height remains.
  return (normalP * normalQ > 0 ? (normalP ^ normalQ).Norm() / larger : smaller) / bar.Norm();
}

}  // namespace

void QORPolyOverlayWNPropagator::AddTurns(SpaceGraph& graph, bool doubtsOrder) {
  const bool isExact = _overlay.IsExactArithmetic();
  SpaceGraph::Way turn;
  _sheets.ForEachBar([&](std::span<const OrientedTriangle> onBar) {
    turn.clear();
    const int count = static_cast<int>(onBar.size());
    // Two triangles follow each other in the same way from either start, so the sorting, and the
    // doubt about it, is left out for them.
    std::optional<TrianglesAroundBarOrder> order;  // of two there is only one
    if (count > 2) order.emplace(onBar);
    const auto getTriangle = [&](int i) -> const OrientedTriangle& {
      // The remainder lets the last triangle be compared with the first, which closes the turn.
      return onBar[order ? order->GetIndex(i % count) : i];
    };
    double least = std::numeric_limits<double>::infinity();
    for (int i = 0; i < count; ++i) {
      const OrientedTriangle& met = getTriangle(i);
      turn.push_back(SpaceGraph::Cross(_sheets.Find(met.face, met.triangle), !met.IsReversed()));
      if (!order) continue;
      SpaceGraph::Crossing& crossing = turn.back();
      if (isExact) {
        crossing.liesOnNext = i + 1 < count && order->IsInHalfPlaneOfNext(i);
      } else if (_doubt > 0) {
        const double parting = GetParting(met.GetPosition(0), met.GetPosition(1), met.GetPosition(2),
                                          getTriangle(i + 1).GetPosition(2));
        // Written as a negation so that NaN, which a bar of length 0 yields, counts as doubtful
        // too.
        crossing.liesOnNext = !(parting > _doubt);
        least = std::min(least, parting);
      }
      // The doubt is noted even when this attempt ignores it. PropagateWindingNumbers decides by
      // it whether a second attempt makes sense.
      _isOrderDoubtful |= crossing.liesOnNext;
      crossing.liesOnNext &= doubtsOrder;
    }
    graph.AddTurn(turn, least);
  });
}

/// A line through the largest triangle of one piece meets many others, too. So a few go first, and what they
/// have met clearly needs none. A fin, which bounds nothing, may leave its solid without a cut, and says
/// less.
void QORPolyOverlayWNPropagator::AddLines(SpaceGraph& graph) const {
  std::vector<LineTarget> largest(_sheets.GetCount());  // by piece
  std::vector<bool> isFin(_sheets.GetCount(), true);    // the same
  for (int sheet = 0; sheet < _sheets.GetCount(); ++sheet) {
    const int piece = graph.GetPiece(sheet);
    const bool boundsNothing = graph.GetJumps(sheet).IsZero();
    if (boundsNothing && !isFin[piece]) continue;
    // The first sheet that bounds something displaces the fins seen so far, however large they
    // are. From then on, fins of this piece are passed over.
    if (!boundsNothing && isFin[piece]) largest[piece] = {};
    isFin[piece] = boundsNothing;
    Face* const face = _sheets.GetFirst(sheet).first;
    const auto look = [&](int triangle) {
      // The size seen from above counts, since an upright triangle offers nothing to a vertical
      // line.
      const double area = std::abs(GetNormal(face, triangle).z);
      if (!(area <= largest[piece].area)) largest[piece] = {face, triangle, area};
    };
    const std::span<const int> triangles = _sheets.GetTriangles(sheet);
    // A sheet that starts with triangle 0 is a whole untouched face, so its triangles have to come
    // from the mesh.
    if (triangles[0] != 0)
      std::ranges::for_each(triangles, look);
    else
      for (const int triangle : QORIPolyMeshTriangleIterator(*face->mesh)) look(triangle);
  }

  std::vector<int> open;
  for (int piece = 0; piece < std::ssize(largest); ++piece)
    if (largest[piece].face) open.push_back(piece);
  constexpr std::size_t Growth = 8;
  // Rounds of at most 1, 8, 64 and so on lines. Every chosen piece counts as met by its own line,
  // so each round shortens the list and the loop ends.
  for (std::size_t most = 1; !open.empty(); most *= Growth) {
    std::vector<int> pieces;
    const std::size_t count = std::min(most, open.size());
    // Spreads the choice evenly over the open pieces: 8 out of 20 are those at 0, 2, 5, 7, 10, 12,
    // 15 and 17.
    for (std::size_t i = 0; i < count; ++i) pieces.push_back(open[i * open.size() / count]);
    std::vector<std::vector<ProjectedTriangle>> met(count);
    VerticalLines lines;
    // Lines are added in the order of pieces, so the number that Follow reports is also the index
    // into met and pieces. They have no upper end, as everything above matters as well.
    for (const int piece : pieces)
      lines.Add(GetMiddle(largest[piece]), std::numeric_limits<double>::infinity());
    lines.Follow(
        _overlay, [this](Face* face, int triangle) { return _sheets.Find(face, triangle) >= 0; },
        [&](int line, const ProjectedTriangle& triangle) { met[line].push_back(triangle); });
    std::vector<bool> isMet(largest.size());
    for (std::size_t i = 0; i < count; ++i) {
      isMet[pieces[i]] = true;
      SpaceGraph::Way line = OrderLine(largest[pieces[i]], met[i]);
      // A crossing is clear if it is in doubt neither with the next one nor with the one before.
      // The sides of a sheet are numbered 2 * sheet and 2 * sheet + 1, so half the side gives the
      // sheet.
      for (std::size_t k = 0; k < line.size(); ++k)
        if (!line[k].liesOnNext && (k == 0 || !line[k - 1].liesOnNext))
          isMet[graph.GetPiece(line[k].enter / 2)] = true;
      graph.AddLine(std::move(line));
    }
    std::erase_if(open, [&](int piece) { return isMet[piece]; });
  }
}

QORMathPoint QORPolyOverlayWNPropagator::GetMiddle(const LineTarget& target) {
  QORMathPoint a, b, c;
  target.face->mesh->GetTrianglePoints(target.triangle, a, b, c);
  return a + ((b - a) + (c - a)) * (1.0 / 3);
}

/// Sorts what the line through the middle of a triangle meets. An upright triangle is only touched there, on
/// the side from which the line looks at it.
SpaceGraph::Way QORPolyOverlayWNPropagator::OrderLine(const LineTarget& target,
                                                      std::vector<ProjectedTriangle>& met) const {
  const QORMathPoint middle = GetMiddle(target);
  const auto isBelow = [&](const ProjectedTriangle& a, const ProjectedTriangle& b) {
    return IsBelowOnLine(middle, a, b);
  };
  // This sort stays within its bounds also where crossing triangles have no true order.
  std::stable_sort(met.begin(), met.end(), isBelow);
  SpaceGraph::Way line;
  for (std::size_t i = 0; i < met.size(); ++i) {
    // The line runs upwards, so the orientation seen from above decides which side it enters.
    line.push_back(SpaceGraph::Cross(_sheets.Find(met[i].face, met[i].triangle), met[i].orientation > 0));
    line.back().liesOnNext =
        _doubt > 0 && i + 1 < met.size() && GetGapOnLine(middle, met[i], met[i + 1]) <= _doubt;
  }
  const auto isTarget = [&](const ProjectedTriangle& triangle) {
    return triangle.face == target.face && triangle.triangle == target.triangle;
  };
  // The rest is for a target that its own line does not meet, such as an upright one. It still has
  // to appear on the line, or its piece would stay unrelated to the others.
  if (std::ranges::any_of(met, isTarget)) return line;

  QORMathPoint a, b, c;
  target.face->mesh->GetTrianglePoints(target.triangle, a, b, c);
  const QORMathVector normal = GetNormal(target.face, target.triangle);
  // The first of these that is not 0 picks the side: the place of the rounded middle relative to
  // the plane, then the normal along y, then along x. If the middle lies in the plane and the
  // normal is (0, -2, 0), -2 decides and the odd side is taken.
  const double senses[] = {normal * (middle - a), normal.y, normal.x};
  const double* const sense = std::ranges::find_if(senses, [](double value) { return value != 0; });
  const int side = 2 * _sheets.Find(target.face, target.triangle) + (sense != std::end(senses) && *sense < 0);
  // The first triangle with the middle below it. As line still has one crossing per triangle of
  // met, the same index serves for both.
  const auto above = std::ranges::find_if(met, [&](const ProjectedTriangle& triangle) {
    return triangle.GetHeightSign(QORPolyOverlayExactPoint(middle)) < 0;
  });
  const auto place = line.begin() + (above - met.begin());
  // The crossing before is now followed by the touched target, so its doubt about the former
  // neighbour no longer applies.
  if (place != line.begin()) place[-1].liesOnNext = false;
  // Entering and leaving on the same side means a touch without passing through.
  line.insert(place, {side, side});
  return line;
}

// ---- The results

HRESULT QORPolyOverlayWNPropagator::Store(const SpaceGraph& graph, bool storesVolumes) {
  // Grouping the sheets by face lets the threads below share out whole faces, so that no two of
  // them write to the same one.
  std::vector<std::vector<int>> sheetsOf(_overlay.GetMaxCellId() + 1);
  for (int sheet = 0; sheet < _sheets.GetCount(); ++sheet)
    sheetsOf[_sheets.GetFirst(sheet).first->id].push_back(sheet);
  std::atomic<HRESULT> result = S_OK;
  const auto store = [&](Face* face, int sheet) {
    TriangleStateTable* const table = face->IsUntouched() ? nullptr : face->GetTriangleStateTable();
    const int back = 2 * sheet, front = back + 1;
    const Windings atBack = graph.GetNumbers(back), inFront = graph.GetNumbers(front);
    for (const int triangle : _sheets.GetTriangles(sheet)) {
      if (storesVolumes) StoreSideVolumes(face, triangle, graph.GetRegion(back), graph.GetRegion(front));
      Poly::SmallVector<int, 8> operands;
      ForEachOperandAt(face, triangle, [&](int operand) { operands.push_back(operand); });
      // Without a jump an operand may be missing at the triangle and still have a number there.
      // Inside a solid its jump is 0 but its number 1, which must be stored.
      for (const Windings::Item& item : atBack) operands.AppendIfNew(item.operand);
      for (const int operand : operands) {
        int value = atBack.Get(operand);
        // The call takes the number at the back and leaves the one in front in value. That must
        // agree with what the graph found for the front side, except for operands with BothSides.
        // The loop goes on after a failure.
        const HRESULT code = table ? table->AccumulateSecondWN(triangle, operand, value)
                                   : face->SetBackWNGetFrontWN(value, operand);
        const bool isTolerated = operand < 2 && _sides[operand] == BothSides;
        if ((FAILED(code) || value != inFront.Get(operand)) && !isTolerated) result = E_FAIL;
      }
      // From here on, an operand not stored at this triangle counts as known rather than as
      // missing.
      if (table && !_isSelected.empty()) table->SetOthersKnown(triangle);
    }
  };
  const std::vector<Face*> faces = CollectFaceCells(_overlay);
  Poly::ForEachIndex(faces.size(), 1, _overlay.GetThreadMode(), [&](int i) {
    for (const int sheet : sheetsOf[faces[i]->id]) store(faces[i], sheet);
  });
  return result;
}
