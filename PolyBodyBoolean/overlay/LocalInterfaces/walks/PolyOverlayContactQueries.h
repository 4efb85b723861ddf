#pragma once

#include <array>
#include <span>

#include "PolyOverlayForward.h"
#include "PolyOverlayKeySet.h"
#include "QORMathPoint.h"
#include "QORResult.h"

namespace PolyOverlay {

// Questions about the contacts between elements.

/// Returns the point with one side on a and the other on b, or null.
QORPolyOverlayPoint* FindLinkingPoint(const QORPolyOverlayElement* a, const QORPolyOverlayElement* b);
/// Returns the segment with one side on a and the other on b, or null.
QORPolyOverlaySegment* FindLinkingContact(const QORPolyOverlayElement* a, const QORPolyOverlayElement* b);
/// The same for patches between two triangles.
QORPolyOverlayPatch* FindLinkingPatch(const QORPolyOverlayTriangle* a, const QORPolyOverlayTriangle* b);
/// Returns true if a segment runs between the two points.
bool AreNeighbourPoints(const QORPolyOverlayPoint* p, const QORPolyOverlayPoint* q);  // spare

/// Returns the support of a side if it is a tip (a bar, a triangle), else null; also for a null side.
QORPolyOverlayTip* GetTipOfSide(const QORPolyOverlayCoelement* side);
QORPolyOverlayBar* GetBarOfSide(const QORPolyOverlayCoelement* side);
QORPolyOverlayTriangle* GetTriangleOfSide(const QORPolyOverlayCoelement* side);
/// Returns the tips under the two sides of a point, null for a side that lies on something else.
std::array<QORPolyOverlayTip*, 2> GetTipsOfPoint(const QORPolyOverlayPoint* point);
/// Returns true if the side of a segment has a support and both its ends lie on tips.
bool IsTipToTipCosegment(const QORPolyCosegment* side);
/// Returns true if a bar of some face joins the tips under the first sides of two points.
bool ArePointTipsJoined(const QORPolyOverlayPoint* p, const QORPolyOverlayPoint* q);  // spare

/// Returns +1 if the two bars of a segment between tips run the same way, -1 if they run against each other,
/// and 0 for any other segment.
int GetSegmentOrientationOnBars(const QORPolyOverlaySegment* segment);
/// Returns +1 if the side runs from its bar's first tip to the second, -1 the other way, and 0 otherwise.
int GetCosegmentOrientationOnBar(const QORPolyCosegment* side);
/// Returns +1 if the triangle runs from the bar's first vertex to its second, -1 the other way, and 0 if the
/// bar is no side of it.
int GetBarOrientationInTriangle(QORPolyOverlayFace* face, int triangle, const QORPolyOverlayBar* bar);

/// Returns the only segment of a patch's border that has no side on a tip; null if there are none or several.
QORPolyOverlaySegment* GetSingleNonTipSegmentOfPatch(const QORPolyOverlayPatch* patch);
/// Returns the side of a segment that belongs to an element or to its border, or null.
QORPolyCosegment* GetContactSideOfElement(QORPolyOverlayElement* element,
                                          QORPolyOverlaySegment* segment);  // spare
/// Returns the side of a segment that lies on or under `element`, or null when that cannot be told.
/// `explicitElement` is its explicit counterpart and `explicitOther` that of the element on the other side.
QORPolyCosegment* FindSideOnElement(QORPolyOverlayElement* element, QORPolyOverlayElement* explicitElement,
                                    QORPolyOverlayElement* explicitOther, QORPolyOverlaySegment* segment);
/// Returns which of two supports, 0 or 1, belongs to a, given that the other belongs to b, which may be null.
int GetSideIndexOfElement(const std::array<QORPolyOverlayElement*, 2>& supports, QORPolyOverlayElement* a,
                          QORPolyOverlayElement* b);
int GetSideIndexOfElement(const QORPolyOverlayPoint* point, QORPolyOverlayElement* a,
                          QORPolyOverlayElement* b);

/// What `MarkFaceTrianglesOfElement` does with each key.
enum KeyMarking : int { RemoveKeys = -1, FindKeys = 0, InsertKeys = 1 };
/// Inserts, removes or looks up the keys of the triangles around the support of a side. Returns S_FALSE when
/// no key was inserted, removed or found.
HRESULT MarkFaceTrianglesOfElement(const QORPolyOverlayCoelement* side, KeySet<Triangle>& keys,
                                   int mode);  // spare

/// Adds every tip that a chain of points between tips joins to a tip of the set; with an operand, the chain
/// stays on that operand.
HRESULT ExpandTipClusterByContacts(KeySet<QORPolyOverlayTip*>& tips,
                                   const QORPolyOverlayOperand* operand = nullptr);
/// Returns the position of the leftmost tip of the lowest operand among the tips; the origin without tips.
QORMathPoint GetReferenceTipPosition(std::span<QORPolyOverlayTip* const> tips);
/// Returns the same of all tips that `ExpandTipClusterByContacts` finds from one.
QORMathPoint GetClusterReferencePosition(QORPolyOverlayTip* tip,
                                         const QORPolyOverlayOperand* operand = nullptr);

}  // namespace PolyOverlay
