/*
 * Finds the pairs of bars in a polygon that meet, and passes them to a visitor with the higher bar
 * number first. Bars without an attribute are ignored. Run compares a few bars pair by pair and
 * enters more of them into the cells of a grid, where only bars that share a cell are tested. The
 * buffers are kept between runs, so a visitor must not start another run on the same object.
 */
#include "PolyOverlayCrossingSearch.h"

#include <algorithm>
#include <utility>

#include "QORPolyPolygon2D.h"
#include "QORPolySpatialPartitionBarPixelIter2D.h"

namespace PolyOverlay {

namespace {

/// So many bars are tested pair by pair.
constexpr std::size_t FewBars = 32;

}  // namespace

CrossingSearch::CrossingSearch(const QORPolyExactArithmetic& arithmetic, double cellSize)
    : _intersector(arithmetic),
      _grid(QORMathBox2D({0, 0}, {1, 1}), cellSize),
      _barsOfCell(_grid.GetNbColumns() * _grid.GetNbRows()) {}

void CrossingSearch::Run(const QORPolyPolygon2D& polygon, Visitor visit) {
  _bars.clear();
  // Stops at one bar more than FewBars. The list is then incomplete, but it only serves to choose
  // the grid, which reads the polygon itself.
  for (int number = 1; number <= polygon.GetMaxBarIndex() && _bars.size() <= FewBars; ++number)
    if (const QORPolyBar2D* bar = polygon.GetBar(number); bar && Poly::GetAttribute(bar)) {
      const QORMathPoint2D &start = Poly::StartVertex(bar)->position, &end = Poly::EndVertex(bar)->position;
      _bars.push_back({bar,
                       {std::min(start.x, end.x), std::min(start.y, end.y)},
                       {std::max(start.x, end.x), std::max(start.y, end.y)}});
    }
  if (_bars.size() <= FewBars)
    RunOnFewBars(polygon, visit);
  else
    RunOnGrid(polygon, visit);
}

/// Most triangles have few bars, of which none meet. Then it takes no grid to know that.
void CrossingSearch::RunOnFewBars(const QORPolyPolygon2D& polygon, Visitor visit) {
  // The first meeting is held back until all pairs are tested. If a second turns up, nothing has
  // been visited yet, and the grid can start from the beginning without visiting a pair twice.
  const QORPolyBar2D *later = nullptr, *earlier = nullptr;
  QORPolyIntersection meeting;
  for (std::size_t i = 0; i < _bars.size(); ++i)
    for (std::size_t j = 0; j < i; ++j) {
      const BoxedBar &a = _bars[i], &b = _bars[j];
      if (a.low.x > b.high.x || b.low.x > a.high.x || a.low.y > b.high.y || b.low.y > a.high.y) continue;
      const QORPolyIntersection found = _intersector.Intersect(a.bar, b.bar);
      if (found.type == QORPolyIntersection::None) continue;
      // Several are visited in the order of the grid.
      if (later) return RunOnGrid(polygon, visit);
      later = a.bar;
      earlier = b.bar;
      meeting = found;
    }
  if (later) visit(later, earlier, meeting);
}

void CrossingSearch::RunOnGrid(const QORPolyPolygon2D& polygon, Visitor visit) {
  // Only the cells that the last run filled need clearing, not the whole grid.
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
        // Bars 3 and 5 may share several cells. The first of these sets _lastTestedWith[3] to 5,
        // so the others skip the pair.
        if (std::exchange(_lastTestedWith[earlier], number) == number) continue;
        const QORPolyIntersection meeting = _intersector.Intersect(bar, polygon.GetBar(earlier));
        if (meeting.type == QORPolyIntersection::None) continue;
        visit(bar, polygon.GetBar(earlier), meeting);
      }
      if (earlierBars.empty()) _usedCells.push_back(*cell);
      earlierBars.push_back(number);
    }
  }
}

}  // namespace PolyOverlay
