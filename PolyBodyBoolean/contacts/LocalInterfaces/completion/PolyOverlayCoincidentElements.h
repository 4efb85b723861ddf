#pragma once

#include <span>
#include <vector>

#include "PolyOverlayKeySet.h"
#include "PolyOverlayRecords.h"

// For a caller who knows that elements lie on each other, and wants the overlay to say so.
namespace PolyOverlay {

/// Bars that chains of segments between whole bars join.
struct BarCluster {
  KeySet<QORPolyOverlayBar*> bars;
  /// The far sides of the segments that join a whole bar to part of another element, one for each place
  /// there.
  std::vector<const QORPolyCosegment*> alongside;
};

/// The bars come in the order in which the chains reach them, `start` first.
BarCluster CollectBarCluster(QORPolyOverlayBar* start);

/// Joins two bars by a segment between the points that join their ends, making what is missing. The ends are
/// paired so that they are near each other.
HRESULT AddConformalSegment(QORPolyBodyOverlay& overlay, QORPolyOverlayBar* a, QORPolyOverlayBar* b,
                            QORPolyOverlaySegment*& segment);

/// The same, and then ties all bars that chains of such segments join to a: every two of them get a segment,
/// and what runs along one of them is repeated along all. `segment` is that between a and b. `cluster`, when
/// given, receives the bars, a first. Returns the first failure; what was added by then stays.
HRESULT MakeBarsCoincident(QORPolyBodyOverlay& overlay, QORPolyOverlayBar* a, QORPolyOverlayBar* b,
                           QORPolyOverlaySegment*& segment,
                           std::vector<QORPolyOverlayBar*>* cluster = nullptr);  // spare

/// Intersects each of the triangles with those that have the same three corners, and these with each other.
/// Only coincident bars and tips that are tied already count. Triangles known to be flat are passed over.
/// Throws `Poly::ExceptionHR`.
void IntersectCoincidentTriangles(QORPolyBodyOverlay& overlay,
                                  std::span<QORPolyOverlayTriangle* const> triangles);

/// Adds the patches that follow from bars in contact: where triangles around such bars have the same three
/// corners, they are one triangle. When asked, bars whose ends are joined by points get their segments first.
/// Every step runs; the first failure is returned.
HRESULT CompleteTriangleFromClusterOfBars(QORPolyBodyOverlay& overlay, bool addImplicitSegments);

}  // namespace PolyOverlay
