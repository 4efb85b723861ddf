#pragma once

#include <vector>

#include "PolyFunctionRef.h"
#include "PolyOverlayVerticalOrder.h"
#include "QORMathBox.h"
#include "QORMathPoint.h"

// What vertical lines meet of an overlay, from the bottom up.

namespace PolyOverlay {

/// Finds what many vertical lines meet, in one pass over all triangles.
class VerticalLines {
 public:
  /// The lines are numbered as they come. What lies wholly above `top` is left out.
  void Add(const QORMathPoint& point, double top);
  /// Visits each accepted triangle that a line meets.
  void Follow(const QORPolyBodyOverlay& overlay, Poly::FunctionRef<bool(QORPolyOverlayFace*, int)> accepts,
              Poly::FunctionRef<void(int line, const ProjectedTriangle&)> visit);

 private:
  static constexpr int NbCells = 32;  ///< along each axis

  struct Line {
    QORMathPoint point;
    double top;
    int number;
  };

  void Sort();
  /// Returns the column of an x, or the row of a y. What lies outside belongs to the cells at the border.
  int GetPlace(double coordinate, int axis) const;
  int GetCell(const Line& line) const {
    return GetPlace(line.point.y, 1) * NbCells + GetPlace(line.point.x, 0);
  }

  QORMathBox _box;
  double _cellsPerLength[2] = {0, 0};
  std::vector<Line> _lines;  ///< once sorted, row by row
  std::vector<int> _starts;  ///< by cell, where its lines begin
};

/// Returns true if the vertical line through the point, which meets two triangles, meets the first one lower.
/// Where they lie on each other, one that closes a solid upwards counts as lower: two shells that touch face
/// to face have a gap of no width between them, and do not overlap.
bool IsBelowOnLine(const QORMathPoint& point, const ProjectedTriangle& a, const ProjectedTriangle& b);

/// Returns the distance between two triangles where the vertical line through the point meets them, seen
/// across the less steep one.
double GetGapOnLine(const QORMathPoint& point, const ProjectedTriangle& a, const ProjectedTriangle& b);

/// Writes at least the triangles that lie straight below a point.
using VerticalSearch = Poly::FunctionRef<HRESULT(const QORMathPoint&, std::vector<ProjectedTriangle>&)>;

/// Writes the triangles that the vertical line through the middle of a triangle meets, from below everything
/// up to the triangle itself. S_FALSE when the triangle is too steep or too thin to be met.
HRESULT ClimbToTriangle(QORPolyOverlayFace* face, int triangle, VerticalSearch search,
                        std::vector<ProjectedTriangle>& met);

}  // namespace PolyOverlay
