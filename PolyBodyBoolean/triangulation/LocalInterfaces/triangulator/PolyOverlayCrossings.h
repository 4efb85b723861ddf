#pragma once

#include <vector>

#include "PolyOverlayCrossingSearch.h"
#include "PolyOverlayKeySet.h"
#include "QORPolyOverlayPoint.h"

/// Turns the places where two bars meet inside a triangle into tips that both bars carry.
///
/// A crossing is recorded as the prototype of a point: each side lies on one of the two bars, or on an end of
/// it. The bars that get a point are collected, for the caller to split. All functions throw `ExceptionHR`.
namespace PolyOverlay {

using CrossingRecord = QORPolyOverlayPoint;

/// Appends the crossings of a triangle; one within the reclassification tolerance of an end is put on that
/// end. Only reads the overlay.
void FindTriangleCrossings(const QORPolyBodyOverlay& overlay, CrossingSearch& search,
                           const QORPolyOverlayTriangle* triangle, std::vector<CrossingRecord>& records);
/// Orders records by the ids of their elements, then by their places on these.
bool CrossingRecordLess(const CrossingRecord& a, const CrossingRecord& b);
void ApplyCrossingRecord(QORPolyBodyOverlay& overlay, const CrossingRecord& record,
                         KeySet<QORPolyOverlayBar*>& bars);

/// Finds the crossings of a triangle's drawing and applies each at once. With `snapToEnds` no tip is made:
/// the nearest end is put on the other bar. That suits the crossings which the rounding of earlier ones has
/// caused, and ends their chain. `joinedTips` receives the points between tips that were found to be at one
/// place.
void ResolveTriangleCrossings(QORPolyBodyOverlay& overlay, const QORPolyPolygon2D& polygon,
                              CrossingSearch& search, KeySet<QORPolyOverlayBar*>& bars,
                              KeySet<QORPolyOverlayPoint*>& joinedTips, bool snapToEnds);

}  // namespace PolyOverlay
