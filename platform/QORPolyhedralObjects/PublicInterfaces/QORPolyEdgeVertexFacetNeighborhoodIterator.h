/*
 * Narrows the walk over an edge's curves to uses with a face and a nonzero surface vertex at one
 * fixed curve vertex; free wires are passed by.
 */
#pragma once

#include "QORIPolySurfaceVertexLine.h"
#include "QORPolyEdgeCurveIterator.h"

/// The surface vertices that lie at one vertex of an edge's curve, with their faces.
class QORPolyEdgeVertexFacetNeighborhoodIterator {
 public:
  QORPolyEdgeVertexFacetNeighborhoodIterator(const QORPolyEdge* edge, int curveVertex)
      : _curves(edge), _curveVertex(curveVertex) {
    Settle();
  }
  bool End() const { return _curves.End(); }
  QORPolyEdgeVertexFacetNeighborhoodIterator& operator++() {
    ++_curves;
    Settle();
    return *this;
  }
  QORPolyFace* GetFace() const { return _curves.GetFace(); }
  int GetSurfaceVertex() const { return _surfaceVertex; }

 private:
  // Stays where it is if the current use fits, so a step must advance first. Surface vertices 0,
  // 7, 0, 9 give 7, then 9.
  void Settle() {
    for (; !_curves.End(); ++_curves) {
      const auto* const line = QORIPolySurfaceVertexLine::Cast(_curves.GetCurve());
      _surfaceVertex = line && _curves.GetFace() ? line->GetSurfaceVertex(_curveVertex) : 0;
      if (_surfaceVertex) return;
    }
  }

  QORPolyEdgeCurveIterator _curves;
  int _curveVertex, _surfaceVertex = 0;
};
