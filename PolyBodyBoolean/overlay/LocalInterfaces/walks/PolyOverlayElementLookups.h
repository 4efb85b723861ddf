#pragma once

#include <array>
#include <span>
#include <vector>

#include "PolyOverlayForward.h"
#include "PolyOverlayKeySet.h"
#include "PolyOverlayKeys.h"
#include "QORMathPoint.h"
#include "QORResult.h"

namespace PolyOverlay {

// From keys to records and back. `Find...` returns null when there is no record; `GetOrCreate...` makes one,
// and returns null only when the key names no cell.

QORPolyOverlayTip* FindTip(const QORPolyBodyOverlay& overlay, const Tip& key);
QORPolyOverlayTip* GetOrCreateTip(const QORPolyBodyOverlay& overlay, const Tip& key);
QORPolyOverlayBar* FindBar(const QORPolyBodyOverlay& overlay, const Bar& key);
QORPolyOverlayBar* GetOrCreateBar(const QORPolyBodyOverlay& overlay, const Bar& key);
QORPolyOverlayTriangle* FindTriangle(const QORPolyBodyOverlay& overlay, const Triangle& key);
/// The record of the bar (a, b) of a cell, in the cell that owns it.
QORPolyOverlayBar* FindBarOfVertexPair(QORPolyOverlayCell* cell, int a, int b);
QORPolyOverlayBar* GetOrCreateBarOfVertexPair(QORPolyOverlayCell* cell, int a, int b);

/// Returns the key of a vertex of a cell, named in the cell that owns it.
Tip MakeTipKey(const QORPolyOverlayCell* cell, int vertex);
/// Returns the key of the bar (a, b) of a cell, named in the cell that owns it. The orientation is +1 if the
/// key's first vertex is a, else -1.
Bar MakeBarKey(const QORPolyOverlayCell* cell, int a, int b, int* orientation = nullptr);
/// Return the same element named in the cell that owns it. A key that names no cell comes back unchanged.
Tip GetCanonicalTip(const QORPolyBodyOverlay& overlay, const Tip& key);
Bar GetCanonicalBar(const QORPolyBodyOverlay& overlay, const Bar& key);
/// Write the keys of a bar's two ends; E_FAIL when the key names no cell.
HRESULT GetBarTipHandles(const QORPolyBodyOverlay& overlay, const Bar& key, Tip& first, Tip& second);
HRESULT GetBarTipHandlesAndPositions(const QORPolyBodyOverlay& overlay, const Bar& key, Tip& first,
                                     Tip& second, QORMathPoint& firstPosition, QORMathPoint& secondPosition);

/// Inserts the tips on which the points lie.
void CollectTipsOfPoints(std::span<QORPolyOverlayPoint* const> points, KeySet<QORPolyOverlayTip*>& tips);
/// Inserts the triangles around a tip or a bar that have a record, or the triangle itself.
void CollectIncidentTriangles(QORPolyOverlayElement* element, KeySet<QORPolyOverlayTriangle*>& triangles);
/// Fills the set with the *star* of an element: for a tip the bars and triangles around it, for a bar itself
/// and the triangles around it, for a triangle itself. The bars around a tip get records; triangles without
/// one are left out.
void CollectElementsAround(QORPolyOverlayElement* element, KeySet<QORPolyOverlayElement*>& star);
/// Appends the points that lie on an element, in the order of its list.
void CollectFirstLinkValues(const QORPolyOverlayElement* element,
                            std::vector<QORPolyOverlayPoint*>& points);  // spare

/// Returns the side on `tip` of the point that joins two tips, or null.
QORPolyCopoint* GetTipContactSide(const QORPolyOverlayTip* tip, const QORPolyOverlayTip* other);  // spare
/// Returns the bar that joins two explicit tips in a face, making its record; null when no face joins them.
QORPolyOverlayBar* FindBarBetweenTips(const QORPolyOverlayTip* a, const QORPolyOverlayTip* b);
/// Writes the bars that join the corresponding end tips of two sides of segments, or null.
void FindBarsBetweenSegmentEnds(const QORPolyCosegment* first, const QORPolyCosegment* second,
                                QORPolyOverlayBar*& atBegin, QORPolyOverlayBar*& atEnd);  // spare

/// Sets or clears the mark of the tip's vertex (`QORPolyVertexMarkLayer`) in the meshes of the faces around
/// it. Faces that are not editable are passed over.
HRESULT SetTipVertexMark(const QORPolyOverlayTip* tip, bool isMarked);  // spare

/// Returns -1 if the tip or bar a lies before b along the edge, +1 if behind it, 0 if that cannot be told.
int CompareAlongEdge(QORPolyOverlayEdge* edge, const QORPolyOverlayElement* a,
                     const QORPolyOverlayElement* b);  // spare
/// Returns the number of points on an edge's tips and bars from one vertex to a later one, both included.
int CountCopointsAlongEdge(QORPolyOverlayEdge* edge, int from, int to);  // spare
/// Returns the number of implicit tips that lie on an element.
int CountExplicitContacts(const QORPolyOverlayElement* element);
double GetBarLength(QORPolyOverlayBar* bar);

}  // namespace PolyOverlay
