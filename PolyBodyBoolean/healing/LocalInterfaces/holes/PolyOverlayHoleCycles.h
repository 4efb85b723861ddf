#pragma once

#include <functional>
#include <set>
#include <utility>
#include <vector>

#include "PolyOverlayForward.h"
#include "PolyOverlayKeys.h"
#include "QORResult.h"

class QORPolyOverlayFillHoleOptions;

// The holes of an overlay as closed cycles of tips. Each tip is the reference of its permanent cluster.
// Cycles are appended to those that the list has.
namespace PolyOverlay {

class TipGraph;
using HoleCycle = std::vector<Tip>;
/// Bars by their two ends, the smaller one first.
using TipPairSet = std::set<std::pair<Tip, Tip>>;

/// Looks among the bars with an odd number of triangles, and among the extra ones. The filter tells which of
/// the former count as free border; without one, those with a single triangle do.
HRESULT FindHoleCycles(const QORPolyBodyOverlay& overlay, const QORPolyOverlayFillHoleOptions& options,
                       std::vector<HoleCycle>& cycles, const TipPairSet* extraBorders = nullptr,
                       const std::function<bool(const Tip&, const Tip&)>* filter = nullptr);
/// Looks among the given bars only, and closes no open border.
HRESULT FindHoleCyclesFromBars(const QORPolyBodyOverlay& overlay,
                               const QORPolyOverlayFillHoleOptions& options, std::vector<HoleCycle>& cycles,
                               const TipPairSet& borders, const TipPairSet& others);
/// Moves the cycles of the graph of which enough is free border to `kept`.
HRESULT FilterCyclesByBorderRatio(const QORPolyBodyOverlay& overlay,
                                  const QORPolyOverlayFillHoleOptions& options, const TipGraph& graph,
                                  std::vector<HoleCycle>& cycles, std::vector<HoleCycle>& kept);

/// Returns true if just one triangle in play has both tips, and writes it.
bool GetUniqueTriangle(const QORPolyBodyOverlay& overlay, const Tip& a, const Tip& b, Triangle& triangle);

/// Returns true for a sliver that stands for sheets which cancel each other. The tolerance has folded a
/// closed surface there, so its sides are no border of a hole.
bool IsFoldedSliver(const QORPolyBodyOverlay& overlay, const Triangle& triangle);

}  // namespace PolyOverlay
