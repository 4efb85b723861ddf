#pragma once

#include "PolyOverlayForward.h"
#include "QORResult.h"

/// The small constructions of which cutting is made: a tip is put on an element, two tips get a bar.
///
/// As with the additions of the overlay, S_FALSE means that the record was there already.
namespace PolyOverlay {

/// Joins the tip to a place on the element. The coordinates are clamped into the element's inside. With
/// `isExplicitLink` the element becomes the explicit counterpart of the tip, which must be implicit.
HRESULT AddPointOnElement(QORPolyBodyOverlay& overlay, QORPolyOverlayTip* tip, QORPolyOverlayElement* element,
                          bool isExplicitLink, const double coordinates[3], QORPolyOverlayPoint*& point);

/// Puts a tip that is known on `host` also on `bar`, whose ends are known on `host` too; a tip at the place
/// of an end is joined to that end. A tip beyond the ends is put at `otherPlace`, its weights on `host`, if
/// that is given and lies between them; otherwise nothing is added.
HRESULT AddTipPointOnBar(QORPolyBodyOverlay& overlay, QORPolyOverlayTip* tip, QORPolyOverlayBar* bar,
                         QORPolyOverlayBar* host, const double* otherPlace, QORPolyOverlayPoint*& point);
/// The same for the bar under the first side of the segment, with the one under its second side as the host.
HRESULT AddTipPointOnSegmentBars(QORPolyBodyOverlay& overlay, QORPolyOverlayTip* tip,
                                 QORPolyOverlaySegment* segment);

/// Gives the bar between two tips that lie on `host`: that of the mesh if there is one, else an implicit bar,
/// which runs the same way as a host that is a bar. With `addLink` an implicit bar is tied to the host.
HRESULT GetOrAddBarBetweenTips(QORPolyBodyOverlay& overlay, QORPolyOverlayTip* a, QORPolyOverlayTip* b,
                               QORPolyOverlayBar*& bar, QORPolyOverlayElement* host, bool addLink);
/// The same on the smallest element that holds both tips; `hint`, which may be null, is the cell to look in.
/// Fails when there is no such element.
HRESULT AddSegmentBetweenTips(QORPolyBodyOverlay& overlay, QORPolyOverlayTip* a, QORPolyOverlayTip* b,
                              QORPolyOverlayBar*& bar, QORPolyOverlayCell* hint, bool addLink);

/// Removes the implicit tips that are in contact with nothing but their explicit counterpart.
HRESULT RemoveRedundantImplicitTips(QORPolyBodyOverlay& overlay);  // spare

/// Returns false for null, and for an implicit element that was made only as the image of another one.
bool IsNotImplicitFlagged(const QORPolyOverlayElement* element);

}  // namespace PolyOverlay
