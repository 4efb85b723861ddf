/*
 * Keeps the joins between bars up to date while the overlay is edited. The edit callbacks only
 * collect the tips whose surroundings change and take affected bars out of the grid. Update then
 * gathers the bars around those tips, reduces them to one per permanent cluster, stitches these,
 * and spreads the new contacts to the mates.
 */
#include "PolyOverlayJoinVoxelRunUpdater.h"

#include <utility>

#include "PolyOverlayElementLookups.h"
#include "PolyOverlayElementQueries.h"
#include "PolyOverlayKeyQueries.h"
#include "PolyOverlayRecords.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayEdge.h"
#include "QORPolyOverlayTipPolyOverlayBarIterator.h"
#include "QORPolyOverlayVertex.h"

namespace PolyOverlay {

void JoinVoxelRunUpdater::MarkTipImpacted(const Tip& tip) { _impacted.Insert(tip); }

// Tips and bars are traced to their explicit host, whose vertices are all marked: one for a tip,
// two for a bar. A null element or a triangle marks nothing.
void JoinVoxelRunUpdater::MarkImpacted(const QORPolyOverlayElement* element) {
  const QORPolyOverlayElement* const host = element ? GetExplicitElement(element) : nullptr;
  if (!host || host->IsTriangle()) return;
  if (host->IsBar()) _grid.RemoveBar(Bar(host->AsBar()));
  for (int i = 0; i <= host->GetDimension(); ++i) MarkTipImpacted(GetVertexKey(host, i));
}

void JoinVoxelRunUpdater::RemovePoint(QORPolyOverlayPoint* point) {
  // Single-sided records and explicit links join no two bars, so their removal calls for no new
  // stitching.
  if (!IsListening() || point->IsSingleSided() || point->IsExplicitLink()) return;
  for (const QORPolyCopoint& side : point->side) MarkImpacted(side.support);
}

void JoinVoxelRunUpdater::RemoveSegment(QORPolyOverlaySegment* segment) {
  if (!IsListening() || segment->IsSingleSided() || segment->IsExplicitLink()) return;
  for (const QORPolyCosegment& side : segment->side) MarkImpacted(side.support);
}

void JoinVoxelRunUpdater::PrepareToEditEdgeAtVertex(QORPolyOverlayVertex* vertex, QORPolyOverlayEdge* edge) {
  // The far vertex is marked, since the bars around it include those of the edge that is about to
  // change.
  const QORPolyOverlayVertex* const other =
      edge->IsStartVertex(vertex) ? edge->GetEndVertexCell() : edge->GetStartVertexCell();
  if (IsListening() && other) MarkTipImpacted(Tip(other, 0));
  _isInEdit = true;
}

void JoinVoxelRunUpdater::PrepareMergeTip(QORPolyOverlayTip* kept, QORPolyOverlayTip* mergedAway) {
  if (IsListening()) {
    // Both tips are marked before the merge, while each can still be traced to its host.
    MarkImpacted(kept);
    MarkImpacted(mergedAway);
  }
  _isInEdit = true;
}

void JoinVoxelRunUpdater::ReactToSetVertexPosition(QORPolyOverlayCell* cell, int vertex) {
  MarkTipImpacted(MakeTipKey(cell, vertex));
}

void JoinVoxelRunUpdater::RemoveBarsBeforeTriangulation() {
  for (const QORPolyOverlayBar* bar : _overlay.Bars())
    if (HasImplicitCounterpart(bar)) MarkImpacted(bar);
}

void JoinVoxelRunUpdater::Update() {
  // The first run has no recorded edits to go by, so it starts from all tips.
  if (std::exchange(_isFirstUpdate, false))
    for (const QORPolyOverlayTip* tip : _overlay.Tips()) MarkImpacted(tip);
  // The set holds a bar once, even when it is reached from both of its ends or through several of
  // its mates.
  KeySet<Bar> representatives;
  for (const Tip& tip : _impacted) {
    QORMathPoint position;
    if (FAILED(GetTipPosition(_overlay, tip, position))) continue;  // It has been merged away.
    for (const Bar& bar : QORPolyOverlayTipPolyOverlayBarIterator(_overlay, tip, true)) {
      // The bar leaves the grid before the filter is asked, so one that no longer passes does not
      // stay behind as a neighbour for others.
      _grid.RemoveBar(bar);
      if (!_barFilter(bar)) continue;
      Bar best;
      GetPriorityIdFromBar(_overlay, _priority, bar, best);
      representatives.Insert(best);
    }
  }
  _grid.StitchBars(representatives, _pairFilter, _tolerance, true);
  // This has to follow the stitching, which gave contacts to the representatives only. Tips are
  // done before bars.
  PropagateNewContactsToElementCluster<QORPolyOverlayTip>(_priority, _overlay);
  PropagateNewContactsToElementCluster<QORPolyOverlayBar>(_priority, _overlay);
  // The tips are forgotten only at the end, together with any that were marked during the steps
  // above.
  _impacted.RemoveAll();
}

}  // namespace PolyOverlay
