#include "PolyOverlayCrossingSearch.h"

#include <utility>

#include "QORPolyPolygon2D.h"
#include "QORPolySpatialPartitionBarPixelIter2D.h"

namespace PolyOverlay {

CrossingSearch::CrossingSearch(const QORPolyExactArithmetic& arithmetic, double cellSize)
    : _intersector(arithmetic),
      _grid(QORMathBox2D({0, 0}, {1, 1}), cellSize),
      _barsOfCell(_grid.GetNbColumns() * _grid.GetNbRows()) {}

HRESULT CrossingSearch::Run(const QORPolyPolygon2D& polygon, Visitor visit) {
  for (const int cell : _usedCells) _barsOfCell[cell].clear();
  _usedCells.clear();
  _lastTestedWith.assign(polygon.GetMaxBarIndex() + 1, 0);

  for (int number = 1; number <= polygon.GetMaxBarIndex(); ++number) {
    const QORPolyBar2D* bar = polygon.GetBar(number);
    if (!bar || !Poly::GetAttribute(bar)) continue;
    for (QORPolySpatialPartitionBarPixelIter2D cell(_grid, Poly::StartVertex(bar)->position,
                                                    Poly::EndVertex(bar)->position);
         !cell.End(); ++cell) {
      std::vector<int>& earlierBars = _barsOfCell[*cell];
      for (const int earlier : earlierBars) {
        if (std::exchange(_lastTestedWith[earlier], number) == number) continue;
        const QORPolyIntersection meeting = _intersector.Intersect(bar, polygon.GetBar(earlier));
        if (meeting.type == QORPolyIntersection::None) continue;
        if (const HRESULT code = visit(bar, polygon.GetBar(earlier), meeting); FAILED(code)) return code;
      }
      if (earlierBars.empty()) _usedCells.push_back(*cell);
      earlierBars.push_back(number);
    }
  }
  return S_OK;
}

}  // namespace PolyOverlay
