#pragma once

#include <vector>

#include "PolyFunctionRef.h"
#include "QORPolyBarDefaultIntersector2D.h"
#include "QORPolySpatialPartition2D.h"

class QORPolyPolygon2D;

namespace PolyOverlay {

/// Finds the bars that meet in the chart of a triangle, other than in a common vertex.
///
/// Where there are many bars, only those that share a cell of a grid over the unit square are tested. One
/// search serves many triangles, on one thread at a time.
class CrossingSearch {
 public:
  using Visitor = Poly::FunctionRef<void(const QORPolyBar2D* later, const QORPolyBar2D* earlier,
                                         const QORPolyIntersection&)>;

  CrossingSearch(const QORPolyExactArithmetic& arithmetic, double cellSize);

  /// Visits each pair of bars that both stand for overlay bars and meet.
  void Run(const QORPolyPolygon2D& polygon, Visitor visit);

  const QORPolyBarDefaultIntersector2D& GetIntersector() const { return _intersector; }

 private:
  struct BoxedBar {
    const QORPolyBar2D* bar;
    QORMathPoint2D low, high;
  };

  void RunOnFewBars(const QORPolyPolygon2D& polygon, Visitor visit);
  void RunOnGrid(const QORPolyPolygon2D& polygon, Visitor visit);

  QORPolyBarDefaultIntersector2D _intersector;
  QORPolySpatialPartition2D _grid;
  std::vector<std::vector<int>> _barsOfCell;
  std::vector<int> _usedCells;
  std::vector<int> _lastTestedWith;  ///< by bar
  std::vector<BoxedBar> _bars;
};

}  // namespace PolyOverlay
