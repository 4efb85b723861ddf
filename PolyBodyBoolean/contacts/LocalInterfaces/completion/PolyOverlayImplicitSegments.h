#pragma once

#include "PolyOverlayRecords.h"

// Bars that coincide need a segment between them even where only the points at their ends were found.
// Functions without a code throw `Poly::ExceptionHR`.
namespace PolyOverlay {

enum ImplicitSegmentMode : unsigned {
  /// Joins every two bars that chains of segments join, and repeats along all of them what runs along one.
  FromBarClusters = 0x1,
  /// Joins two bars when points join their ends.
  FromTipPoints = 0x2,
};

/// Without `allPoints`, the second mode does not start from single-sided points. Both modes stop at their
/// first failure, and what they have added by then stays.
HRESULT AddImplicitSegments(QORPolyBodyOverlay& overlay, unsigned mode, bool allPoints);
void AddImplicitSegmentsWithGeometry(QORPolyBodyOverlay& overlay, bool allPoints);

/// These two return null for a missing element.
QORPolyOverlayPoint* FindOrCreateTipTipPoint(QORPolyBodyOverlay& overlay, QORPolyOverlayTip* a,
                                             QORPolyOverlayTip* b);
QORPolyOverlayPoint* FindOrCreatePoint(QORPolyBodyOverlay& overlay, QORPolyOverlayElement* a,
                                       QORPolyOverlayElement* b, const QORMathPoint& position);
/// Adds a segment between the whole bar and the support of a side that runs along it.
void AddSegmentAlongCosegment(QORPolyBodyOverlay& overlay, QORPolyOverlayBar* bar,
                              const QORPolyCosegment* side);

}  // namespace PolyOverlay
