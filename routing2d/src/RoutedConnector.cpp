/*
 * Keeps the drawn route of one connector and answers for its points, the crossings on its segments
 * and the cells it passes. Draw replaces route, points and shared drawing together.
 * GetIntersections then asks the drawing about a segment once and keeps the answer, while
 * GetRouteIterator hands out a single lasting walk. When that walk begins it takes its own cells
 * and a share of the drawing, and it reads the order of connectors in a cell to set neighbouring
 * lines apart.
 */
#include "RoutedConnector.h"

#include <algorithm>
#include <optional>

using namespace Poly::Routing;

namespace {

// The cursor runs from 0 to the number of crossings. At that upper end GetPoint gives a default
// point and GetOtherConnectorId gives -1.
class RoutingConnectorIntersections : public QORPoly2DRoutingConnectorIntersections {
 public:
  RoutingConnectorIntersections(unsigned connector, bool vertical,
                                std::vector<RoutedDrawing::Crossing> crossings)
      : _connector(connector), _vertical(vertical), _crossings(std::move(crossings)) {}

  int GetConnectorId() override { return static_cast<int>(_connector); }
  int GetNbIntersections() override { return static_cast<int>(_crossings.size()); }
  void Begin() override { _cursor = 0; }
  // Also true before the walk begins, because End does not start it through Place as Next,
  // GetPoint and GetOtherConnectorId do. A loop that tests End first therefore needs Begin before
  // it.
  unsigned char End() override { return !_cursor || *_cursor >= _crossings.size(); }
  void Next() override { _cursor = std::min(Place() + 1, _crossings.size()); }
  QORMathPoint2D GetPoint() override {
    // Place has to run first, since it fills the cursor that is dereferenced after it.
    return Place() < _crossings.size() ? _crossings[*_cursor].point : QORMathPoint2D();
  }
  int GetOtherConnectorId() override {
    return Place() < _crossings.size() ? static_cast<int>(_crossings[*_cursor].connector) : -1;
  }
  unsigned char IsVertical() override { return _vertical; }

 private:
  std::size_t Place() {
    if (!_cursor) Begin();
    return *_cursor;
  }

  unsigned _connector;
  bool _vertical;
  std::vector<RoutedDrawing::Crossing> _crossings;
  std::optional<std::size_t> _cursor;  ///< nothing before the walk begins
};

}  // namespace

namespace Poly::Routing {

/// Walks over the cells of a connector as they were when the walk began.
class RouteWalk : public QORPoly2DRouteIterator {
 public:
  explicit RouteWalk(const RoutedConnector& connector) : _connector(connector) { RouteWalk::Begin(); }

  // Sharing the drawing keeps it alive for this walk even after Draw gives the connector another
  // one. A route without lines leaves no cells, so End is true at once.
  void Begin() override {
    _position = 0;
    _cells.clear();
    _drawing = _connector._drawing;
    const CellRoute& route = _connector._route;
    _passage = route.passage;
    if (route.lines.empty()) return;
    _cells = route.Cells();
  }
  unsigned char End() override { return _position >= _cells.size(); }
  void Next() override { _position += !End(); }
  int GetCellColumn() override { return End() ? -1 : _cells[_position][0]; }
  int GetCellRow() override { return End() ? -1 : _cells[_position][1]; }
  QORMathPoint2D GetCellCenter() override { return End() ? QORMathPoint2D() : Center(_position); }
  QORMathPoint2D GetRightPoint() override { return Beside(1); }
  QORMathPoint2D GetLeftPoint() override { return Beside(-1); }
  int GetFirstTrack() override { return Track(0); }
  int GetSecondTrack() override { return Track(1); }

 private:
  /// Returns the order of the connectors in a cell, or null where it keeps none: in all modes but 3, and
  /// where a connector starts or ends.
  const CellTracks::RoutingCell* Order(std::size_t position) const {
    if (_passage < 0) return nullptr;
    const CellTracks::RoutingCell& cell = _drawing->tracks->At(_cells[position]);
    return cell.hasEnd ? nullptr : &cell;
  }
  // Passages are numbered on from the route's first, one per cell: with a first passage of 7, the
  // cell at position 2 has passage 9.
  int PassageAt(std::size_t position) const { return _passage + static_cast<int>(position); }

  int Track(int side) const {
    const CellTracks::RoutingCell* order = Order(_position);
    if (!order) return -1;
    // Step k lies between regions k and k + 1, so sides 0 and 1 pick the two regions next to the
    // step that leaves the cell.
    for (std::size_t k = 0; k < order->steps.size(); ++k)
      if (order->steps[k].passage == PassageAt(_position) && order->steps[k].leaves)
        return order->regions[k + side];
    return -1;
  }

