/*
 * Gathers into the caller's set the triangles around the collected tips, starting from the
 * explicit tip of each.
 */
#include "PolyOverlayMergedTipCollector.h"

#include "PolyOverlayElementLookups.h"
#include "PolyOverlayElementQueries.h"

namespace PolyOverlay {

void MergedTipCollector::CollectTriangles(KeySet<QORPolyOverlayTriangle*>& triangles) const {
  for (const QORPolyOverlayTip* const tip : _tips) CollectIncidentTriangles(GetExplicitTip(tip), triangles);
}

}  // namespace PolyOverlay
