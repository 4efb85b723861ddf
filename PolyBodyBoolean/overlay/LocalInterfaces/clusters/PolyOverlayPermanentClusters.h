#pragma once

#include <utility>

#include "PolyOverlayForward.h"
#include "PolyOverlayKeys.h"

namespace PolyOverlay {

// A *permanent* contact says that two tips, two bars or two triangles are one and the same for good. An
// element and its permanent mates are a *permanent cluster*. Every two members are tied directly, so no query
// follows mates of mates. The member with the smallest key is the cluster's *reference*.

bool HasPermanentFlag(const QORPolyOverlayContact* contact);  // spare
/// Returns true if a permanent contact ties the element to another one.
bool HasPermanentMate(const QORPolyOverlayElement* element);
/// Return the permanent contact that ties two elements, or null.
QORPolyOverlayPoint* FindPermanentPoint(const QORPolyOverlayTip* a, const QORPolyOverlayTip* b);
QORPolyOverlaySegment* FindPermanentSegment(const QORPolyOverlayBar* a, const QORPolyOverlayBar* b);

/// Return the first member of a cluster whose explicit counterpart is `on` or a part of it, or null. The
/// given element comes first, and a mate counts only if it is as implicit as that one. Everything lies on
/// null.
QORPolyOverlayTip* GetPermanentTipOnElement(QORPolyOverlayTip* tip, const QORPolyOverlayElement* on);
QORPolyOverlayBar* GetPermanentBarOnElement(QORPolyOverlayBar* bar,
                                            const QORPolyOverlayElement* on);  // spare

/// Return the key of the reference. An element without a record is its own, named in the cell that owns it.
Tip GetPermanentRefKey(const QORPolyBodyOverlay& overlay, const Tip& key);
Bar GetPermanentRefKey(const QORPolyBodyOverlay& overlay, const Bar& key);
/// A triangle that is out of play is its own reference.
Triangle GetPermanentRefKey(const QORPolyBodyOverlay& overlay, const Triangle& key);
Triangle GetPermanentRefKeyOfTriangle(QORPolyOverlayFace* face, int triangle);
QORPolyOverlayTip* GetPermanentRefElement(QORPolyOverlayTip* tip);
QORPolyOverlayBar* GetPermanentRefElement(QORPolyOverlayBar* bar);
/// The tip is null when the vertex has no record.
std::pair<Tip, QORPolyOverlayTip*> GetPermanentRefKeyAndTip(const QORPolyBodyOverlay& overlay,
                                                            const Tip& key);
bool IsPermanentRef(QORPolyOverlayFace* face, int triangle);
bool IsPermanentRef(const QORPolyBodyOverlay& overlay, const Triangle& key);

/// Returns the reference of the first bar that joins the clusters of two tips, or the null key.
Bar GetPermanentRef(const QORPolyBodyOverlay& overlay, const Tip& a, const Tip& b);
/// Returns the member of a tip's cluster whose cell has the lowest dimension; of several, the smallest key.
Tip GetLowestCellPermanentTipKey(const QORPolyBodyOverlay& overlay, const Tip& key);

}  // namespace PolyOverlay
