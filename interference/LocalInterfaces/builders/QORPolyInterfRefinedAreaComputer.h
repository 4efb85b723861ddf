#pragma once

#include <array>
#include <vector>

#include "PolyMap.h"
#include "QORIPolyMesh.h"
#include "QORMathPoint2D.h"
#include "QORPolyInterfDecoratedTriangle.h"
#include "QORPolyTriangleIntersector.h"
#include "QORTolerance.h"

/// Finds the parts of the triangles of two objects that lie within a distance of the other object.
///
/// What lies within that distance of one triangle is convex, and so is its intersection with another
/// triangle. It is the hull of the corners that are near enough and of the points in which the triangle cuts
/// a faceted copy of that **offset solid**: two caps, half a cylinder along each edge and a wedge of a ball
/// at each corner. These polygons are kept in the triangle's parameters, in which its corners are (0, 0), (1,
/// 0) and (0, 1), and are united at the end.
class QORPolyInterfRefinedAreaComputer {
 public:
  using Triangle = QORPolyInterfDecoratedTriangle;

  explicit QORPolyInterfRefinedAreaComputer(const QORTolerance& tolerance) : _tolerance(tolerance) {}

  void Reset();
  void SetDistance(double distance) { _distance = distance; }
  /// A triangle of the first object and one of the second.
  void ComputeAreas(const Triangle& first, const Triangle& second);
  void MarkWholeTriangle(int side, const Triangle& triangle);
  /// In the world, with vertices of its own for each triangle of the object; null when none was given.
  zul::SharedPtr<QORIPolyMesh> MakeAreaMesh(int side) const;

 private:
  using Corners = std::array<QORMathPoint, 3>;
  struct Entry {
    bool isWhole = false;
    std::vector<std::vector<QORMathPoint2D>> polygons;  ///< convex and counter-clockwise
  };

  Entry& GetEntry(int side, const Triangle& triangle);
  void ComputeTriangleArea(int side, const Triangle& triangle, const Triangle& other);
  /// Appends the points in which the triangle meets the offset solid of the other one.
  void CutOffsetSolid(const Corners& triangle, const Corners& other, double accuracy);
  /// The same for the strip between two rows of points.
  void CutStrip(const Corners& triangle, const std::vector<QORMathPoint>& from,
                const std::vector<QORMathPoint>& to);
  void CutFacet(const Corners& triangle, const Corners& facet);

  const QORTolerance _tolerance;
  double _distance = 0.0;
  Poly::Map<const Triangle*, Entry> _entries[2];
  QORPolyTriangleIntersector _intersector{QORPolyExactArithmetic(QORPolyExactArithmetic::Floating)};
  std::vector<QORMathPoint> _cuts;  ///< of the current pair
};
