#pragma once

#include "PolyOverlayForward.h"
#include "QORResult.h"

namespace PolyOverlay {

// The members of a permanent cluster are copies of one piece of geometry, each with its own numbers and its
// own direction. These functions say how two of them correspond, and repeat on one a tip that lies on the
// other.

/// Writes for each corner j of the triangle across a patch the corner `mapping[j]` of the side's own triangle
/// that coincides with it. E_FAIL, and nothing written, unless the patch joins two whole triangles.
HRESULT GetPatchVertexMapping(const QORPolyCopatch* side, int mapping[3]);
/// Returns +1 if the triangles of a permanent patch turn the same way, -1 if not; 0 for another patch.
int GetPatchOrientation(const QORPolyOverlayPatch* patch);
/// Returns +1 if the bars of a permanent segment run the same way, -1 if not; 0 for another segment.
int GetSegmentOrientation(const QORPolyOverlaySegment* segment);
/// Writes the same sign for any segment between two whole bars; E_FAIL for another segment.
HRESULT GetBarMateOrientation(const QORPolyCosegment* side, int& sign);

/// Returns the side of a permanent point of the tip that lies on a tip of `element`, or null. Mates are seen
/// only where the overlay keeps permanent contacts in a group; the tip's own point always is.
QORPolyCopoint* GetPermanentMateCopoint(QORPolyOverlayTip* tip, QORPolyOverlayElement* element);
QORPolyOverlayTip* GetPermanentMateTip(QORPolyOverlayTip* tip, QORPolyOverlayElement* element);
/// Returns the side, on a corner of the triangle, of the permanent point that ties the tip to that corner, or
/// null. A tip that is a corner itself gets its own point, made permanent.
QORPolyCopoint* GetPermanentCopointMateAtTips(QORPolyOverlayTip* tip, QORPolyOverlayTriangle* triangle);

/// Returns the tip across a permanent segment that corresponds to a place on this side, or null.
QORPolyOverlayTip* GetMateTipAcrossSegment(QORPolyBodyOverlay& overlay, QORPolyCosegment* side,
                                           QORPolyCopoint* place);  // spare

// The following return the tip that lies on a mate where `place` lies on the first element. An implicit tip
// is made when there is none. They return null when the correspondence is not known.

/// `sign` is +1 if the two bars run the same way, else -1.
QORPolyOverlayTip* GetOrCreateMateTipOnBar(QORPolyBodyOverlay& overlay, QORPolyOverlayBar* bar,
                                           QORPolyCopoint* place, QORPolyOverlayBar* mate, int sign);
QORPolyOverlayTip* GetOrCreateMateTipOnSegmentMate(QORPolyBodyOverlay& overlay, QORPolyCosegment* side,
                                                   QORPolyCopoint* place);
/// The place may lie on a side of the triangle.
QORPolyOverlayTip* GetOrCreateMateTipOnTriangle(QORPolyBodyOverlay& overlay, QORPolyCopatch* side,
                                                QORPolyCopoint* place);
QORPolyOverlayTip* GetOrCreateMateTipOnMappedTriangle(QORPolyBodyOverlay& overlay,
                                                      QORPolyOverlayTriangle* triangle, QORPolyCopoint* place,
                                                      QORPolyOverlayTriangle* mate, const int mapping[3]);

}  // namespace PolyOverlay
