#pragma once

#include "PolyOverlayElementWalks.h"
#include "PolyOverlayMinBars.h"

namespace PolyOverlay {

// Iterations over permanent clusters (see PolyOverlayPermanentClusters.h). Each stops at the first negative
// code of its visitor, and returns the visitor's last code: S_OK when it never ran.

using TipKeyVisitor = Poly::FunctionRef<HRESULT(const Tip&)>;

/// Visit the permanent mates of an element, then the element itself.
HRESULT IterateOnContactMatesTip(QORPolyOverlayTip* tip, TipAction visitor);
HRESULT IterateOnContactMatesBar(QORPolyOverlayBar* bar, BarAction visitor);
HRESULT IterateOnContactMatesTriangle(QORPolyOverlayTriangle* triangle,
                                      Poly::FunctionRef<HRESULT(QORPolyOverlayTriangle*)> visitor);
/// Visits the keys of the permanent mates, then the given key, whether or not it has a record.
HRESULT IterateThroughPermanentMates(const QORPolyBodyOverlay& overlay, const Tip& key,
                                     TipKeyVisitor visitor);
/// The same for a triangle. The sign is +1 if the visited one turns as the given one does, else -1.
HRESULT IterateThroughPermanentMateTriangles(const QORPolyBodyOverlay& overlay, const Triangle& key,
                                             Poly::FunctionRef<HRESULT(const Triangle&, int sign)> visitor);
/// Visits the far side of every permanent point on a tip.
HRESULT IterateOnPermanentMateCopoints(QORPolyOverlayTip* tip,
                                       Poly::FunctionRef<HRESULT(QORPolyCopoint*)> visitor);

/// Visits the reference of every cluster that is one bar away from the tip's cluster, each once.
HRESULT IterateThroughRefPermanentTip(const QORPolyBodyOverlay& overlay, const Tip& key,
                                      TipKeyVisitor visitor);
/// Visits the reference bars from the tip's cluster to the other corners of the reference triangles around
/// it.
HRESULT IterateThroughRefPermanentBar(const QORPolyBodyOverlay& overlay, const Tip& key,
                                      BarKeyVisitor visitor);
/// Visits every bar between a member of a's cluster and a member of b's, each once.
HRESULT IterateThroughAllMinBarPermCluster(const QORPolyBodyOverlay& overlay, const Tip& a, const Tip& b,
                                           BarKeyVisitor visitor);

}  // namespace PolyOverlay
