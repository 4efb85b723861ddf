#pragma once

#include "PolyOverlayKeySet.h"
#include "PolyOverlayRecords.h"

// What an element's lists of sides tell.
//
// The *own-dimension list* is that of the points on a tip, of the segments on a bar and of the patches on a
// triangle. The *own contact* of an explicit element is the single-sided one that stands for it; that of an
// implicit element is its explicit link, whose other side lies on its *explicit counterpart*.

namespace PolyOverlay {

/// Sets the flags that order the element's lists, from the options of the cell's overlay.
void InitElementFlags(QORPolyOverlayElement* element, const QORPolyOverlayCell* cell);

/// Returns the head of the own-dimension list.
QORPolyOverlayCoelement* GetContactList(const QORPolyOverlayElement* element);
/// Returns the side behind the mark, or the head of the own-dimension list when there is no mark. No
/// permanent contact stands before it, but others may follow: callers test each.
QORPolyOverlayCoelement* GetPermanentContacts(const QORPolyOverlayElement* element);
/// True if, from GetPermanentContacts on, there is another contact than the element's single-sided one.
bool HasForeignContact(const QORPolyOverlayElement* element);

/// Returns an explicit element itself, and for an implicit one its explicit counterpart or null. The
/// counterpart may be of a higher dimension: that of a tip is mostly a bar or a triangle.
QORPolyOverlayElement* GetExplicitElement(const QORPolyOverlayElement* element);
inline QORPolyOverlayElement* GetExplicitTip(const QORPolyOverlayTip* tip) { return GetExplicitElement(tip); }
inline QORPolyOverlayElement* GetExplicitBar(const QORPolyOverlayBar* bar) { return GetExplicitElement(bar); }
inline QORPolyOverlayElement* GetExplicitTriangle(const QORPolyOverlayTriangle* triangle) {
  return GetExplicitElement(triangle);
}
/// True for an explicit element that is the counterpart of an implicit one of its own dimension.
bool HasImplicitCounterpart(const QORPolyOverlayElement* element);
/// True for an implicit tip on which no point lies but explicit links.
bool HasOnlyExplicitLinks(const QORPolyOverlayElement* tip);

/// For an implicit tip: the side of its explicit link that lies on the counterpart. For an explicit one: the
/// side of its own point. Null when there is none.
QORPolyCopoint* GetReferenceCopoint(const QORPolyOverlayElement* tip);
/// The same for a bar and its segments.
QORPolyCosegment* GetReferenceCosegment(const QORPolyOverlayElement* bar);
/// Returns the tip's own contact. This is no mere look-up: an explicit tip that has none GETS one here.
QORPolyOverlayPoint* GetTipPoint(QORPolyOverlayTip* tip);
/// Returns the bar's own contact. An explicit bar that has none gets one here, too.
QORPolyOverlaySegment* GetBarSegment(QORPolyOverlayBar* bar);

/// Returns the tip at vertex i of the element, which is created when it has no record. A tip gives itself.
QORPolyOverlayTip* GetTip(const QORPolyOverlayElement* element, int i);
/// The same, but null when the tip has no record.
QORPolyOverlayTip* FindTip(const QORPolyOverlayElement* element, int i);
/// Returns the bar of edge i of a triangle, which is created when it has no record. A bar gives itself.
QORPolyOverlayBar* GetBar(const QORPolyOverlayElement* element, int i);
/// Returns the key of vertex i of the element, through the cell that owns the vertex.
Tip GetVertexKey(const QORPolyOverlayElement* element, int i);
/// Returns the position of vertex i as the record holds it. A tip ignores i.
const QORMathPoint& GetVertexPosition(const QORPolyOverlayElement* element, int i);
/// True if the one of lower dimension is a vertex or an edge of the other; false for equal dimensions.
bool IsVertexOfElement(const QORPolyOverlayElement* a, const QORPolyOverlayElement* b);

/// Orders two triples of weights on an element (-1, 0, 1): on a bar by the second weight, on a triangle by
/// the third and then the second.
int CompareCoordinatesOnElement(const QORPolyOverlayElement* element, const double p[3],
                                const double q[3]);  // spare
/// Returns the place of `side` in the list from `head`, counted from 1. That is the length of the list plus 1
/// for a side that is not in it, and the length for null.
int GetPositionInList(const QORPolyOverlayCoelement* head, const QORPolyOverlayCoelement* side);  // spare

/// Empties both sets, then fills them with all tips that chains of points between tips join to `tip`, breadth
/// first, and with the points on these tips.
void CollectTipContactCluster(QORPolyOverlayTip* tip, KeySet<QORPolyOverlayTip*>& tips,
                              KeySet<QORPolyOverlayPoint*>& points);
/// The same over the points between bars.
void CollectBarContactCluster(QORPolyOverlayBar* bar, KeySet<QORPolyOverlayBar*>& bars,
                              KeySet<QORPolyOverlayPoint*>& points);

}  // namespace PolyOverlay