  /// Returns the middle of a cell, moved aside where other connectors run beside this one.
  QORMathPoint2D Center(std::size_t position) const {
    const GridCell& cell = _cells[position];
    const GridLines& lines = *_drawing->lines;
    QORMathPoint2D center(lines.Middle(0, cell[0]), lines.Middle(1, cell[1]));
    const CellTracks::RoutingCell* order = Order(position);
    // Two steps are this passage's own pair, which leaves no neighbour to move away from.
    if (!order || order->steps.size() < 3) return center;

    const auto& steps = order->steps;
    // Gives the direction of the same passage's other step. The -1 for no such step matches no
    // side, so it counts as neither straight nor turning.
    const auto partner = [&](std::size_t step) {
      for (std::size_t k = 0; k < steps.size(); ++k)
        if (k != step && steps[k].passage == steps[step].passage) return steps[k].direction;
      return -1;
    };
    // The connector's later step decides, by its place among the steps of its side.
    std::size_t own = steps.size();
    while (own-- > 0)
      if (steps[own].passage == PassageAt(position)) break;
    const int side = steps[own].direction;
    int straight = 0, turning = 0;
    for (std::size_t k = order->Begin(side); k < static_cast<std::size_t>(order->End(side)); ++k) {
      straight += partner(k) == Opposite(side);
      turning += partner(k) == (side + 3) % 4;
    }
    const bool isFirstHalf = side == 1 || side == 2;
    // The offset centres the straight connectors. With three straight and none turning, side 1 has
    // offset 1 and places 0, 1, 2 shift by 1, 0, -1; side 0 has offset -1 and they shift by -1, 0,
    // 1.
    const int offset = isFirstHalf ? turning - straight / 2 - 1 + straight : -turning - straight / 2;
    const int place = static_cast<int>(own) - order->Begin(side);
    constexpr double Apart = 0.0005;  // of neighbours in a cell, as a part of the extent of the drawing
    // Width plus height of the grid, so a drawing of 60 by 40 sets neighbours 0.05 apart.
    const double extent = lines.at[0].back() - lines.at[0].front() + lines.at[1].back() - lines.at[1].front();
    center[1 - AxisOf(side)] += (offset + (isFirstHalf ? -place : place)) * Apart * extent;
    return center;
  }

  /// Returns a point next to the centre: on the right for +1, on the left for -1, seen in the mean direction
  /// of travel.
  QORMathPoint2D Beside(int side) const {
    if (_position >= _cells.size()) return {};
    const auto direction = [&](std::size_t step) {
      const QORMathVector2D way = Center(step + 1) - Center(step);
      return way.Norm() > 0 ? way * (1 / way.Norm()) : way;
    };
    // The last cell has no next one, so it uses the leg that leads into it: at position 4 of 5
    // cells, step is 3.
    const std::size_t step = std::min(_position, _cells.size() - 2);
    QORMathVector2D way = direction(step);
    if (step > 0) way = way + direction(step - 1);
    // Legs that cancel out leave a zero vector, which must not be divided by its length; the
    // result is then the centre itself.
    if (way.Norm() > 0) way = way * (1 / way.Norm());
    constexpr double Aside = 0.002;
    return Center(_position) + QORMathVector2D(way.y, -way.x) * (side * Aside);
  }

  const RoutedConnector& _connector;
  std::shared_ptr<const RoutedDrawing> _drawing;
  std::vector<GridCell> _cells;  ///< from the start's box to the end's
  int _passage = -1;
  std::size_t _position = 0;
};

}  // namespace Poly::Routing

void RoutedConnector::Draw(CellRoute route, std::vector<QORMathPoint2D> points,
                           std::shared_ptr<const RoutedDrawing> drawing) {
  _route = std::move(route);
  _points = std::move(points);
  _drawing = std::move(drawing);
  // Kept crossings belong to the previous drawing and must go with it.
  _crossings.clear();
}

QORMathPoint2D RoutedConnector::GetPoint(int index) {
  return index >= 0 && index < GetNbPoints() ? _points[index] : QORMathPoint2D();
}

QORPoly2DRoutingConnectorIntersections* RoutedConnector::GetIntersections(int segment) {
  if (segment < 0 || segment >= GetNbSegments()) return nullptr;
  const auto [entry, isNew] = _crossings.try_emplace(segment);
  // A segment without crossings keeps its null entry, so the drawing is not searched again for it.
  if (isNew) {
    const QORMathPoint2D a = _points[segment], b = _points[segment + 1];
    auto crossings = _drawing->CrossingsOf(_id, a, b);
    if (!crossings.empty())
      entry->second = zul::SharedPtr<QORPoly2DRoutingConnectorIntersections>::Attach(
          new RoutingConnectorIntersections(_id, a.y != b.y, std::move(crossings)));
  }
  // Detaching a copy leaves the kept entry in place. Later calls for the segment return the same
  // object, with its cursor where it was left.
  return zul::SharedPtr(entry->second).Detach();
}

// The connector owns the walk. Each call returns it where it last stood, so call Begin to start
// over or to see a newly drawn route.
QORPoly2DRouteIterator* RoutedConnector::GetRouteIterator() {
  if (!_walk) _walk = std::make_unique<RouteWalk>(*this);
  return _walk.get();
}
