#pragma once


#include "QORPolyEdge.h"
#include "QORPolyOverlayEdge.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayOperand.h"
#include "QORPolyOverlayVertex.h"
#include "QORPolySurfaceVertex.h"
#include "QORIPolySurfaceVertexLine.h"
#include "QORPolyVertex.h"

namespace PolyOverlay {

// The uses that faces make of an edge or a vertex. A face may use one twice, along a seam, and then has its
// points under two numbers; the walks are built on these loops so that they see both.

/// Calls `visit(face, line)` for each line that a face has along the edge.
template <class Visitor>
void ForEachFaceLine(const QORPolyOverlayEdge* edge, const Visitor& visit) {
  for (const QORPolyEdge::Use& use : edge->GetPolyEdge()->GetUses()) {
    QORPolyOverlayFace* const face = edge->operand->FindFace(use.face);
    if (!face) continue;
    if (const auto* const line = QORIPolySurfaceVertexLine::Cast(use.curve.get())) visit(face, *line);
  }
}

/// Calls `visit(face, number)` for each point that a face has at the vertex.
template <class Visitor>
void ForEachFacePoint(const QORPolyOverlayVertex* vertex, const Visitor& visit) {
  for (const QORPolyVertex::PointUse& use : vertex->GetPolyVertex()->GetPointUses()) {
    QORPolyOverlayFace* const face = vertex->operand->FindFace(use.face);
    if (!face) continue;
    if (const auto* const point = QORPolySurfaceVertex::Cast(use.point.get()))
      visit(face, point->GetSurfaceVertex());
  }
}

/// Return the triangles of a face at a vertex or along a bar. The list belongs to the calling thread and holds
/// until its next call of either function.
const QORRawCollint& GetTrianglesAtVertex(const QORPolyOverlayFace* face, int vertex);
const QORRawCollint& GetTrianglesAtBar(const QORPolyOverlayFace* face, int a, int b);

}  // namespace PolyOverlay
