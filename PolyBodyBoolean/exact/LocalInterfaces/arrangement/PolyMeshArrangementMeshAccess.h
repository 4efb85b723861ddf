#pragma once

#include <array>
#include <span>
#include <vector>

#include "PolyMeshArrangementBarSupport.h"
#include "PolyWindingPair.h"
#include "QORMathPoint.h"
#include "QORPolyIntersectionPoint.h"

class QORPolyTriangleIntersector;

namespace Poly::MeshArrangement {

/// The mesh as the search and the triangulators read it, in flat arrays. Points and triangles count from 0 in
/// here and in everything that is made of them.
struct MeshAccess {
  std::vector<QORMathPoint> points;  ///< finite
  std::vector<std::array<int, 3>> corners;
  std::vector<WindingPair> multiplicities;
  /// By triangle, or empty: `FirstMesh` or `SecondMesh`, from which it comes, and `Unproven` unless an
  /// earlier search has proven it apart from all others of that mesh which are proven, too.
  std::vector<char> origins;
  /// By triangle, or empty: a number for the face on which it lies. The result keeps the borders of faces.
  std::vector<int> faces;
  /// Whether pieces stay on which the multiplicities add up to 0.
  bool keepsCancelled = false;
  /// Whether triangles may be left out to which nothing gets from outside.
  bool dropsHidden = false;

  enum Origin : char { FirstMesh = 1, SecondMesh = 2, Unproven = 4 };
  /// Tells whether an earlier search has proven that triangles with these origins have nothing in common but
  /// corners and edges. An origin may also stand for several triangles, with the bits of all of them.
  static bool AreApart(int originOfA, int originOfB) {
    const int both = originOfA | originOfB;
    return both == FirstMesh || both == SecondMesh;
  }

  int Size() const { return static_cast<int>(corners.size()); }
  const QORMathPoint& Corner(int triangle, int corner) const { return points[corners[triangle][corner]]; }
  /// From corner k to the next.
  BarSupport GetEdge(int triangle, int k) const {
    return BarSupport::OfEdge(corners[triangle][k], corners[triangle][(k + 1) % 3]);
  }

  /// Two axes: (x, y), (x, z) or (y, z).
  using Projection = std::array<int, 2>;
  /// The first one in which the triangle keeps an area, and so the same for all triangles of its plane.
  /// Throws E_FAIL when its corners lie on one line.
  Projection ChooseProjection(int triangle) const;
  /// +1: counter-clockwise in the projection, -1: clockwise, 0: flat.
  int GetTurn(int triangle, Projection axes) const;
  /// +1 when a corner of another triangle lies on the side to which the normal points, 0 in the plane.
  int GetSide(int triangle, int other, int corner) const;
  bool AreTrianglesCoplanar(int a, int b) const;
  /// The points in which two triangles meet, held by the intersector. Throws E_FAIL where one has no area.
  std::span<const QORPolyIntersectionPoint> Intersect(int a, int b,
                                                      QORPolyTriangleIntersector& intersector) const;
};

}  // namespace Poly::MeshArrangement
