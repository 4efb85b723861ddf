#pragma once

#include <vector>

#include "PolyFunctionRef.h"
#include "PolyOverlayKeySet.h"
#include "QORMathPoint.h"

// From keys to the keys of corners and edges, and to positions. Nothing here needs a record, and only
// GetOrCreateTriangle makes one. All codes are E_FAIL when the key names no cell of the right kind.
// Tip and bar keys come through the cell that owns them; edge i runs from corner i to corner i+1.

namespace PolyOverlay {

HRESULT GetTriangleVertices(const QORPolyOverlayFace* face, int triangle, int vertices[3]);

HRESULT GetTriangleTipHandles(const QORPolyBodyOverlay& overlay, const Triangle& triangle, Tip tips[3]);
HRESULT GetTriangleTipHandles(const QORPolyOverlayFace* face, int triangle, Tip tips[3]);
/// The keys of the references of the corners' permanent clusters.
HRESULT GetTriangleReferenceTipHandles(const QORPolyBodyOverlay& overlay, const Triangle& triangle,
                                       Tip tips[3]);
HRESULT GetTrianglePermanentRefKeys(const QORPolyOverlayFace* face, int triangle, Tip tips[3]);

/// This form alone leaves the two vertices of each key in the direction of the edge. Such keys tell the
/// direction, but are not fit for sets.
HRESULT GetTriangleBarHandles(const QORPolyBodyOverlay& overlay, const Triangle& triangle, Bar bars[3]);
HRESULT GetTriangleBarHandles(const QORPolyOverlayFace* face, int triangle, Bar bars[3]);
HRESULT GetTriangleTipAndBarHandles(const QORPolyBodyOverlay& overlay, const Triangle& triangle, Bar bars[3],
                                    Tip tips[3]);
/// For each edge of the triangles that `accept` lets pass, adds the reference of its permanent cluster.
HRESULT CollectTrianglesReferenceBars(const QORPolyBodyOverlay& overlay, const KeySet<Triangle>& triangles,
                                      KeySet<Bar>& bars, Poly::FunctionRef<bool(const Bar&)> accept);
/// Replaces the contents of `triangles` by the face's triangles around one of its vertices.
void GetTriangleKeysAroundVertex(const QORPolyOverlayFace* face, int vertex,
                                 std::vector<Triangle>& triangles);  // spare

QORPolyOverlayTriangle* GetOrCreateTriangle(QORPolyBodyOverlay& overlay, const Triangle& triangle);

/// Returns the origin when there is no such vertex; `status`, when given, tells.
QORMathPoint GetTipHandlePosition(const QORPolyBodyOverlay& overlay, const Tip& tip,
                                  HRESULT* status = nullptr);
QORMathPoint GetCellVertexPosition(const QORPolyOverlayCell* cell, int vertex, HRESULT* status = nullptr);
HRESULT GetTipPosition(const QORPolyBodyOverlay& overlay, const Tip& tip, QORMathPoint& position);

HRESULT GetBarPositions(const QORPolyBodyOverlay& overlay, const Bar& bar, QORMathPoint& first,
                        QORMathPoint& second);
double GetBarSquareLength(const QORPolyBodyOverlay& overlay, const Bar& bar);  // spare

HRESULT GetTriangleVerticesAndPositions(const QORPolyBodyOverlay& overlay, const Triangle& triangle,
                                        int vertices[3], QORMathPoint positions[3]);
HRESULT GetTriangleVerticesAndPositions(const QORPolyOverlayFace* face, int triangle, int vertices[3],
                                        QORMathPoint positions[3]);
HRESULT GetTrianglePositions(const QORPolyBodyOverlay& overlay, const Triangle& triangle,
                             QORMathPoint positions[3]);

}  // namespace PolyOverlay
