#pragma once

#include <limits>
#include <span>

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

  /// Facets that turn by less than 0.2 degrees lie in one plane.
  static constexpr double CosSame = 0.999993875;
  /// A part of 100 mm whose points are off by more than 0.02 mm was not rounded but scanned or remeshed. No
  /// point lies farther from its form, either.
  static constexpr double MostRounding = 2e-4;
  /// How many times as much as by rounding points may lie from a form that is not quite found yet.
  static constexpr double Wider = 4;

  /// All triangles are free.
  PolySegmentedMesh(const QORIPolyMesh& mesh, std::span<const int> points);

  int Size() const { return static_cast<int>(corners.size()); }
  const QORMathPoint& Corner(int t, int i) const { return positions[corners[t][i]]; }
  /// Whether the corner is where a cone has no normal.
  bool IsApex(int t, int i, const PolyForm& form) const {
    return form.kind == QORPolyGeometricForm::Cone &&
           100 * Corner(t, i).SquareDistanceTo(form.origin) <
               Corner(t, (i + 1) % 3).SquareDistanceTo(form.origin);
  }
  bool IsNeedle(int t) const { return normals[t] == QORMathVector(); }
  double GetTolerance() const { return Wider * rounding; }
  /// Whether the triangle lies on the form, and not as a chord across it. Its corners are within the
  /// tolerance, or at least within `MostRounding`: on a curved form if it bulges out twice as far between
  /// them, on a plane if the triangle is hardly tilted. `wider` multiplies all these distances; below 1, only
  /// the tolerance counts.
  bool IsOn(int t, const PolyForm& form, double wider = 1) const;

  /// How far points may lie off their forms for no other reason than that their coordinates were rounded; the
  /// whole model has the size 1.
  double rounding = 2.5e-6;
  /// Half the diagonal of a cell, if the points lie on a grid. What is a whole step lower than a flat side
  /// was made so, as a bevel of 1 mm on a board of 2 m.
  double mostOffPlane = std::numeric_limits<double>::infinity();
  std::vector<QORMathVector> normals;  ///< by triangle; zero for needles, whose normal means nothing
  std::vector<double> areas;
  std::vector<std::array<Neighbour, 3>> neighbours;  ///< across the side from each corner to the next

  std::vector<int> regionOf;    ///< by triangle; 0: free
  std::vector<PolyForm> forms;  ///< that of region i at i - 1

 private:
  void MeasureTriangles();
  void FindNeighbours();
  /// Returns the step of the grid on which all points lie as seen along these directions, or 0 if there is
  /// none, or one so fine that it means nothing.
  double FindStep(std::span<const QORMathVector> directions) const;
  /// Returns the step to which the coordinates of the file were rounded, as far as that still shows. The
  /// model may have been moved, turned and scaled since.
  double FindStepOfFile() const;
  /// Sets `rounding`: from the coordinates where they lie on a grid, since sides along its axes stay flat
  /// whatever happens to bores. Elsewhere flat sides are slanted, and tell by how uneven they are.
  void FindRounding();
  void FindRoundingOfSides();
  /// How far the corners, which lie at these distances from the form, may be off beyond the tolerance.
  double GetLeeway(int t, const PolyForm& form, const double (&distances)[3], double wider) const;
};

}  // namespace Poly::Builders
