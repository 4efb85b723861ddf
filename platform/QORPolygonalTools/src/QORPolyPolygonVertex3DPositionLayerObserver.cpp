/*
 * Carries 3D positions of vertices through edits of the planar polygon. Merged vertices are left
 * to the layer; a vertex that splits a bar gets a position interpolated between the far ends of
 * the two pieces.
 */
#include "QORPolyPolygonVertex3DPositionLayerObserver.h"

#include "QORPolyPolygon2D.h"

HRESULT QORPolyPolygonVertex3DPositionLayerObserver::PrepareToMergeVertices(QORPolyVertex2D* kept,
                                                                            QORPolyVertex2D* gone) {
  _layer.Merge(kept, gone);
  return S_OK;
}

HRESULT QORPolyPolygonVertex3DPositionLayerObserver::ReactToSplitBar(QORPolyBar2D* bar,
                                                                     QORPolyVertex2D* vertex,
                                                                     QORPolyBar2D* newBar) {
  // A position that the vertex already has wins over an interpolated one.
  if (_layer.Get(vertex)) return S_OK;
  // Either piece may start or end at the splitting vertex.
  const auto farEnd = [vertex](const QORPolyBar2D* piece) {
    return Poly::StartVertex(piece) == vertex ? Poly::EndVertex(piece) : Poly::StartVertex(piece);
  };
  const QORPolyVertex2D *a = farEnd(bar), *b = farEnd(newBar);
  const std::optional<QORMathPoint> from = _layer.Get(a), to = _layer.Get(b);
  // With only one end known there is nothing to interpolate, and the vertex stays without a
  // position.
  if (!from || !to) return S_OK;
  const double before = a->position.DistanceTo(vertex->position),
               after = vertex->position.DistanceTo(b->position);
  // Distances 1 and 3 give a share of 0.25, a quarter of the way from `a` to `b`. If all three
  // points coincide, the middle is taken to avoid a division by zero.
  const double share = before + after > 0 ? before / (before + after) : 0.5;
  _layer.Set(vertex, *from + (*to - *from) * share);
  return S_OK;
}
