/*
 * Walks the points of a body vertex, passing over free points and others that are no surface
 * vertices.
 */
#pragma once

#include "QORPolySurfaceVertex.h"
#include "QORPolyVertexPointIterator.h"

/// The surface vertices that lie at a body vertex, with their faces.
class QORPolyVertexFacetNeighborhoodIterator {
 public:
  explicit QORPolyVertexFacetNeighborhoodIterator(const QORPolyVertex* vertex) : _points(vertex) { Settle(); }
  bool End() const { return _points.End(); }
  QORPolyVertexFacetNeighborhoodIterator& operator++() {
    ++_points;
    Settle();
    return *this;
  }
  QORPolyFace* GetFace() const { return _points.GetFace(); }
  // Valid only before the end, where Settle has ruled out a null cast.
  int GetSurfaceVertex() const { return QORPolySurfaceVertex::Cast(_points.GetPoint())->GetSurfaceVertex(); }

 private:
  // Stays on a point that already fits, so the increment must step first.
  void Settle() {
    while (!_points.End() && !(GetFace() && QORPolySurfaceVertex::Cast(_points.GetPoint()))) ++_points;
  }
  QORPolyVertexPointIterator _points;
};
