// How the contact operators split each bar by itself. Nothing is carried over to the bars that coincide with
// it: those of its permanent cluster have the same tips already, and the search of the next pass finds the
// others.
#include <algorithm>
#include <tuple>
#include <vector>

#include "PolyExceptionHR.h"
#include "PolyOverlayBarSideIterator.h"
#include "PolyOverlayContactQueries.h"
#include "PolyOverlayElementPass.h"
#include "PolyOverlayElementQueries.h"
#include "PolyOverlayElementTests.h"
#include "PolyOverlayLevels.h"
#include "PolyOverlayOrderings.h"
#include "PolyOverlayPermanentClusterManager.h"
#include "PolyOverlayPermanentClusters.h"
#include "PolyOverlayPermanentMerge.h"
#include "PolyOverlayTipPoints.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayOptions.h"
#include "QORPolyOverlayCell.h"
#include "QORPolyOverlayTriangulatorContactOperators.h"

using namespace PolyOverlay;
using Poly::ThrowExceptionHR;
using Poly::ThrowIfFailed;
using ContactOperators = QORPolyOverlayTriangulatorN::ContactOperators;

namespace {

/// The stretch of an explicit bar between two neighbouring tips.
struct SubBar {
  QORPolyOverlayBar* parent;
  QORPolyOverlayTip *first, *second;
};

bool SubBarDescriptorLess(const SubBar& a, const SubBar& b) {
  return std::pair(a.parent->cell->id, std::minmax(a.first->id, a.second->id)) <
         std::pair(b.parent->cell->id, std::minmax(b.first->id, b.second->id));
}

/// What the splitting of some bars is going to change.
struct SubdivisionContext {
  std::vector<SubBar> newSubBars;
  std::vector<QORPolyOverlayBar*> barsToRemove;
  std::vector<QORPolyOverlaySegment*> segmentsToRemove;

  void Append(const SubdivisionContext& other) {
    AppendAll(newSubBars, other.newSubBars);
    AppendAll(barsToRemove, other.barsToRemove);
    AppendAll(segmentsToRemove, other.segmentsToRemove);
  }
};

/// Only reads the overlay, whose map of implicit bars must have been made.
void SubdivideBar(QORPolyOverlayBar* bar, SubdivisionContext& context) {
  KeySet<QORPolyOverlayBar*> outdated;
  for (const QORPolyCosegment* side : bar->Segments()) {
    if (QORPolyOverlayBar* piece = GetBarOfSide(side->GetMate()); piece && side->owner->IsExplicitLink())
      outdated.Insert(piece);
    else
      context.segmentsToRemove.push_back(side->GetSegment());
  }
  const BarSideIterator tips(bar);
  for (std::size_t i = 1; i < tips.size(); ++i) {
    if (!tips[i - 1] || !tips[i]) ThrowExceptionHR(E_FAIL);
    if (QORPolyOverlayBar* piece = bar->GetOverlay()->FindImplicitBar(tips[i - 1], tips[i], bar->cell))
      outdated.Remove(piece);
    else
      context.newSubBars.push_back({bar, tips[i - 1], tips[i]});
  }
  context.barsToRemove.insert(context.barsToRemove.end(), outdated.begin(), outdated.end());
}

/// Returns the new bars.
std::vector<QORPolyOverlayBar*> MergeSubdivisions(QORPolyBodyOverlay& overlay, SubdivisionContext& context) {
  SortUnique(context.segmentsToRemove, [](const auto* a, const auto* b) { return a->id < b->id; });
  for (QORPolyOverlaySegment* segment : context.segmentsToRemove)
    ThrowIfFailed(overlay.RemoveSegment(segment));
  SortUnique(context.barsToRemove, ElementLess);
  for (QORPolyOverlayBar* bar : context.barsToRemove) ThrowIfFailed(overlay.RemoveBar(bar));

  std::stable_sort(context.newSubBars.begin(), context.newSubBars.end(), SubBarDescriptorLess);
  std::vector<QORPolyOverlayBar*> newBars;
  for (const SubBar& subBar : context.newSubBars) {
    QORPolyOverlayBar* bar = nullptr;
    ThrowIfFailed(GetOrAddBarBetweenTips(overlay, subBar.first, subBar.second, bar, subBar.parent, true));
    if (!bar) ThrowExceptionHR(E_FAIL);
    newBars.push_back(bar);
  }
  return newBars;
}

/// Ties each new bar to the same stretch of the other members of its parent's cluster. Where tips have been
/// merged on one member only there is no such stretch, and the pieces are left to the next search.
void AddPermanentSegments(QORPolyBodyOverlay& overlay, const Poly::Overlay::PermanentClusterManager& clusters,
                          const std::vector<QORPolyOverlayBar*>& newBars) {
  for (QORPolyOverlayBar* bar : newBars) {
    const auto tie = [&](QORPolyOverlayElement* member, const int*) {
      const QORPolyOverlayTip* first = GetPermanentTipOnElement(bar->GetTip(0), member);
      const QORPolyOverlayTip* second = GetPermanentTipOnElement(bar->GetTip(1), member);
      QORPolyOverlayBar* mate =
          first && second ? overlay.FindImplicitBar(first, second, member->cell) : nullptr;
      QORPolyOverlaySegment* segment = nullptr;
      return mate && mate != bar && !IsBarDegenerated(bar) ? AddPermanentSegment(overlay, bar, mate, segment)
                                                           : S_FALSE;
    };
    ThrowIfFailed(clusters.IterateOnCluster(GetExplicitBar(bar), tie));
  }
}

}  // namespace

void ContactOperators::SubdivideTriangleBarsWithoutTransfer() {
  std::vector<QORPolyOverlayBar*> bars;
  for (QORPolyOverlayBar* bar : _overlay.Bars())
    if (bar->points && !bar->IsImplicit() && bar->GetTip(0) && bar->GetTip(1)) bars.push_back(bar);
  _overlay.GetTipBarMap();

  auto context = RunElementPass<SubdivisionContext, QORPolyOverlayBar>(_overlay, bars, SubdivideBar);
  const std::vector<QORPolyOverlayBar*> newBars = MergeSubdivisions(_overlay, context);
  if (_permanentClusters && _overlay.GetOptions().IsOverlayChangeActive(OverlayLevel::PermanentCCOrder))
    AddPermanentSegments(_overlay, *_permanentClusters, newBars);
}
