#pragma once

#include "QORIPolySurfaceVertexLine.h"
#include "QORPolyBody.h"

/// Questions to the cells of a body.
namespace Poly {

/// First curve of an edge; null when it has none. No reference is added.
QOR_EXPORT QORIPolyCurve* GetCurve(const QORPolyEdge* edge);
/// The edge's curve on that face; null when it has none.
QOR_EXPORT QORIPolyCurve* GetCurve(const QORPolyEdge* edge, const QORPolyFace* face);
/// First point of a vertex; null when it has none. No reference is added.
QOR_EXPORT QORIPolyPoint* GetPoint(const QORPolyVertex* vertex);
/// The surface of a face, null for anything else. No reference is added.
QOR_EXPORT QORIPolySurface* GetSurface(QORPolyCell* cell);
/// Where the vertex lies: its first point, else an end of one of its edges.
QOR_EXPORT HRESULT GetPosition(const QORPolyVertex* vertex, QORMathPoint& position);

/// How many edge ends meet at the vertex; 1: a free end.
QOR_EXPORT int GetValence(const QORPolyVertex* vertex);
/// First face beside the edge, null for a wire.
QOR_EXPORT QORPolyFace* GetAdjacentFace(const QORPolyEdge* edge);
/// The face on the other side of the edge, the same one at a seam; null when there is none or more than one.
QOR_EXPORT QORPolyFace* GetAdjacentFace(const QORPolyEdge* edge, const QORPolyFace* face);

/// Whether the bar between two neighbouring vertices of a face's surface lies on an edge. If so, gives the
/// edge and the vertices of its curve under a and b.
QOR_EXPORT bool IsBarOnAnEdge(const QORIPolySurfaceVertexCellLayer& layer, int a, int b, QORPolyEdge*& edge,
                              int& curveVertexA, int& curveVertexB);
/// +1: the surface's triangles run along the line (the face is on its left); -1: against it; 0: both or no
/// triangle.
QOR_EXPORT int GetRelativeOrientation(const QORIPolySurfaceVertexLine& line);

}  // namespace Poly
