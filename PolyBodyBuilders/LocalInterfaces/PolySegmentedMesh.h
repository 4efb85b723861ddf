#pragma once

#include "PolyForm.h"
#include "PolySortedMesh.h"

namespace Poly::Builders {

/// A mesh while it is cut into regions: what is known of each triangle, and the form of each region.
struct PolySegmentedMesh : PolySortedMesh {
  struct Neighbour {
    int triangle = -1;  ///< -1: none, or unclear
    bool isSmooth = false;
  };
  static constexpr double UnlikeAreas = 4;  ///< a ratio that sets triangles or regions apart
  /// Curved regions of fewer triangles may be there by chance, ...
  static constexpr std::size_t LeastLarge = 200;
  /// ... above all when they turn by less than 10 degrees.
  static constexpr double CosLeastTurn = 0.9856;

  /// All triangles are free.
  PolySegmentedMesh(const QORIPolyMesh& mesh, std::span<const int> points);

  int Size() const { return static_cast<int>(corners.size()); }
  const QORMathPoint& Corner(int t, int i) const { return positions[corners[t][i]]; }
  bool IsNeedle(int t) const { return normals[t] == QORMathVector(); }
  /// Its corners lie within the tolerance, and it is no chord across the form.
  bool IsOn(int t, const PolyForm& form) const;

  /// How far a point may lie from the form that it belongs to, at the very most; the whole model has the
  /// size 1.
  double tolerance = 1e-5;
  std::vector<QORMathVector> normals;  ///< by triangle; zero for needles, whose normal means nothing
  std::vector<double> areas;
  std::vector<std::array<Neighbour, 3>> neighbours;  ///< across the side from each corner to the next

  std::vector<int> regionOf;    ///< by triangle; 0: free
  std::vector<PolyForm> forms;  ///< that of region i at i - 1

 private:
  void MeasureTriangles();
  void FindNeighbours();
};

}  // namespace Poly::Builders
