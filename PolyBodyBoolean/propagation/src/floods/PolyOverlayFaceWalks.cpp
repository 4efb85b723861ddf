/*
 * Walks from a face to what lies next to it: over its edges to neighbouring faces, around one bar
 * to the triangles that share it, and along a chain of bars. Edge cells come from
 * FaceEdgeCellIterator, and GetOrbitOfFirstBar lets one bar stand for a whole edge.
 */
#include "PolyOverlayFaceWalks.h"

#include "PolyOverlayConformalQueries.h"
#include "PolyOverlayIncidentCells.h"
#include "PolyOverlayRecords.h"
#include "QORPolyOverlayEdge.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayOperand.h"

namespace PolyOverlay {

FaceEdgeCellIterator::FaceEdgeCellIterator(const QORPolyOverlayFace* face) {
  for (QORPolyEdge* edge : face->GetPolyFace()->GetEdges())
    if (QORPolyOverlayEdge* const cell = GetOrCreateEdgeCell(face->operand, edge)) _items.push_back(cell);
}

EdgeOrbit GetOrbitOfFirstBar(QORPolyOverlayFace* face, QORPolyOverlayEdge* edge) {
  // Vertex 0 means that there is none, so an edge without a curve, without a line on this face or
  // with fewer than two vertices gives an empty orbit, and loops over it do nothing.
  const int first = edge->curve && face->GetEdgeLine(edge) ? edge->curve->GetFirstVertex() : 0;
  const int second = first ? edge->curve->GetNextVertex(first) : 0;
  return second ? EdgeOrbit(edge, first, second) : EdgeOrbit();
}

HRESULT CollectConnectedFaces(QORPolyOverlayFace* start, FaceSet& faces,
                              Poly::FunctionRef<bool(QORPolyOverlayFace*)> accept) {
  const auto enter = [&](QORPolyOverlayFace* face) {
    return !accept || accept(face) ? faces.Insert(face) : S_FALSE;
  };
  const auto enterNeighbours = [&](const QORPolyOverlayFace* face) {
    for (QORPolyOverlayEdge* edge : FaceEdgeCellIterator(face)) IterateOnIncidentFaceCells(edge, enter);
  };
  faces.RemoveAll();
  // A start that is refused stays out of the result, yet its neighbours are still tried.
  if (enter(start) != S_OK) enterNeighbours(start);
  // The set is also the list of work to do: it grows during the loop, so it is read by index and
  // its size is asked for anew.
  for (unsigned i = 0; i < faces.Size(); ++i) enterNeighbours(faces[i]);
  return S_OK;
}

HRESULT PushNeighboursAcrossEdge(QORPolyOverlayFace* face, QORPolyOverlayEdge* edge, FaceSet& faces,
                                 PropagationFront* front) {
  for (const OrientedTriangle& next : GetOrbitOfFirstBar(face, edge)) {
    if (next.face == face) continue;
    if (next.face->IsUntouched()) {
      if (!(next.face->flags & QORPolyOverlayFace::Visited)) faces.Insert(next.face);
      next.face->flags |= QORPolyOverlayFace::Visited;
    } else if (!next.face->IsTriangleVisited(next.triangle)) {
      next.face->MarkTriangleVisited(next.triangle);
      next.face->SetTriangleBarMark(next.triangle,
                                    static_cast<int>(next.code & OrientedTriangle::RotationMask));
      if (front) front->Insert(next.GetKey());
    }
  }
  return S_OK;
}

HRESULT WalkBarChain(QORPolyOverlayBar* bar, Poly::FunctionRef<bool(QORPolyOverlayTip*)> tipFilter,
                     Poly::FunctionRef<bool(QORPolyOverlayBar*)> barFilter,
                     Poly::FunctionRef<HRESULT(QORPolyOverlayBar*, int direction)> callback) {
  if (!bar) return S_OK;
  QORPolyOverlayBar* const start = GetMinBar(bar);
  // Both directions begin with the start bar, so it can be reported twice, once for each of its
  // tips.
  for (const int direction : {-1, 1}) {
    QORPolyOverlayBar* current = start;
    QORPolyOverlayTip* tip = start->GetTip(direction > 0);
    while (tip && (!barFilter || barFilter(current)) && (!tipFilter || tipFilter(tip))) {
      if (const HRESULT code = callback(current, direction); FAILED(code)) return code;
      current = GetOtherBarAtTip(tip, current);
      // Back at the start the chain is closed, and the second direction would pass the same bars
      // again.
      if (current == start) return S_OK;
      tip = current ? GetOtherTip(tip, current) : nullptr;
    }
  }
  return S_OK;
}

}  // namespace PolyOverlay
