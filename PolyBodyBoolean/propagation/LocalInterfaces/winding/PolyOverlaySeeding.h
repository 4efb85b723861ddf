#pragma once

#include <optional>
#include <span>
#include <vector>

#include "PolyFunctionRef.h"
#include "PolyOverlayKeyQueries.h"
#include "PolyOverlayOrientedTriangle.h"
#include "PolyOverlayVerticalOrder.h"
#include "QORPolyGeodesicIntersector.h"
#include "QORSharedPtr.h"

// What is seen from a seed vertex. Its *fan* are the triangles around it and around all vertices that
// coincide with it; on a small sphere around the seed each of them is an arc, and each of their bars a point.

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

/// Tells whether the fan, whose triangles begin at the centre of `view`, comes between the direction of
/// `from` and the bar. Returns 1 if it does and 0 if not. Fails when the bar runs along another one of which
/// the records do not know.
HRESULT IsCoTipEdgeHidden(std::span<const OrientedTriangle> fan, QORPolyGeodesicIntersector& view,
                          const QORPolyOverlayExactPoint& from, const SeedEdgeRecord& bar);

/// A seed, and a point straight below it that stands for the region there.
class SeedView {
 public:
  /// The triangle is one at the seed.
  SeedView(QORPolyOverlayFace* face, int triangle, int seedVertex);
  /// Returns the first bar of the fan that borders on the region below the seed, if that can be told.
  std::optional<SeedEdgeRecord> FindBarSeenFromBelow(std::span<const OrientedTriangle> fan) const;

  QORPolyOverlayExactPoint seed, down;

 private:
  zul::SharedPtr<Poly::Exact::Point> _lowered;  ///< behind `down`, when the seed is an exact point
};

/// Calls `carry(known, unknown)` for a resolved bar and one that is not and is seen from it, as long as there
/// are such pairs. `carry` is expected to resolve the second. Its failure ends the walk.
HRESULT CarryThroughFan(std::span<const OrientedTriangle> fan, const QORPolyOverlayExactPoint& seed,
                        Poly::FunctionRef<bool(const SeedEdgeRecord&)> isResolved,
                        Poly::FunctionRef<HRESULT(const SeedEdgeRecord&, const SeedEdgeRecord&)> carry);

/// Writes at least the triangles that lie straight below a point.
using VerticalSearch = Poly::FunctionRef<HRESULT(const QORMathPoint&, std::vector<ProjectedTriangle>&)>;

/// Writes the triangles that the vertical line through the middle of a triangle meets, from below everything
/// up to the triangle itself, and then those that lie at most `slack` above it. S_FALSE when the triangle is
/// too steep or too thin to be met.
HRESULT ClimbToTriangle(QORPolyOverlayFace* face, int triangle, VerticalSearch search,
                        std::vector<ProjectedTriangle>& met, double slack = 0);

/// Returns true if the vertical line through the point, which meets two triangles on plain positions, meets
/// the first one lower. Where they lie on each other, one that closes a solid upwards counts as lower.
bool IsBelowOnLine(const QORMathPoint& point, const ProjectedTriangle& a, const ProjectedTriangle& b);

/// Returns the distance between two triangles where the vertical line through the point meets them, seen
/// across the less steep one.
double GetGapOnLine(const QORMathPoint& point, const ProjectedTriangle& a, const ProjectedTriangle& b);

}  // namespace PolyOverlay
