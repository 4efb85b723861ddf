#pragma once

#include "PolyFunctionRef.h"
#include "PolyOverlayForward.h"
#include "PolyOverlayWalk.h"

namespace PolyOverlay {

// A point between two tips makes them one place, and a segment between two such points makes its bars one
// line, whether or not the contact is permanent. An element and its direct mates of this kind are a *contact
// cluster*, for which the member with the smallest id stands. Mates of mates are not followed.

/// Restricts a cluster to the members that it accepts. An empty one accepts all.
using ElementFilter = Poly::FunctionRef<bool(QORPolyOverlayElement*)>;

/// The tip itself, then the tips that a point joins to it.
class TipClusterIterator : public Walk<QORPolyOverlayTip*, 8> {
 public:
  explicit TipClusterIterator(QORPolyOverlayTip* tip, ElementFilter filter = {});
};

/// The bar itself, then the elements that a segment between tips joins to it; these may be triangles too.
class BarClusterIterator : public Walk<QORPolyOverlayElement*, 8> {
 public:
  explicit BarClusterIterator(QORPolyOverlayElement* bar, ElementFilter filter = {});
};

/// Return the member with the smallest id, or null when the filter accepts none.
QORPolyOverlayTip* GetMinTip(QORPolyOverlayTip* tip, ElementFilter filter = {});
QORPolyOverlayBar* GetMinBar(QORPolyOverlayBar* bar, ElementFilter filter = {});

/// Marks the tip and its mates as visited.
void MarkTipCluster(QORPolyOverlayTip* tip, Marks& visited);

}  // namespace PolyOverlay
