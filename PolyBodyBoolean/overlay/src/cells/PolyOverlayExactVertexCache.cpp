/*
 * Holds exact points for those vertices of a face that have one, and answers for the others with
 * the position from the face.
 */
#include "PolyOverlayExactVertexCache.h"

#include "QORPolyOverlayFace.h"

namespace PolyOverlay {

using Poly::Exact::TaggedExplicitPoint;

// A null point takes the entry out, after which the vertex answers with its plain position again.
void ExactVertexCache::SetVertexPoint(int vertex, zul::SharedPtr<const Poly::Exact::Point> point) {
  if (point)
    _points.Update(vertex, std::move(point));
  else
    _points.Remove(vertex);
}

TaggedExplicitPoint ExactVertexCache::GetVertexPoint(int vertex) const {
  if (const Poly::Exact::Point* const point = Find(vertex)) return TaggedExplicitPoint(point);
  QORMathPoint position;
  _face.GetVertexPosition(vertex, position);
  return TaggedExplicitPoint(position);
}

HRESULT ExactVertexCache::GetExactPosition(int vertex, TaggedExplicitPoint& point) const {
  point = GetVertexPoint(vertex);
  return S_OK;
}

}  // namespace PolyOverlay
