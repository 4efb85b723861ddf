#pragma once

#include "PolyExactTaggedExplicitPoint.h"
#include "PolyMap.h"
#include "PolyOverlayForward.h"
#include "QORSharedPtr.h"

namespace PolyOverlay {

/// The exact points of those vertices of a face whose positions in the mesh are rounded. Any number of
/// threads may read it while nobody writes.
class ExactVertexCache {
 public:
  explicit ExactVertexCache(const QORPolyOverlayFace& face) : _face(face) {}

  /// The cache counts the point. Null says that the position in the mesh is exact.
  void SetVertexPoint(int vertex, zul::SharedPtr<const Poly::Exact::Point> point);
  /// The stored point, not counted, or null.
  const Poly::Exact::Point* Find(int vertex) const {
    const auto* const point = _points.Find(vertex);
    return point ? point->get() : nullptr;
  }
  /// The stored point, else the position in the mesh.
  Poly::Exact::TaggedExplicitPoint GetVertexPoint(int vertex) const;
  HRESULT GetExactPosition(int vertex, Poly::Exact::TaggedExplicitPoint& point) const;
  void Clear() { _points.RemoveAll(); }

 private:
  const QORPolyOverlayFace& _face;
  Poly::Map<int, zul::SharedPtr<const Poly::Exact::Point>> _points;
};

}  // namespace PolyOverlay
