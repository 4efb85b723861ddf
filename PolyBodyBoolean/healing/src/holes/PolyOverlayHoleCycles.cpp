/*
 * Finds the closed ways of bars around holes. The bars go into a graph as borders or as mere
 * connections, the graph links them into cycles, and a cycle is kept if enough of its length is
 * border. FindHoleCycles takes the bars from the borders of the overlay and searches again among
 * those that the cycles found so far leave open, while FindHoleCyclesFromBars makes one search
 * among bars that the caller has sorted. Tips are compared by their permanent keys throughout, so
 * that bars of different faces meet at a common tip.
 */
#include "PolyOverlayHoleCycles.h"

#include <algorithm>
#include <map>

#include "PolyOverlayBorders.h"
#include "PolyOverlayKeyQueries.h"
#include "PolyOverlayPermanentClusters.h"
#include "PolyOverlayPermanentTriangles.h"
#include "PolyOverlayTipGraph.h"
#include "PolyOverlayTriangleQueries.h"
#include "PolyOverlayTriangleState.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayOptions.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayFillHoleOptions.h"

namespace PolyOverlay {

namespace {

// A bar whose ends have the same permanent key has shrunk to a point. It is left out with S_FALSE,
// which callers do not take for a failure.
HRESULT AddBar(const QORPolyBodyOverlay& overlay, TipGraph& graph, const Tip& a, const Tip& b,
               bool isBorder) {
  const Tip first = GetPermanentRefKey(overlay, a), second = GetPermanentRefKey(overlay, b);
  return first == second ? S_FALSE : graph.AddBar(first, second, isBorder);
}

HRESULT AddBars(const QORPolyBodyOverlay& overlay, TipGraph& graph, const TipPairSet& pairs,
                bool areBorders) {
  for (const auto& [a, b] : pairs)
    if (const HRESULT code = AddBar(overlay, graph, a, b, areBorders); FAILED(code)) return code;
  return S_OK;
}

// Returns a share of the length, not of the number of bars, between 0 and 1: a unit square with
// three border sides has 0.75. The tips must be those by which the graph knows its bars. A cycle
// without length gets 0.
double GetBorderShare(const QORPolyBodyOverlay& overlay, const TipGraph& graph, const HoleCycle& cycle) {
  double length = 0, borderLength = 0;
  for (std::size_t i = 0; i < cycle.size(); ++i) {
    const Tip &from = cycle[i], &to = cycle[(i + 1) % cycle.size()];
    const double step = (GetTipHandlePosition(overlay, to) - GetTipHandlePosition(overlay, from)).Norm();
    length += step;
    if (graph.IsBorder(from, to)) borderLength += step;
  }
  return length > 0 ? borderLength / length : 0;
}

// Appends to the cycles that are there already. The graph has to link its bars before it is asked
// for cycles.
HRESULT TakeCycles(const QORPolyBodyOverlay& overlay, const QORPolyOverlayFillHoleOptions& options,
                   TipGraph& graph, std::vector<HoleCycle>& cycles) {
  std::vector<HoleCycle> all;
  HRESULT code = graph.AdvancedBarLinker();
  if (SUCCEEDED(code)) code = graph.GetCycles(all);
  return FAILED(code) ? code : FilterCyclesByBorderRatio(overlay, options, graph, all, cycles);
}

// The only triangle at such a bar belongs to a fold, so the bar is not taken for the free border
// of a hole.
bool IsSideOfFold(const QORPolyBodyOverlay& overlay, const Tip& a, const Tip& b) {
  Triangle triangle;
  return GetUniqueTriangle(overlay, a, b, triangle) && IsFoldedSliver(overlay, triangle);
}

/// A bar that the cycle passes gets another triangle, and so changes between open and closed.
void CloseBars(const HoleCycle& cycle, std::map<std::pair<Tip, Tip>, bool>& open) {
  for (std::size_t i = 0; i < cycle.size(); ++i) {
    // The pair is sorted, so the direction of the cycle does not matter. A bar that one cycle
    // passes twice ends as it was.
    const auto bar = std::minmax(cycle[i], cycle[(i + 1) % cycle.size()]);
    if (const auto [entry, isNew] = open.try_emplace(bar, false); !isNew) open.erase(entry);
  }
}

}  // namespace

// The cycles found are added behind those already in the list, which take no part in closing bars.
// A filter, if there is one, decides alone which bars are borders.
HRESULT FindHoleCycles(const QORPolyBodyOverlay& overlay, const QORPolyOverlayFillHoleOptions& options,
                       std::vector<HoleCycle>& cycles, const TipPairSet* extraBorders,
                       const std::function<bool(const Tip&, const Tip&)>* filter) {
  TipGraph graph(overlay);
  std::map<std::pair<Tip, Tip>, bool> open;  // The bars to be closed, and whether each is a border.
  HRESULT code = extraBorders ? AddBars(overlay, graph, *extraBorders, true) : S_OK;
  const auto add = [&](const Tip& a, const Tip& b, bool isSingle) {
    const bool isBorder = filter ? (*filter)(a, b) : isSingle && !IsSideOfFold(overlay, a, b);
    open.emplace(std::minmax(GetPermanentRefKey(overlay, a), GetPermanentRefKey(overlay, b)), isBorder);
    return AddBar(overlay, graph, a, b, isBorder);
  };
  if (SUCCEEDED(code))
    code = GoThroughBorders(
        overlay, options.DoFillOutsideBorderOnly(), [](QORPolyOverlayFace*) { return true; }, add,
        /*oddCounts=*/true);
  if (SUCCEEDED(code) && (options.DoFillOutsideBorderOnly() || options.IsLocalClosureAllowed()))
    code = graph.AddShortestPathAsBorder();
  // Cycles from here on have not yet been taken out of the open bars.
  std::size_t nbDone = cycles.size();
  if (SUCCEEDED(code)) code = TakeCycles(overlay, options, graph, cycles);

  // That leaves out holes with little free border, and ways between touching holes that two cycles have
  // taken. Where near copies of a surface part, bars with three triangles lead around a whole body: a way
  // along them that has next to no free border is no hole.
  constexpr double NextToNone = 0.01;
  const double ratio = options.HasOwnPurBorderRatio() ? options.GetPurBorderRatio() : NextToNone;
  // Each round closes the bars of the cycles found in the round before, then searches the rest.
  // With 10 open bars the limit starts at 11. If the first cycles close 4, then 6 < 10 allows
  // another round, and if that closes none, 6 < 6 ends the loop. As the number has to fall each
  // time, the loop comes to an end.
  for (std::size_t nbOpen = open.size() + 1; SUCCEEDED(code) && open.size() < nbOpen;) {
    nbOpen = open.size();
    for (; nbDone < cycles.size(); ++nbDone) CloseBars(cycles[nbDone], open);
    // The keys in the map are permanent ones already, so the bars go straight into the graph.
    TipGraph rest(overlay);
    for (const auto& [bar, isBorder] : open)
      if (SUCCEEDED(code)) code = rest.AddBar(bar.first, bar.second, isBorder);
    if (SUCCEEDED(code)) code = rest.AdvancedBarLinker();
    std::vector<HoleCycle> found;
    if (SUCCEEDED(code)) code = rest.GetCycles(found);
    for (HoleCycle& cycle : found)
      if (GetBorderShare(overlay, rest, cycle) > ratio) cycles.push_back(std::move(cycle));
  }
  return code;
}

HRESULT FindHoleCyclesFromBars(const QORPolyBodyOverlay& overlay,
                               const QORPolyOverlayFillHoleOptions& options, std::vector<HoleCycle>& cycles,
                               const TipPairSet& borders, const TipPairSet& others) {
  TipGraph graph(overlay);
  HRESULT code = AddBars(overlay, graph, borders, true);
  if (SUCCEEDED(code)) code = AddBars(overlay, graph, others, false);
  return FAILED(code) ? code : TakeCycles(overlay, options, graph, cycles);
}

// The share must exceed the ratio, so at a ratio of 0 a cycle needs at least some border. Cycles
// that are kept are moved out of the input list, which should not be read afterwards.
HRESULT FilterCyclesByBorderRatio(const QORPolyBodyOverlay& overlay,
                                  const QORPolyOverlayFillHoleOptions& options, const TipGraph& graph,
                                  std::vector<HoleCycle>& cycles, std::vector<HoleCycle>& kept) {
  for (HoleCycle& cycle : cycles)
    if (GetBorderShare(overlay, graph, cycle) > options.GetPurBorderRatio()) kept.push_back(std::move(cycle));
  return S_OK;
}

// The triangle is written even when the result is false, and is then the last one found, if any.
// Callers may use it only after true. The two tips must have different permanent keys, or each
// triangle at the first would count.
bool GetUniqueTriangle(const QORPolyBodyOverlay& overlay, const Tip& a, const Tip& b, Triangle& triangle) {
  const Tip other = GetPermanentRefKey(overlay, b);
  int count = 0;
  IterateThroughPermanentTriangles(
      overlay, GetPermanentRefKey(overlay, a), [&](QORPolyOverlayFace* face, int number, const int*) {
        Tip tips[3];
        if (!IsInPlay(face, number) || FAILED(GetTrianglePermanentRefKeys(face, number, tips))) return S_OK;
        if (tips[0] != other && tips[1] != other && tips[2] != other) return S_OK;
        triangle = Triangle(face, number);
        ++count;
        return S_OK;
      });
  return count == 1;
}

bool IsFoldedSliver(const QORPolyBodyOverlay& overlay, const Triangle& triangle) {
  // Where a solid and its rounded copy lie about the tolerance apart, such folds are up to two tolerances
  // wide. Wider ones may be plates whose sides the tolerance has joined.
  constexpr double WidthOfTolerance = 4;
  Tip corners[3];
  FiliationList sheets;
  if (FAILED(GetTrianglePermanentRefKeys(overlay.GetFace(triangle.cellId), triangle.triangle, corners)) ||
      FAILED(GetTriangleFiliation(overlay, triangle, sheets)))
    return false;
  // Sheets that run over the triangle in opposite directions cancel, as +1 and -1 do.
  int sum = 0;
  for (const FiliationEntry& entry : sheets) sum += entry.second;
  double length = 0;
  for (int i = 0; i < 3; ++i)
    length = std::max(length, (GetTipHandlePosition(overlay, corners[(i + 1) % 3]) -
                               GetTipHandlePosition(overlay, corners[i]))
                                  .Norm());
  const double width = WidthOfTolerance * overlay.GetOptions().GetOverlayingTolerance();
  // Twice the area is the longest side times the height above it, so this compares the height with
  // the width. At a tolerance of 0.01 the width is 0.04, and a sliver of length 10 may have an
  // area of up to 0.2.
  return sum == 0 && 2 * GetTriangleArea(overlay, triangle) <= width * length;
}

}  // namespace PolyOverlay
