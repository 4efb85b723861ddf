/*
 * Turns the pairs of tips between which cells touch a bar into chains along that bar, and joins
 * the chains of many bars to curves. Compute completes the lists of cells first, then
 * ProcessContacts orders the stretches of each cell along the bar and unites those that meet. The
 * chains pile up in `results` from bar to bar, and MergeEdgeContactSide reads them there after the
 * queries have run.
 */
#include "EdgeContactQuery.h"

#include <algorithm>

#include "CellTipLists.h"
#include "ContactCurves.h"
#include "PolyOverlayElementParameters.h"
#include "QORPolyBodyCellContactOptions.h"
#include "QORPolyOverlayBar.h"

using namespace PolyOverlay;
using namespace PolyOverlay::CellContact;

namespace {

/// A tip and how far along the bar it lies, from 0 to 1.
struct TipOnBar {
  double parameter;
  QORPolyOverlayTip* tip;
  // The id settles ties between different tips at one parameter, so copies of one tip are
  // neighbours after sorting.
  auto GetKey() const { return std::pair(parameter, tip->id); }
};

struct Stretch {
  TipOnBar ends[2];
};

}  // namespace

HRESULT QORPolyCellContactTriangleOverlap::EdgeContactQuery::Compute(const QORPolyExactArithmetic&,
                                                                     EdgeBarCellContact& item) {
  if (!item.element) return E_FAIL;
  SortTipLists(item.cells);
  // The size is read anew in each round, because cells added behind i need their turn too.
  if (_options.IsAllowedCell(QORPolyBodyCellContactOptions::Edges))
    for (std::size_t i = 0; i < item.cells.size(); ++i) RegisterIncidentEdges(item.cells, i);
  return ProcessContacts(item);
}

HRESULT QORPolyCellContactTriangleOverlap::EdgeContactQuery::ProcessContacts(const EdgeBarCellContact& item) {
  QORPolyOverlayCell* const own = item.element->cell;
  if (!own) return E_FAIL;
  for (const CellTipLists& entry : item.cells) {
    if (!_options.IsAllowedCellDim(entry.cell->GetDimension()) || entry.lists.empty() || entry.cell == own)
      continue;
    std::vector<Stretch> stretches;
    for (const Tips& list : entry.lists) {
      Stretch& stretch = stretches.emplace_back();
      for (const int end : {0, 1}) {
        double parameters[2];
        if (const HRESULT code = GetTipParametersOnBar(list[end], item.element, parameters); FAILED(code))
          return code;
        stretch.ends[end] = {parameters[1], list[end]};
      }
      if (stretch.ends[1].parameter < stretch.ends[0].parameter) std::swap(stretch.ends[0], stretch.ends[1]);
    }
    std::ranges::sort(stretches, {}, [](const Stretch& stretch) {
      return std::pair(stretch.ends[0].GetKey(), stretch.ends[1].GetKey());
    });

    const CellPair pair(entry.cell, own);
    std::vector<Chain>& chains = results[pair][pair.GetSide(own)];
    // Stretches that touch or overlap make one chain.
    for (std::size_t i = 0; i < stretches.size();) {
      std::vector<TipOnBar> tips;
      // The sort by start makes one pass enough. With stretches 0 to 0.4, 0.3 to 0.6 and 0.8 to 1,
      // the second starts within reach 0.4 and moves it to 0.6; the third lies beyond and opens
      // the next chain.
      for (double reach = stretches[i].ends[0].parameter;
           i < stretches.size() && stretches[i].ends[0].parameter <= reach; ++i) {
        tips.insert(tips.end(), std::begin(stretches[i].ends), std::end(stretches[i].ends));
        reach = std::max(reach, stretches[i].ends[1].parameter);
      }
      std::ranges::sort(tips, {}, &TipOnBar::GetKey);
      Chain& chain = chains.emplace_back();
      // Stretches that meet share a tip, which would otherwise give a bar of no length in
      // MergeEdgeContactSide.
      for (const TipOnBar& tip : tips)
        if (chain.empty() || chain.back() != tip.tip) chain.push_back(tip.tip);
    }
  }
  return S_OK;
}

HRESULT PolyOverlay::CellContact::MergeEdgeContactSide(
    const std::vector<QORPolyCellContactTriangleOverlap::EdgeContactQuery>& queries, const CellPair& pair,
    int side, OverlapContactGeo& geometry) {
  std::vector<const Tips*> chains;
  for (const auto& query : queries)
    if (const auto found = query.results.find(pair); found != query.results.end())
      for (const Tips& chain : found->second[side]) chains.push_back(&chain);

  for (const Tips* const chain : chains)
    for (QORPolyOverlayTip* const tip : *chain) geometry.Points.emplace_back(tip);
  // FindPoint looks the tips up in this list, so all points must be in and sorted before the first
  // bar is added.
  SortPoints(geometry.Points);

  CurveBuilder curves;
  for (const Tips* const chain : chains)
    for (std::size_t i = 1; i < chain->size(); ++i)
      curves.AddBar(FindPoint(geometry.Points, ContactPoint((*chain)[i - 1])),
                    FindPoint(geometry.Points, ContactPoint((*chain)[i])));
  if (curves.HasBranches()) return E_FAIL;
  geometry.Curves = curves.Build();
  return S_OK;
}
