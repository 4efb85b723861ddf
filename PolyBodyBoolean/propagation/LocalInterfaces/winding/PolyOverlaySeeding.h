#pragma once

#include <span>

#include "PolyFunctionRef.h"
#include "PolyOverlayKeyQueries.h"
#include "PolyOverlayOrientedTriangle.h"
#include "QORPolyGeodesicIntersector.h"

// What is seen from a seed vertex. Its *fan* are the triangles around it and around all vertices that coincide
// with it; on a small sphere around the seed each of them is an arc, and each of their bars a point.

namespace PolyOverlay {

/// The exact point of a vertex where it has one, else its position.
QORPolyOverlayExactPoint GetVertexHandle(QORPolyOverlayFace* face, int vertex);

/// A bar of the fan, from `seedVertex` to `otherVertex` in a triangle that it belongs to.
struct SeedEdgeRecord {
  QORPolyOverlayFace* face = nullptr;
  int seedVertex = 0;
  int otherVertex = 0;
  int triangle = 0;
  QORPolyOverlayExactPoint otherEnd;
};

/// Returns true if two vertices are the same, or a point joins their tips.
bool AreTipsCoinciding(const QORPolyOverlayFace* faceA, int a, const QORPolyOverlayFace* faceB, int b);

/// Tells whether the fan, whose triangles begin at the centre of `view`, comes between the direction of `from` and
/// the bar. Returns 1 if it does and 0 if not. Fails when the bar runs along another one of which the records do
/// not know.
HRESULT IsCoTipEdgeHidden(std::span<const OrientedTriangle> fan, QORPolyGeodesicIntersector& view,
                          const QORPolyOverlayExactPoint& from, const SeedEdgeRecord& bar);

}  // namespace PolyOverlay
